#include "DeviceManager/Model/SOL.h"

#include "Utility/Installation/SharedLibrary.h"

#include <stdexcept>

namespace {

constexpr int kBindAllSymbols = 2;

/// Keeps a library loaded for good, because its objects are still in use.
void keepLoaded(SharedLibrary* library) {
    static std::mutex mutex;
    static auto& libraries = *new std::vector<SharedLibrary*>;
    const std::lock_guard lock(mutex);
    libraries.push_back(library);
}

} // namespace

SOL::SOL(std::filesystem::path path, std::vector<std::string> names)
    : m_path(std::move(path)), m_library(LoadSharedLibrary(m_path, kBindAllSymbols)) {
    if (!m_library) throw std::runtime_error("Failed to load shared library: " + m_path.string());
    names.insert(names.end(), {"CanUnload", "SetLogger"});
    for (const std::string& name : names) {
        void* const address = GetFunction(m_library, name.c_str());
        if (!address) {
            FreeSharedLibrary(m_library);
            throw std::runtime_error(name + " symbol missing from shared library: " + m_path.string());
        }
        m_symbols[name] = std::make_shared<Symbol>();
        m_symbols[name]->address = address;
    }
}

SOL::~SOL() {
    unload();
    if (m_library) keepLoaded(m_library);
}

std::weak_ptr<SOL::Symbol> SOL::get(const char* name) const {
    const std::lock_guard lock(m_mutex);
    const auto found = m_symbols.find(name);
    return found == m_symbols.end() ? std::weak_ptr<Symbol>() : found->second;
}

int SOL::unload() {
    std::unique_lock lock(m_mutex);
    const auto symbols = m_symbols;
    lock.unlock();

    // While all these locks are held no call can run, so no object can be made between the module's answer
    // and its unloading.
    std::vector<std::unique_lock<std::mutex>> stopped;
    for (const auto& [name, symbol] : symbols)
        stopped.emplace_back(symbol->mutex);
    const auto canUnload = symbols.find("CanUnload");
    if (canUnload == symbols.end() || !canUnload->second->address) return -1;
    if (!reinterpret_cast<bool (*)()>(canUnload->second->address)()) return -1;
    for (const auto& [name, symbol] : symbols)
        symbol->address = nullptr;
    stopped.clear();

    lock.lock();
    m_symbols.clear();
    SharedLibrary* const library = std::exchange(m_library, nullptr);
    lock.unlock();
    FreeSharedLibrary(library);
    return 0;
}

int SOL::SetLogger(LogFunction logger) const {
    return call<int>("SetLogger", -1, logger);
}

SOL_Device::SOL_Device(std::filesystem::path path)
    : SOL(std::move(path), {"GetHostCommand", "GetDeviceEvents", "GetDeviceListener"}) {}

IHostCommandDisposable* SOL_Device::GetHostCommand(IDevice* device, const wchar_t* name) const {
    return call<IHostCommandDisposable*>("GetHostCommand", nullptr, device, name);
}

IDeviceEventsDisposable* SOL_Device::GetDeviceEvents(IDevice* device, const wchar_t* name) const {
    return call<IDeviceEventsDisposable*>("GetDeviceEvents", nullptr, device, name);
}

IDeviceListenerDisposable* SOL_Device::GetDeviceListener(IDevice* device, const wchar_t* name) const {
    return call<IDeviceListenerDisposable*>("GetDeviceListener", nullptr, device, name);
}

SOL_DFU::SOL_DFU(std::filesystem::path path) : SOL(std::move(path), {"GetDfuHandler"}) {}

IFWUpdate* SOL_DFU::GetDfuHandler(IDeviceManager* manager, IDeviceManagerInternal* internal,
                                  const wchar_t* devicePath, const wchar_t* firmwareFile,
                                  const AdditionalFWParams* params) const {
    return call<IFWUpdate*>("GetDfuHandler", nullptr, manager, internal, devicePath, firmwareFile, params);
}
