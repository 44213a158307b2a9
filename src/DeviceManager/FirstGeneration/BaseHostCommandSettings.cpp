#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/Usages.h"

#include <algorithm>
#include <iterator>
#include <type_traits>

/// Two bits of a feature value.
struct PackedSetting {
    uint16_t usage;
    int shift;
    uint32_t kept; ///< the mask of the bits that a write keeps
    bool checked;  ///< whether a read fails for a number that the enumeration lacks
};

namespace {

struct Line {
    uint16_t toneControl;
    uint32_t wideBand; ///< the lower one of the line's two bits in the bandwidth value
};

// clang-format off
constexpr Line kLines[] = { // by LineType
    {VendorUsage::kPSTNToneControl, 0x01},
    {VendorUsage::kVOIPToneControl, 0x04},
    {VendorUsage::kPSTNToneControl, 0x10},
};

constexpr PackedSetting kPSTNRing         = {VendorUsage::kRingTones, 0, 0x0FC, false};
constexpr PackedSetting kVOIPRing         = {VendorUsage::kRingTones, 2, 0x0F3, true};
constexpr PackedSetting kMobileRing       = {VendorUsage::kRingTones, 4, 0x0CF, true};
constexpr PackedSetting kMuteTone         = {VendorUsage::kRingTones, 6, 0x03F, false};
constexpr PackedSetting kToneVolume       = {VendorUsage::kVolumes, 0, 0x3FC, true};
constexpr PackedSetting kPSTNRingVolume   = {VendorUsage::kVolumes, 2, 0x3F3, true};
constexpr PackedSetting kVOIPRingVolume   = {VendorUsage::kVolumes, 4, 0x3CF, true};
constexpr PackedSetting kMuteToneVolume   = {VendorUsage::kVolumes, 6, 0x33F, true};
constexpr PackedSetting kMobileRingVolume = {VendorUsage::kVolumes, 8, 0x0FF, true};
constexpr PackedSetting kAudioLimit       = {VendorUsage::kHearingProtection, 2, 0x0F3, false};
constexpr PackedSetting kTWAPeriod        = {VendorUsage::kHearingProtection, 4, 0x00F, false}; // three bits, read by getTWAPeriod
// clang-format on

constexpr HeadsetType kTurnableHeadsets[] = {
    HEADSET_TYPE_TAVRIN_480,       HEADSET_TYPE_TAVRIN_LITE,          HEADSET_TYPE_TAVRIN_4804MM,
    HEADSET_TYPE_TAVRIN_LITE_4MM,  HEADSET_TYPE_TAVRIN_480ROM,        HEADSET_TYPE_TAVRIN_LITE_480ROM,
    HEADSET_TYPE_TAVRIN_4MM480ROM, HEADSET_TYPE_TAVRIN_LITE_4MM480ROM};

/// Returns the feature's bit in the hearing-protection value, which also holds the audio limit and the period
/// of the time-weighted average.
uint32_t protectionFlag(FeatureType feature) {
    return feature == FEATURE_TYPE_G616 ? 0x02 : 0x01;
}

const Line* findLine(LineType line) {
    return line >= LINE_TYPE_PSTN && line <= LINE_TYPE_MOBILE ? &kLines[line] : nullptr;
}

} // namespace

template <typename E>
DMResult BaseHostCommand::readPacked(const PackedSetting& setting, E& value) const {
    return DM_xcptnet([&] {
        uint32_t all = 0;
        const DMResult result = getFeatureValue(setting.usage, all);
        const int bits = (all >> setting.shift) & 3;
        if (setting.checked) return IntToEnum(bits, value) ? result : DM_RESULT_FAIL;
        if (result == DM_RESULT_SUCCESS) value = static_cast<E>(bits);
        return result;
    });
}

DMResult BaseHostCommand::writePacked(const PackedSetting& setting, int32_t value) {
    const auto change = [&](uint32_t all) {
        return (all & setting.kept) | static_cast<uint32_t>(value) << setting.shift;
    };
    return DM_xcptnet([&] { return m_features.changeValue(setting.usage, change); });
}

template <typename E>
DMResult BaseHostCommand::readEnum(uint16_t usage, E& value) const {
    uint32_t number = 0;
    const DMResult result = getFeatureValue(usage, number);
    return IntToEnum(static_cast<int>(number), value) ? result : DM_RESULT_FAIL;
}

template <typename Value>
DMResult BaseHostCommand::readPlain(uint16_t usage, Value& value, const char* operation) const {
    if (usage == 0) return DM_RESULT_NOT_SUPPORTED;
    if constexpr (std::is_same_v<Value, bool>)
        return readCheckedButton(usage, value, operation);
    else
        return readCheckedValue(usage, value, operation);
}

template <typename Value>
DMResult BaseHostCommand::writePlain(uint16_t usage, Value value, const char* operation) {
    if (usage == 0) return DM_RESULT_NOT_SUPPORTED;
    if constexpr (std::is_same_v<Value, bool>)
        return writeCheckedButton(usage, value, operation);
    else
        return writeCheckedValue(usage, value, operation);
}

// clang-format off
// ---- The plain settings of DeviceSettingList.inc

#define PLAIN_SETTING(id, ID, name, group, Type, code, usage, Operation) \
DMResult BaseHostCommand::get##Operation(Type& value) const { return readPlain(usage, value, __PRETTY_FUNCTION__); } \
DMResult BaseHostCommand::set##Operation(Type value)        { return writePlain(usage, value, __PRETTY_FUNCTION__); }
#include "Api/Settings/DeviceSettingList.inc"

// ---- One usage, or some bits of one

DMResult BaseHostCommand::getVOIPRing(eDeviceRingTone& value) const           { FUNCLOG; value = {}; return readPacked(kVOIPRing, value); }
DMResult BaseHostCommand::setVOIPRing(eDeviceRingTone value)                  { FUNCLOG; return writePacked(kVOIPRing, value); }
DMResult BaseHostCommand::getPSTNRing(eDeviceRingTone& value) const           { FUNCLOG; value = {}; return readPacked(kPSTNRing, value); }
DMResult BaseHostCommand::setPSTNRing(eDeviceRingTone value)                  { FUNCLOG; return writePacked(kPSTNRing, value); }
DMResult BaseHostCommand::getMobileRing(eDeviceRingTone& value) const         { FUNCLOG; value = {}; return readPacked(kMobileRing, value); }
DMResult BaseHostCommand::setMobileRing(eDeviceRingTone value)                { FUNCLOG; return writePacked(kMobileRing, value); }
DMResult BaseHostCommand::getMuteTone(eDeviceRingTone& value) const           { FUNCLOG; return readPacked(kMuteTone, value); }
DMResult BaseHostCommand::setMuteTone(eDeviceRingTone value)                  { FUNCLOG; return writePacked(kMuteTone, value); }
DMResult BaseHostCommand::getVOIPRingVolume(VolumeLevel& value) const         { FUNCLOG; value = {}; return readPacked(kVOIPRingVolume, value); }
DMResult BaseHostCommand::setVOIPRingVolume(VolumeLevel value)                { FUNCLOG; return writePacked(kVOIPRingVolume, value); }
DMResult BaseHostCommand::getPSTNRingVolume(VolumeLevel& value) const         { FUNCLOG; value = {}; return readPacked(kPSTNRingVolume, value); }
DMResult BaseHostCommand::setPSTNRingVolume(VolumeLevel value)                { FUNCLOG; return writePacked(kPSTNRingVolume, value); }
DMResult BaseHostCommand::getMobileRingVolume(VolumeLevel& value) const       { FUNCLOG; return readPacked(kMobileRingVolume, value); }
DMResult BaseHostCommand::setMobileRingVolume(VolumeLevel value)              { FUNCLOG; return writePacked(kMobileRingVolume, value); }
DMResult BaseHostCommand::getToneVolume(VolumeLevel& value) const             { FUNCLOG; return readPacked(kToneVolume, value); }
DMResult BaseHostCommand::setToneVolume(VolumeLevel value)                    { FUNCLOG; return writePacked(kToneVolume, value); }
DMResult BaseHostCommand::getMuteToneVolume(VolumeLevel& value) const         { FUNCLOG; return readPacked(kMuteToneVolume, value); }
DMResult BaseHostCommand::setMuteToneVolume(VolumeLevel value)                { FUNCLOG; return writePacked(kMuteToneVolume, value); }

DMResult BaseHostCommand::getActiveCallRing(ActiveCallRing& value) const      { FUNCLOG; return DM_xcptnet([&] { return readEnum(VendorUsage::kActiveCallRing, value); }); }
DMResult BaseHostCommand::setActiveCallRing(ActiveCallRing value)             { FUNCLOG; return writeValue(VendorUsage::kActiveCallRing, value); }
DMResult BaseHostCommand::getPowerMode(PowerLevel& value) const               { FUNCLOG; return DM_xcptnet([&] { return readEnum(VendorUsage::kPowerMode, value); }); }
DMResult BaseHostCommand::setPowerMode(PowerLevel value)                      { FUNCLOG; return writeValue(VendorUsage::kPowerMode, value); }

DMResult BaseHostCommand::getOTAEnabled(bool& on) const                       { FUNCLOG; return readButton(VendorUsage::kOTA, on); }
DMResult BaseHostCommand::setOTAEnabled(bool on)                              { FUNCLOG; return writeButton(VendorUsage::kOTA, on); }
DMResult BaseHostCommand::getDeskrestEnabled(bool& on) const                  { FUNCLOG; return readButton(VendorUsage::kDeskrest, on); }
DMResult BaseHostCommand::setDeskrestEnabled(bool on)                         { FUNCLOG; return writeButton(VendorUsage::kDeskrest, on); }
DMResult BaseHostCommand::isPasswordProtected(bool& on) const                 { FUNCLOG; return readButton(VendorUsage::kPasswordProtected, on); }
DMResult BaseHostCommand::getBTInterfaceEnabled(bool& on) const               { FUNCLOG; return readButton(VendorUsage::kBTInterface, on); }
DMResult BaseHostCommand::setBTInterfaceEnabled(bool on)                      { FUNCLOG; return writeButton(VendorUsage::kBTInterface, on); }
DMResult BaseHostCommand::getBTAutoConnectEnabled(bool& on) const             { FUNCLOG; return readButton(VendorUsage::kBTAutoConnect, on); }
DMResult BaseHostCommand::setBTAutoConnectEnabled(bool on)                    { FUNCLOG; return writeButton(VendorUsage::kBTAutoConnect, on); }
DMResult BaseHostCommand::getA2DPEnabled(bool& on) const                      { FUNCLOG; return readButton(VendorUsage::kA2DP, on); }
DMResult BaseHostCommand::setA2DPEnabled(bool on)                             { FUNCLOG; return writeButton(VendorUsage::kA2DP, on); }
DMResult BaseHostCommand::getAudioSensing(bool& on) const                     { FUNCLOG; return readButton(VendorUsage::kAudioSensing, on); }
DMResult BaseHostCommand::setAudioSensing(bool on)                            { FUNCLOG; return writeButton(VendorUsage::kAudioSensing, on); }
DMResult BaseHostCommand::getDialToneActive(bool& on) const                   { FUNCLOG; return readButton(VendorUsage::kDialToneActive, on); }

// ---- Settings that first check whether the device declares the usage

DMResult BaseHostCommand::getACLPollingEnabled(bool& on) const                { FUNCLOG; return readCheckedButton(VendorUsage::kACLPolling, on, __PRETTY_FUNCTION__); }
DMResult BaseHostCommand::setACLPollingEnabled(bool on)                       { FUNCLOG; return writeCheckedButton(VendorUsage::kACLPolling, on, __PRETTY_FUNCTION__); }
DMResult BaseHostCommand::getBTVoiceCommandEnabled(bool& on) const            { FUNCLOG; return readCheckedButton(VendorUsage::kBTVoiceCommand, on, __PRETTY_FUNCTION__); }
DMResult BaseHostCommand::setBTVoiceCommandEnabled(bool on)                   { FUNCLOG; return writeCheckedButton(VendorUsage::kBTVoiceCommand, on, __PRETTY_FUNCTION__); }
DMResult BaseHostCommand::getMuteTone(MuteTone& value) const                  { FUNCLOG; value = {}; return readCheckedValue(VendorUsage::kMuteTone, value, __PRETTY_FUNCTION__); }
DMResult BaseHostCommand::setMuteTone(MuteTone value)                         { FUNCLOG; return writeCheckedValue(VendorUsage::kMuteTone, value, __PRETTY_FUNCTION__); }
DMResult BaseHostCommand::getVolumeTone(VolumeTone& value) const              { FUNCLOG; value = {}; return readCheckedValue(VendorUsage::kVolumeTone, value, __PRETTY_FUNCTION__); }
DMResult BaseHostCommand::setVolumeTone(VolumeTone value)                     { FUNCLOG; return writeCheckedValue(VendorUsage::kVolumeTone, value, __PRETTY_FUNCTION__); }
DMResult BaseHostCommand::getMuteReminder(MuteReminder& value) const          { FUNCLOG; value = {}; return readCheckedValue(VendorUsage::kMuteReminder, value, __PRETTY_FUNCTION__); }
DMResult BaseHostCommand::setMuteReminder(MuteReminder value)                 { FUNCLOG; return writeCheckedValue(VendorUsage::kMuteReminder, value, __PRETTY_FUNCTION__); }
DMResult BaseHostCommand::getVoiceMuteReminder(VoiceMuteReminder& value) const { FUNCLOG; value = {}; return readCheckedValue(VendorUsage::kVoiceMuteReminder, value, __PRETTY_FUNCTION__); }
DMResult BaseHostCommand::setVoiceMuteReminder(VoiceMuteReminder value)       { FUNCLOG; return writeCheckedValue(VendorUsage::kVoiceMuteReminder, value, __PRETTY_FUNCTION__); }
DMResult BaseHostCommand::getMuteReminderInterval(uint16_t& value) const      { FUNCLOG; return readCheckedValue(VendorUsage::kMuteReminderInterval, value, __PRETTY_FUNCTION__); }
DMResult BaseHostCommand::setMuteReminderInterval(uint16_t value)             { FUNCLOG; return writeCheckedValue(VendorUsage::kMuteReminderInterval, value, __PRETTY_FUNCTION__); }
DMResult BaseHostCommand::getModelID(int32_t& id) const                       { FUNCLOG; id = 0; return readCheckedValue(VendorUsage::kModelId, id, __PRETTY_FUNCTION__); }
DMResult BaseHostCommand::getPhoneLine(LineType& value) const                 { FUNCLOG; return readCheckedValue(VendorUsage::kPhoneLine, value, __PRETTY_FUNCTION__); }

// ---- Per line

DMResult BaseHostCommand::getVOIPBandwidth(AudioBandwidth& value) const       { FUNCLOG; return DM_xcptnet([&] { return getAudioBandwidth(LINE_TYPE_VOIP, value); }); }
DMResult BaseHostCommand::setVOIPBandwidth(AudioBandwidth value)              { FUNCLOG; return DM_xcptnet([&] { return setAudioBandwidth(LINE_TYPE_VOIP, value); }); }
DMResult BaseHostCommand::getPSTNBandwidth(AudioBandwidth& value) const       { FUNCLOG; return DM_xcptnet([&] { return getAudioBandwidth(LINE_TYPE_PSTN, value); }); }
DMResult BaseHostCommand::setPSTNBandwidth(AudioBandwidth value)              { FUNCLOG; return DM_xcptnet([&] { return setAudioBandwidth(LINE_TYPE_PSTN, value); }); }
DMResult BaseHostCommand::getMobileBandwidth(AudioBandwidth& value) const     { FUNCLOG; return DM_xcptnet([&] { return getAudioBandwidth(LINE_TYPE_MOBILE, value); }); }
DMResult BaseHostCommand::setMobileBandwidth(AudioBandwidth value)            { FUNCLOG; return DM_xcptnet([&] { return setAudioBandwidth(LINE_TYPE_MOBILE, value); }); }
DMResult BaseHostCommand::getVOIPToneControl(ToneLevel& value) const          { FUNCLOG; return DM_xcptnet([&] { return getToneControl(LINE_TYPE_VOIP, value); }); }
DMResult BaseHostCommand::setVOIPToneControl(ToneLevel value)                 { FUNCLOG; return DM_xcptnet([&] { return setToneControl(LINE_TYPE_VOIP, value); }); }
DMResult BaseHostCommand::getPSTNToneControl(ToneLevel& value) const          { FUNCLOG; return DM_xcptnet([&] { return getToneControl(LINE_TYPE_PSTN, value); }); }
DMResult BaseHostCommand::setPSTNToneControl(ToneLevel value)                 { FUNCLOG; return DM_xcptnet([&] { return setToneControl(LINE_TYPE_PSTN, value); }); }

// ---- Not in the first generation, but families may have them

DMResult BaseHostCommand::getDECTMode(bool&) const                 { FUNCLOG; return DM_RESULT_NOT_SUPPORTED; }
DMResult BaseHostCommand::getAutoTransfer(SensorControl&) const    { FUNCLOG; return DM_RESULT_NOT_SUPPORTED; }
DMResult BaseHostCommand::setAutoTransfer(SensorControl)           { FUNCLOG; return DM_RESULT_NOT_SUPPORTED; }
DMResult BaseHostCommand::getAutoDisconnect(SensorControl&) const  { FUNCLOG; return DM_RESULT_NOT_SUPPORTED; }
DMResult BaseHostCommand::setAutoDisconnect(SensorControl)         { FUNCLOG; return DM_RESULT_NOT_SUPPORTED; }
DMResult BaseHostCommand::getAutoReject(SensorControl&) const      { FUNCLOG; return DM_RESULT_NOT_SUPPORTED; }
DMResult BaseHostCommand::setAutoReject(SensorControl)             { FUNCLOG; return DM_RESULT_NOT_SUPPORTED; }
DMResult BaseHostCommand::getLockHookswitch(SensorControl&) const  { FUNCLOG; return DM_RESULT_NOT_SUPPORTED; }
DMResult BaseHostCommand::setLockHookswitch(SensorControl)         { FUNCLOG; return DM_RESULT_NOT_SUPPORTED; }
DMResult BaseHostCommand::getAutoPause(SensorControl&) const       { FUNCLOG; return DM_RESULT_NOT_SUPPORTED; }
DMResult BaseHostCommand::setAutoPause(SensorControl)              { FUNCLOG; return DM_RESULT_NOT_SUPPORTED; }
DMResult BaseHostCommand::getVoicePrompt(SensorControl&) const     { FUNCLOG; return DM_RESULT_NOT_SUPPORTED; }
DMResult BaseHostCommand::setVoicePrompt(SensorControl)            { FUNCLOG; return DM_RESULT_NOT_SUPPORTED; }

// clang-format on

// ---- Settings with rules of their own

DMResult BaseHostCommand::getAudioBandwidth(LineType line, AudioBandwidth& bandwidth) const {
    FUNCLOG;
    const Line* const found = findLine(line);
    return found ? readBandwidth(found->wideBand, bandwidth) : DM_RESULT_ILLEGAL_ARGUMENT;
}

DMResult BaseHostCommand::readBandwidth(uint32_t wideBandFlag, AudioBandwidth& bandwidth) const {
    uint32_t flags = 0;
    if (const DMResult result = getFeatureValue(VendorUsage::kBandwidth, flags)) return result;
    bandwidth = flags & wideBandFlag ? AUDIO_BANDWIDTH_WIDE_BAND : AUDIO_BANDWIDTH_NARROW_BAND;
    return DM_RESULT_SUCCESS;
}

DMResult BaseHostCommand::setAudioBandwidth(LineType line, AudioBandwidth bandwidth) {
    FUNCLOG;
    const Line* const found = findLine(line);
    if (!found) return DM_RESULT_ILLEGAL_ARGUMENT;
    return m_features.changeValue(VendorUsage::kBandwidth, [&](uint32_t flags) {
        return bandwidth == AUDIO_BANDWIDTH_WIDE_BAND ? flags | found->wideBand
                                                      : flags & ~(3 * found->wideBand);
    });
}

DMResult BaseHostCommand::getProtection(FeatureType feature, bool& on) const {
    on = false;
    if (!hasValue(kAudioLimit.usage, ReportTypeFeature) || !isSupported(feature))
        return DM_RESULT_NOT_SUPPORTED;
    return DM_xcptnet([&] {
        uint32_t all = 0;
        const DMResult result = getFeatureValue(kAudioLimit.usage, all);
        on = (all & protectionFlag(feature)) != 0;
        return result;
    });
}

DMResult BaseHostCommand::setProtection(FeatureType feature, bool on) {
    const uint32_t flag = protectionFlag(feature);
    const auto change = [&](uint32_t all) { return on ? all | flag : all & (0xFF ^ flag); };
    return DM_xcptnet([&] { return m_features.changeValue(kAudioLimit.usage, change); });
}

DMResult BaseHostCommand::changeValueOr(DMResult unread, uint16_t usage,
                                        const std::function<uint32_t(uint32_t)>& change) {
    return DM_xcptnet([&] {
        bool wasRead = false;
        const DMResult result = m_features.changeValue(usage, [&](uint32_t value) {
            wasRead = true;
            return change(value);
        });
        return wasRead ? result : unread;
    });
}

DMResult BaseHostCommand::getToneControl(LineType line, ToneLevel& level) const {
    FUNCLOG;
    const Line* const found = findLine(line);
    return found ? readEnum(found->toneControl, level) : DM_RESULT_ILLEGAL_ARGUMENT;
}

DMResult BaseHostCommand::setToneControl(LineType line, ToneLevel level) {
    FUNCLOG;
    const Line* const found = findLine(line);
    return found ? setFeatureValue(found->toneControl, level) : DM_RESULT_ILLEGAL_ARGUMENT;
}

DMResult BaseHostCommand::setPhoneLine(LineType value) {
    FUNCLOG;
    if (value == kUnknownLine) {
        LOG_ERROR("Unknown value is not supported for phone line");
        return DM_RESULT_ILLEGAL_ARGUMENT;
    }
    return writeCheckedValue(VendorUsage::kPhoneLine, value, __PRETTY_FUNCTION__);
}

DMResult BaseHostCommand::getAudioLimit(AudioLimit& value) const {
    FUNCLOG;
    value = AUDIO_LIMIT_OFF;
    if (!hasValue(kAudioLimit.usage, ReportTypeFeature) || !isSupported(FEATURE_TYPE_AUDIO_LIMITING))
        return DM_RESULT_NOT_SUPPORTED;
    return readPacked(kAudioLimit, value);
}

DMResult BaseHostCommand::setAudioLimit(AudioLimit value) {
    FUNCLOG;
    return writePacked(kAudioLimit, value);
}

DMResult BaseHostCommand::getTWAPeriod(TWAPeriod& value) const {
    FUNCLOG;
    value = TWA_PERIOD_EIGHT_HOURS;
    if (!isSupported(FEATURE_TYPE_TWA_PERIOD) || !hasValue(kTWAPeriod.usage, ReportTypeFeature))
        return DM_RESULT_NOT_SUPPORTED;
    uint32_t all = 0;
    if (const DMResult result = readCheckedNumber(kTWAPeriod.usage, all, __PRETTY_FUNCTION__)) return result;
    const int period = (all >> kTWAPeriod.shift) & 7;
    if (IntToEnum(period, value)) return DM_RESULT_SUCCESS;
    LOG_DEBUG("Unsupported value: %d for TWA period received from device", period);
    return DM_RESULT_FAIL;
}

DMResult BaseHostCommand::setTWAPeriod(TWAPeriod value) {
    FUNCLOG;
    return value == TWA_PERIOD_UNKNOWN ? DM_RESULT_FAIL : writeTWAPeriod(value);
}

DMResult BaseHostCommand::writeTWAPeriod(TWAPeriod value) {
    return writePacked(kTWAPeriod, value);
}

DMResult BaseHostCommand::restoreDefaultSettings() {
    FUNCLOG;
    if (const DMResult result =
            checkButton(VendorUsage::kRestoreDefaults, ReportTypeOutput, __PRETTY_FUNCTION__))
        return result;
    return DM_xcptnet([&] { return sendOnce(VendorUsage::kRestoreDefaults); });
}

bool BaseHostCommand::canRestoreDefaults() {
    return hasButton(VendorUsage::kRestoreDefaults, ReportTypeOutput);
}

DMResult BaseHostCommand::getVolumeControlOrientation(VolumeControlOrientation& value) const {
    FUNCLOG;
    value = VOLUME_CONTROL_ORIENTATION_UNKNOWN; // devices accept an orientation, but do not report it
    HeadsetType type = HEADSET_TYPE_UNKNOWN;
    if (const DMResult result = getHeadsetType(type)) return result;
    const auto end = std::end(kTurnableHeadsets);
    const bool supported = std::find(std::begin(kTurnableHeadsets), end, type) != end &&
                           hasButton(VendorUsage::kVolumeControlLeft, ReportTypeOutput);
    return supported ? DM_RESULT_SUCCESS : DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseHostCommand::setVolumeControlOrientation(VolumeControlOrientation value) {
    FUNCLOG;
    if (static_cast<uint32_t>(value) > VOLUME_CONTROL_ORIENTATION_LEFT) return DM_RESULT_NOT_SUPPORTED;
    return DM_xcptnet([&] {
        return pulseOutput(value == VOLUME_CONTROL_ORIENTATION_RIGHT ? VendorUsage::kVolumeControlRight
                                                                     : VendorUsage::kVolumeControlLeft);
    });
}

DMResult BaseHostCommand::getDialTone(bool& on) const {
    FUNCLOG;
    if (const DMResult result = checkButton(VendorUsage::kDialTone, ReportTypeFeature, __PRETTY_FUNCTION__))
        return result;
    return isConstant(VendorUsage::kDialTone) ? DM_RESULT_NOT_SUPPORTED
                                              : readButton(VendorUsage::kDialTone, on);
}

DMResult BaseHostCommand::setDialTone(bool on) {
    FUNCLOG;
    if (const DMResult result = checkButton(VendorUsage::kDialTone, ReportTypeFeature, __PRETTY_FUNCTION__))
        return result;
    return isConstant(VendorUsage::kDialTone) ? DM_RESULT_NOT_SUPPORTED
                                              : writeButton(VendorUsage::kDialTone, on);
}

DMResult BaseHostCommand::getAnswerOnDon(bool& on) const {
    FUNCLOG;
    return isAnswerOnDonSupported() ? readButton(VendorUsage::kAnswerOnDon, on) : DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseHostCommand::setAnswerOnDon(bool on) {
    FUNCLOG;
    return isAnswerOnDonSupported() ? writeButton(VendorUsage::kAnswerOnDon, on) : DM_RESULT_NOT_SUPPORTED;
}

// ---- HID pipe

DMResult BaseHostCommand::setHIDPipeModeBase(HIDPipeMode mode) {
    FUNCLOG;
    if (!hasValue(VendorUsage::kHidPipeMode, ReportTypeOutput)) return DM_RESULT_FAIL;
    return DM_xcptnet([&] { return setOutputValue(VendorUsage::kHidPipeMode, mode); });
}

DMResult BaseHostCommand::setEnableHIDPipeAckBase(bool on) {
    return hasButton(VendorUsage::kHidPipeAck, ReportTypeFeature) ? writeButton(VendorUsage::kHidPipeAck, on)
                                                                  : DM_RESULT_FAIL;
}

DMResult BaseHostCommand::getEnableHIDPipeAckBase(bool& on) const {
    return readButton(VendorUsage::kHidPipeAck, on);
}
