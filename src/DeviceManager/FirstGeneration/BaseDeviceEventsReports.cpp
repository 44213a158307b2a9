// The input reports of a first-generation device that have a structure of their own.

#include "Api/Devices/Usages.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/FirstGeneration/BaseDeviceEvents.h"
#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <optional>
#include <string>

namespace {

constexpr int32_t kSerialNumberStart = 2;
constexpr int32_t kSerialNumberEnd = 18;

BaseEventArgs makeBaseEventArgs(BaseEventType type, const uint8_t* report, int32_t length) {
    BaseEventArgs args{.length = length, .type = type};
    if (length <= static_cast<int32_t>(std::size(args.report)))
        std::copy_n(report, length, args.report);
    else
        LOG_WARN("Invalid report size");
    return args;
}

HeadsetStateEventArgs makeHeadsetStateEventArgs(HeadsetState state, const uint8_t* report, int32_t length) {
    HeadsetStateEventArgs args{.state = state};
    if (length >= kSerialNumberEnd)
        std::copy(report + kSerialNumberStart, report + kSerialNumberEnd, args.serialNumber);
    else
        LOG_WARN("serial number report buffer size too small");
    return args;
}

/// Returns a text such as "1.35" for 0x0123, or an empty text without a value.
std::wstring versionText(std::optional<uint32_t> value) {
    if (!value) return {};
    return std::to_wstring(*value >> 8) + L"." + std::to_wstring(*value & 0xFF);
}

/// Returns a text such as "1.2.3, 4" for 0x01020304, or an empty text without a value.
std::wstring btVersionText(std::optional<uint32_t> value) {
    if (!value) return {};
    const auto part = [&](int shift) { return std::to_wstring(*value >> shift & 0xFF); };
    return part(24) + L"." + part(16) + L"." + part(8) + L", " + part(0);
}

} // namespace

bool BaseDeviceEvents::settingsAnswerReceived(const uint8_t* report, int32_t length) {
    if (length < 2) return false;
    switch (report[1]) {
    case 0x11:
        PasswordReceived(report, length);
        return true;
    case 0x16:
        FeatureMaskReceived(report, length);
        return true;
    case 0x50:
        BaseSerialNumberReceived(report, length);
        return true;
    case 0x52:
        HeadsetSerialNumberReceived(report, length);
        return true;
    default:
        return false;
    }
}

void BaseDeviceEvents::GetVersion(const uint8_t* report, int32_t length) {
    FUNCLOG;
    IHostCommandInternal* const command = hostCommandInternal();
    if (!command) {
        LOG_ERROR("Host command does not implement IHostCommandInternal interface");
        return;
    }
    const auto pic = readData(VendorUsage::kPICVersion, report, length);
    const uint32_t headset = readData(VendorUsage::kHeadsetType, report, length).value_or(0);
    command->setBaseVersion(
        versionText(readData(VendorUsage::kBaseVersion, report, length).value_or(0)).c_str());
    command->setRemoteVersion(versionText(readData(VendorUsage::kRemoteVersion, report, length)).c_str());
    command->setPICVersion(pic ? std::to_wstring(*pic).c_str() : L"");
    command->setBTFWVersion(btVersionText(readData(VendorUsage::kBluetoothVersion, report, length)).c_str());
    command->setHeadsetID(static_cast<HeadsetType>(headset & 0xFF));
    command->setFeatureSupported(headset >> 8 & 0xFF);
    fireBase(BASE_EVENT_TYPE_VERSION);
}

void BaseDeviceEvents::GetTavikVersion(const uint8_t* report, int32_t length) {
    FUNCLOG;
    IHostCommandInternal* const command = hostCommandInternal();
    if (!command) {
        LOG_ERROR("Host command does not implement IHostCommandInternal interface");
        return;
    }
    if (length < 6) return;
    command->setProductId(BitConverter::ToInt16(report, 2));
    command->setVersionNumber(BitConverter::ToInt16(report, 4));
}

void BaseDeviceEvents::HandlePresence(const uint8_t* report, int32_t length) {
    FUNCLOG;
    const uint32_t worn = readData(VendorUsage::kWearingState, report, length).value_or(0);
    switch (worn) {
    case 0:
        return;
    case 1:
    case 4:
        return fireHeadsetState(HEADSET_STATE_DON);
    case 2:
    case 5:
        return fireHeadsetState(HEADSET_STATE_DOFF);
    default:
        LOG_WARN("Invalid data (wearing state) value read from the device: %u", worn);
    }
}

void BaseDeviceEvents::PasswordReceived(const uint8_t* report, int32_t length) {
    FUNCLOG;
    LOG_DEBUG("%s notifying listeners that password received", __PRETTY_FUNCTION__);
    BaseEventArgs args = makeBaseEventArgs(BASE_EVENT_TYPE_PASSWORD, report, length);
    constexpr int32_t start = 3;
    if (length >= start + static_cast<int32_t>(std::size(args.password)))
        std::copy_n(report + start, std::size(args.password), args.password);
    else
        LOG_WARN("Invalid report size (password)");
    m_baseEvents.fire(&IBaseEventsCallback::onBaseEventReceived, args);
}

void BaseDeviceEvents::FeatureMaskReceived(const uint8_t* report, int32_t length) {
    FUNCLOG;
    if (length < 7) return;
    const int32_t mask = BitConverter::ToInt32(report, 3);
    LOG_DEBUG("%s notifying listeners that feature mask is received: %d", __PRETTY_FUNCTION__, mask);
    BaseEventArgs args{.length = kFeatureLockCount, .type = BASE_EVENT_TYPE_FEATURE_LOCK};
    for (int32_t i = 0; i < kFeatureLockCount; ++i)
        args.featureLock[i] = static_cast<uint32_t>(mask) & 1u << i;
    m_baseEvents.fire(&IBaseEventsCallback::onBaseEventReceived, args);
}

void BaseDeviceEvents::BaseSerialNumberReceived(const uint8_t* report, int32_t length) {
    FUNCLOG;
    LOG_DEBUG("%s notifying listeners that base event received, event: BASE_EVENT_TYPE_SERIAL_NUMBER",
              __PRETTY_FUNCTION__);
    BaseEventArgs args = makeBaseEventArgs(BASE_EVENT_TYPE_SERIAL_NUMBER, report, length);
    if (length >= kSerialNumberEnd) {
        std::copy(report + kSerialNumberStart, report + kSerialNumberEnd, args.serialNumber);
        if (BaseHostCommand* const command = baseHostCommand())
            command->persistSerialNumber(DEVICE_TYPE_BASE, args.serialNumber);
    } else {
        LOG_WARN("Invalid report size (serial number)");
    }
    m_baseEvents.fire(&IBaseEventsCallback::onBaseEventReceived, args);
}

void BaseDeviceEvents::HeadsetSerialNumberReceived(const uint8_t* report, int32_t length) {
    FUNCLOG;
    LOG_DEBUG("%s notifying listeners that base event received, event: BASE_EVENT_TYPE_SERIAL_NUMBER",
              __PRETTY_FUNCTION__);
    const HeadsetStateEventArgs args = makeHeadsetStateEventArgs(HEADSET_STATE_SERIAL_NUMBER, report, length);
    BaseHostCommand* const command = baseHostCommand();
    if (command && length >= kSerialNumberEnd)
        command->persistSerialNumber(DEVICE_TYPE_HEADSET, args.serialNumber);
    m_deviceEventsExt.fire(&IDeviceEventsExtCallback::onHeadsetStateChanged, args);
}

void BaseDeviceEvents::MobileCallerIDReceived(const uint8_t* report, int32_t length) {
    FUNCLOG;
    BaseHostCommand* const command = baseHostCommand();
    if (!command) return;
    if (length <= 4) {
        LOG_WARN("caller ID report buffer too small");
        return;
    }
    std::string callerId(report + 2, report + length - 3);
    if (const size_t end = callerId.rfind('\0'); end != std::string::npos) callerId.erase(end, 1);
    command->setCallerId(wide(callerId).c_str());

    LOG_DEBUG("%s notifying listeners that presence changed; state: MOBILE_CALL_STATE_CALLER_ID",
              __PRETTY_FUNCTION__);
    MobilePresenceEventArgs args{.state = MOBILE_CALL_STATE_CALLER_ID};
    if (callerId.size() < std::size(args.callerId)) callerId.copy(args.callerId, callerId.size());
    m_mobilePresence.fire(&IMobilePresenceEventsCallback::onPresenceChanged, args);
}

void BaseDeviceEvents::HandleMOCReport(const uint8_t* report, int32_t length) {
    FUNCLOG;
    if (length <= 2) {
        LOG_ERROR("%s report too short (length=%d)", __PRETTY_FUNCTION__, length);
        return;
    }
    callStateReported(report[1], report[2] == 1);
}
