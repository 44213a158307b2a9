#include "Plugins/Services/Foxglove/CDeviceInfo.h"

#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/InterfaceOf.h"
#include "Base/TypeConverter.h"
#include "Plugins/Services/Foxglove/MD5.h"
#include "Portico/Clock.h"

#include <chrono>

namespace {

using TextGetter = DMResult (IDevice::*)(wchar_t*, int);

template <int capacity = 128>
std::wstring text(IDevice& device, TextGetter get) {
    wchar_t buffer[capacity] = {};
    (device.*get)(buffer, capacity);
    return buffer;
}

/// Callers fetch the command anew for each use, because the device may leave in between.
IHostCommand* hostCommand(IDevice& device) {
    IHostCommand* command = nullptr;
    if (!device.isAttached() || device.getHostCommand(&command) != DM_RESULT_SUCCESS) return nullptr;
    return command;
}

IHostCommandExt* hostCommandExt(IDevice& device) {
    return interfaceOf<IHostCommandExt>(hostCommand(device));
}

template <uint32_t capacity = 16>
std::wstring version(const IHostCommand& command, VersionType type) {
    wchar_t buffer[capacity] = {};
    command.getVersion(type, buffer, capacity);
    return buffer;
}

/// Polls for the serial number, which arrives some time after the request. `tries` counts down the polls that
/// are left.
std::string serialNumber(IDevice& device, SerNumDevType type, int& tries) {
    uint8_t bytes[16] = {};
    while (const IHostCommandExt* const command = hostCommandExt(device)) {
        const DMResult result = command->getSerialNumber(type, bytes, sizeof bytes);
        if (result == DM_RESULT_SUCCESS) return bcdtostr(bytes, 2 * sizeof bytes);
        if (result != DM_RESULT_DATA_NOT_AVAILABLE || tries == 0) break;
        --tries;
        Platform::sleepFor(std::chrono::milliseconds(10));
    }
    return {};
}

} // namespace

CDeviceInfo::CDeviceInfo(IDevice& device) {
    if (!device.isAttached()) return;
    m_devicePath = text<260>(device, &IDevice::getDevicePath);
    m_uid = md5(m_devicePath);
    m_internalName = text(device, &IDevice::getInternalName);
    m_isAttached = device.isAttached();
    m_manufacturerName = text(device, &IDevice::getManufacturerName);
    m_productId = device.getProductID();
    m_productName = text(device, &IDevice::getProductName);
    m_serialNumber = text(device, &IDevice::getSerialNumber);
    m_vendorId = device.getVendorID();
    loadVersions(device);
    loadSerialNumbers(device);
}

void CDeviceInfo::loadVersions(IDevice& device) {
    const IHostCommand* const command = hostCommand(device);
    if (!command) return;
    m_usbVersion = version<128>(*command, VERSION_TYPE_USB);
    m_baseVersion = version(*command, VERSION_TYPE_BASE);
    m_remoteVersion = version(*command, VERSION_TYPE_REMOTE);
    m_bluetoothVersion = version(*command, VERSION_TYPE_BLUETOOTH);
}

void CDeviceInfo::loadSerialNumbers(IDevice& device) {
    IHostCommandExt* const command = hostCommandExt(device);
    if (!command) return;
    command->sendSerialNumberReq(DEVICE_TYPE_BASE);
    command->sendSerialNumberReq(DEVICE_TYPE_HEADSET);
    int tries = 30;
    m_baseSerialNumber = serialNumber(device, DEVICE_TYPE_BASE, tries);
    m_headsetSerialNumber = serialNumber(device, DEVICE_TYPE_HEADSET, tries);
}

void CDeviceInfo::serialize(CJSONSerializer& serializer) const {
    serializer.addValue("Uid", m_uid);
    serializer.addValue("DevicePath", m_devicePath);
    serializer.addValue("InternalName", m_internalName);
    serializer.addValue("IsAttached", m_isAttached);
    serializer.addValue("ManufacturerName", m_manufacturerName);
    serializer.addValue("ProductId", m_productId);
    serializer.addValue("ProductName", m_productName);
    serializer.addValue("SerialNumber", m_serialNumber);
    serializer.addValue("VendorId", m_vendorId);
    serializer.addValue("USBVersionNumber", m_usbVersion);
    serializer.addValue("BaseFirmwareVersion", m_baseVersion);
    serializer.addValue("RemoteFirmwareVersion", m_remoteVersion);
    serializer.addValue("BluetoothFirmwareVersion", m_bluetoothVersion);
    serializer.addValue("BaseSerialNumber", m_baseSerialNumber);
    serializer.addValue("HeadsetSerialNumber", m_headsetSerialNumber);
}
