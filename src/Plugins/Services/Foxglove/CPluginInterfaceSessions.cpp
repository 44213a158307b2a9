// The active device, the registered clients and the device sessions.
#include "Plugins/Services/Foxglove/CPluginInterface.h"

#include "Api/Calls/ICallManagerState.h"
#include "Base/Guarded.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Plugins/Services/Foxglove/MD5.h"

#include <boost/date_time/posix_time/posix_time.hpp>
#include <chrono>
#include <random>
#include <set>
#include <stdexcept>

namespace {

using namespace std::chrono_literals;

/// The most clients, and the most device sessions. They are limited because any program may ask for one.
constexpr size_t kMostRecords = 1024;
/// How long a client may be silent before it counts as gone.
constexpr auto kLongestIdle = 59'999ms;

/// Makes the start of the text that is hashed into session ids. It is new at each start, so that nobody can
/// predict an id.
std::string randomPrefix() {
    std::random_device random;
    std::string prefix;
    while (prefix.size() < 33)
        prefix += static_cast<char>('!' + random() % 94);
    return prefix;
}

DevicePtr own(IDevice* device) {
    return DevicePtr(device, IDisposableDeleter());
}

/// The names of the sessions that have a call.
std::set<std::wstring> sessionsWithCalls(ISessionManager& sessionManager) {
    std::set<std::wstring> names;
    ICallManagerState* object = nullptr;
    sessionManager.getCallManagerState(&object);
    const std::unique_ptr<ICallManagerState, IDisposableDeleter> state(object);
    ICallInfoGroup* calls = nullptr;
    if (!state || !state->getCalls(&calls) || !calls) return names;
    for (uint32_t index = 0; index < calls->numCalls(); ++index) {
        wchar_t name[CPluginInterface::kLongestName + 1] = {};
        if (calls->getCall(index)->getSource(name, std::size(name))) names.insert(name);
    }
    return names;
}

std::wstring pathOf(IDevice& device) {
    wchar_t path[260] = {};
    device.getDevicePath(path, std::size(path));
    return path;
}

} // namespace

DevicePtr CPluginInterface::getActiveDevice() {
    {
        const std::lock_guard lock(m_deviceMutex);
        if (m_activeDevice) return m_activeDevice;
    }
    if (!m_session) {
        LOG_ERROR("Invalid session: NULL");
        return nullptr;
    }
    IDevice* object = nullptr;
    const SMResult result = m_session->getActiveDevice(&object);
    const DevicePtr device = own(object);
    if (result != SM_RESULT_SUCCESS || !device) {
        LOG_ERROR("Failed to get Active Device from SessionManager. Returned error code: %d", result);
        return nullptr;
    }
    if (!device->isAttached()) {
        LOG_INFO("No attached devices found");
        return nullptr;
    }
    const std::wstring path = pathOf(*device);
    LOG_DEBUG("Successfully got Active Device from SessionManager");
    const std::lock_guard lock(m_deviceMutex);
    if (!m_activeDevice) {
        m_activeDevice = device;
        m_activeDevicePath = path;
    }
    return m_activeDevice;
}

DevicePtr CPluginInterface::findActiveDevice() {
    const DevicePtr active = getActiveDevice();
    const std::wstring path = active && active->isAttached() ? pathOf(*active) : L"";
    IDevice* device = nullptr;
    if (!path.empty()) m_sessionManager->getDeviceForPath(path.c_str(), &device);
    return own(device);
}

bool CPluginInterface::hasActiveDevice() {
    const DevicePtr device = getActiveDevice();
    return device && device->isAttached();
}

/// Attaches all device sessions to the active device again. After the computer has slept the device is a new
/// one, although no event reported that the old one left.
void CPluginInterface::attachToDevice() {
    if (const DevicePtr device = getActiveDevice()) {
        std::wstring path = pathOf(*device);
        const std::lock_guard lock(m_deviceMutex);
        m_activeDevicePath = std::move(path);
    }
    ContainerTable containers;
    {
        const std::lock_guard lock(m_containersMutex);
        containers = m_containers;
    }
    for (const auto& [id, container] : containers)
        container->attach();
}

/// Ends all device sessions when that device was the active one, or when none is left.
void CPluginInterface::detachFromDevice(const std::wstring& path) {
    DevicePtr device;
    bool wasActive;
    {
        const std::lock_guard lock(m_deviceMutex);
        device = m_activeDevice;
        wasActive = m_activeDevicePath == path;
    }
    if (!device || (!wasActive && device->isAttached())) return;

    ContainerTable containers;
    {
        const std::scoped_lock lock(m_deviceMutex, m_containersMutex);
        m_activeDevice.reset(); // `device` still holds it
        containers.swap(m_containers);
    }
    for (const auto& [id, container] : containers)
        container->detach();
}

// Registered clients

CPluginInterface::Registration CPluginInterface::addPlugin(const std::wstring& name) {
    Registration result = reserve(name);
    if (result == Registration::TooMany && dropSilentClient()) result = reserve(name);
    if (result != Registration::Done) return result;
    auto client = std::make_shared<CUserPlugin>(name, *m_sessionManager);
    {
        const std::lock_guard lock(m_clientsMutex);
        m_clients[name] = std::move(client);
    }
    internalAttach(name);
    return result;
}

CPluginInterface::Registration CPluginInterface::reserve(const std::wstring& name) {
    if (!m_sessionManager) throw std::runtime_error("there is no session manager");
    // Registering under the name of another program's session would end that session.
    int32_t pluginId = 0;
    bool isActive = false;
    if (m_sessionManagerInt->GetPluginId(pluginId, name) == SM_RESULT_SUCCESS && pluginId > 0 &&
        m_sessionManager->getActive(pluginId, isActive) == SM_RESULT_SUCCESS)
        return Registration::NameTaken;
    const std::lock_guard lock(m_clientsMutex);
    // The framework treats names that differ only in letter case as the same name.
    for (const auto& [other, client] : m_clients)
        if (wcscasecmp(other.c_str(), name.c_str()) == 0) return Registration::NameTaken;
    if (m_clients.size() >= kMostRecords) return Registration::TooMany;
    m_clients.emplace(name, nullptr);
    return Registration::Done;
}

bool CPluginInterface::dropSilentClient() {
    const std::set<std::wstring> withCalls = sessionsWithCalls(*m_sessionManager);
    std::wstring silent;
    {
        const std::lock_guard lock(m_clientsMutex);
        Platform::TimePoint earliest = Platform::now() - kLongestIdle;
        for (const auto& [name, client] : m_clients) {
            if (!client || client->lastActivity() >= earliest || withCalls.contains(name)) continue;
            earliest = client->lastActivity();
            silent = name;
        }
    }
    if (silent.empty()) return false;
    LOG_WARN("The table of clients is full, and %s has been silent longest: it is removed",
             utf8(silent).c_str());
    return removePlugin(silent);
}

bool CPluginInterface::removePlugin(const std::wstring& name) {
    CUserPluginPtr client;
    {
        const std::lock_guard lock(m_clientsMutex);
        const auto found = m_clients.find(name);
        if (found == m_clients.end() || !found->second) return false;
        client = std::move(found->second);
        m_clients.erase(found);
    }
    internalRelease(name);
    return true;
}

CUserPluginPtr CPluginInterface::getPluginByName(const std::wstring& name) {
    const std::lock_guard lock(m_clientsMutex);
    const auto found = m_clients.find(name);
    if (found == m_clients.end() || !found->second) return nullptr;
    found->second->touch();
    return found->second;
}

std::vector<std::string> CPluginInterface::getPluginNameList() {
    const std::lock_guard lock(m_clientsMutex);
    std::vector<std::string> names;
    for (const auto& [name, client] : m_clients)
        names.push_back(utf8(name));
    return names;
}

void CPluginInterface::shutdownSystem() {
    std::map<std::wstring, CUserPluginPtr> clients;
    ContainerTable containers;
    {
        const std::scoped_lock lock(m_clientsMutex, m_containersMutex);
        clients.swap(m_clients);
        containers.swap(m_containers);
    }
    // The clients and the sessions are destroyed here, outside the locks.
}

// Device sessions

std::wstring CPluginInterface::internalAttach() {
    static const std::string prefix = randomPrefix();
    std::wstring id;
    do {
        size_t count;
        {
            const std::lock_guard lock(m_containersMutex);
            count = m_containers.size();
        }
        const auto now = boost::posix_time::microsec_clock::local_time();
        id = wide(md5(prefix + std::to_string(count) + " " + boost::posix_time::to_simple_string(now)));
    } while (findContainer(id));
    return internalAttach(id) ? id : L"";
}

bool CPluginInterface::internalAttach(const std::wstring& id) {
    if (!hasActiveDevice()) {
        LOG_DEBUG("Leave CPluginInterface::internalAttach() method: No attached devices found...");
        return false;
    }
    const auto isFull = [this] {
        const std::lock_guard lock(m_containersMutex);
        return m_containers.size() >= kMostRecords;
    };
    if (isFull()) dropSilentClient(); // and its session
    const auto container = std::make_shared<CDeviceContainer>([this] { return findActiveDevice(); });
    {
        const std::lock_guard lock(m_containersMutex);
        if (m_containers.size() >= kMostRecords) return false;
        if (!m_containers.emplace(id, container).second) {
            LOG_DEBUG("Leave CPluginInterface::internalAttach(): Hash is not unique...");
            return false;
        }
    }
    // Attach only now that the container is in the table, so that it hears of a device that arrives or leaves
    // meanwhile.
    container->attach();
    return true;
}

bool CPluginInterface::internalRelease(const std::wstring& id) {
    CDeviceContainerPtr container;
    {
        const std::lock_guard lock(m_containersMutex);
        const auto found = m_containers.find(id);
        if (found != m_containers.end()) {
            container = std::move(found->second);
            m_containers.erase(found);
        }
    }
    if (!container) {
        LOG_DEBUG("Leave CPluginInterface::internalRelease(): Invalid session...");
        return false;
    }
    container->detach();
    return true;
}

CPluginInterface::CDeviceContainerPtr CPluginInterface::findContainer(const std::wstring& id) {
    const std::lock_guard lock(m_containersMutex);
    const auto found = m_containers.find(id);
    return found == m_containers.end() ? nullptr : found->second;
}

CPluginInterface::CDeviceContainerPtr CPluginInterface::getDeviceContainerBySession(const std::wstring& id) {
    const bool isClient = getPluginByName(id) != nullptr;
    if (const CDeviceContainerPtr container = findContainer(id)) return container;
    if (isClient) internalAttach(id);
    return findContainer(id);
}

void CPluginInterface::TimerElapsed() {
    std::vector<std::wstring> idle;
    {
        const std::scoped_lock lock(m_clientsMutex, m_containersMutex);
        for (const auto& [id, container] : m_containers)
            if (container->getIdle() > kLongestIdle && !m_clients.contains(id)) idle.push_back(id);
    }
    for (const std::wstring& id : idle)
        internalRelease(id);
    guarded("The web service cannot start: ", [this] { startServers(); });
    m_deadSessionsTimer.Reset(0);
}
