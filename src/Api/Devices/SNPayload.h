#pragma once

#include "Portico/Export.h"

#include <string>
#include <utility>

class DeviceDecorator;
class IConnectedDevice;
class IHostCommand;

/// The serial numbers of a device, in upper case. A text is empty when the device has none or does not
/// answer. A quell number is the 16-byte serial number, written as 32 hexadecimal digits. Tattoo numbers and
/// build codes are texts, which only second-generation devices report.
struct SNPayload {
    std::string baseQuellSN;
    std::string headsetQuellSN;
    std::string baseTattooSN;
    std::string headsetTattooSN;
    std::string baseBuildCode;
    std::string headsetBuildCode;
};

/// Asks the device, which may take most of a second.
TESSEL_API SNPayload GetSRDIDNumbers(const DeviceDecorator& device);
/// Reads the headset's numbers only. All are empty when `device` is null.
TESSEL_API SNPayload GetSRDIDConnectedDevice(IConnectedDevice* device);

/// Each returns the base's text and the headset's text.
std::pair<std::string, std::string> getQuellSN(const DeviceDecorator& device);
std::pair<std::string, std::string> getTattooSN(const DeviceDecorator& device);
std::pair<std::string, std::string> getBuildCode(const DeviceDecorator& device);

/// Returns the host command of the attached device through which `device` is reached, or null.
IHostCommand* getHostCommandFromConnectedDevice(IConnectedDevice* device);
