#include "Api/Devices/DeviceDecorator.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/DeviceTexts.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/InterfaceOf.h"
#include "Base/TypeConverter.h"
#include "Portico/Clock.h"

#include <chrono>

namespace {

constexpr int kSerialNumberLength = 16;
constexpr uint8_t kNoSerialNumber = 0xFF; ///< in the first byte
constexpr int kSerialNumberAsks = 31;

template <typename Object>
Object* askFor(IDevice* device, DMResult (IDevice::*getter)(Object**), const char* failure) {
    Object* object = nullptr;
    if ((device->*getter)(&object) != DM_RESULT_SUCCESS) throw DevMgrExc(DM_RESULT_FAIL, failure);
    return object;
}

} // namespace

std::wstring DeviceDecorator::getDevicePath() const {
    return textOf(*m_device, &IDevice::getDevicePath);
}

std::wstring DeviceDecorator::getProductName() const {
    return textOf(*m_device, &IDevice::getProductName);
}

std::wstring DeviceDecorator::getManufacturerName() const {
    return textOf(*m_device, &IDevice::getManufacturerName);
}

std::wstring DeviceDecorator::getSerialNumber() const {
    return textOf(*m_device, &IDevice::getSerialNumber);
}

std::wstring DeviceDecorator::getSerialNumberExt(SerNumDevType type) const {
    IHostCommand* any = nullptr;
    m_device->getHostCommand(&any);
    auto* const command = interfaceOf<IHostCommandExt>(any);
    if (!command) return {};
    command->sendSerialNumberReq(type);
    uint8_t number[kSerialNumberLength] = {};
    DMResult result = command->getSerialNumber(type, number, kSerialNumberLength);
    for (int ask = 1; ask < kSerialNumberAsks && result == DM_RESULT_DATA_NOT_AVAILABLE; ++ask) {
        Platform::sleepFor(std::chrono::milliseconds(10));
        result = command->getSerialNumber(type, number, kSerialNumberLength);
    }
    if (result != DM_RESULT_SUCCESS || number[0] == kNoSerialNumber) return {};
    return bcdtowstr(number, 2 * kSerialNumberLength);
}

IHostCommand* DeviceDecorator::getHostCommand() const {
    return askFor(m_device, &IDevice::getHostCommand, "Failed to get Host Command");
}

IDeviceEvents* DeviceDecorator::getDeviceEvents() const {
    return askFor(m_device, &IDevice::getDeviceEvents, "Failed to get Device Events");
}

IDeviceListener* DeviceDecorator::getDeviceListener() const {
    return askFor(m_device, &IDevice::getDeviceListener, "Failed to get Device Listener");
}

IDeviceAttributes* DeviceDecorator::getDeviceAttributes() const {
    return askFor(m_device, &IDevice::getDeviceAttributes, "Failed to get Device Attributes");
}

BatteryLevel DeviceDecorator::getBatteryLevel() const {
    BatteryLevel level = BATTERY_LEVEL_EMPTY;
    if (const auto* const command = interfaceOf<IHostCommandExt>(getHostCommand()))
        command->getBatteryLevel(level);
    return level;
}

DMResult DeviceDecorator::getBatteryInfo(BTBatteryStatus& status, int& talkTime,
                                         BTChargingStatus& charging) const {
    const auto* const command = interfaceOf<IHostCommandExt>(getHostCommand());
    if (!command) return DM_RESULT_DATA_NOT_AVAILABLE;
    status = BT_BATTERY_STATUS_UNKNOWN;
    talkTime = 0;
    charging = BT_CHARGING_STATUS_UNKNOWN;
    return command->getBatteryInfo(&status, &talkTime, &charging);
}

DMResult DeviceDecorator::getBatteryInfo(BTBatteryStatus& status, int& talkTime, BTChargingStatus& charging,
                                         BatteryLevel* level, int* levelIndex, int* levelCount) const {
    const auto* const command = interfaceOf<IHostCommandExt>(getHostCommand());
    if (!command) return DM_RESULT_DATA_NOT_AVAILABLE;
    status = BT_BATTERY_STATUS_UNKNOWN;
    talkTime = 0;
    charging = BT_CHARGING_STATUS_UNKNOWN;
    return command->getBatteryInfo(&status, &talkTime, &charging, level, levelIndex, levelCount);
}
