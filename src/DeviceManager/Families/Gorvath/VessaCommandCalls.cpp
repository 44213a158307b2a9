// Ring, audio, mute, hook and lines, and the call flags that the device shares with the computer's own phone
// program.

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/CallFlags.h"
#include "DeviceManager/Families/Gorvath/VessaCommand.h"

#include <chrono>
#include <mutex>

using namespace std::chrono_literals;

namespace {

constexpr auto kMOCMuteInterval = 1001ms;
constexpr auto kMuteSwitchDelay = 50ms; ///< what the base needs after its call mute state was written
constexpr auto kHookDelay = 100ms;
constexpr uint32_t kAllMuteBits = 0x3F;

} // namespace

// ---- Ring and audio

DMResult VessaCommand::setRing(bool on) {
    FUNCLOG;
    return DM_xcptnet([&] {
        const DMResult off = setOutputUsage(VendorUsage::kRinger, false);
        return on ? setOutputUsage(VendorUsage::kRinger, true) : off;
    });
}

DMResult VessaCommand::getAudioState(AudioState& state) const {
    FUNCLOG;
    uint32_t value = 0;
    const DMResult result = readBits(VendorUsage::kAudioLink, value);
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
    if (const DMResult result = m_features.writeButton(VendorUsage::kAudioLink, on)) return result;
    return pulse(on ? VendorUsage::kVessaLinkUp : VendorUsage::kVessaLinkDown);
}

bool VessaCommand::VOIPLink(bool up) {
    FUNCLOG;
    return DM_xcptnet([&] { return pulse(up ? VendorUsage::kVessaLinkUp : VendorUsage::kVessaLinkDown); }) ==
           DM_RESULT_SUCCESS;
}

DMResult VessaCommand::setAudioSource(AudioSource source) {
    FUNCLOG;
    m_audioSource = source;
    return DM_xcptnet([&] { return setOutputValue(VendorUsage::kVessaAudioSource, source); });
}

// ---- Mute

DMResult VessaCommand::getMute(bool& muted) const {
    FUNCLOG;
    muted = false;
    return readButton(VendorUsage::kMute, muted);
}

int32_t VessaCommand::getCallMuteState() const {
    FUNCLOG;
    uint32_t word = 0;
    readBits(VendorUsage::kVessaCallMute, word);
    return static_cast<int32_t>(word);
}

DMResult VessaCommand::setCallMuteState(int32_t state) {
    FUNCLOG;
    return writeSetting(VendorUsage::kVessaCallMute, state);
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
    if (const DMResult result = m_features.changeValue(VendorUsage::kVessaCallMute, change)) return result;
    return SendOCMuteSwitch();
}

DMResult VessaCommand::SendOCMuteSwitch() {
    FUNCLOG;
    Platform::sleepFor(kMuteSwitchDelay);
    return pulse(VendorUsage::kMOCMuteChanged);
}

DMResult VessaCommand::setHeadsetMute(bool mute) {
    FUNCLOG;
    return DM_xcptnet([&] {
        uint32_t word = 0;
        if (const DMResult result = m_features.readValue(VendorUsage::kVessaCallMute, word)) return result;
        if (word == kAllMuteBits) return mute ? setMOCMute(false) : DM_RESULT_SUCCESS;

        DMResult failure = DM_RESULT_SUCCESS;
        for (const MuteState bit : {MUTE_STATE_FIRST, MUTE_STATE_SECOND}) {
            // Each mute has a field of two bits. A field whose upper bit is set, or that is already as
            // wanted, is left alone.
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
        const bool current = readFlag(VendorUsage::kMOCMute);
        {
            const std::lock_guard lock(m_mocMuteMutex);
            const Platform::TimePoint now = Platform::now();
            if (now - m_lastMOCMute < kMOCMuteInterval) return DM_RESULT_SUCCESS;
            m_lastMOCMute = now;
        }
        if (on == current) return DM_RESULT_SUCCESS;
        // The flag is written back as the device has it. It is the mute switch that changes the state.
        m_features.writeButton(VendorUsage::kMOCMute, current);
        return SendOCMuteSwitch();
    });
}

// ---- Hook and keys

bool VessaCommand::IsMOCDeviceHookEnabled() const {
    return m_attributes && m_attributes->HasBtnUsage(VendorUsage::kDeviceHookEnabled, ReportTypeFeature) &&
           readFlag(VendorUsage::kDeviceHookEnabled);
}

DMResult VessaCommand::Hook(bool offHook) {
    FUNCLOG;
    return DM_xcptnet([&] {
        const std::lock_guard lock(m_commandMutex);
        const DMResult result = m_features.writeButton(VendorUsage::kMOCHook, offHook);
        Platform::sleepFor(kHookDelay);
        if (result != DM_RESULT_SUCCESS) return result;
        return IsMOCDeviceHookEnabled() ? DM_RESULT_NOT_SUPPORTED : pulse(VendorUsage::kHookSwitch);
    });
}

DMResult VessaCommand::ForceHook(bool offHook) {
    FUNCLOG;
    return DM_xcptnet([&] {
        const std::lock_guard lock(m_commandMutex);
        const DMResult result = m_features.writeButton(VendorUsage::kMOCHook, offHook);
        return result == DM_RESULT_SUCCESS ? pulse(VendorUsage::kHookSwitch) : result;
    });
}

DMResult VessaCommand::Flash() {
    FUNCLOG;
    return DM_xcptnet([&] { return pulse(VendorUsage::kFlashKey); });
}

DMResult VessaCommand::Reject() {
    FUNCLOG;
    if (!m_attributes) return DM_RESULT_FAIL;
    if (!m_attributes->HasBtnUsage(VendorUsage::kRejectKey, ReportTypeOutput)) return DM_RESULT_NOT_SUPPORTED;
    return DM_xcptnet([&] { return pulse(VendorUsage::kRejectKey); });
}

// ---- Flags

// clang-format off
bool VessaCommand::getMOCHook() const               { FUNCLOG; return readFlag(VendorUsage::kMOCHook); }
DMResult VessaCommand::setMOCHook(bool on)          { FUNCLOG; return writeButton(VendorUsage::kMOCHook, on); }
bool VessaCommand::getMOCMute() const               { FUNCLOG; return readFlag(VendorUsage::kMOCMute); }
bool VessaCommand::getMOCRing() const               { FUNCLOG; return readFlag(VendorUsage::kMOCRing); }
DMResult VessaCommand::setMOCRing(bool on)          { FUNCLOG; return writeButton(VendorUsage::kMOCRing, on); }
bool VessaCommand::getMOCSpeaker() const            { FUNCLOG; return readFlag(VendorUsage::kMOCSpeaker); }
DMResult VessaCommand::setMOCSpeaker(bool on)       { FUNCLOG; return writeButton(VendorUsage::kMOCSpeaker, on); }
bool VessaCommand::getMOCOnLine() const             { FUNCLOG; return readFlag(VendorUsage::kMOCOnLine); }
DMResult VessaCommand::setMOCOnLine(bool on)        { FUNCLOG; return writeButton(VendorUsage::kMOCOnLine, on); }
bool VessaCommand::getMOCHookDropped() const        { FUNCLOG; return readFlag(VendorUsage::kMOCHookDropped); }
DMResult VessaCommand::setMOCHookDropped(bool on)   { FUNCLOG; return writeButton(VendorUsage::kMOCHookDropped, on); }
bool VessaCommand::getMOCHookPending() const        { FUNCLOG; return readFlag(VendorUsage::kMOCHookPending); }
DMResult VessaCommand::setMOCHookPending(bool on)   { FUNCLOG; return writeButton(VendorUsage::kMOCHookPending, on); }
bool VessaCommand::getMOCWindowsSpeaker() const     { FUNCLOG; return readFlag(VendorUsage::kWindowsSpeaker); }
bool VessaCommand::getMOCWindowsMicrophone() const  { FUNCLOG; return readFlag(VendorUsage::kWindowsMicrophone); }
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
            return getInputUsage(VendorUsage::kPSTNLink, active);
        case LINE_TYPE_VOIP:
            return getInputUsage(VendorUsage::kVOIPLink, active);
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
