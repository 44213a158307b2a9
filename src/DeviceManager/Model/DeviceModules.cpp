#include "DeviceManager/Model/DeviceModules.h"

#include "DeviceManager/HID/InstalledDevices.h"
#include "Portico/FileInfo.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Installation/SharedLibrary.h"

#include <algorithm>

namespace {

/// Stores the product's module file in `path`, which stays empty when the product has none.
DMResult findModule(int productId, std::string& path) {
    boost::shared_ptr<DeviceConfig> entry;
    const DMResult result = GetDeviceHandler(productId, entry);
    if (result == DM_RESULT_SUCCESS && !entry->Assembly.empty()) path = get_dll_name(entry->Assembly);
    return result;
}

} // namespace

std::string get_dll_name(const std::filesystem::path& name) {
    return get_dll_name(name, Corvex::PathUtils::getDevicePluginDirectory());
}

std::string get_dll_name(const std::filesystem::path& name, const std::filesystem::path& pluginFolder) {
    const std::filesystem::path file = MangleSharedLibraryFileName(name);
    std::wstring sdkFolder;
    Corvex::PathUtils::getTesselDllDirectory(sdkFolder);
    // An absolute name replaces the folder before it.
    for (const std::filesystem::path& folder : {std::filesystem::path(sdkFolder), pluginFolder}) {
        const std::filesystem::path path = folder / file;
        std::error_code error;
        if (path.is_absolute() && std::filesystem::is_regular_file(path, error)) return path.string();
    }
    return {};
}

DMResult UnloadDeviceModule(SOS<SOL_Device>& modules, int productId) {
    std::string path;
    const DMResult result = findModule(productId, path);
    if (result != DM_RESULT_SUCCESS || path.empty()) return result;
    return modules.Unload(path) == 0 ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
}

DMResult GetDeviceModuleVersion(int productId, int32_t size, char* version) {
    if (!version || size < 1) return DM_RESULT_ILLEGAL_ARGUMENT;
    std::string path;
    const DMResult result = findModule(productId, path);
    if (result != DM_RESULT_SUCCESS) return result;
    std::string text = path.empty() ? std::string() : Corvex::FileInfo::getFileVersion(path, "0");
    if (text.empty()) text = '0';
    std::fill_n(version, size, '\0');
    text.copy(version, static_cast<size_t>(size) - 1);
    return DM_RESULT_SUCCESS;
}
