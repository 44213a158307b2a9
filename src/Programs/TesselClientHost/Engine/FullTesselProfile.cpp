#include "Programs/TesselClientHost/Engine/FullTesselProfile.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Sessions/ISessionManager.h"
#include "Api/Updates/SystemProfileProvider.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Base/UriTools.h"
#include "Portico/FileInfo.h"
#include "Programs/TesselClientHost/Bridge/CCustomHandler.h"
#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Installation/PathUtils.h"

#include <boost/algorithm/string/predicate.hpp>
#include <json/reader.h>
#include <json/writer.h>

#include <algorithm>
#include <fstream>
#include <memory>
#include <sstream>

namespace ClientHost {
namespace {

using Corvex::PathUtils;

constexpr const char* kTokens[] = {"authToken", "refreshToken", "tenantToken"};

// clang-format off
constexpr std::pair<VersionType, const char*> kVersions[] = {
    {VERSION_TYPE_USB,       "Usb Version: "},
    {VERSION_TYPE_BASE,      "Base Version: "},
    {VERSION_TYPE_REMOTE,    "Remote Version: "},
    {VERSION_TYPE_BLUETOOTH, "BT Version: "},
    {VERSION_TYPE_TUNING,    "Tuning Version: "},
};
// clang-format on

/// Ends the text with exactly one newline, unless it is empty.
std::string asLine(const std::string& text) {
    return text.empty() || text.ends_with('\n') ? text : text + "\n";
}

std::string restAnswer(const std::string& command) {
    return asLine(CRestHandler(getTesselRestAPI).ProcessRequest({"tesselapi/" + command}).value_or(""));
}

bool namesToken(const std::string& key) {
    return std::ranges::any_of(kTokens, [&](const char* token) { return boost::icontains(key, token); });
}

/// Takes out the tokens, and what stands before the host in each address. In a file that is not sound, a
/// quotation mark in a password may have cut an address before its host.
void hideSecrets(Json::Value& value, bool isSound) {
    if (value.isString()) {
        const std::string text = value.asString();
        const bool mayBeCut = !isSound && text.find(':') != text.npos;
        value = mayBeCut ? "***" : Corvex::UriTools::HideUserInfo(text, "***@");
    }
    if (value.isObject())
        for (const std::string& key : value.getMemberNames())
            if (namesToken(key)) value.removeMember(key);
    for (Json::Value& member : value)
        hideSecrets(member, isSound);
}

/// Writes the file's content anew, since its escapes and comments may hold secrets too. A file with an error
/// is shown up to there, below the place of the error.
std::string configurationFile(const std::string& heading, const std::wstring& path) {
    const std::string stars(20, '*');
    std::string title = stars + "\n" + heading + "\n" + stars + "\n";
    std::ifstream file(utf8(path));
    if (!file) return title;
    Json::CharReaderBuilder format;
    format["collectComments"] = false;
    format["strictRoot"] = true; // The first brace may be missing.
    Json::Value configuration;
    std::string error;
    const bool isSound = Json::parseFromStream(format, file, &configuration, &error);
    // The line after "* Line 4, Column 3" may quote a secret.
    const std::string place = error.substr(0, error.find('\n') + 1);
    if (!isSound) title += "The program ignores this file because of an error:\n" + place;
    hideSecrets(configuration, isSound);
    Json::StreamWriterBuilder layout;
    layout["emitUTF8"] = true;
    return title + Json::writeString(layout, configuration) + "\n";
}

std::string pluginDirectory(const std::wstring& directory) {
    std::string text = "Directory " + utf8(directory) + "\n";
    for (const std::string& file : Corvex::ArchiveUtils::getFilesInDirectory(utf8(directory))) {
        text += "File " + PathUtils::getPathFilename(file) +
                " version: " + Corvex::FileInfo::getFileVersion(file, "") + "\n";
    }
    return text;
}

void printVersionsAndBattery(IHostCommand& command, std::ostream& out) {
    for (const auto& [type, label] : kVersions) {
        wchar_t version[25] = {};
        if (command.getVersion(type, version, std::size(version)) == DM_RESULT_SUCCESS)
            out << label << utf8(version) << "\n";
    }
    const auto* const extended = interfaceOf<IHostCommandExt>(&command);
    if (!extended) return;
    BTBatteryStatus status{};
    BTChargingStatus charge{};
    int life = 0;
    if (extended->getBatteryInfo(&status, &life, &charge) == DM_RESULT_SUCCESS)
        out << "Battery Info: life(" << life << ") status (" << status << ") charge (" << charge << ")\n";
    if (BatteryLevel level{}; extended->getBatteryLevel(level) == DM_RESULT_SUCCESS)
        out << "Battery level: " << level << "\n";
}

void printDevice(IDevice& device, const std::wstring& activePath, std::ostream& out) {
    const DeviceDecorator texts(&device);
    const std::wstring path = texts.getDevicePath();
    out << "Product Name: " << utf8(texts.getProductName()) << "\n"
        << "Device Path: " << utf8(path) << "\n"
        << "Manufacturer Name: " << utf8(texts.getManufacturerName()) << "\n"
        << "PID: 0x" << std::hex << device.getProductID() << std::dec << "\n"
        << "Serial ID:" << utf8(texts.getSerialNumber()) << "\n"
        << "Active: " << std::boolalpha << (path == activePath) << "\n";
    if (IHostCommand* const command = texts.getHostCommand()) printVersionsAndBattery(*command, out);
    out << "Settings\n"
        << restAnswer("devices/getallsettings?path=" + Corvex::UriTools::UriEncode(utf8(path)));
}

} // namespace

std::string FullTesselProfile::GetProfile() const {
    const std::string separator = std::string(50, '=') + '\n';
    std::string text =
        configurationFile("Default system configuration: ", PathUtils::getDefaultConfigFilePath());
    text += configurationFile("User configuration: ", PathUtils::getUserConfigFilePath());
    text += separator + "Installed plugin list: \n";
    text += pluginDirectory(PathUtils::getSoftphonePluginDirectory());
    text += pluginDirectory(PathUtils::getDevicePluginDirectory());
    text += separator + "Currently attached device info: \n" + GetDeviceInfo();
    text += separator + GetSystemProfile();
    return text + separator + "Plugin State: \n" + restAnswer("plugins/getsoftphonelist");
}

std::string FullTesselProfile::GetDeviceInfo() const {
    IDeviceGroup* found = nullptr;
    if (!m_devices || m_devices->getDevices(kCorvexVendorId, &found) != DM_RESULT_SUCCESS || !found)
        return {};
    const std::unique_ptr<IDeviceGroup, IDisposableDeleter> group(found);

    IDevice* proxy = nullptr;
    if (m_sessions) m_sessions->getActiveDevice(&proxy);
    const OwnedDevice active(proxy);
    const std::wstring activePath = active ? DeviceDecorator(proxy).getDevicePath() : L"";

    std::ostringstream text;
    while (const OwnedDevice device{group->getDevice()}) {
        try {
            if (device->getVendorID() == kCorvexVendorId) printDevice(*device, activePath, text);
        } catch (const std::exception& error) {
            LOG_WARN("A device could not be described: %s", error.what());
        }
    }
    return text.str();
}

std::string FullTesselProfile::GetSystemProfile() const {
    SystemProfileProviderImpl provider;
    const HostNamePolicy policy = m_configuration ? HostNamePolicy::of(*m_configuration) : HostNamePolicy();
    return "System profile: \n" + SystemProfile::serialize(provider.GetSystemProfile(policy)) +
           "ClientProfile: \n" + ClientProfile::serialize(provider.GetClientProfile());
}

} // namespace ClientHost
