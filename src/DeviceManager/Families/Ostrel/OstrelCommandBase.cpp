#include "DeviceManager/Families/Ostrel/OstrelCommandBase.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/ProductIds.h"
#include "Api/Devices/Usages.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/Common/VersionText.h"
#include "DeviceManager/Families/Ostrel/OLMPCommand.h"

#include <algorithm>
#include <chrono>
#include <mutex>
#include <string>

using namespace std::chrono_literals;

// ---- Usages

DMResult OstrelCommandBase::switchOutput(uint16_t usage, bool on) {
    return DM_xcptnet([&] { return setOutputUsage(usage, on); });
}

bool OstrelCommandBase::featureUsage(uint16_t usage) const {
    bool on = false;
    return hasButton(usage, ReportTypeFeature) && readButton(usage, on) == DM_RESULT_SUCCESS && on;
}

bool OstrelCommandBase::CheckDeviceReady() const {
    return featureUsage(VendorUsage::kOstrelTakesTexts);
}

// clang-format off
DMResult OstrelCommandBase::Alert(bool on)                   { FUNCLOG; return switchOutput(VendorUsage::kOstrelAlertHeadset, on); }
DMResult OstrelCommandBase::HeadsetPairing(bool on)          { FUNCLOG; return switchOutput(VendorUsage::kOstrelPairHeadset, on); }
DMResult OstrelCommandBase::GetDeviceInterface()             { FUNCLOG; return DM_xcptnet([&] { return sendOnce(VendorUsage::kOstrelTellInterface); }); }
DMResult OstrelCommandBase::GetProducts()                    { FUNCLOG; return DM_xcptnet([&] { return sendOnce(VendorUsage::kOstrelTellProducts); }); }
DMResult OstrelCommandBase::ATDRejectCall(bool on)           { FUNCLOG; return switchOutput(VendorUsage::kOstrelRejectPhoneCall, on); }
DMResult OstrelCommandBase::getATDMute(bool& muted) const    { FUNCLOG; return readButton(VendorUsage::kOstrelPhoneMute, muted); }
DMResult OstrelCommandBase::setATDMute(bool mute)            { FUNCLOG; return writeButton(VendorUsage::kOstrelPhoneMute, mute); }
DMResult OstrelCommandBase::setATDVolumeLevel(int level)     { FUNCLOG; return writeValue(VendorUsage::kOstrelPhoneVolume, level); }
DMResult OstrelCommandBase::setVolumeStepLevel(int level)    { FUNCLOG; return writeValue(VendorUsage::kOstrelVolumeStep, level); }
DMResult OstrelCommandBase::setHIDPipeMode(HIDPipeMode mode) { FUNCLOG; return setHIDPipeModeBase(mode); }
DMResult OstrelCommandBase::SetData(uint8_t* data, int length) { FUNCLOG; return setData(CUSTOM_DATA_HID_PIPE, data, length); }
// clang-format on

DMResult OstrelCommandBase::CallHandOff(bool on, int index) {
    FUNCLOG;
    return DM_xcptnet([&] { return setOutputValue(VendorUsage::kOstrelCallHandOffTarget, on + 2 * index); });
}

bool OstrelCommandBase::getHeadsetMute() const {
    FUNCLOG;
    bool muted = false;
    return getMute(muted) == DM_RESULT_SUCCESS && muted;
}

int32_t OstrelCommandBase::getVolumeStepLevel() const {
    FUNCLOG;
    return xcptnet(0, [&] {
        uint32_t level = 0;
        getFeatureValue(VendorUsage::kOstrelVolumeStep, level);
        return static_cast<int32_t>(level);
    });
}

int32_t OstrelCommandBase::getATDVolumeLevel() const {
    FUNCLOG;
    return xcptnet(-1, [&] {
        uint32_t level = 0;
        getFeatureValue(VendorUsage::kOstrelPhoneVolume, level);
        return static_cast<int32_t>(level);
    });
}

BTPowerLevel OstrelCommandBase::getBTPowerLevel() const {
    FUNCLOG;
    return xcptnet(BT_POWER_LEVEL_UNKNOWN, [&] {
        uint32_t power = 0;
        const bool known =
            getFeatureValue(VendorUsage::kOstrelRadioPower, power) == DM_RESULT_SUCCESS && power <= 2;
        return known ? static_cast<BTPowerLevel>(power + 1) : BT_POWER_LEVEL_UNKNOWN;
    });
}

DMResult OstrelCommandBase::setBTPowerMode(BTPowerLevel level) {
    FUNCLOG;
    return writeValue(VendorUsage::kOstrelRadioPower, level == BT_POWER_LEVEL_3   ? 2
                                                      : level == BT_POWER_LEVEL_2 ? 1
                                                                                  : 0);
}

// ---- Calls and audio

DMResult OstrelCommandBase::setRing(bool on) {
    FUNCLOG;
    AudioLinkState link{};
    getAudioLinkState(link);
    if (link == AUDIO_LINK_STATE_PENDING || link == AUDIO_LINK_STATE_RELEASE_PENDING)
        Platform::sleepFor(100ms);
    return switchOutput(VendorUsage::kRinger, on);
}

DMResult OstrelCommandBase::setAudioState(AudioState state) {
    FUNCLOG;
    const std::lock_guard lock(m_audioMutex);
    return writeAudioState(state);
}

// ---- Identity

DMResult OstrelCommandBase::registerCommand(RegistrationType type) {
    FUNCLOG;
    if (const DMResult result = BaseHostCommand::registerCommand(type)) return result;
    switch (type) {
    case REGISTRATION_SIGNON:
    case REGISTRATION_EXSIGN:
    case REGISTRATION_EXSIGNCM:
    case REGISTRATION_ATTACH:
        GetHeadsetProductName();
        GetBatteryLife();
        return DM_RESULT_SUCCESS;
    default:
        return DM_RESULT_SUCCESS;
    }
}

DMResult OstrelCommandBase::getVersion(VersionType type, wchar_t* text, uint32_t length) const {
    FUNCLOG;
    return DM_xcptnet([&] {
        uint32_t version = 0;
        switch (type) {
        case VERSION_TYPE_USB:
            version = m_device->getVersionNumber();
            break;
        case VERSION_TYPE_BASE:
            if (getFeatureValue(VendorUsage::kBaseVersionFeature, version) != DM_RESULT_SUCCESS)
                return DM_RESULT_FAIL;
            break;
        case VERSION_TYPE_REMOTE:
            if (getFeatureValue(VendorUsage::kRemoteVersionFeature, version) != DM_RESULT_SUCCESS)
                return DM_RESULT_FAIL;
            break;
        default:
            return DM_RESULT_NOT_SUPPORTED;
        }
        return copyText(hexadecimal(version), text, length);
    });
}

bool OstrelCommandBase::isSupported(FeatureType feature) const {
    FUNCLOG;
    switch (feature) {
    case FEATURE_TYPE_DFU:
    case FEATURE_TYPE_BATTERY_LEVEL:
    case FEATURE_TYPE_HEADSET_CONFERENCE_MODE:
    case FEATURE_TYPE_DONGLE:
        return true;
    case FEATURE_TYPE_AUTO_ANSWER:
    case FEATURE_TYPE_PERIPHERAL_DEVICE:
        return BaseHostCommand::isSupported(feature);
    case FEATURE_TYPE_CORDED:
        return featureUsage(VendorUsage::kOstrelCorded);
    case FEATURE_TYPE_WEARABLE:
        return featureUsage(VendorUsage::kOstrelWearable);
    case FEATURE_TYPE_BT_DFU:
        return isIn(ProductSet::kOstrelBluetoothDfu, productId());
    default:
        return false;
    }
}

// ---- Text commands

DMResult OstrelCommandBase::sendHidPipeData(std::string_view text, Platform::Duration waitAfter) {
    FUNCLOG;
    if (const DMResult result = setHIDPipeModeBase(HID_PIPE_MODE_TEXT)) return result;
    const DMResult result = setData(CUSTOM_DATA_HID_PIPE, reinterpret_cast<const uint8_t*>(text.data()),
                                    static_cast<int32_t>(text.size()));
    Platform::sleepFor(waitAfter);
    return result;
}

DMResult OstrelCommandBase::sendWhenReady(std::string_view text) {
    return CheckDeviceReady() ? sendHidPipeData(text) : DM_RESULT_FAIL;
}

// clang-format off
DMResult OstrelCommandBase::GetHeadsetProductName() { FUNCLOG; return sendWhenReady(OLMPCommand::HeadsetName); }
DMResult OstrelCommandBase::GetBatteryLife()        { FUNCLOG; return sendWhenReady(OLMPCommand::BatteryLife); }
DMResult OstrelCommandBase::getProximity()          { FUNCLOG; return sendWhenReady(OLMPCommand::ProximityRequest); }
DMResult OstrelCommandBase::AnswerMobileCall()      { FUNCLOG; return sendHidPipeData(OLMPCommand::AnswerCall); }
DMResult OstrelCommandBase::EndMobileCall()         { FUNCLOG; return sendHidPipeData(OLMPCommand::EndCall); }
DMResult OstrelCommandBase::Redial()                { FUNCLOG; return sendHidPipeData(OLMPCommand::MakeCall); }
DMResult OstrelCommandBase::GetMobileCallStatus()   { FUNCLOG; return sendHidPipeData(OLMPCommand::GetCallState, 1000ms); }
// clang-format on

DMResult OstrelCommandBase::enableProximity(bool on) {
    FUNCLOG;
    return sendWhenReady(on ? OLMPCommand::ProximityEnable : OLMPCommand::ProximityDisable);
}

DMResult OstrelCommandBase::MakeMobileCall(const wchar_t* number, int) {
    FUNCLOG;
    if (!number || !isMobileNumberValid(number)) return DM_RESULT_ILLEGAL_ARGUMENT;
    return sendHidPipeData(std::string(OLMPCommand::MakeCall) + utf8(number));
}

DMResult OstrelCommandBase::getHeadsetProductName(wchar_t* name, int length) const {
    FUNCLOG;
    if (!name) return DM_RESULT_ILLEGAL_ARGUMENT;
    // This getter is const for its caller, but it has to send the headset a command. Hence the cast, here and
    // in `getBatteryInfo`.
    auto* const self = const_cast<OstrelCommandBase*>(this);
    return DM_xcptnet([&] {
        std::wstring found;
        const DMResult result = m_headsetName.request([&] { return self->GetHeadsetProductName(); }, found);
        return result == DM_RESULT_SUCCESS ? copyText(found, name, std::max(length, 0)) : result;
    });
}

DMResult OstrelCommandBase::getBatteryInfo(BTBatteryStatus* status, int* talkTime,
                                           BTChargingStatus* charging) const {
    FUNCLOG;
    auto* const self = const_cast<OstrelCommandBase*>(this);
    return DM_xcptnet([&] {
        Battery battery;
        if (const DMResult result = m_battery.request([&] { return self->GetBatteryLife(); }, battery))
            return result;
        if (status) *status = battery.status;
        if (talkTime) *talkTime = battery.talkTime;
        if (charging) *charging = battery.charging;
        return DM_RESULT_SUCCESS;
    });
}
