#include "DeviceManager/SecondGeneration/HostCommand/BaseHostCommand2.h"

#include "Api/Devices/Usages.h"
#include "Base/Trace.h"

#include <algorithm>

// Calls, lines and the headset's state.

using namespace SecondGenerationUsage;

namespace {

constexpr uint16_t kNone = 0;
constexpr uint32_t kMostHeadsets = 4;
constexpr uint32_t kHighestBatteryLevel = 5;

// The numbers that the feature values hold. A line is written the other way round: 1 for active and 2 for
// inactive.
constexpr uint32_t kLineInactive = 1;
constexpr uint32_t kLineActive = 2;
constexpr uint32_t kLineHeld = 1;
constexpr uint32_t kMuteOff = 1;
constexpr uint32_t kMuteOn = 2;
constexpr uint32_t kMuteAlsoOn = 3;

struct Line {
    LineType type;
    uint16_t main;
    uint16_t second; ///< written after `main`
    uint16_t inUse;  ///< where it is declared, the line is active only while it is set
    uint16_t hold;
    LineType partner;
    uint16_t mixWithPartner;
    uint16_t mixWithOther;
};

// clang-format off
constexpr Line kLines[] = {
    {LINE_TYPE_PSTN,   kPSTNLine,   kPSTNLineSecond,   kPSTNLineInUse,   kPSTNHold,   LINE_TYPE_VOIP, kMixPSTNVOIP,   kMixPSTNMobile},
    {LINE_TYPE_VOIP,   kVOIPLine,   kNone,             kNone,            kVOIPHold,   LINE_TYPE_PSTN, kMixPSTNVOIP,   kMixVOIPMobile},
    {LINE_TYPE_MOBILE, kMobileLine, kMobileLineSecond, kMobileLineInUse, kMobileHold, LINE_TYPE_PSTN, kMixPSTNMobile, kMixVOIPMobile},
};

/// Pairs the host's number of a key with the device's, for the keys where they differ.
constexpr std::pair<int, int> kDeviceKeys[] = {{0, 10}, {10, 12}, {25, 17}};
// clang-format on

/// Returns null for an unknown line.
const Line* lineOf(LineType type) {
    const Line* const line = std::ranges::find(kLines, type, &Line::type);
    return line == std::end(kLines) ? nullptr : line;
}

} // namespace

// --- Ring, audio and mute ---------------------------------------------------------------------------------

DMResult BaseHostCommand2::setRing(bool on) {
    FUNCLOG;
    return m_usages.setOutputUsage(kRinger, on);
}

DMResult BaseHostCommand2::getAudioState(AudioState& state) const {
    FUNCLOG;
    state = !isWireless() || getAudioEnabled() ? AUDIO_STATE_MONOON : AUDIO_STATE_MONOOFF;
    return DM_RESULT_SUCCESS;
}

DMResult BaseHostCommand2::setAudioState(AudioState state) {
    FUNCLOG;
    if (!isWireless() || (state != AUDIO_STATE_MONOON && state != AUDIO_STATE_MONOOFF))
        return DM_RESULT_NOT_SUPPORTED;
    return setAudioEnabled(state == AUDIO_STATE_MONOON);
}

bool BaseHostCommand2::getAudioEnabled() const {
    uint32_t link = 0;
    return m_usages.getFeatureValue(kAudioLinkState, link) == DM_RESULT_SUCCESS &&
           link == AUDIO_LINK_STATE_ESTABLISHED;
}

DMResult BaseHostCommand2::setAudioEnabled(bool on) {
    FUNCLOG;
    return m_usages.sendSwitch(kVOIPLine, on);
}

DMResult BaseHostCommand2::getDeviceMuteState(uint32_t& state) const {
    FUNCLOG;
    state = 0;
    if (!m_usages.hasButton(kMute, ReportTypeFeature)) return m_usages.readValue(kMute, state);
    bool muted = false;
    const DMResult result = m_usages.getFeatureUsage(kMute, muted);
    if (muted) state = kMuteOn;
    return result;
}

DMResult BaseHostCommand2::getMute(bool& muted) const {
    FUNCLOG;
    uint32_t state = 0;
    const DMResult result = getDeviceMuteState(state);
    muted = state == kMuteOn || state == kMuteAlsoOn;
    return result;
}

bool BaseHostCommand2::getMuteState() const {
    bool muted = false;
    getMute(muted);
    return muted;
}

DMResult BaseHostCommand2::setHeadsetMute(bool mute) {
    return m_usages.sendValue(kMute, mute ? kMuteOn : kMuteOff);
}

DMResult BaseHostCommand2::SetHeadsetMute(bool mute) {
    FUNCLOG;
    if (!m_usages.hasValue(kMute, ReportTypeOutput)) LOG_DEBUG("Mute Output usage not found!");
    return setHeadsetMute(mute);
}

DMResult BaseHostCommand2::setVOIPCallActive(bool active) {
    FUNCLOG;
    const DMResult result = m_usages.sendButton(kVOIPCallActive, active);
    if (result == DM_RESULT_SUCCESS) m_voipCallActive = active;
    return result;
}

bool BaseHostCommand2::checkCallActive() const {
    FUNCLOG;
    return m_voipCallActive;
}

// --- Lines ------------------------------------------------------------------------------------------------

DMResult BaseHostCommand2::setActiveLink(LineType type, bool active) {
    FUNCLOG;
    const Line* const line = lineOf(type);
    if (!line) return DM_RESULT_NOT_SUPPORTED;
    const DMResult result = m_usages.sendSwitch(line->main, active);
    if (line->second == kNone || !m_usages.hasValue(line->second, ReportTypeOutput)) return result;
    return m_usages.sendSwitch(line->second, active);
}

DMResult BaseHostCommand2::isLineActive(LineType type, bool& active) const {
    FUNCLOG;
    const Line* const line = lineOf(type);
    if (!line) return DM_RESULT_NOT_SUPPORTED;
    if (m_usages.hasButton(line->main, ReportTypeFeature))
        return m_usages.getFeatureUsage(line->main, active);

    uint32_t state = 0;
    if (const DMResult result = m_usages.readValue(line->main, state)) return result;
    bool inUse = true;
    if (line->inUse != kNone && m_usages.hasButton(line->inUse, ReportTypeFeature))
        if (const DMResult result = m_usages.getFeatureUsage(line->inUse, inUse)) return result;
    if (state == kLineActive) active = inUse;
    if (state == kLineInactive) active = false;
    return DM_RESULT_SUCCESS;
}

DMResult BaseHostCommand2::isLineConnected(LineType line, bool& connected) const {
    FUNCLOG;
    if (line == LINE_TYPE_MOBILE)
        return m_usages.readButton(kMobileConnected, connected, DM_RESULT_ILLEGAL_ARGUMENT);
    return lineOf(line) ? DM_RESULT_NOT_SUPPORTED : DM_RESULT_ILLEGAL_ARGUMENT;
}

DMResult BaseHostCommand2::hold(LineType type, bool on) {
    FUNCLOG;
    const Line* const line = lineOf(type);
    return line ? m_usages.sendSwitch(line->hold, on) : DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseHostCommand2::getHoldState(LineType type, bool& held) const {
    FUNCLOG;
    held = false;
    const Line* const line = lineOf(type);
    if (!line) return DM_RESULT_NOT_SUPPORTED;
    if (m_usages.hasButton(line->hold, ReportTypeFeature)) return m_usages.getFeatureUsage(line->hold, held);
    uint32_t state = 0;
    const DMResult result = m_usages.readValue(line->hold, state);
    held = state == kLineHeld;
    return result;
}

DMResult BaseHostCommand2::setInterfaceMixing(LineType first, LineType second, bool on) {
    FUNCLOG;
    const Line* const line = lineOf(first);
    if (!line) return DM_RESULT_NOT_SUPPORTED;
    return m_usages.sendSwitch(second == line->partner ? line->mixWithPartner : line->mixWithOther, on);
}

// --- The headset's state ----------------------------------------------------------------------------------

DMResult BaseHostCommand2::getHeadsetsInConference(uint32_t& count) const {
    FUNCLOG;
    count = 0;
    const DMResult result = m_usages.readValue(kHeadsetsInConference, count);
    if (count > kMostHeadsets) count = 0;
    return result;
}

DMResult BaseHostCommand2::getAudioLinkState(AudioLinkState& state) const {
    FUNCLOG;
    state = AUDIO_LINK_STATE_IDLE;
    uint32_t value = 0;
    if (const DMResult result = m_usages.readValue(kAudioLinkState, value)) return result;
    return IntToEnum(static_cast<int>(value), state) ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
}

DMResult BaseHostCommand2::getAudioLocation(AudioLocation& location) const {
    FUNCLOG;
    bool atHandset = false;
    const DMResult result = m_usages.readButton(kAudioLocation, atHandset);
    location = atHandset ? AUDIO_LOCATION_HANDSET : AUDIO_LOCATION_HEADSET;
    return result;
}

DMResult BaseHostCommand2::isHeadsetDocked(bool& docked) const {
    FUNCLOG;
    bool undocked = false;
    const DMResult result = m_usages.readButton(kDockState, undocked);
    if (result == DM_RESULT_SUCCESS) docked = !undocked;
    return result;
}

DMResult BaseHostCommand2::getBatteryLevel(BatteryLevel& level) const {
    FUNCLOG;
    level = BATTERY_LEVEL_EMPTY;
    if (m_usages.lacksValue(kBatteryLevel, ReportTypeFeature)) return m_wqSettings.getBatteryLevel(level);
    uint32_t value = 0;
    const DMResult result = m_usages.readValue(kBatteryLevel, value);
    level = static_cast<BatteryLevel>(std::min(value, kHighestBatteryLevel));
    return result;
}

DMResult BaseHostCommand2::getMobileCallState(MobileCallState& state) const {
    FUNCLOG;
    uint32_t value = MOBILE_CALL_STATE_IDLE;
    const DMResult result = m_usages.readValue(kMobileCallState, value);
    state = static_cast<MobileCallState>(value);
    return result;
}

// clang-format off
DMResult BaseHostCommand2::getAudioStreaming(bool& on) const      { FUNCLOG; return m_usages.readButton(kAudioStreaming, on); }
DMResult BaseHostCommand2::getHeadsetPlugged(bool& plugged) const { FUNCLOG; return m_usages.readButton(kHeadsetPlugged, plugged); }
DMResult BaseHostCommand2::getBTConnection(bool& connected) const { FUNCLOG; return m_usages.readButton(kMobileConnected, connected); }
DMResult BaseHostCommand2::isVolumeSyncNeeded(bool& needed) const { FUNCLOG; return m_usages.readButton(kVolumeSyncNeeded, needed); }
DMResult BaseHostCommand2::getVolumeLevel(uint32_t& level) const  { FUNCLOG; return m_usages.readValue(kVolumeLevel, level); }
// clang-format on

// --- Keys, and the call state shared with the computer's phone program ------------------------------------

DMResult BaseHostCommand2::setDialedKey(int key) {
    const auto* const row = std::ranges::find(kDeviceKeys, key, &std::pair<int, int>::first);
    return m_usages.sendValue(kDTMFKey, row == std::end(kDeviceKeys) ? key : row->second);
}

DMResult BaseHostCommand2::cacheDialedKey(uint32_t key) {
    FUNCLOG;
    m_dialedKey = key;
    LOG_DEBUG("Key: %u", key);
    return DM_RESULT_SUCCESS;
}

DMResult BaseHostCommand2::retrieveDialedKey(uint32_t& key) {
    FUNCLOG;
    key = m_dialedKey.exchange(kNoKey);
    return DM_RESULT_SUCCESS;
}

DMResult BaseHostCommand2::Flash() {
    FUNCLOG;
    if (!m_usages.hasButton(kFlashKey, ReportTypeOutput)) return DM_RESULT_FAIL;
    const HostCommandUsages::Pulse pulse = m_usages.pulse(kFlashKey);
    if (pulse.pressed != DM_RESULT_SUCCESS) LOG_DEBUG("MOC Flash OUTPUT failed.");
    return pulse.released;
}

DMResult BaseHostCommand2::sendOCMuteSwitch() {
    FUNCLOG;
    if (!m_usages.hasButton(kMuteSwitch, ReportTypeOutput)) return DM_RESULT_SUCCESS;
    return m_usages.pulse(kMuteSwitch).released;
}

DMResult BaseHostCommand2::setMOCHold(bool on) {
    FUNCLOG;
    return isMOCHoldSupported() ? m_usages.setFeatureUsage(kMOCHold, on) : DM_RESULT_NOT_SUPPORTED;
}

// clang-format off
DMResult BaseHostCommand2::Hook(bool offHook)     { FUNCLOG; return m_usages.sendSwitch(kHookSwitch, offHook); }
DMResult BaseHostCommand2::Reject()               { FUNCLOG; return m_usages.pulse(kRejectKey, DM_RESULT_FAIL).released; }
DMResult BaseHostCommand2::CallRedial()           { FUNCLOG; return m_usages.pulse(kRedialKey).released; }
DMResult BaseHostCommand2::setMOCHook(bool on)    { FUNCLOG; return m_usages.setFeatureUsage(kMOCHook, on); }
DMResult BaseHostCommand2::setMOCRing(bool on)    { FUNCLOG; return m_usages.setFeatureUsage(kMOCRing, on); }
DMResult BaseHostCommand2::setMOCSpeaker(bool on) { FUNCLOG; return m_usages.setFeatureUsage(kMOCSpeaker, on); }
DMResult BaseHostCommand2::setMOCOnLine(bool on)  { FUNCLOG; return m_usages.setFeatureUsage(kMOCOnLine, on); }
bool BaseHostCommand2::getMOCHook() const         { FUNCLOG; return m_usages.isSet(kMOCHook); }
bool BaseHostCommand2::getMOCMute() const         { FUNCLOG; return m_usages.isSet(kMOCMute); }
bool BaseHostCommand2::getMOCRing() const         { FUNCLOG; return m_usages.isSet(kMOCRing); }
bool BaseHostCommand2::getMOCSpeaker() const      { FUNCLOG; return m_usages.isSet(kMOCSpeaker); }
bool BaseHostCommand2::getMOCOnLine() const       { FUNCLOG; return m_usages.isSet(kMOCOnLine); }
bool BaseHostCommand2::getMOCHold() const         { FUNCLOG; return m_usages.isSet(kMOCHold); }
bool BaseHostCommand2::isLyncRunning() const      { FUNCLOG; return m_usages.isSet(kLyncRunning); }
// clang-format on
