#include "Utility/Installation/PathUtils.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Platform/Users.h"
#include "Utility/Installation/TesselFrameworkUtil.h"

#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string_view>

namespace Corvex {
namespace {

namespace fs = std::filesystem;

constexpr char kScheduledUpdates[] = "ScheduledUpdates.json";

const TesselFrameworkUtil& program() {
    return TesselFrameworkUtil::instance();
}

/// The path is absolute even when there is no framework folder, so that nothing is ever read from the current
/// folder.
fs::path commonDataFolder() {
    return program().frameworkPath().string() + "/Resources";
}

fs::path softphonePluginFolder() {
    return program().currentPath() / "SoftphonePlugins";
}

/// "~/Library/Application Support/Corvex/<program>", created when missing; empty when that fails.
fs::path userDataFolder(const fs::path& below = {}) {
    const fs::path home = Platform::homeFolder();
    if (home.empty()) return {};
    fs::path folder = home / "Library/Application Support/Corvex" / program().programName();
    if (!below.empty()) folder /= below;
    std::error_code error;
    fs::create_directories(folder, error);
    return fs::exists(folder, error) ? folder : fs::path();
}

/// Empty without a user data folder.
fs::path makerFolder() {
    const fs::path userData = userDataFolder();
    return userData.empty() ? userData : userData / "Corvex";
}

std::wstring inMakerFolder(const fs::path& name) {
    const fs::path folder = makerFolder();
    return folder.empty() ? std::wstring() : wide(folder / name);
}

std::string besideScheduledUpdates(const char* name) {
    const fs::path scheduled = PathUtils::getScheduledUpdatesJsonFilePath();
    return scheduled.empty() ? std::string() : (scheduled.parent_path() / name).string();
}

/// The folder for this user's temporary files: $TMPDIR, otherwise a private folder below /tmp. When somebody
/// else has taken that name, they lie in the user's own folder.
fs::path getSystemTemporaryFolder() {
    FUNCLOG;
    const char* const chosen = std::getenv("TMPDIR");
    if (chosen && *chosen) return chosen;
    fs::path folder = "/tmp/Corvex-" + std::to_string(geteuid());
    return Platform::makePrivateFolder(folder) ? folder : userDataFolder("temporary");
}

std::string uniqueName() {
    return to_string(boost::uuids::random_generator()());
}

bool createUniqueFolder(const fs::path& parent, std::string& directory) {
    std::error_code ignored;
    fs::create_directories(parent, ignored);
    const std::string path = (parent / uniqueName()).string();
    if (mkdir(path.c_str(), S_IRWXU) != 0) return false;
    directory = path;
    return true;
}

} // namespace

// The program and its framework.

int PathUtils::getCommonAppDataDirectory(std::string& directory) {
    FUNCLOG;
    directory = commonDataFolder().string();
    return 0;
}

std::string PathUtils::getZoomSdkFilePath() {
    constexpr std::string_view kResources = "Resources";
    std::string folder = commonDataFolder().string();
    // Replace the last "Resources", because a folder above the program may have that name too.
    if (const size_t at = folder.rfind(kResources); at != std::string::npos)
        folder.replace(at, kResources.size(), "Versions/A/Frameworks");
    return folder + "/ZoomClientSdk.framework/ZoomClientSdk";
}

std::wstring PathUtils::getInstalledDevicesFileName() {
    FUNCLOG;
    return wide(commonDataFolder() / "CorvexDevices.xml");
}

std::wstring PathUtils::getDefaultConfigFilePath() {
    FUNCLOG;
    return wide(commonDataFolder() / "Tessel.config");
}

int PathUtils::getTesselPropFileDirectory(std::string& directory) {
    FUNCLOG;
    directory = commonDataFolder().string() + "/";
    return 0;
}

int PathUtils::getTesselDllDirectory(std::wstring& directory) {
    FUNCLOG;
    if (program().isSdk()) directory = wide(program().currentPath() / "Resources");
    return 0;
}

int PathUtils::getTesselInstallDirectory(std::wstring& directory) {
    FUNCLOG;
    directory = wide(program().currentPath().parent_path().parent_path());
    return 0;
}

int PathUtils::getTesselHostPath(std::string& path) {
    FUNCLOG;
    path = program().currentPath().parent_path().string();
    return 0;
}

int PathUtils::getTesselLanguagesDirectory(std::string& directory) {
    FUNCLOG;
    directory = program().resourcePath().string();
    return 0;
}

int PathUtils::getSoftphonePluginDirectoryList(std::vector<std::wstring>& directories) {
    FUNCLOG;
    directories.push_back(wide(softphonePluginFolder()));
    return 0;
}

std::wstring PathUtils::getSoftphonePluginDirectory() {
    FUNCLOG;
    return wide(softphonePluginFolder());
}

std::wstring PathUtils::getDevicePluginDirectory() {
    FUNCLOG;
    return wide(program().currentPath() / "DevicePlugins");
}

std::wstring PathUtils::getCsrHidDfuLibraryPath() {
    FUNCLOG;
    return getDevicePluginDirectory() + L"/CsrHidDfu.so";
}

std::wstring PathUtils::getPathForResourceWithName(const std::string& name) {
    FUNCLOG;
    const fs::path shipped = commonDataFolder() / name;
    std::error_code error;
    if (fs::is_regular_file(shipped, error)) return wide(shipped);
    return wide(program().currentPath() / "Resources" / name);
}

std::string PathUtils::getTrustedCertFile() {
    return {};
}

void PathUtils::copyDefaultConfigIfMissing() {
    FUNCLOG;
    const std::wstring file = getDefaultConfigFilePath();
    TesselFrameworkUtil::copyDefaultConfigIfMissing(file, file);
}

// The user's files.

int PathUtils::getUserAppDataDirectory(std::string& directory) {
    FUNCLOG;
    const fs::path folder = userDataFolder();
    if (folder.empty()) return 1;
    directory = folder.string();
    return 0;
}

std::wstring PathUtils::getUserConfigFilePath() {
    FUNCLOG;
    return inMakerFolder("TesselUser.config");
}

std::wstring PathUtils::getCurrentVersionFilepath() {
    FUNCLOG;
    return inMakerFolder("currentversion");
}

std::wstring PathUtils::getNotificationsScheduleFilePath() {
    FUNCLOG;
    return inMakerFolder("NotificationsSchedule.json");
}

std::wstring PathUtils::getDeviceConfigPath() {
    FUNCLOG;
    return wide(makerFolder());
}

std::wstring PathUtils::getPluginDirectory() {
    FUNCLOG;
    return getDeviceConfigPath();
}

std::wstring PathUtils::getThemesDirectory() {
    FUNCLOG;
    return inMakerFolder("Tesselkit/Soundscape");
}

std::wstring PathUtils::getThemesConfigFilePath() {
    FUNCLOG;
    return inMakerFolder("Tesselkit/Soundscape/soundscaping.config");
}

int PathUtils::getPstorePath(std::string& directory) {
    FUNCLOG;
    std::string userData;
    if (getUserAppDataDirectory(userData) != 0) return 1;
    directory = userData + "/Corvex/FWUpgrade/";
    return 0;
}

int PathUtils::getPstoreFilename(uint32_t first, uint32_t second, std::string& name) {
    FUNCLOG;
    char text[64];
    std::snprintf(text, sizeof text, "psmap_%04x_%04u.xml", first, second);
    name = text;
    return 0;
}

bool PathUtils::getArchivePathforScheduledUpdate(std::string& directory) {
    FUNCLOG;
    const fs::path folder = userDataFolder("Corvex");
    if (folder.empty()) return false;
    directory = folder.string();
    return true;
}

std::string PathUtils::getScheduledUpdatesJsonFilePath() {
    FUNCLOG;
    std::string directory;
    if (!getArchivePathforScheduledUpdate(directory)) return {};
    return directory + "/" + kScheduledUpdates;
}

std::string PathUtils::getUpdatesStatusJsonFilePath() {
    FUNCLOG;
    return besideScheduledUpdates("UpdatesStatus.json");
}

std::string PathUtils::getReconnectRequiredFilePath() {
    FUNCLOG;
    return besideScheduledUpdates("ReconnectRequired");
}

// Temporary folders and files.

fs::path getAppTemporaryFolderUrl(std::string* error) {
    FUNCLOG;
    std::string userData;
    if (PathUtils::getUserAppDataDirectory(userData) != 0) {
        if (error) *error = "can not get app directory";
        return {};
    }
    fs::path folder = fs::path(userData) / "temporary";
    std::error_code failure;
    fs::create_directories(folder, failure);
    if (failure && error) *error = failure.message();
    return folder;
}

bool PathUtils::deleteCorvexTemporaryFolder() {
    FUNCLOG;
    std::string error;
    const fs::path folder = getAppTemporaryFolderUrl(&error);
    if (!error.empty()) return false;
    std::error_code failure;
    fs::remove_all(folder, failure);
    return !failure;
}

bool PathUtils::getUniqueTemporaryFolder(std::string& directory) {
    FUNCLOG;
    std::string error;
    const fs::path parent = getAppTemporaryFolderUrl(&error);
    return error.empty() && createUniqueFolder(parent, directory);
}

bool PathUtils::getTemporaryPath(std::string& directory) {
    FUNCLOG;
    const fs::path parent = getSystemTemporaryFolder();
    return !parent.empty() && createUniqueFolder(parent, directory);
}

bool PathUtils::getTemporaryFile(std::string& path) {
    FUNCLOG;
    const fs::path parent = getSystemTemporaryFolder();
    if (parent.empty()) return false;
    path = (parent / (uniqueName() + ".tmp")).string();
    return true;
}

// Paths as such.

std::string PathUtils::getPathFilename(const std::string& path) {
    const size_t lastName = path.find_last_not_of('/');
    if (lastName == std::string::npos) return path.substr(0, 1);
    return path.back() == '/' ? "." : path.substr(path.rfind('/') + 1);
}

uint64_t PathUtils::getFileSize(const std::string& path) {
    FUNCLOG;
    return fs::is_regular_file(path) ? fs::file_size(path) : 0;
}

std::string PathUtils::getShortPath(const std::string& path) {
    FUNCLOG;
    constexpr std::string_view kKept = "-_.~!*'();:@&=+$,/?";
    std::string escaped;
    for (const char character : path) {
        const auto byte = static_cast<unsigned char>(character);
        const bool isAlphanumeric = byte < 0x80 && std::isalnum(byte);
        if (isAlphanumeric || kKept.find(character) != std::string_view::npos) {
            escaped += character;
            continue;
        }
        char text[4];
        std::snprintf(text, sizeof text, "%%%02X", byte);
        escaped += text;
    }
    return escaped;
}

bool PathUtils::isNetworkSharePath(const std::string& path) {
    FUNCLOG;
    return path.starts_with("\\\\") || path.starts_with("smb://");
}

namespace {

/// Reads a lower-case hexadecimal number at `position` and moves behind it; its low 16 bits count.
bool readHex(const std::wstring& text, size_t& position, uint16_t& number) {
    constexpr std::wstring_view kDigits = L"0123456789abcdef";
    const size_t begin = position;
    for (number = 0; position < text.size(); ++position) {
        const size_t digit = kDigits.find(text[position]);
        if (digit == std::wstring_view::npos) break;
        number = static_cast<uint16_t>(number << 4 | digit);
    }
    return position > begin;
}

} // namespace

bool get_vid_pid_from_device_path(const std::wstring& path, uint16_t& vid, uint16_t& pid) {
    FUNCLOG;
    constexpr std::wstring_view kVid = L"vid_", kPid = L"_pid_";
    for (size_t found = path.find(kVid); found != std::wstring::npos; found = path.find(kVid, found + 1)) {
        size_t position = found + kVid.size();
        if (!readHex(path, position, vid) || path.compare(position, kPid.size(), kPid) != 0) continue;
        position += kPid.size();
        if (readHex(path, position, pid)) return true;
    }
    vid = pid = 0;
    return false;
}

} // namespace Corvex
