#pragma once

#include <string>
#include <utility>

class DeviceDecorator;
class IConnectedDevice;
class IHostCommand;

/// The serial numbers of a device, in upper case; empty where the device has none or does not answer. A quell
/// number is 32 digits; tattoo numbers and build codes are texts, which only second-generation devices tell.
struct SNPayload {
    std::string baseQuellSN;
    std::string headsetQuellSN;
    std::string baseTattooSN;
    std::string headsetTattooSN;
    std::string baseBuildCode;
    std::string headsetBuildCode;
};

#pragma GCC visibility push(default)

/// Asks the device, which may take most of a second.
SNPayload GetSRDIDNumbers(const DeviceDecorator& device);
/// The headset's numbers only; all empty for null.
SNPayload GetSRDIDConnectedDevice(IConnectedDevice* device);

#pragma GCC visibility pop

/// Each for base and headset.
std::pair<std::string, std::string> getQuellSN(const DeviceDecorator& device);
std::pair<std::string, std::string> getTattooSN(const DeviceDecorator& device);
std::pair<std::string, std::string> getBuildCode(const DeviceDecorator& device);

/// Of the attached device through which it is reached; null when there is none.
IHostCommand* getHostCommandFromConnectedDevice(IConnectedDevice* device);
