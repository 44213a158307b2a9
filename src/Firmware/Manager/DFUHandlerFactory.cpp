#include "Firmware/Manager/DFUHandlerFactory.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/HID/InstalledDevices.h"
#include "DeviceManager/Model/DeviceModules.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Portico/FileInfo.h"
#include "Utility/Installation/PathUtils.h"

#include <cwchar>
#include <mutex>
#include <string>

namespace {

using LibraryGetter = const wchar_t* (DFUConfig::*)() const;

LibraryGetter DFUType2mp(DFUFileType type) {
    // clang-format off
    switch (type) {
    case DFU_FILE_USB:              return &DFUConfig::getUSBDFUHandler;
    case DFU_FILE_BASE:             return &DFUConfig::getBaseDFUHandler;
    case DFU_FILE_HEADSET:          return &DFUConfig::getHeadsetDFUHandler;
    case DFU_FILE_BC5:              return &DFUConfig::getBC5DFUHandler;
    case DFU_FILE_TUNING:           return &DFUConfig::getTuningDFUHandler;
    case DFU_FILE_LANGUAGE:         return &DFUConfig::getLanguageDFUHandler;
    case DFU_FILE_HEADSET_LANGUAGE: return &DFUConfig::getHSLanguageDFUHandler;
    case DFU_FILE_HEADSET_OTA:      return &DFUConfig::getHSOTADFUHandler;
    case DFU_FILE_LANGUAGE_OTA:     return &DFUConfig::getLanguageOTADFUHandler;
    case DFU_FILE_PIC:              return &DFUConfig::getPICDFUHandler;
    default:                        return &DFUConfig::getnullptr;
    }
    // clang-format on
}

} // namespace

/// The loaded libraries, and which of them are in use. A library's own count of handlers is 0 already while
/// its last `Release` is still returning, so that count alone would let it be unloaded too early.
class DFUHandlerFactory::Libraries {
public:
    /// The library stays loaded while the result lives.
    std::shared_ptr<SOL_DFU> use(const std::string& path) {
        const std::lock_guard lock(m_mutex);
        std::shared_ptr<SOL_DFU> inUse = m_inUse[path].lock();
        if (inUse) return inUse;
        const std::shared_ptr<SOL_DFU> library = m_store.Load(path);
        inUse = {std::make_shared<std::shared_ptr<SOL_DFU>>(library),
                 library.get()}; // with a count of its own
        m_inUse[path] = inUse;
        return inUse;
    }

    int unload(const std::string& path) {
        const std::lock_guard lock(m_mutex);
        return m_inUse[path].expired() ? m_store.Unload(path) : -1;
    }

private:
    std::mutex m_mutex;
    SOS<SOL_DFU> m_store;
    std::map<std::string, std::weak_ptr<SOL_DFU>> m_inUse;
};

DFUHandlerFactory::DFUHandlerFactory(std::filesystem::path libraryDir, IDeviceManager* deviceManager)
    : m_deviceManager(deviceManager), m_libraryDir(std::move(libraryDir)),
      m_libraries(std::make_unique<Libraries>()) {}

DFUHandlerFactory::~DFUHandlerFactory() = default;

int DFUHandlerFactory::RegisterStaticHandler(int pid, DFUFileType type, const HandlerFunction& make) {
    return m_staticHandlers.try_emplace({pid, type}, make).second ? 0 : -1;
}

int DFUHandlerFactory::RegisterStaticHandler(const std::vector<int>& pids, DFUFileType type,
                                             const HandlerFunction& make) {
    return RegisterStaticHandler(pids, std::vector{type}, make);
}

int DFUHandlerFactory::RegisterStaticHandler(const std::vector<int>& pids,
                                             const std::vector<DFUFileType>& types,
                                             const HandlerFunction& make) {
    for (const int pid : pids)
        for (const DFUFileType type : types)
            RegisterStaticHandler(pid, type, make);
    return 0;
}

DFUHandlerFactory::Handler DFUHandlerFactory::Create(int pid, DFUFileType type,
                                                     const std::wstring& devicePath, const wchar_t* fileName,
                                                     const AdditionalFWParams* params) {
    FUNCLOG;
    if (const std::string path = libraryOf(pid, type); !path.empty()) {
        std::shared_ptr<SOL_DFU> library = m_libraries->use(path);
        IDeviceManagerInternal* internal = nullptr;
        if (getDeviceManagerInternal(&internal) != DM_RESULT_SUCCESS || !internal) return nullptr;
        if (IFWUpdate* const handler =
                library->GetDfuHandler(m_deviceManager, internal, devicePath.c_str(), fileName, params)) {
            library->SetLogger(LogWriter_Proxy);
            return {handler, [library](IFWUpdate* ending) mutable {
                        ending->Release();
                        library.reset();
                    }};
        }
    }
    const auto builtIn = m_staticHandlers.find({pid, type});
    if (builtIn == m_staticHandlers.end()) return nullptr;
    return {builtIn->second(devicePath.c_str(), fileName, params), IDisposableDeleter()};
}

int DFUHandlerFactory::GetDFUHandlerVersion(int pid, DFUFileType type, unsigned length, char* buffer) const {
    const std::string path = libraryOf(pid, type);
    if (!buffer || length == 0 || (path.empty() && !m_staticHandlers.contains({pid, type}))) return -1;
    std::string version = path.empty() ? "" : Corvex::FileInfo::getFileVersion(path, "0");
    if (version.empty()) version = '0';
    buffer[version.copy(buffer, length - 1)] = '\0';
    return 0;
}

int DFUHandlerFactory::UnloadDFUHandler(int pid, DFUFileType type) {
    FUNCLOG;
    const std::string path = libraryOf(pid, type);
    if (!path.empty()) return m_libraries->unload(path);
    return m_staticHandlers.contains({pid, type}) ? 0 : -1;
}

std::string DFUHandlerFactory::libraryOf(int pid, DFUFileType type) const {
    InstalledDevices installed;
    GetInstalledDevices(installed);
    for (const auto& entry : installed.dfu) {
        const wchar_t* const name = std::invoke(DFUType2mp(type), *entry);
        if (name && std::wcstol(entry->ProductID.c_str(), nullptr, 16) == pid)
            return get_dll_name(utf8(name), m_libraryDir);
    }
    return {};
}

DFUHandlerFactory::Handler CreateFWUP(DFUHandlerFactory& factory, const DFUFileDescriptor& component,
                                      const std::wstring& devicePath) {
    AdditionalFWParams params;
    setTextField(params.version, wide(component.version));
    params.languageId = component.languageId;
    params.pid = component.pid;
    params.csrReverseCrc32 = static_cast<int32_t>(component.csrReverseCrc32);
    params.csrVersion = static_cast<int32_t>(component.csrVersion);
    params.fileType = component.type;
    setTextField(params.kind, wide(component.kind));
    return factory.Create(component.pid, component.type, devicePath, wide(component.file).c_str(), &params);
}

DFUHandlerFactory::Handler makeSettingsHandler(int productId, IDeviceManager& manager) {
    DFUHandlerFactory factory(utf8(Corvex::PathUtils::getDevicePluginDirectory()), &manager);
    AdditionalFWParams params;
    params.pid = static_cast<uint16_t>(productId);
    return factory.Create(productId, DFU_FILE_USB, DFUHelper::DFUDevice::GetDevPath(params.pid), L"",
                          &params);
}
