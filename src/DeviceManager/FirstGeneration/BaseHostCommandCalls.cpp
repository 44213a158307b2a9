#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/ProductIds.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/CallFlags.h"

#include <chrono>

using namespace std::chrono_literals;

namespace {

constexpr auto kMOCMuteInterval = 1s;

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
bool BaseHostCommand::getMOCHook() const                { FUNCLOG; return readFlag(VendorUsage::kMOCHook); }
DMResult BaseHostCommand::setMOCHook(bool on)           { FUNCLOG; return writeButton(VendorUsage::kMOCHook, on); }
bool BaseHostCommand::getMOCMute() const                { FUNCLOG; return readFlag(VendorUsage::kMOCMute); }
bool BaseHostCommand::getMOCRing() const                { FUNCLOG; return readFlag(VendorUsage::kMOCRing); }
DMResult BaseHostCommand::setMOCRing(bool on)           { FUNCLOG; return writeButton(VendorUsage::kMOCRing, on); }
bool BaseHostCommand::getMOCSpeaker() const             { FUNCLOG; return readFlag(VendorUsage::kMOCSpeaker); }
DMResult BaseHostCommand::setMOCSpeaker(bool on)        { FUNCLOG; return writeButton(VendorUsage::kMOCSpeaker, on); }
bool BaseHostCommand::getMOCOnLine() const              { FUNCLOG; return readFlag(VendorUsage::kMOCOnLine); }
DMResult BaseHostCommand::setMOCOnLine(bool on)         { FUNCLOG; return writeButton(VendorUsage::kMOCOnLine, on); }
bool BaseHostCommand::getMOCHold() const                { FUNCLOG; return isMOCHoldSupported() && readFlag(VendorUsage::kMOCHold); }
DMResult BaseHostCommand::setMOCHold(bool on)           { FUNCLOG; return isMOCHoldSupported() ? writeButton(VendorUsage::kMOCHold, on) : DM_RESULT_NOT_SUPPORTED; }
bool BaseHostCommand::getMOCWindowsSpeaker() const      { FUNCLOG; return readFlag(VendorUsage::kWindowsSpeaker); }
bool BaseHostCommand::isLyncRunning() const             { FUNCLOG; return readInputFlag(VendorUsage::kLyncRunning); }
bool BaseHostCommand::getISONull() const                { FUNCLOG; return readInputFlag(VendorUsage::kISONull); }
bool BaseHostCommand::getISOData() const                { FUNCLOG; return readInputFlag(VendorUsage::kISOData); }
bool BaseHostCommand::getISORumble() const              { FUNCLOG; return readInputFlag(VendorUsage::kISORumble); }
// clang-format on

bool BaseHostCommand::hasInputUsage(uint16_t usage) const {
    return hasButton(usage, ReportTypeInput);
}

bool BaseHostCommand::isMOCDeviceHookEnabled() const {
    return hasButton(VendorUsage::kDeviceHookEnabled, ReportTypeFeature) &&
           readFlag(VendorUsage::kDeviceHookEnabled);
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
        if (const DMResult result = getFeatureUsage(VendorUsage::kMOCMute, current)) return result;
        {
            std::lock_guard lock(m_mocMuteMutex);
            const Platform::TimePoint now = Platform::now();
            if (now < m_lastMOCMute + kMOCMuteInterval) return DM_RESULT_SUCCESS;
            m_lastMOCMute = now;
        }
        if (on == current) return DM_RESULT_SUCCESS;
        if (const DMResult result = setFeatureUsage(VendorUsage::kMOCMute, on)) return result;
        return pulseOutput(VendorUsage::kMOCMuteChanged);
    });
}

// ---- Commands

DMResult BaseHostCommand::Hook(bool offHook) {
    FUNCLOG;
    return DM_xcptnet([&] {
        std::lock_guard lock(m_audioMutex);
        if (const DMResult result = setFeatureUsage(VendorUsage::kMOCHook, offHook)) return result;
        return isMOCDeviceHookEnabled() ? DM_RESULT_NOT_SUPPORTED : pulseOutput(VendorUsage::kHookSwitch);
    });
}

DMResult BaseHostCommand::ForceHook(bool offHook) {
    FUNCLOG;
    return DM_xcptnet([&] {
        std::lock_guard lock(m_audioMutex);
        if (const DMResult result = setFeatureUsage(VendorUsage::kMOCHook, offHook)) return result;
        return pulseOutput(VendorUsage::kHookSwitch);
    });
}

DMResult BaseHostCommand::Flash() {
    FUNCLOG;
    return DM_xcptnet([&] { return pulseOutput(VendorUsage::kFlashKey); });
}

DMResult BaseHostCommand::SendDTMFKey(int key) {
    FUNCLOG;
    return setDialedKey(key);
}

DMResult BaseHostCommand::Reject() {
    FUNCLOG;
    if (!hasButton(VendorUsage::kRejectKey, ReportTypeOutput)) return DM_RESULT_FAIL;
    return DM_xcptnet([&] { return pulseOutput(VendorUsage::kRejectKey); });
}

DMResult BaseHostCommand::CallRedial() {
    FUNCLOG;
    if (!m_attributes) return DM_RESULT_FAIL;
    if (!hasButton(VendorUsage::kRedialKey, ReportTypeOutput)) return DM_RESULT_NOT_SUPPORTED;
    return DM_xcptnet([&] { return pulseOutput(VendorUsage::kRedialKey); });
}

DMResult BaseHostCommand::SetHeadsetMute(bool mute) {
    FUNCLOG;
    if (!hasAttributes(__PRETTY_FUNCTION__)) return DM_RESULT_NOT_SUPPORTED;
    if (hasButton(VendorUsage::kMute, ReportTypeOutput))
        return DM_xcptnet([&] { return setOutputUsage(VendorUsage::kMute, mute); });
    if (hasButton(VendorUsage::kMute, ReportTypeFeature)) return writeButton(VendorUsage::kMute, mute);
    LOG_DEBUG("Mute usage not found!");
    return DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseHostCommand::sendOCMuteSwitch() {
    FUNCLOG;
    return DM_xcptnet([&] { return pulseOutput(VendorUsage::kMOCMuteChanged); });
}

// ---- Audio

bool BaseHostCommand::isCorded() const {
    FUNCLOG;
    const int32_t product = productId();
    if (product < 0) return false;
    if (isIn(ProductSet::kAlwaysCorded, product)) return true;
    return !isWireless();
}

bool BaseHostCommand::isWireless() const {
    FUNCLOG;
    return hasAttributes(__PRETTY_FUNCTION__) && (hasButton(VendorUsage::kAudioLink, ReportTypeFeature) ||
                                                  hasButton(VendorUsage::kAudioLink, ReportTypeOutput));
}

bool BaseHostCommand::getAudioEnabled() const {
    FUNCLOG;
    if (!hasAttributes(__PRETTY_FUNCTION__)) return false;
    bool on = true;
    if (!hasButton(VendorUsage::kAudioLink, ReportTypeFeature)) return on;
    const DMResult result = getFeatureUsage(VendorUsage::kAudioLink, on);
    // A link that could not be read would be taken for a closed one.
    if (result != DM_RESULT_SUCCESS) throw DevMgrExc(result, "Reading the audio link failed");
    return on;
}

DMResult BaseHostCommand::setAudioEnabled(bool on) {
    FUNCLOG;
    if (isCorded()) return DM_RESULT_NOT_SUPPORTED;
    std::lock_guard lock(m_audioMutex);
    if (!hasButton(VendorUsage::kAudioLink, ReportTypeFeature)) return DM_RESULT_NOT_SUPPORTED;
    const DMResult result = writeButton(VendorUsage::kAudioLink, on);
    if (result == DM_RESULT_SUCCESS) m_mute->lineChanged(LINE_TYPE_VOIP, on);
    return result;
}

DMResult BaseHostCommand::writeAudioState(AudioState state) {
    if (state != AUDIO_STATE_MONOON && state != AUDIO_STATE_MONOOFF) return DM_RESULT_NOT_SUPPORTED;
    return DM_xcptnet([&] { return setOutputUsage(VendorUsage::kAudioLink, state == AUDIO_STATE_MONOON); });
}
