// Ring, audio, mute, hook and lines, and the call flags that the device shares with the computer's own phone
// program.

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "DeviceManager/Common/CallFlags.h"
#include "DeviceManager/Families/Gorvath/VessaCommand.h"

using namespace std::chrono_literals;

namespace {

constexpr auto kMOCMuteInterval = 1001ms;
constexpr auto kMuteSwitchDelay = 50ms; ///< what the base needs after its call mute state was written
constexpr auto kHookDelay = 100ms;
constexpr uint32_t kAllMuteBits = 0x3F;

enum CallUsage : uint16_t {
    MOCMute = 0x09,
    MOCHook = 0x17,
    MOCRing = 0x18,
    MOCSpeaker = 0x1E,
    MOCOnLine = 0x2A,
    MOCHookDropped = 0x38,
    MOCHookPending = 0x39,
    CallMute = 0x90,
    Ring = 0x9E,
    AudioOn = 0xA1,
    LinkDown = 0xAE,
    LinkUp = 0xAF,
    Mute = 0xB5,
    Source = 0xC5,
    HookSwitch = 0xD2,
    PSTNActive = 0xD3,
    VOIPActive = 0xD4,
    FlashKey = 0xD9,
    MuteSwitch = 0xDA,
    RejectKey = 0xDD,
    DeviceHookEnabled = 0xDE,
    WindowsSpeaker = 0xF8,
    WindowsMicrophone = 0xF9,
};

} // namespace

// ---- Ring and audio

DMResult VessaCommand::setRing(bool on) {
    FUNCLOG;
    return DM_xcptnet([&] {
        const DMResult off = setOutputUsage(Ring, false);
        return on ? setOutputUsage(Ring, true) : off;
    });
}

DMResult VessaCommand::getAudioState(AudioState& state) const {
    FUNCLOG;
    uint32_t value = 0;
    const DMResult result = readBits(AudioOn, value);
    state = value == 1 ? AUDIO_STATE_MONOON : AUDIO_STATE_MONOOFF;
    return result;
}

DMResult VessaCommand::setAudioState(AudioState state) {
    FUNCLOG;
    if (state != AUDIO_STATE_MONOON && state != AUDIO_STATE_MONOOFF) return DM_RESULT_NOT_SUPPORTED;
    return DM_xcptnet([&] { return setAudioEnable(state == AUDIO_STATE_MONOON); });
}

DMResult VessaCommand::setAudioEnable(bool on) {
    FUNCLOG;
    const std::lock_guard lock(m_commandMutex);
    if (const DMResult result = m_features.writeButton(AudioOn, on)) return result;
    return pulse(on ? LinkUp : LinkDown);
}

bool VessaCommand::VOIPLink(bool up) {
    FUNCLOG;
    return DM_xcptnet([&] { return pulse(up ? LinkUp : LinkDown); }) == DM_RESULT_SUCCESS;
}

DMResult VessaCommand::setAudioSource(AudioSource source) {
    FUNCLOG;
    m_audioSource = source;
    return DM_xcptnet([&] { return setOutputValue(Source, source); });
}

// ---- Mute

DMResult VessaCommand::getMute(bool& muted) const {
    FUNCLOG;
    muted = false;
    return readButton(Mute, muted);
}

int32_t VessaCommand::getCallMuteState() const {
    FUNCLOG;
    uint32_t word = 0;
    readBits(CallMute, word);
    return static_cast<int32_t>(word);
}

DMResult VessaCommand::setCallMuteState(int32_t state) {
    FUNCLOG;
    return writeSetting(CallMute, state);
}

bool VessaCommand::getMuteState(MuteState mask) const {
    FUNCLOG;
    return (getCallMuteState() & mask) == mask;
}

bool VessaCommand::setMuteState(MuteState mask, bool on) {
    FUNCLOG;
    return DM_xcptnet([&] { return changeMuteState(mask, on); }) == DM_RESULT_SUCCESS;
}

DMResult VessaCommand::changeMuteState(MuteState mask, bool on) {
    const auto bits = static_cast<uint32_t>(mask);
    const auto change = [&](uint32_t word) { return on ? word | bits : word & ~bits; };
    if (const DMResult result = m_features.changeValue(CallMute, change)) return result;
    return SendOCMuteSwitch();
}

DMResult VessaCommand::SendOCMuteSwitch() {
    FUNCLOG;
    Platform::sleepFor(kMuteSwitchDelay);
    return pulse(MuteSwitch);
}

DMResult VessaCommand::setHeadsetMute(bool mute) {
    FUNCLOG;
    return DM_xcptnet([&] {
        uint32_t word = 0;
        if (const DMResult result = m_features.readValue(CallMute, word)) return result;
        if (word == kAllMuteBits) return mute ? setMOCMute(false) : DM_RESULT_SUCCESS;

        DMResult failure = DM_RESULT_SUCCESS;
        for (const MuteState bit : {MUTE_STATE_FIRST, MUTE_STATE_SECOND}) {
            // Each mute has a field of two bits; one that holds more than its lowest bit is left alone.
            const uint32_t field = word & (3u * bit);
            if (field != (mute ? 0 : static_cast<uint32_t>(bit))) continue;
            const DMResult result = changeMuteState(bit, mute);
            if (failure == DM_RESULT_SUCCESS) failure = result;
        }
        return failure;
    });
}

DMResult VessaCommand::SetHeadsetMute(bool mute) {
    FUNCLOG;
    return setHeadsetMute(mute);
}

DMResult VessaCommand::setMOCMute(bool on) {
    FUNCLOG;
    return DM_xcptnet([&] {
        const bool current = readFlag(MOCMute);
        {
            const std::lock_guard lock(m_mocMuteMutex);
            const Platform::TimePoint now = Platform::now();
            if (now - m_lastMOCMute < kMOCMuteInterval) return DM_RESULT_SUCCESS;
            m_lastMOCMute = now;
        }
        if (on == current) return DM_RESULT_SUCCESS;
        // The switch changes the state; the flag stays as the device has it.
        m_features.writeButton(MOCMute, current);
        return SendOCMuteSwitch();
    });
}

// ---- Hook and keys

bool VessaCommand::IsMOCDeviceHookEnabled() const {
    return m_attributes && m_attributes->HasBtnUsage(DeviceHookEnabled, ReportTypeFeature) &&
           readFlag(DeviceHookEnabled);
}

DMResult VessaCommand::Hook(bool offHook) {
    FUNCLOG;
    return DM_xcptnet([&] {
        const std::lock_guard lock(m_commandMutex);
        const DMResult result = m_features.writeButton(MOCHook, offHook);
        Platform::sleepFor(kHookDelay);
        if (result != DM_RESULT_SUCCESS) return result;
        return IsMOCDeviceHookEnabled() ? DM_RESULT_NOT_SUPPORTED : pulse(HookSwitch);
    });
}

DMResult VessaCommand::ForceHook(bool offHook) {
    FUNCLOG;
    return DM_xcptnet([&] {
        const std::lock_guard lock(m_commandMutex);
        const DMResult result = m_features.writeButton(MOCHook, offHook);
        return result == DM_RESULT_SUCCESS ? pulse(HookSwitch) : result;
    });
}

DMResult VessaCommand::Flash() {
    FUNCLOG;
    return DM_xcptnet([&] { return pulse(FlashKey); });
}

DMResult VessaCommand::Reject() {
    FUNCLOG;
    if (!m_attributes) return DM_RESULT_FAIL;
    if (!m_attributes->HasBtnUsage(RejectKey, ReportTypeOutput)) return DM_RESULT_NOT_SUPPORTED;
    return DM_xcptnet([&] { return pulse(RejectKey); });
}

// ---- Flags

// clang-format off
bool VessaCommand::getMOCHook() const               { FUNCLOG; return readFlag(MOCHook); }
DMResult VessaCommand::setMOCHook(bool on)          { FUNCLOG; return writeButton(MOCHook, on); }
bool VessaCommand::getMOCMute() const               { FUNCLOG; return readFlag(MOCMute); }
bool VessaCommand::getMOCRing() const               { FUNCLOG; return readFlag(MOCRing); }
DMResult VessaCommand::setMOCRing(bool on)          { FUNCLOG; return writeButton(MOCRing, on); }
bool VessaCommand::getMOCSpeaker() const            { FUNCLOG; return readFlag(MOCSpeaker); }
DMResult VessaCommand::setMOCSpeaker(bool on)       { FUNCLOG; return writeButton(MOCSpeaker, on); }
bool VessaCommand::getMOCOnLine() const             { FUNCLOG; return readFlag(MOCOnLine); }
DMResult VessaCommand::setMOCOnLine(bool on)        { FUNCLOG; return writeButton(MOCOnLine, on); }
bool VessaCommand::getMOCHookDropped() const        { FUNCLOG; return readFlag(MOCHookDropped); }
DMResult VessaCommand::setMOCHookDropped(bool on)   { FUNCLOG; return writeButton(MOCHookDropped, on); }
bool VessaCommand::getMOCHookPending() const        { FUNCLOG; return readFlag(MOCHookPending); }
DMResult VessaCommand::setMOCHookPending(bool on)   { FUNCLOG; return writeButton(MOCHookPending, on); }
bool VessaCommand::getMOCWindowsSpeaker() const     { FUNCLOG; return readFlag(WindowsSpeaker); }
bool VessaCommand::getMOCWindowsMicrophone() const  { FUNCLOG; return readFlag(WindowsMicrophone); }
// clang-format on

uint32_t VessaCommand::getMOCStates() const {
    FUNCLOG;
    uint32_t states = 0;
    for (const CallFlag& flag : kCallFlags)
        if (readFlag(flag.usage)) states |= flag.state;
    return states;
}

// ---- Lines

DMResult VessaCommand::isLineActive(LineType line, bool& active) const {
    FUNCLOG;
    return DM_xcptnet([&] {
        switch (line) {
        case LINE_TYPE_PSTN:
            return getInputUsage(PSTNActive, active);
        case LINE_TYPE_VOIP:
            return getInputUsage(VOIPActive, active);
        case LINE_TYPE_MOBILE:
            return DM_RESULT_NOT_SUPPORTED;
        default:
            return DM_RESULT_ILLEGAL_ARGUMENT;
        }
    });
}

DMResult VessaCommand::setVOIPCallActive(bool active) {
    FUNCLOG;
    m_voipCallActive = active;
    return DM_RESULT_SUCCESS;
}

DMResult VessaCommand::getHoldState(LineType, bool& held) const {
    held = false;
    return unsupported(__PRETTY_FUNCTION__);
}

DMResult VessaCommand::getAudioLinkState(AudioLinkState& state) const {
    state = AUDIO_LINK_STATE_IDLE;
    return unsupported(__PRETTY_FUNCTION__);
}

DMResult VessaCommand::getAudioLocation(AudioLocation& location) const {
    location = AUDIO_LOCATION_HEADSET;
    return unsupported(__PRETTY_FUNCTION__);
}
