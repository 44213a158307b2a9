#include "DeviceManager/SecondGeneration/HostCommand/BaseHostCommand2.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Devices/Usages.h"

#include <algorithm>

// The object, its registration, and what the device is and can do.

using namespace SecondGenerationUsage;

namespace {

constexpr uint16_t kAnswerOnDonSetting = 0x0206;
constexpr uint16_t kBatterySetting = 0x0A1A;
constexpr uint16_t kConstantBit = 1; ///< a bit of a main item's flags

struct DSPFeature {
    FeatureType feature;
    uint32_t bit; ///< its bit in the value kDSPFeatures
    uint16_t setting;
};

// clang-format off
constexpr DSPFeature kDSPFeatureRows[] = {
    {FEATURE_TYPE_ANTI_STARTLE,   0x1, 0x0F0A},
    {FEATURE_TYPE_G616,           0x2, 0x0F0C},
    {FEATURE_TYPE_AUDIO_LIMITING, 0x4, 0x0F0E},
    {FEATURE_TYPE_TWA_PERIOD,     0x8, 0x0F10},
};
// clang-format on

} // namespace

BaseHostCommand2::BaseHostCommand2(IDevice* device)
    : m_device(device), m_wqSettings(device), m_usages(device) {
    FUNCLOG;
    if (IDeviceManager* const manager = device->getDeviceManager())
        manager->getDeviceExtension(device, false);
}

BaseHostCommand2::~BaseHostCommand2() = default;

void BaseHostCommand2::Release() {
    m_isEnding = true;
    delete this;
}

// --- Registration -----------------------------------------------------------------------------------------

DMResult BaseHostCommand2::registerCommand(RegistrationType type) {
    FUNCLOG;
    m_registration = type;
    return DM_xcptnet([&] {
        switch (type) {
        case REGISTRATION_SIGNON:
        case REGISTRATION_EXSIGN:
        case REGISTRATION_EXSIGNCM:
            return signOn();
        case REGISTRATION_ATTACH:
            return attach();
        case REGISTRATION_DETACH:
            return initSignOnExclusive(false);
        case REGISTRATION_SIGNOFF:
            m_wqSettings.ExitDevice();
            return signOff();
        case REGISTRATION_DETACH_SIGNOFF:
            return signOff();
        default:
            return DM_RESULT_FAIL;
        }
    });
}

DMResult BaseHostCommand2::signOn() {
    m_usages.initOutputReportBuffers();
    if (const DMResult result = initSignOnExclusive(true)) return result;
    initWQ();
    initDisplayDevice();
    getDeviceFirmwareVersion();
    return DM_RESULT_SUCCESS;
}

DMResult BaseHostCommand2::attach() {
    m_usages.initOutputReportBuffers();
    const DMResult result = initSignOnExclusive(true);
    initWQ();
    getDeviceFirmwareVersion();
    return result;
}

DMResult BaseHostCommand2::signOff() {
    const DMResult result = initSignOnExclusive(false);
    if (result == DM_RESULT_SUCCESS) m_usages.cleanupOutputReportUsages();
    return result;
}

DMResult BaseHostCommand2::initSignOnExclusive(bool on) {
    FUNCLOG;
    LOG_DEBUG(on ? "sign on" : "sign off");
    return m_usages.sendValue(kSignOn, on ? 1 : -1);
}

void BaseHostCommand2::initWQ() {
    if (!isWQSupported()) return;
    m_wqSettings.InitDevice();
    m_wqSettings.populateConnectionTechnologies();
}

void BaseHostCommand2::initDisplayDevice() {
    if (isDisplayDevice() && setHIDPipeMode(HID_PIPE_MODE_DISPLAY) == DM_RESULT_SUCCESS &&
        setEnableHIDPipeAck(true) == DM_RESULT_SUCCESS)
        setEnableDisplay(true);
}

DMResult BaseHostCommand2::getDeviceFirmwareVersion() {
    FUNCLOG;
    return m_usages.pulse(kVersionRequest).released;
}

bool BaseHostCommand2::isExclusive() const {
    FUNCLOG;
    return m_registration & REGISTRATION_CALLMANAGER;
}

DMResult BaseHostCommand2::getExclusiveCount(uint32_t& count) const {
    FUNCLOG;
    return m_usages.readValue(kSignOn, count);
}

// --- The display's switches -------------------------------------------------------------------------------

DMResult BaseHostCommand2::setHIDPipeMode(HIDPipeMode mode) {
    FUNCLOG;
    return m_usages.sendValue(kHidPipeMode, mode, DM_RESULT_FAIL);
}

DMResult BaseHostCommand2::setEnableHIDPipeAck(bool on) {
    FUNCLOG;
    return m_usages.writeButton(kHidPipeAck, on, DM_RESULT_FAIL);
}

DMResult BaseHostCommand2::getEnableHIDPipeAck(bool& on) const {
    FUNCLOG;
    return m_usages.getFeatureUsage(kHidPipeAck, on);
}

DMResult BaseHostCommand2::setEnableDisplay(bool on) {
    FUNCLOG;
    return m_usages.writeButton(kDisplay, on, DM_RESULT_FAIL);
}

DMResult BaseHostCommand2::getEnableDisplay(bool& on) const {
    FUNCLOG;
    return m_usages.getFeatureUsage(kDisplay, on);
}

// --- What the device is and can do ------------------------------------------------------------------------

bool BaseHostCommand2::isSupported(FeatureType feature) const {
    FUNCLOG;
    return xcptnet(false, [&] {
        // clang-format off
        switch (feature) {
        case FEATURE_TYPE_ANTI_STARTLE:
        case FEATURE_TYPE_G616:
        case FEATURE_TYPE_AUDIO_LIMITING:
        case FEATURE_TYPE_TWA_PERIOD:                 return isDSPSettingSupported(feature);
        case FEATURE_TYPE_DFU:                        return isDFUSupported();
        case FEATURE_TYPE_AUTO_ANSWER:
        case FEATURE_TYPE_ANSWER_ON_DON:              return isAnswerOnDonSupported();
        case FEATURE_TYPE_CORDED:                     return isCorded();
        case FEATURE_TYPE_BATTERY_LEVEL:              return isBatteryLevelSupported();
        case FEATURE_TYPE_HEADSET_CONFERENCE_MODE:    return isHeadsetConferenceModeSupported();
        case FEATURE_TYPE_DONGLE:                     return isDongle();
        case FEATURE_TYPE_MAKE_CALL:
        case FEATURE_TYPE_DISPLAY_DEVICE:             return isDisplayDevice();
        case FEATURE_TYPE_MULTIPLE_INTERFACE_SUPPORT: return isMultipleInterfaceSupported();
        case FEATURE_TYPE_BT_DFU:                     return isBTDFUSupported();
        case FEATURE_TYPE_BT_HEADSET:                 return isBTHeadset();
        case FEATURE_TYPE_PERIPHERAL_DEVICE:          return isPeripheralDevice();
        case FEATURE_TYPE_OC_MUTE_LOCAL:              return isOCMuteLocal();
        case FEATURE_TYPE_HID2:                       return isHID2Device();
        case FEATURE_TYPE_NO_CALL_CONTROL:            return isHeadsetWithNoCallControl() ||
                                                             m_usages.lacksValue(kSignOn, ReportTypeOutput);
        case FEATURE_TYPE_BASE_MUTE_BUTTON:           return hasDedicatedBaseMuteButton();
        case FEATURE_TYPE_VOIP_TO_PSTN_MIX:           return hasVOIPAudioToPSTNMix();
        case FEATURE_TYPE_PSTN_INTERFACE:
        case FEATURE_TYPE_MOBILE_INTERFACE:
        case FEATURE_TYPE_VOIP_INTERFACE:             return isInterfaceSupported(feature);
        default:                                      return false;
        }
        // clang-format on
    });
}

// clang-format off
bool BaseHostCommand2::isWQSupported() const                    { return m_usages.hasValue(kWQData, ReportTypeOutput); }
bool BaseHostCommand2::isDisplayDevice() const                  { return m_usages.hasButton(kDisplay, ReportTypeFeature); }
bool BaseHostCommand2::isHeadsetConferenceModeSupported() const { return m_usages.hasValue(kHeadsetsInConference, ReportTypeFeature); }
bool BaseHostCommand2::hasVOIPAudioToPSTNMix() const            { return m_usages.hasButton(kVOIPAudioToPSTN, ReportTypeFeature); }
bool BaseHostCommand2::isMOCHoldSupported() const               { return m_usages.hasButton(kMOCHold, ReportTypeFeature); }
bool BaseHostCommand2::isLyncSupported() const                  { return m_usages.hasButton(kLyncRunning, ReportTypeFeature); }
bool BaseHostCommand2::hasDedicatedBaseMuteButton() const       { return m_usages.isSet(kBaseMuteButton); }
bool BaseHostCommand2::isSecondaryDevice() const                { return m_usages.hasAttributes() && m_usages.isSet(kPeripheral); }
// clang-format on

bool BaseHostCommand2::isHID2Device() const {
    const DeviceCaps* const caps = m_usages.attributes() ? m_usages.attributes()->GetDeviceCaps() : nullptr;
    return caps && caps->UsagePage == kSecondGenerationPage;
}

bool BaseHostCommand2::isWireless() const {
    return m_usages.hasAttributes() && m_usages.hasValue(kVOIPLine, ReportTypeOutput) &&
           m_usages.hasValue(kAudioLinkState, ReportTypeFeature) &&
           (m_usages.hasButton(kWirelessLink, ReportTypeInput) ||
            m_usages.hasButton(kAudioLinkState, ReportTypeInput));
}

bool BaseHostCommand2::isDSPSettingSupported(FeatureType feature) const {
    const DSPFeature* const row = std::ranges::find(kDSPFeatureRows, feature, &DSPFeature::feature);
    if (row == std::end(kDSPFeatureRows) || !m_usages.attributes()) return false;
    if (!m_usages.hasValue(kDSPFeatures, ReportTypeFeature))
        return m_wqSettings.isSettingInMetadata({}, row->setting);
    uint32_t bits = 0;
    return m_usages.getFeatureValue(kDSPFeatures, bits) == DM_RESULT_SUCCESS && (bits & row->bit);
}

bool BaseHostCommand2::isAnswerOnDonSupported() const {
    return m_usages.attributes() ? m_usages.hasValue(kAnswerOnDon, ReportTypeFeature)
                                 : m_wqSettings.isSettingSupported(kAnswerOnDonSetting);
}

bool BaseHostCommand2::isBatteryLevelSupported() const {
    return m_usages.attributes() && (m_usages.hasValue(kBatteryLevel, ReportTypeFeature) ||
                                     m_wqSettings.isSettingInMetadata({}, kBatterySetting));
}

bool BaseHostCommand2::isMultipleInterfaceSupported() const {
    const auto has = [this](uint16_t line) { return m_usages.hasValue(line, ReportTypeOutput) ? 1 : 0; };
    return m_usages.hasAttributes() && has(kPSTNLine) + has(kMobileLine) + has(kVOIPLine) >= 2;
}

bool BaseHostCommand2::isInterfaceSupported(FeatureType feature) const {
    if (!m_usages.hasAttributes()) return false;
    // clang-format off
    switch (feature) {
    case FEATURE_TYPE_PSTN_INTERFACE:   return m_usages.hasValue(kPSTNLine, ReportTypeOutput);
    case FEATURE_TYPE_MOBILE_INTERFACE: return m_usages.hasValue(kMobileLine, ReportTypeOutput);
    case FEATURE_TYPE_VOIP_INTERFACE:   return m_usages.hasValue(kVOIPLine, ReportTypeOutput);
    default:                            return false;
    }
    // clang-format on
}

bool BaseHostCommand2::hasCallControlUsages() const {
    return m_usages.hasAttributes() && m_usages.hasButton(kTalk, ReportTypeInput) &&
           m_usages.hasButton(kMute, ReportTypeInput) && m_usages.hasButton(kRinger, ReportTypeOutput);
}

bool BaseHostCommand2::isHeadsetWithNoCallControl() const {
    if (hasCallControlUsages() || !m_usages.hasValue(kDeviceType, ReportTypeInput)) return false;
    return xcptnet(false, [this] {
        uint32_t type = 0;
        const DMResult result = m_usages.reports().readInputData(kDeviceType, type);
        if (result == DM_RESULT_FAIL) return m_deviceType == DEVICE_TYPE_HEADSET_WITHOUT_CALL_CONTROL;
        return result == DM_RESULT_SUCCESS && type == DEVICE_TYPE_HEADSET_WITHOUT_CALL_CONTROL;
    });
}

// `isOCMuteLocal` and `isMOCDeviceHookEnabled` look for their usages on the first generation's page, but read
// them from the second generation's.

bool BaseHostCommand2::isOCMuteLocal() const {
    return m_usages.hasAttributes() && xcptnet(false, [this] {
               uint32_t value = 0;
               return m_usages.attributes()->HasBtnUsage(kMuteIsLocal, ReportTypeInput) &&
                      m_usages.reports().readInputData(kMuteIsLocal, value) == DM_RESULT_SUCCESS &&
                      value == 1;
           });
}

bool BaseHostCommand2::isMOCDeviceHookEnabled() const {
    return m_usages.attributes() &&
           m_usages.attributes()->HasBtnUsage(kDeviceHookEnabled, ReportTypeFeature) &&
           m_usages.isSet(kDeviceHookEnabled);
}

bool BaseHostCommand2::isConstant(uint16_t usage) const {
    FUNCLOG;
    if (!m_usages.hasAttributes() || isWQSupported()) return false;
    const ICapabilities* const features = m_usages.attributes()->GetFeatureCaps();
    if (const ButtonCap* const button = features->GetButtonUsage(kSecondGenerationPage, usage))
        return button->BitField & kConstantBit;
    const ValueCap* const value = features->GetValueUsage(kSecondGenerationPage, usage);
    return value && (value->BitField & kConstantBit);
}
