#include "DeviceManager/SecondGeneration/HostCommand/BaseHostCommand2.h"
#include "DeviceManager/SecondGeneration/Settings/MuteAlerts.h"

#include "Api/Devices/ProductIds.h"
#include "Api/Devices/Usages.h"
#include "Base/Trace.h"

#include <algorithm>
#include <cwchar>
#include <optional>

// The settings that a device may offer as usages.

using namespace SecondGenerationUsage;

// --- The rows of UsageSettingList.inc ---------------------------------------------------------------------

namespace {

/// A value for the caller's variable. Without one, the variable stays as it is.
using Value = std::optional<int32_t>;
constexpr Value kKept;

/// How a setting travels in its usage.
struct Coding {
    bool isButton; ///< whether it is a button in the feature report; the output is always a value
    Value (*fromDevice)(int32_t);
    int32_t (*toDevice)(int32_t);
};

constexpr int32_t kIntervalOff = 31;

// clang-format off
constexpr auto same     = [](int32_t n) { return n; };
constexpr auto asRead   = [](int32_t n) { return Value(n); };
constexpr auto onOrOff  = [](int32_t on) { return on ? 1 : 2; };

constexpr Coding kSame       {false, asRead, same};
constexpr Coding kButton     {true,  asRead, onOrOff};
constexpr Coding kNonZero    {false, [](int32_t d) { return Value(d != 0); }, onOrOff};
constexpr Coding kOnlyOne    {false, [](int32_t d) { return Value(d == 1); }, onOrOff};
constexpr Coding kVolumeTone {true,  [](int32_t d) { return Value(d ? VOLUME_TONE_AT_EVERY_LEVEL : VOLUME_TONE_MIN_MAX_ONLY); }, same};
constexpr Coding kFromOne    {false, [](int32_t d) { return Value(static_cast<int32_t>(d - 1u)); },
                                     [](int32_t v) { return static_cast<int32_t>(v + 1u); }};
constexpr Coding kMuteTone   {false, [](int32_t d) { return d >= 1 && d <= 3 ? Value(3 - d) : kKept; },
                                     [](int32_t v) { return v >= 0 && v <= 2 ? 3 - v : 0; }};
constexpr Coding kInterval   {false, [](int32_t d) { return Value(d == kIntervalOff ? 0 : d); },
                                     [](int32_t v) { return v == 0 ? kIntervalOff : v; }};
/// The device's numbers are not known, so the result is DM_RESULT_NOT_IMPLEMENTED.
constexpr Coding kUnknown    {false, nullptr, nullptr};
// clang-format on

DMResult readNumber(const HostCommandUsages& usages, uint16_t usage, bool isButton, uint32_t& number) {
    if (!isButton) return usages.readValue(usage, number);
    bool on = false;
    const DMResult result = usages.readButton(usage, on);
    number = on;
    return result;
}

bool isOffered(const HostCommandUsages& usages, uint16_t usage, const Coding& coding) {
    return coding.isButton ? !usages.lacksButton(usage, ReportTypeFeature)
                           : !usages.lacksValue(usage, ReportTypeFeature);
}

template <typename Type>
void assign(Type& variable, Value value) {
    if (value) variable = static_cast<Type>(*value);
}

template <typename Type>
DMResult readSetting(const HostCommandUsages& usages, uint16_t usage, const Coding& coding, Type& value) {
    uint32_t number = 0;
    if (const DMResult result = readNumber(usages, usage, coding.isButton, number)) return result;
    if (!coding.fromDevice) return DM_RESULT_NOT_IMPLEMENTED;
    assign(value, coding.fromDevice(static_cast<int32_t>(number)));
    return DM_RESULT_SUCCESS;
}

DMResult writeSetting(const HostCommandUsages& usages, uint16_t usage, const Coding& coding, int32_t value) {
    if (!usages.hasAttributes()) return DM_RESULT_FAIL;
    return coding.toDevice ? usages.setOutputValue(usage, coding.toDevice(value)) : DM_RESULT_NOT_IMPLEMENTED;
}

/// WQ has no unknown bandwidth.
AudioBandwidth known(AudioBandwidth value) {
    return value == AUDIO_BANDWIDTH_UNKNOWN ? AUDIO_BANDWIDTH_NARROW_BAND : value;
}

} // namespace

// clang-format off
#define GET_WQ(Name)       m_wqSettings.get##Name(value)
#define SET_WQ(Name)       m_wqSettings.set##Name(value)
#define GET_WQ_BAND(Name)  m_wqSettings.get##Name(value)
#define SET_WQ_BAND(Name)  m_wqSettings.set##Name(known(value))
#define GET_ANSWER(result) result
#define SET_ANSWER(result) result

#define USAGE_SETTING(Name, Type, usage, coding, first, otherwise)                 \
    DMResult BaseHostCommand2::get##Name(Type& value) const {                      \
        FUNCLOG;                                                                   \
        assign(value, first);                                                      \
        if (!isOffered(m_usages, usage, coding)) return GET_##otherwise;           \
        return readSetting(m_usages, usage, coding, value);                        \
    }                                                                              \
    DMResult BaseHostCommand2::set##Name(Type value) {                             \
        FUNCLOG;                                                                   \
        if (m_usages.lacksValue(usage, ReportTypeOutput)) return SET_##otherwise;  \
        return writeSetting(m_usages, usage, coding, value);                       \
    }
#include "DeviceManager/SecondGeneration/HostCommand/UsageSettingList.inc"
// clang-format on

// --- Hearing protection: four settings in one value -------------------------------------------------------

namespace {

struct ProtectionField {
    FeatureType feature;
    int shift;
    uint32_t mask; ///< the field's mask before it is shifted
};

// clang-format off
constexpr ProtectionField kAntiStartle {FEATURE_TYPE_ANTI_STARTLE,   0, 0x1};
constexpr ProtectionField kG616        {FEATURE_TYPE_G616,           1, 0x1};
constexpr ProtectionField kAudioLimit  {FEATURE_TYPE_AUDIO_LIMITING, 2, 0x3};
constexpr ProtectionField kTWAPeriod   {FEATURE_TYPE_TWA_PERIOD,     4, 0x7};
// clang-format on

/// Set in every value that the host writes, since a value of 0 would change nothing.
constexpr uint32_t kProtectionWritten = 0x80;

template <typename Type>
DMResult readProtection(const BaseHostCommand2& host, const ProtectionField& field, Type& value,
                        DMResult (WQDeviceSettings::*overWQ)(Type&) const) {
    if (!host.isSupported(field.feature)) return DM_RESULT_NOT_SUPPORTED;
    if (host.usages().lacksValue(kHearingProtection, ReportTypeFeature))
        return (host.wqSettings().*overWQ)(value);
    uint32_t all = 0;
    if (const DMResult result = host.usages().getFeatureValue(kHearingProtection, all)) return result;
    value = static_cast<Type>(all >> field.shift & field.mask);
    return DM_RESULT_SUCCESS;
}

template <typename Type>
DMResult writeProtection(const BaseHostCommand2& host, const ProtectionField& field, Type value,
                         DMResult (WQDeviceSettings::*overWQ)(Type)) {
    const HostCommandUsages& usages = host.usages();
    if (usages.lacksValue(kHearingProtection, ReportTypeFeature) ||
        usages.lacksValue(kHearingProtection, ReportTypeOutput))
        return (host.wqSettings().*overWQ)(value);
    // A number that is wider than its field would change the neighbouring settings.
    const auto bits = static_cast<uint32_t>(value);
    if (bits > field.mask) return DM_RESULT_ILLEGAL_ARGUMENT;
    return usages.changeOutputValue(kHearingProtection, [&](uint32_t all) {
        const uint32_t others = all & (kProtectionWritten - 1) & ~(field.mask << field.shift);
        return others | bits << field.shift | kProtectionWritten;
    });
}

} // namespace

DMResult BaseHostCommand2::getAntiStartleEnabled(bool& on) const {
    FUNCLOG;
    return readProtection(*this, kAntiStartle, on, &WQDeviceSettings::getAntiStartleEnabled);
}

DMResult BaseHostCommand2::setAntiStartleEnabled(bool on) {
    FUNCLOG;
    if (!isSupported(kAntiStartle.feature)) return DM_RESULT_NOT_SUPPORTED;
    return writeProtection(*this, kAntiStartle, on, &WQDeviceSettings::setAntiStartleEnabled);
}

DMResult BaseHostCommand2::getG616Enabled(bool& on) const {
    FUNCLOG;
    return readProtection(*this, kG616, on, &WQDeviceSettings::getG616Enabled);
}

DMResult BaseHostCommand2::setG616Enabled(bool on) {
    FUNCLOG;
    if (!isSupported(kG616.feature)) return DM_RESULT_NOT_SUPPORTED;
    return writeProtection(*this, kG616, on, &WQDeviceSettings::setG616Enabled);
}

DMResult BaseHostCommand2::getAudioLimit(AudioLimit& value) const {
    FUNCLOG;
    value = AUDIO_LIMIT_OFF;
    return readProtection(*this, kAudioLimit, value, &WQDeviceSettings::getAudioLimit);
}

DMResult BaseHostCommand2::setAudioLimit(AudioLimit value) {
    FUNCLOG;
    if (!isSupported(kAudioLimit.feature)) return DM_RESULT_NOT_SUPPORTED;
    return writeProtection(*this, kAudioLimit, value, &WQDeviceSettings::setAudioLimit);
}

DMResult BaseHostCommand2::getTWAPeriod(TWAPeriod& value) const {
    FUNCLOG;
    value = TWA_PERIOD_EIGHT_HOURS;
    const DMResult result = readProtection(*this, kTWAPeriod, value, &WQDeviceSettings::getTWAPeriod);
    if (value <= TWA_PERIOD_EIGHT_HOURS) return result;
    LOG_DEBUG("Unsupported value: %d for TWA period received from device", value);
    value = TWA_PERIOD_EIGHT_HOURS;
    return DM_RESULT_FAIL;
}

DMResult BaseHostCommand2::setTWAPeriod(TWAPeriod value) {
    FUNCLOG;
    if (value == TWA_PERIOD_UNKNOWN || !m_usages.attributes()) return DM_RESULT_NOT_SUPPORTED;
    return writeProtection(*this, kTWAPeriod, value, &WQDeviceSettings::setTWAPeriod);
}

// --- Settings with rules of their own ---------------------------------------------------------------------

namespace {

constexpr int32_t kHeadsetsWithOrientation[] = {8, 9, 10, 11, 13, 14, 15, 16, 17, 20, 21, 136, 137, 138, 139};
constexpr unsigned long kNoLanguage = 0xFFFF;

} // namespace

DMResult BaseHostCommand2::getVolumeControlOrientation(VolumeControlOrientation& value) const {
    FUNCLOG;
    value = VOLUME_CONTROL_ORIENTATION_UNKNOWN;
    if (!m_usages.attributes()) return DM_RESULT_NOT_SUPPORTED;
    if (m_usages.lacksButton(kVolumeControlSwapped, ReportTypeFeature))
        return m_wqSettings.getVolumeControlOrientation(value);

    HeadsetType headset{};
    if (const DMResult result = getHeadsetType(headset)) return result;
    if (std::ranges::count(kHeadsetsWithOrientation, headset) == 0) return DM_RESULT_NOT_SUPPORTED;
    bool swapped = false;
    if (const DMResult result = m_usages.getFeatureUsage(kVolumeControlSwapped, swapped)) return result;
    value = swapped ? VOLUME_CONTROL_ORIENTATION_LEFTRIGHT_SWAPPED : VOLUME_CONTROL_ORIENTATION_LEFTRIGHT;
    return DM_RESULT_SUCCESS;
}

DMResult BaseHostCommand2::setVolumeControlOrientation(VolumeControlOrientation value) {
    FUNCLOG;
    if (!m_usages.attributes()) return DM_RESULT_NOT_SUPPORTED;
    if (m_usages.lacksValue(kVolumeControlSwapped, ReportTypeOutput))
        return m_wqSettings.setVolumeControlOrientation(value);
    const bool swapped = value == VOLUME_CONTROL_ORIENTATION_LEFTRIGHT_SWAPPED;
    if (!swapped && value != VOLUME_CONTROL_ORIENTATION_LEFTRIGHT) return DM_RESULT_NOT_SUPPORTED;
    return m_usages.sendSwitch(kVolumeControlSwapped, swapped);
}

DMResult BaseHostCommand2::getDECTMode(bool& on) const {
    FUNCLOG;
    on = false;
    if (m_usages.lacksButton(kDECTMode, ReportTypeFeature)) return m_wqSettings.getDECTMode(on);
    return m_usages.readButton(kDECTMode, on);
}

DMResult BaseHostCommand2::getBaseRingerVolume(RingerVolume& value) const {
    FUNCLOG;
    if (m_usages.hasValue(kBaseRingerVolume, ReportTypeFeature)) value = {};
    return readSetting(m_usages, kBaseRingerVolume, kSame, value);
}

DMResult BaseHostCommand2::setBaseRingerVolume(RingerVolume value) {
    FUNCLOG;
    return m_usages.sendValue(kBaseRingerVolume, value);
}

DMResult BaseHostCommand2::getLanguage(uint16_t& languageId) const {
    FUNCLOG;
    if (!m_usages.attributes()) return DM_RESULT_NOT_SUPPORTED;
    if (m_usages.lacksValue(kLanguage, ReportTypeInput)) return m_wqSettings.getLanguage(languageId);
    wchar_t text[32] = {};
    uint32_t length = std::size(text);
    if (const DMResult result = getVoicePromptLanguage(text, length)) return result;
    const unsigned long number = std::wcstoul(text, nullptr, 16);
    if (number == 0 || number == kNoLanguage) return DM_RESULT_DATA_NOT_AVAILABLE;
    languageId = static_cast<uint16_t>(number);
    return DM_RESULT_SUCCESS;
}

DMResult BaseHostCommand2::setLanguage(uint16_t languageId) {
    return m_wqSettings.setLanguage(languageId);
}

DMResult BaseHostCommand2::getMuteAlert(MuteAlertValues& value) const {
    FUNCLOG;
    MuteAlertMode mode{};
    MuteAlertParameter parameter{};
    if (const DMResult result = m_wqSettings.getMuteAlert(mode, parameter)) return result;
    MuteAlerts::decode(mode, parameter, value);
    return DM_RESULT_SUCCESS;
}

DMResult BaseHostCommand2::setMuteAlert(MuteAlertValues value) {
    FUNCLOG;
    const auto alert = MuteAlerts::rowOf(value);
    if (alert.mode == MUTE_ALERT_MODE_VOICE_ACTIVATED) {
        uint16_t productId = 0;
        getUSBPID(productId);
        if (isIn(ProductSet::kWithoutVoiceMuteAlert, productId)) return DM_RESULT_NOT_SUPPORTED;
    }
    return m_wqSettings.setMuteAlert(alert.mode, alert.parameter);
}

// --- Reports on noise exposure, conversations and the radio link ------------------------------------------

DMResult BaseHostCommand2::getAcousticsReporting(AcousticsReportType kind, bool& on) const {
    FUNCLOG;
    switch (kind) {
    case ACOUSTICS_REPORT_NONE:
        return DM_RESULT_NOT_SUPPORTED;
    case ACOUSTICS_REPORT_TWA:
        return m_usages.lacksButton(kTWAReporting, ReportTypeFeature)
                   ? m_wqSettings.getAALTWAReportingEnable(on)
                   : m_usages.readButton(kTWAReporting, on);
    case ACOUSTICS_REPORT_INCIDENT:
        return m_usages.lacksButton(kIncidentReporting, ReportTypeFeature)
                   ? m_wqSettings.getAALAcousticIncidentReportingEnable(on)
                   : m_usages.readButton(kIncidentReporting, on);
    case ACOUSTICS_REPORT_CONVERSATION_DYNAMICS:
        return m_wqSettings.getConversationDynamicsReportingEnable(on);
    }
    return DM_RESULT_FAIL;
}

DMResult BaseHostCommand2::setAcousticsReporting(AcousticsReportType kind, bool on) {
    FUNCLOG;
    switch (kind) {
    case ACOUSTICS_REPORT_NONE:
        return DM_RESULT_NOT_SUPPORTED;
    case ACOUSTICS_REPORT_TWA:
        return m_usages.lacksValue(kTWAReporting, ReportTypeOutput)
                   ? m_wqSettings.setAALTWAReportingEnable(on)
                   : m_usages.sendSwitch(kTWAReporting, on);
    case ACOUSTICS_REPORT_INCIDENT:
        return m_usages.lacksValue(kIncidentReporting, ReportTypeOutput)
                   ? m_wqSettings.setAALAcousticIncidentReportingEnable(on)
                   : m_usages.sendSwitch(kIncidentReporting, on);
    case ACOUSTICS_REPORT_CONVERSATION_DYNAMICS:
        return m_wqSettings.setConversationDynamicsReportingEnable(on);
    }
    return DM_RESULT_FAIL;
}

DMResult BaseHostCommand2::getAALReportingThreshold(AALReportingThreshold& value) const {
    FUNCLOG;
    if (m_usages.lacksValue(kIncidentGain, ReportTypeFeature))
        return m_wqSettings.getAALAcousticIncidentReportingThresholds(value.gain, value.duration);
    if (const DMResult result = readSetting(m_usages, kIncidentGain, kSame, value.gain)) return result;
    if (m_usages.lacksValue(kIncidentDuration, ReportTypeFeature)) return DM_RESULT_SUCCESS;
    return readSetting(m_usages, kIncidentDuration, kSame, value.duration);
}

DMResult BaseHostCommand2::setAALReportingThreshold(AALReportingThreshold value) {
    return m_wqSettings.setAALAcousticIncidentReportingThresholds(value.gain, value.duration);
}

DMResult BaseHostCommand2::getTWAReportingPeriod(uint32_t& value) const {
    FUNCLOG;
    if (m_usages.lacksValue(kTWAReportingPeriod, ReportTypeFeature))
        return m_wqSettings.getAALTWAReportingTimePeriod(value);
    return m_usages.readValue(kTWAReportingPeriod, value);
}

DMResult BaseHostCommand2::setTWAReportingPeriod(uint32_t value) {
    return m_wqSettings.setAALTWAReportingTimePeriod(value);
}

DMResult BaseHostCommand2::getConversationDynamicsPeriod(uint16_t& value) const {
    return m_wqSettings.getConversationDynamicsReportingTimePeriod(value);
}

DMResult BaseHostCommand2::setConversationDynamicsPeriod(uint16_t value) {
    return m_wqSettings.setConversationDynamicsReportingTimePeriod(value);
}

DMResult BaseHostCommand2::getLinkQualityEnable(SerNumDevType type, bool& on) const {
    FUNCLOG;
    if (type != DEVICE_TYPE_BASE && type != DEVICE_TYPE_HEADSET) return DM_RESULT_NOT_SUPPORTED;
    if (!m_usages.lacksButton(kLinkQuality, ReportTypeFeature)) return m_usages.readButton(kLinkQuality, on);
    return type == DEVICE_TYPE_BASE ? m_wqSettings.getFixedPartLinkQualityEnable(on)
                                    : m_wqSettings.getPortablePartLinkQualityEnable(on);
}

DMResult BaseHostCommand2::setLinkQualityEnable(SerNumDevType type, bool on) {
    FUNCLOG;
    if (type != DEVICE_TYPE_BASE && type != DEVICE_TYPE_HEADSET) return DM_RESULT_NOT_SUPPORTED;
    if (!m_usages.lacksValue(kLinkQuality, ReportTypeOutput)) return m_usages.sendSwitch(kLinkQuality, on);
    return type == DEVICE_TYPE_BASE ? m_wqSettings.setFixedPartLinkQualityEnable(on)
                                    : m_wqSettings.setPortablePartLinkQualityEnable(on);
}

DMResult BaseHostCommand2::getLinkQualityPeriod(SerNumDevType type, uint16_t& period) const {
    FUNCLOG;
    if (!m_usages.lacksValue(kLinkQualityPeriod, ReportTypeFeature))
        return readSetting(m_usages, kLinkQualityPeriod, kSame, period);
    if (type == DEVICE_TYPE_BASE) return m_wqSettings.getFixedPartLinkQualityPeriod(period);
    if (type == DEVICE_TYPE_HEADSET) return m_wqSettings.getPortablePartLinkQualityPeriod(period);
    return DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseHostCommand2::setLinkQualityPeriod(SerNumDevType type, uint16_t period) {
    FUNCLOG;
    if (type == DEVICE_TYPE_BASE) return m_wqSettings.setFixedPartLinkQualityPeriod(period);
    if (type == DEVICE_TYPE_HEADSET) return m_wqSettings.setPortablePartLinkQualityPeriod(period);
    return DM_RESULT_NOT_SUPPORTED;
}
