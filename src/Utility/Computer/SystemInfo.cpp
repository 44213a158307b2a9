#include "Utility/Computer/SystemInfo.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Platform/Machine.h"
#include "Platform/Network.h"
#include "Platform/SoundDevices.h"
#include "Platform/Users.h"
#include "Portico/BluetoothManager.h"
#include "Portico/BundleInfo.h"
#include "Portico/FileInfo.h"
#include "Utility/Computer/CvxMacSystemInfo.h"
#include "Utility/Installation/PathUtils.h"

#include <algorithm>
#include <chrono>
#include <ctime>
#include <cwchar>
#include <optional>
#include <vector>

namespace Corvex {
namespace {

/// Stores the text in `out`. For an empty text it returns false and leaves `out` as it was.
bool take(const std::string& text, std::wstring& out) {
    if (text.empty()) return false;
    out = wide(text);
    return true;
}

std::optional<Platform::SoundDevice> defaultDevice(AudioMixerRoute route) {
    return Platform::defaultSoundDevice(route == AudioMixerOutput ? Platform::SoundDirection::Output
                                                                  : Platform::SoundDirection::Input);
}

bool takeDeviceName(AudioMixerRoute route, std::wstring& name) {
    const std::optional<Platform::SoundDevice> device = defaultDevice(route);
    if (device) name = wide(device->description);
    return device.has_value();
}

/// Returns the user's locale in the form "de-AT".
std::string localeText() {
    const Platform::Locale locale = Platform::userLocale();
    return locale.language + "-" + locale.country;
}

} // namespace

// User.

bool SystemInfo::getCurrentUserId(std::wstring& user) {
    FUNCLOG;
    return take(Platform::userName(), user);
}

bool SystemInfo::getUserSAMName(std::wstring& user) {
    FUNCLOG;
    return getCurrentUserId(user);
}

bool SystemInfo::getUserDomainName(std::wstring& domain) {
    FUNCLOG;
    return take(Platform::dnsDomain(), domain);
}

bool SystemInfo::getDomainName(std::wstring& domain) {
    FUNCLOG;
    return getUserDomainName(domain);
}

bool SystemInfo::isUserAdmin() {
    FUNCLOG;
    return Platform::isRootOrInGroup("sudo");
}

// Machine and operating system.

bool SystemInfo::getComputerName(std::wstring& name) {
    FUNCLOG;
    return take(Platform::hostName(), name);
}

bool SystemInfo::getComputerSystemInfo(std::wstring& model, std::wstring& machine) {
    FUNCLOG;
    take(Platform::machineModel(), model);
    take(Platform::architecture(), machine);
    return true;
}

bool SystemInfo::getProcessorInfo(std::wstring& brand) {
    FUNCLOG;
    return take(CvxMacSystemInfo::getParseBrandName(Platform::processorBrand()), brand);
}

bool SystemInfo::getOSInfo(std::wstring& name, std::wstring& version) {
    FUNCLOG;
    name = L"Unknown";
    take(Platform::operatingSystem(), version);
    return true;
}

int SystemInfo::getOSArch() {
    FUNCLOG;
    return Platform::architecture() == "x86_64" ? 3 : 2;
}

int SystemInfo::getPlatform() {
    FUNCLOG;
    return 1;
}

int SystemInfo::getInstallerType() {
    FUNCLOG;
    return 3;
}

bool SystemInfo::getUACEnabled() {
    FUNCLOG;
    LogWriter_warn("SystemInfo::getUACEnabled: NOT IMPLEMENTED FOR MAC", "getUACEnabled", "<>");
    return false;
}

void SystemInfo::getWmiProviderVersion(std::string& version, const std::string& fallback) {
    FUNCLOG;
    LogWriter_warn("SystemInfo::getWmiProviderVersion: NOT IMPLEMENTED FOR MAC", "getWmiProviderVersion",
                   "<>");
    version = fallback;
}

bool SystemInfo::isLibraryExtension(const std::string& extension) {
    FUNCLOG;
    return extension == "so";
}

bool SystemInfo::isExecutableExtension(const std::string& extension) {
    FUNCLOG;
    return extension.empty();
}

// Network, Bluetooth and audio.

bool SystemInfo::getIpAddress(std::wstring& address) {
    FUNCLOG;
    return take(Platform::ipv4Address(), address);
}

bool SystemInfo::getWirelessConnected() {
    FUNCLOG;
    return Platform::isWirelessConnected();
}

bool SystemInfo::getBluetoothEnabled() {
    FUNCLOG;
    return CvxMacBluetoothManager().isBTPowerOn();
}

bool SystemInfo::getSoundCardInfo(std::wstring& maker) {
    FUNCLOG;
    maker = L"Apple Inc.";
    const std::vector<Platform::SoundDevice> devices =
        Platform::soundDevices(Platform::SoundDirection::Output);
    auto builtIn = std::ranges::find(devices, true, &Platform::SoundDevice::isBuiltIn);
    // The system does not call a card internal that lies behind a PCI bridge, as in most computers by AMD.
    if (builtIn == devices.end()) builtIn = std::ranges::find(devices, "pci", &Platform::SoundDevice::bus);
    if (builtIn != devices.end()) take(builtIn->maker, maker);
    return true;
}

bool SystemInfo::getDefaultAudioDevices(std::wstring& output, std::wstring& input) {
    FUNCLOG;
    return takeDeviceName(AudioMixerOutput, output) && takeDeviceName(AudioMixerInput, input);
}

uint32_t getDefaultDevice(AudioMixerRoute route) {
    FUNCLOG;
    const std::optional<Platform::SoundDevice> device = defaultDevice(route);
    return device ? device->id : 0;
}

// Versions.

int SystemInfo::getTesselVersion(std::string& version, const std::string& fallback) {
    FUNCLOG;
    std::string host;
    const int result = PathUtils::getTesselHostPath(host);
    version = FileInfo::getFileVersion(host, fallback);
    return result;
}

int SystemInfo::getTesselDisplayVersion(std::string& version, const std::string& fallback) {
    FUNCLOG;
    std::string host;
    const int result = PathUtils::getTesselHostPath(host);
    const std::string stored = bundleInfo(host, "CVXDisplayVersion");
    version = stored.empty() ? fallback : stored;
    return result;
}

// Time and locale.

std::wstring SystemInfo::getDateTime() {
    FUNCLOG;
    const int64_t now = getCurrentTimestamp();
    const tm local = Platform::localTime(now / 1000);
    wchar_t text[64];
    std::swprintf(text, std::size(text), L"%i-%02i-%02iT%02i:%02i:%02i.%03i", local.tm_year + 1900,
                  local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec,
                  static_cast<int>(now % 1000));
    return text;
}

std::wstring SystemInfo::getDateTimeTZ() {
    FUNCLOG;
    const int bias = getCurrentTZBias();
    const int minutes = std::abs(bias);
    wchar_t text[16];
    std::swprintf(text, std::size(text), L"%c%02i%02i", bias < 0 ? '-' : '+', minutes / 60, minutes % 60);
    return getDateTime() + text;
}

int SystemInfo::getCurrentTZBias() {
    FUNCLOG;
    return static_cast<int>(Platform::localTime(std::time(nullptr)).tm_gmtoff / 60);
}

std::wstring SystemInfo::getDisplayTimezone() {
    FUNCLOG;
    return wide(Platform::timeZoneName());
}

std::wstring SystemInfo::getTimeFormat() {
    FUNCLOG;
    return L"hh:mm:sstt";
}

std::wstring SystemInfo::getLocale() {
    FUNCLOG;
    return wide(CvxMacSystemInfo::mapLocale(localeText()));
}

uint32_t SystemInfo::getLocaleID() {
    FUNCLOG;
    return CvxMacSystemInfo::windowsLocaleCode(localeText());
}

int64_t SystemInfo::getCurrentTimestamp() {
    FUNCLOG;
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
}

bool SystemInfo::getLastBootUpTime(int64_t& timestamp) {
    FUNCLOG;
    timestamp = Platform::bootTime() * 1000;
    return true;
}

} // namespace Corvex
