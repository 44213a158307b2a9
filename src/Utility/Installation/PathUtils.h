#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

namespace Corvex {

/// The one place that knows where the product's files live. It keeps no state and may be called from any
/// thread.
///
/// Narrow texts are UTF-8, wide ones hold code points: turn them back with `utf8`.
/// An operation with an int result gives 0 for success; output arguments stay as they were on failure. Wide
/// per-user paths are empty when the user's data folder is not available. Nothing here creates a file, and
/// the only folders it creates are the user's data folder, the folder of the scheduled updates and the
/// temporary ones.
class PathUtils {
public:
    // The program and its framework.
    static int getCommonAppDataDirectory(std::string& directory);
    static std::wstring getInstalledDevicesFileName();
    /// Where the library that Zoom's maker gives out has to be. The product does not ship it.
    static std::string getZoomSdkFilePath();
    static std::wstring getDefaultConfigFilePath();
    /// Ends with "/".
    static int getTesselPropFileDirectory(std::string& directory);
    /// Writes `directory` only when the framework runs as an SDK.
    static int getTesselDllDirectory(std::wstring& directory);
    static int getTesselInstallDirectory(std::wstring& directory);
    /// The program's own bundle: ".../Corvex Atrium".
    static int getTesselHostPath(std::string& path);
    static int getTesselLanguagesDirectory(std::string& directory);
    /// Appends to `directories`.
    static int getSoftphonePluginDirectoryList(std::vector<std::wstring>& directories);
    static std::wstring getSoftphonePluginDirectory();
    static std::wstring getDevicePluginDirectory();
    static std::wstring getCsrHidDfuLibraryPath();
    /// The file in the common data folder when it is there, otherwise where the program's resources would
    /// hold it.
    static std::wstring getPathForResourceWithName(const std::string& name);
    /// Always empty: the system's certificates are used.
    static std::string getTrustedCertFile();
    /// Logs when the default configuration file is missing.
    static void copyDefaultConfigIfMissing();

    // The user's files.
    static int getUserAppDataDirectory(std::string& directory);
    static std::wstring getUserConfigFilePath();
    static std::wstring getCurrentVersionFilepath();
    static std::wstring getNotificationsScheduleFilePath();
    static std::wstring getDeviceConfigPath();
    static std::wstring getPluginDirectory();
    static std::wstring getThemesDirectory();
    static std::wstring getThemesConfigFilePath();
    /// Ends with "/".
    static int getPstorePath(std::string& directory);
    static int getPstoreFilename(uint32_t first, uint32_t second, std::string& name);
    static bool getArchivePathforScheduledUpdate(std::string& directory);
    /// These files lie in the folder of `getArchivePathforScheduledUpdate`. The paths are empty when that
    /// folder is not available.
    static std::string getScheduledUpdatesJsonFilePath();
    static std::string getUpdatesStatusJsonFilePath();
    static std::string getReconnectRequiredFilePath();

    // Temporary folders and files. New folders are readable by their user only.
    static bool deleteCorvexTemporaryFolder();
    /// Creates a folder of its own inside the program's temporary folder.
    static bool getUniqueTemporaryFolder(std::string& directory);
    /// Creates a folder of its own inside the system's temporary folder.
    static bool getTemporaryPath(std::string& directory);
    /// A new name in the system's temporary folder; the file is not created.
    static bool getTemporaryFile(std::string& path);

    // Paths as such.
    static std::string getPathFilename(const std::string& path);
    /// Writes the file name into a buffer, cut to its size and terminated.
    template <size_t N>
    static int getPathFilename(char (&buffer)[N], const std::string& path) {
        buffer[getPathFilename(path).copy(buffer, N - 1)] = '\0';
        return 0;
    }
    /// Returns the size of a regular file, and 0 for anything else. Throws std::filesystem::filesystem_error
    /// when the file system refuses to tell.
    static uint64_t getFileSize(const std::string& path);
    /// Returns the path with percent escapes, as a URL needs them.
    static std::string getShortPath(const std::string& path);
    static bool isNetworkSharePath(const std::string& path);
};

/// Returns the program's temporary folder, and creates it when it is missing. Without a user data folder the
/// path is empty and `error` gets the reason. When the folder cannot be created, it sets `error` too but
/// still returns the path.
std::filesystem::path getAppTemporaryFolderUrl(std::string* error = nullptr);

/// Finds "vid_<hex>_pid_<hex>" (lower case only) anywhere in a device path. Without it both ids are 0 and it
/// returns false.
bool get_vid_pid_from_device_path(const std::wstring& path, uint16_t& vid, uint16_t& pid);

} // namespace Corvex
