#pragma once

#include "Api/Devices/IDevice.h"
#include "Plugins/Services/Foxglove/CJSONSerializer.h"

#include <string>

/// The identity of a device, read when the record is made. What cannot be read stays empty.
class CDeviceInfo : public ITextSerializable {
public:
    /// Waits up to 300 milliseconds for the serial numbers.
    explicit CDeviceInfo(IDevice& device);
    void serialize(CJSONSerializer& serializer) const override;

private:
    void loadVersions(IDevice& device);
    void loadSerialNumbers(IDevice& device);

    std::wstring m_uid;
    std::wstring m_devicePath;
    std::wstring m_internalName;
    bool m_isAttached = false;
    std::wstring m_manufacturerName;
    int m_productId = 0;
    std::wstring m_productName;
    std::wstring m_serialNumber;
    int m_vendorId = 0;
    std::wstring m_usbVersion;
    std::wstring m_baseVersion;
    std::wstring m_remoteVersion;
    std::wstring m_bluetoothVersion;
    std::string m_baseSerialNumber;
    std::string m_headsetSerialNumber;
};
