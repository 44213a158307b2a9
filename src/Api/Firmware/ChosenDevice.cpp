#include "Api/Firmware/ChosenDevice.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/HidAccessForModules.h"

#include <algorithm>
#include <string>

void ChosenDevice::noteBystanders(const std::wstring& itsPath) {
    bystanders = hidal_get_all_paths();
    std::erase(bystanders, itsPath);
}

bool ChosenDevice::isSame(IDevice& device) const {
    const DeviceDecorator texts(&device);
    return isSame(texts.getDevicePath(), texts.getSerialNumber());
}

bool ChosenDevice::isSame(const std::wstring& path, const std::wstring& toldNumber) const {
    if (std::ranges::count(bystanders, path) != 0) return false;
    return serialNumber.empty() || toldNumber.empty() ? hidal_private_get_location_id(path) == port
                                                      : toldNumber == serialNumber;
}
