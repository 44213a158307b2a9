#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/ProductIds.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/SharedByDevice.h"

#include <algorithm>
#include <chrono>
#include <iterator>

using namespace std::chrono_literals;

namespace {

/// Bits of what a device reports to support.
enum FeatureBit : uint32_t { AntiStartle = 1, G616 = 2, AudioLimiting = 4, TWAPeriods = 8 };

} // namespace

BaseHostCommand::BaseHostCommand(IDevice* device)
    : m_device(device), m_mute(sharedByDevice<DeviceMute>(device)), m_features(device),
      m_signOn(sharedByDevice<SignOn>(device)), m_lastMOCMute(Platform::now()) {
    FUNCLOG;
    if (m_device) m_device->getDeviceAttributes(&m_attributes);
    initOutputReportBuffers();
}

BaseHostCommand::~BaseHostCommand() {
    noteNeed(false);
}

int32_t BaseHostCommand::productId() const {
    return m_device ? m_device->getProductID() : -1;
}

DMResult BaseHostCommand::registerCommand(RegistrationType type) {
    FUNCLOG;
    const int32_t former = m_registration.exchange(type);
    return DM_xcptnet([&] {
        switch (type) {
        case REGISTRATION_SIGNON:
        case REGISTRATION_EXSIGN:
        case REGISTRATION_EXSIGNCM:
            initOutputReportBuffers();
            [[fallthrough]];
        case REGISTRATION_ATTACH: {
            const DMResult result = initSignOnExclusive(true);
            sendDevVerReq();
            return result;
        }
        case REGISTRATION_SIGNOFF:
        case REGISTRATION_DETACH_SIGNOFF: {
            const DMResult result = initSignOnExclusive(false);
            cleanupOutputReportUsages();
            return result;
        }
        case REGISTRATION_DETACH:
            if (former == REGISTRATION_ATTACH) endAttachment();
            cleanupOutputReportUsages();
            return DM_RESULT_SUCCESS;
        default:
            return DM_RESULT_FAIL;
        }
    });
}

DMResult BaseHostCommand::registerWithPauses(RegistrationType type) {
    FUNCLOG;
    switch (type) {
    case REGISTRATION_SIGNON:
    case REGISTRATION_EXSIGN:
    case REGISTRATION_EXSIGNCM:
    case REGISTRATION_ATTACH:
        break;
    default:
        return BaseHostCommand::registerCommand(type);
    }
    m_registration = type;
    return DM_xcptnet([&] {
        initOutputReportBuffers();
        const DMResult result = initSignOnExclusive(true);
        Platform::sleepFor(400ms);
        sendDevVerReq();
        Platform::sleepFor(400ms);
        return result;
    });
}

DMResult BaseHostCommand::initSignOnExclusive(bool claim) {
    FUNCLOG;
    std::unique_lock lock(m_signOn->mutex);
    noteNeed(claim);
    const DMResult result = writeSignOn(claim);
    lock.unlock();
    if (result != DM_RESULT_SUCCESS || !claim) return result;
    if (!hasAttributes(__PRETTY_FUNCTION__)) return DM_RESULT_SUCCESS;
    const DMResult version = setTavikVersion();
    return version == DM_RESULT_NOT_SUPPORTED ? DM_RESULT_SUCCESS : version;
}

void BaseHostCommand::endAttachment() {
    const std::lock_guard lock(m_signOn->mutex);
    if (!noteNeed(false)) writeSignOn(false);
}

/// Notes whether this host command needs the sign-on, and returns whether any does.
bool BaseHostCommand::noteNeed(bool byThis) {
    if (m_needsSignOn.exchange(byThis) != byThis) m_signOn->users += byThis ? 1 : -1;
    return m_signOn->users != 0;
}

DMResult BaseHostCommand::writeSignOn(bool on) {
    const DMResult result = setOutputUsages({VendorUsage::kSignOn, VendorUsage::kExclusive}, on);
    if (!on) forgetOutputUsages();
    return result;
}

bool BaseHostCommand::isSupported(FeatureType feature) const {
    FUNCLOG;
    return xcptnet(false, [&] {
        // clang-format off
        switch (feature) {
        case FEATURE_TYPE_ANTI_STARTLE:               return (getFeatureSupported() & AntiStartle) != 0;
        case FEATURE_TYPE_G616:                       return (getFeatureSupported() & G616) != 0;
        case FEATURE_TYPE_AUDIO_LIMITING:             return (getFeatureSupported() & AudioLimiting) != 0;
        case FEATURE_TYPE_TWA_PERIOD:                 return (getFeatureSupported() & TWAPeriods) != 0;
        case FEATURE_TYPE_DFU:                        return isDFUSupported();
        case FEATURE_TYPE_AUTO_ANSWER:
        case FEATURE_TYPE_ANSWER_ON_DON:              return isAnswerOnDonSupported();
        case FEATURE_TYPE_CORDED:                     return isCorded();
        case FEATURE_TYPE_DONGLE:                     return isDongle();
        case FEATURE_TYPE_MULTIPLE_INTERFACE_SUPPORT: return isMultipleInterfaceSupported();
        case FEATURE_TYPE_BT_DFU:                     return isBTDFUSupported();
        case FEATURE_TYPE_BT_HEADSET:                 return isBTHeadset();
        case FEATURE_TYPE_PERIPHERAL_DEVICE:          return isPeripheralDevice();
        case FEATURE_TYPE_OC_MUTE_LOCAL:              return isOCMuteLocal();
        case FEATURE_TYPE_DISPLAY_DEVICE:             return isDisplayDevice();
        case FEATURE_TYPE_NO_CALL_CONTROL:            return !hasButton(VendorUsage::kSignOn, ReportTypeOutput);
        default:                                      return false;
        }
        // clang-format on
    });
}

bool BaseHostCommand::isDongle() const {
    FUNCLOG;
    return isIn(ProductSet::kDongles, productId());
}

bool BaseHostCommand::isDFUSupported() const {
    FUNCLOG;
    return m_device && !isPeripheralDevice() && productId() != ProductId::kWithoutDfu;
}

bool BaseHostCommand::isBTHeadset() const {
    FUNCLOG;
    return hasAttributes(__PRETTY_FUNCTION__) && isIn(ProductSet::kBluetoothHeadsets, productId());
}

bool BaseHostCommand::isMultipleInterfaceSupported() const {
    FUNCLOG;
    return hasAttributes(__PRETTY_FUNCTION__) && hasButton(VendorUsage::kAudioLink, ReportTypeOutput) &&
           hasButton(VendorUsage::kPSTNAudio, ReportTypeOutput) &&
           hasValue(VendorUsage::kMobileAudio, ReportTypeOutput);
}

bool BaseHostCommand::isPeripheralDevice() const {
    FUNCLOG;
    bool on = false;
    return readCheckedButton(VendorUsage::kPeripheral, on, __PRETTY_FUNCTION__) == DM_RESULT_SUCCESS && on;
}

bool BaseHostCommand::isOCMuteLocal() const {
    FUNCLOG;
    uint32_t value = 0;
    return hasAttributes(__PRETTY_FUNCTION__) && hasButton(VendorUsage::kWireless, ReportTypeInput) &&
           readInputData(VendorUsage::kWireless, value) == DM_RESULT_SUCCESS && value == 1;
}

bool BaseHostCommand::isBTDFUSupported() const {
    FUNCLOG;
    return hasButton(VendorUsage::kBTDFUSupported, ReportTypeFeature);
}

bool BaseHostCommand::isDisplayDevice() const {
    return hasButton(VendorUsage::kDisplay, ReportTypeFeature);
}
bool BaseHostCommand::isAnswerOnDonSupported() const {
    return hasButton(VendorUsage::kAnswerOnDon, ReportTypeFeature);
}
bool BaseHostCommand::isMOCHoldSupported() const {
    return hasButton(VendorUsage::kMOCHold, ReportTypeFeature);
}
