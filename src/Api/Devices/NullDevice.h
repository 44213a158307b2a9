#pragma once

#include "Api/Devices/IDevice.h"

/// Stands in where a device is required and there is none: every operation fails, and out-parameters stay as
/// they were.
class NullDevice : public IDevice {
public:
    void Release() override { delete this; }
    int32_t getProductID() override { return -1; }
    int32_t getVendorID() override { return -1; }
    int32_t getVersionNumber() override { return -1; }
    DMResult getDevicePath(wchar_t*, int) override { return DM_RESULT_FAIL; }
    DMResult getInternalName(wchar_t*, int) override { return DM_RESULT_FAIL; }
    DMResult getProductName(wchar_t*, int) override { return DM_RESULT_FAIL; }
    DMResult getManufacturerName(wchar_t*, int) override { return DM_RESULT_FAIL; }
    DMResult getSerialNumber(wchar_t*, int) override { return DM_RESULT_FAIL; }
    bool isAttached() override { return false; }
    bool attach() override { return false; }
    bool detach() override { return false; }
    bool isSupported(unsigned short) override { return false; }
    DMResult getDeviceAttributes(IDeviceAttributes**) override { return DM_RESULT_FAIL; }
    DMResult getHostCommand(IHostCommand**) override { return DM_RESULT_FAIL; }
    DMResult getDeviceEvents(IDeviceEvents**) override { return DM_RESULT_FAIL; }
    DMResult getDeviceListener(IDeviceListener**) override { return DM_RESULT_FAIL; }
    DMResult setOption(DeviceOption, int) override { return DM_RESULT_FAIL; }
    DMResult getOption(DeviceOption, int*, short, short*) override { return DM_RESULT_FAIL; }
    DMResult registerCallback(IDeviceCallback*) override { return DM_RESULT_FAIL; }
    DMResult unregisterCallback(IDeviceCallback*) override { return DM_RESULT_FAIL; }
    DMResult getDeviceType(unsigned int*, DeviceType*) override { return DM_RESULT_FAIL; }
    IDeviceManager* getDeviceManager() override { return nullptr; }
};
