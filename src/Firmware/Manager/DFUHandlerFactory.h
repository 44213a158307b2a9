#pragma once

#include "Api/Firmware/IFWUpdate.h"

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

class IDeviceManager;

/// Makes the handler for a pair of product and component type. It comes from the library that the
/// installed-devices file names for the pair, or else is a built-in one. A library stays loaded until it is
/// unloaded, or until the factory and all its handlers have gone. After the registrations it may be called
/// from any thread.
class DFUHandlerFactory {
public:
    /// Dropping the last pointer calls `Release`, which waits for a running update. Never call `Release`
    /// directly.
    using Handler = std::shared_ptr<IFWUpdate>;
    using HandlerFunction = std::function<IFWUpdate*(const wchar_t* devicePath, const wchar_t* fileName,
                                                     const AdditionalFWParams* params)>;

    /// The device manager is handed to every handler, and must outlive them.
    DFUHandlerFactory(std::filesystem::path libraryDir, IDeviceManager* deviceManager);
    ~DFUHandlerFactory();

    /// Returns 0, or -1 when the pair has a built-in handler already, which then stays.
    int RegisterStaticHandler(int pid, DFUFileType type, const HandlerFunction& make);
    /// These register every combination that is still free, and return 0.
    int RegisterStaticHandler(const std::vector<int>& pids, DFUFileType type, const HandlerFunction& make);
    int RegisterStaticHandler(const std::vector<int>& pids, const std::vector<DFUFileType>& types,
                              const HandlerFunction& make);

    /// Returns null when nothing serves the pair. Throws std::runtime_error for a library that cannot be
    /// loaded or lacks an entry point.
    Handler Create(int pid, DFUFileType type, const std::wstring& devicePath, const wchar_t* fileName,
                   const AdditionalFWParams* params);

    /// See `IUpdateRequester::GetDFUHandlerVersion`. It does not load the library.
    int GetDFUHandlerVersion(int pid, DFUFileType type, unsigned length, char* buffer) const;
    /// Returns -1 while a handler from the pair's library is alive, when the library refuses, and when
    /// nothing serves the pair; otherwise 0.
    int UnloadDFUHandler(int pid, DFUFileType type);

private:
    class Libraries;

    /// Returns the path of the pair's library. It is empty when the pair has none or the file does not exist.
    std::string libraryOf(int pid, DFUFileType type) const;

    IDeviceManager* const m_deviceManager;
    const std::filesystem::path m_libraryDir;
    std::map<std::pair<int, DFUFileType>, HandlerFunction> m_staticHandlers;
    const std::unique_ptr<Libraries> m_libraries;
};

/// Makes the handler of a plan's component for the device at this path. Returns null when nothing serves it,
/// and throws as `Create` does.
DFUHandlerFactory::Handler CreateFWUP(DFUHandlerFactory& factory, const DFUFileDescriptor& component,
                                      const std::wstring& devicePath);

/// Makes the USB handler from the product's library without a firmware file, so that the settings of its
/// Bluetooth module can be reached. This is the `HandlerMaker` of `HCISettingsCoordinator`. It throws as
/// `Create` does.
DFUHandlerFactory::Handler makeSettingsHandler(int productId, IDeviceManager& manager);
