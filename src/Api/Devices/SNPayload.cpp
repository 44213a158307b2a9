#include "Api/Devices/SNPayload.h"

#include "Api/Devices/ConnectedDeviceDecorator.h"
#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IDeviceExtendedInfo.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/InterfaceOf.h"
#include "Base/TypeConverter.h"

#include <algorithm>
#include <memory>
#include <tuple>

namespace {

/// The HeadsetType of a headset that reports a tattoo number and a build code which are not its own.
constexpr int kHeadsetWithoutTattoo = 16;

std::string upperCase(std::string text) {
    for (char& character : text)
        if (character >= 'a' && character <= 'z') character = static_cast<char>(character - 'a' + 'A');
    return text;
}

std::string upperCase(const std::wstring& text) {
    return upperCase(utf8(text));
}

/// Returns what `read` writes into a buffer, in upper case, or an empty text when it fails.
template <typename Read>
std::string readText(Read read) {
    uint8_t buffer[513] = {};
    int length = 512;
    return read(buffer, length) == DM_RESULT_SUCCESS ? upperCase(reinterpret_cast<const char*>(buffer))
                                                     : std::string();
}

bool hasHeadsetWithoutTattoo(const IHostCommand* command) {
    const auto* const state = interfaceOf<const IHostCommandExt>(command);
    HeadsetType type{};
    return state && state->getHeadsetType(type) == DM_RESULT_SUCCESS && type == kHeadsetWithoutTattoo;
}

using InfoGetter = DMResult (IDeviceExtendedInfo::*)(SerNumDevType, uint8_t*, int32_t&) const;

std::pair<std::string, std::string> readBoth(const DeviceDecorator& device, InfoGetter getter) {
    const IHostCommand* const command = xcptnet(nullptr, [&] { return device.getHostCommand(); });
    const auto* const info = interfaceOf<const IDeviceExtendedInfo>(command);
    if (!info) return {};
    const auto read = [&](SerNumDevType type) {
        return readText([&](uint8_t* buffer, int& length) { return (info->*getter)(type, buffer, length); });
    };
    const std::string base = read(DEVICE_TYPE_BASE);
    const std::string headset = read(DEVICE_TYPE_HEADSET);
    return {base, hasHeadsetWithoutTattoo(command) ? std::string() : headset};
}

bool isLetterOrDigit(char character) {
    return (character >= 'A' && character <= 'Z') || (character >= '0' && character <= '9');
}

} // namespace

std::pair<std::string, std::string> getQuellSN(const DeviceDecorator& device) {
    std::wstring base = device.getSerialNumberExt(DEVICE_TYPE_BASE);
    if (base.empty()) base = device.getSerialNumber();
    return {upperCase(base), upperCase(device.getSerialNumberExt(DEVICE_TYPE_HEADSET))};
}

std::pair<std::string, std::string> getTattooSN(const DeviceDecorator& device) {
    return readBoth(device, &IDeviceExtendedInfo::getProductSerialNumber);
}

std::pair<std::string, std::string> getBuildCode(const DeviceDecorator& device) {
    return readBoth(device, &IDeviceExtendedInfo::getProductBuildCode);
}

SNPayload GetSRDIDNumbers(const DeviceDecorator& device) {
    SNPayload numbers;
    std::tie(numbers.baseQuellSN, numbers.headsetQuellSN) = getQuellSN(device);
    std::tie(numbers.baseTattooSN, numbers.headsetTattooSN) = getTattooSN(device);
    std::tie(numbers.baseBuildCode, numbers.headsetBuildCode) = getBuildCode(device);
    return numbers;
}

IHostCommand* getHostCommandFromConnectedDevice(IConnectedDevice* device) {
    const std::unique_ptr<IConnectedDeviceAddress, IDisposableDeleter> address(device ? device->getAddress()
                                                                                      : nullptr);
    IDevice* const origin = address ? address->getOriginDevice() : nullptr;
    IHostCommand* command = nullptr;
    return origin && origin->getHostCommand(&command) == DM_RESULT_SUCCESS ? command : nullptr;
}

SNPayload GetSRDIDConnectedDevice(IConnectedDevice* device) {
    SNPayload numbers;
    if (!device) return numbers;
    ConnectedDeviceDecorator decorator(device);
    IConnectedDeviceSettings* const settings =
        getHostCommandFromConnectedDevice(device) ? decorator.getDeviceSettings() : nullptr;
    if (settings) {
        numbers.headsetTattooSN = readText(
            [&](uint8_t* buffer, int& length) { return settings->getTattooSerialNumber(buffer, length); });
        numbers.headsetBuildCode = readText(
            [&](uint8_t* buffer, int& length) { return settings->getTattooBuildCode(buffer, length); });
    }
    const std::string quell = upperCase(decorator.getSerialNumber());
    if (std::ranges::all_of(quell, isLetterOrDigit)) numbers.headsetQuellSN = quell;
    return numbers;
}
