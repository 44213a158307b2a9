#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

#include "Api/Devices/DevMgrExc.h"
#include "DeviceManager/Common/CallFlags.h"

using namespace std::chrono_literals;

namespace {

constexpr auto kMOCMuteInterval = 1s;

enum CallUsage : uint16_t {
    MOCMute = 0x09,
    MOCHook = 0x17,
    MOCRing = 0x18,
    MOCSpeaker = 0x1E,
    MOCHold = 0x20,
    MOCOnLine = 0x2A,
    LyncRunning = 0x3F,
    AudioEnabled = 0xA1,
    HeadsetMute = 0xB5,
    HookSwitch = 0xD2,
    FlashKey = 0xD9,
    MOCMuteChanged = 0xDA,
    RedialKey = 0xDB,
    RejectKey = 0xDD,
    DeviceHookEnabled = 0xDE,
    ISOData = 0xF2,
    ISORumble = 0xF5,
    ISONull = 0xF6,
    WindowsSpeaker = 0xF8,
};

} // namespace

// ---- Flags that the device keeps

bool BaseHostCommand::readFlag(uint16_t usage) const {
    bool on = false;
    readButton(usage, on);
    return on;
}

bool BaseHostCommand::readInputFlag(uint16_t usage) const {
    return xcptnet(false, [&] {
        bool on = false;
        if (hasInputUsage(usage)) getInputUsage(usage, on);
        return on;
    });
}

// clang-format off
bool BaseHostCommand::getMOCHook() const                { FUNCLOG; return readFlag(MOCHook); }
DMResult BaseHostCommand::setMOCHook(bool on)           { FUNCLOG; return writeButton(MOCHook, on); }
bool BaseHostCommand::getMOCMute() const                { FUNCLOG; return readFlag(MOCMute); }
bool BaseHostCommand::getMOCRing() const                { FUNCLOG; return readFlag(MOCRing); }
DMResult BaseHostCommand::setMOCRing(bool on)           { FUNCLOG; return writeButton(MOCRing, on); }
bool BaseHostCommand::getMOCSpeaker() const             { FUNCLOG; return readFlag(MOCSpeaker); }
DMResult BaseHostCommand::setMOCSpeaker(bool on)        { FUNCLOG; return writeButton(MOCSpeaker, on); }
bool BaseHostCommand::getMOCOnLine() const              { FUNCLOG; return readFlag(MOCOnLine); }
DMResult BaseHostCommand::setMOCOnLine(bool on)         { FUNCLOG; return writeButton(MOCOnLine, on); }
bool BaseHostCommand::getMOCHold() const                { FUNCLOG; return isMOCHoldSupported() && readFlag(MOCHold); }
DMResult BaseHostCommand::setMOCHold(bool on)           { FUNCLOG; return isMOCHoldSupported() ? writeButton(MOCHold, on) : DM_RESULT_NOT_SUPPORTED; }
bool BaseHostCommand::getMOCWindowsSpeaker() const      { FUNCLOG; return readFlag(WindowsSpeaker); }
bool BaseHostCommand::isLyncRunning() const             { FUNCLOG; return readInputFlag(LyncRunning); }
bool BaseHostCommand::getISONull() const                { FUNCLOG; return readInputFlag(ISONull); }
bool BaseHostCommand::getISOData() const                { FUNCLOG; return readInputFlag(ISOData); }
bool BaseHostCommand::getISORumble() const              { FUNCLOG; return readInputFlag(ISORumble); }
// clang-format on

bool BaseHostCommand::hasInputUsage(uint16_t usage) const {
    return hasButton(usage, ReportTypeInput);
}

bool BaseHostCommand::isMOCDeviceHookEnabled() const {
    return hasButton(DeviceHookEnabled, ReportTypeFeature) && readFlag(DeviceHookEnabled);
}

int32_t BaseHostCommand::getMOCStates() const {
    FUNCLOG;
    int32_t states = 0;
    for (const CallFlag& flag : kCallFlags)
        if (readFlag(flag.usage)) states |= flag.state;
    return states;
}

DMResult BaseHostCommand::setMOCMute(bool on) {
    FUNCLOG;
    return DM_xcptnet([&] {
        bool current = false;
        if (const DMResult result = getFeatureUsage(MOCMute, current)) return result;
        {
            std::lock_guard lock(m_mocMuteMutex);
            const Platform::TimePoint now = Platform::now();
            if (now < m_lastMOCMute + kMOCMuteInterval) return DM_RESULT_SUCCESS;
            m_lastMOCMute = now;
        }
        if (on == current) return DM_RESULT_SUCCESS;
        if (const DMResult result = setFeatureUsage(MOCMute, on)) return result;
        return pulseOutput(MOCMuteChanged);
    });
}

// ---- Commands

DMResult BaseHostCommand::Hook(bool offHook) {
    FUNCLOG;
    return DM_xcptnet([&] {
        std::lock_guard lock(m_audioMutex);
        if (const DMResult result = setFeatureUsage(MOCHook, offHook)) return result;
        return isMOCDeviceHookEnabled() ? DM_RESULT_NOT_SUPPORTED : pulseOutput(HookSwitch);
    });
}

DMResult BaseHostCommand::ForceHook(bool offHook) {
    FUNCLOG;
    return DM_xcptnet([&] {
        std::lock_guard lock(m_audioMutex);
        if (const DMResult result = setFeatureUsage(MOCHook, offHook)) return result;
        return pulseOutput(HookSwitch);
    });
}

DMResult BaseHostCommand::Flash() {
    FUNCLOG;
    return DM_xcptnet([&] { return pulseOutput(FlashKey); });
}

DMResult BaseHostCommand::SendDTMFKey(int key) {
    FUNCLOG;
    return setDialedKey(key);
}

DMResult BaseHostCommand::Reject() {
    FUNCLOG;
    if (!hasButton(RejectKey, ReportTypeOutput)) return DM_RESULT_FAIL;
    return DM_xcptnet([&] { return pulseOutput(RejectKey); });
}

DMResult BaseHostCommand::CallRedial() {
    FUNCLOG;
    if (!m_attributes) return DM_RESULT_FAIL;
    if (!hasButton(RedialKey, ReportTypeOutput)) return DM_RESULT_NOT_SUPPORTED;
    return DM_xcptnet([&] { return pulseOutput(RedialKey); });
}

DMResult BaseHostCommand::SetHeadsetMute(bool mute) {
    FUNCLOG;
    if (!hasAttributes(__PRETTY_FUNCTION__)) return DM_RESULT_NOT_SUPPORTED;
    if (hasButton(HeadsetMute, ReportTypeOutput))
        return DM_xcptnet([&] { return setOutputUsage(HeadsetMute, mute); });
    if (hasButton(HeadsetMute, ReportTypeFeature)) return writeButton(HeadsetMute, mute);
    LOG_DEBUG("Mute usage not found!");
    return DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseHostCommand::sendOCMuteSwitch() {
    FUNCLOG;
    return DM_xcptnet([&] { return pulseOutput(MOCMuteChanged); });
}

// ---- Audio

bool BaseHostCommand::isCorded() const {
    FUNCLOG;
    const int32_t product = productId();
    if (product < 0) return false;
    if (product == 0xC034 || (product >= 0xAA00 && product <= 0xAA15) ||
        (product >= 0xAA18 && product <= 0xAA1B))
        return true;
    return !isWireless();
}

bool BaseHostCommand::isWireless() const {
    FUNCLOG;
    return hasAttributes(__PRETTY_FUNCTION__) &&
           (hasButton(AudioEnabled, ReportTypeFeature) || hasButton(AudioEnabled, ReportTypeOutput));
}

bool BaseHostCommand::getAudioEnabled() const {
    FUNCLOG;
    if (!hasAttributes(__PRETTY_FUNCTION__)) return false;
    return !hasButton(AudioEnabled, ReportTypeFeature) || readFlag(AudioEnabled);
}

DMResult BaseHostCommand::setAudioEnabled(bool on) {
    FUNCLOG;
    if (isCorded()) return DM_RESULT_NOT_SUPPORTED;
    std::lock_guard lock(m_audioMutex);
    return hasButton(AudioEnabled, ReportTypeFeature) ? writeButton(AudioEnabled, on)
                                                      : DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseHostCommand::writeAudioState(AudioState state) {
    if (state != AUDIO_STATE_MONOON && state != AUDIO_STATE_MONOOFF) return DM_RESULT_NOT_SUPPORTED;
    return DM_xcptnet([&] { return setOutputUsage(AudioEnabled, state == AUDIO_STATE_MONOON); });
}
