#pragma once

#include "Portico/LogWriter.h"

#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

class IDevice;
class IDeviceEventsDisposable;
class IDeviceListenerDisposable;
class IDeviceManager;
class IDeviceManagerInternal;
class IFWUpdate;
class IHostCommandDisposable;
struct AdditionalFWParams;
struct SharedLibrary;

/// A loaded module: a library with device-family classes or firmware-update handlers. It must export every
/// entry point of its kind, "CanUnload" and "SetLogger". Objects that it makes end with their `Release`;
/// while one is alive, the module refuses to unload. Calls may come from any thread; those to one entry point
/// run one after another, and after an unload they return null.
class SOL {
public:
    /// Throws std::runtime_error when the library cannot be loaded or lacks an entry point.
    SOL(std::filesystem::path path, std::vector<std::string> names);
    /// A module that refuses to unload stays loaded for good.
    ~SOL();
    SOL(const SOL&) = delete;
    SOL& operator=(const SOL&) = delete;

    struct Symbol {
        std::mutex mutex; ///< held during a call
        void* address;    ///< null after unloading
    };
    /// Returns an empty pointer for a name that is no entry point, and after unloading.
    std::weak_ptr<Symbol> get(const char* name) const;

    /// Returns 0 when the module agreed and has been unloaded, and -1 otherwise.
    int unload();

    /// Lets the module write into this program's log. Returns -1 after unloading.
    int SetLogger(LogFunction logger) const;

protected:
    /// Calls the entry point with this name. Returns `gone` when the module has been unloaded.
    template <typename Result, typename... Args>
    Result call(const char* name, Result gone, Args... args) const {
        const std::shared_ptr<Symbol> symbol = get(name).lock();
        if (!symbol) return gone;
        const std::lock_guard lock(symbol->mutex);
        return symbol->address ? reinterpret_cast<Result (*)(Args...)>(symbol->address)(args...) : Result();
    }

private:
    const std::filesystem::path m_path;
    mutable std::mutex m_mutex; ///< guards what follows; never held during a call
    SharedLibrary* m_library;
    std::map<std::string, std::shared_ptr<Symbol>, std::less<>> m_symbols;
};

/// Device-family classes, made by class name.
class SOL_Device : public SOL {
public:
    explicit SOL_Device(std::filesystem::path path);
    IHostCommandDisposable* GetHostCommand(IDevice* device, const wchar_t* name) const;
    IDeviceEventsDisposable* GetDeviceEvents(IDevice* device, const wchar_t* name) const;
    IDeviceListenerDisposable* GetDeviceListener(IDevice* device, const wchar_t* name) const;
};

/// Firmware-update handlers.
class SOL_DFU : public SOL {
public:
    explicit SOL_DFU(std::filesystem::path path);
    IFWUpdate* GetDfuHandler(IDeviceManager* manager, IDeviceManagerInternal* internal,
                             const wchar_t* devicePath, const wchar_t* firmwareFile,
                             const AdditionalFWParams* params) const;
};
