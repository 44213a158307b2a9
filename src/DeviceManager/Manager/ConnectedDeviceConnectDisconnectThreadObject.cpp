#include "DeviceManager/Manager/ConnectedDeviceConnectDisconnectThreadObject.h"

#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDevice.h"
#include "Base/Trace.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <utility>

using Worker = ConnectedDeviceConnectDisconnectThreadObject;
using namespace std::chrono_literals;

// Never destroyed: devices may be released after everything else has ended.
Worker& Worker::Instance() {
    static Worker& instance = *new Worker;
    return instance;
}

void Worker::Start() {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    m_running = true;
    if (!m_queue) m_queue = std::make_unique<Platform::SerialQueue>("ConnectedDevices");
}

void Worker::Stop() {
    FUNCLOG;
    std::unique_lock lock(m_mutex);
    m_running = false;
    const auto queue = std::move(m_queue);
    lock.unlock();
    m_changed.notify_all();
    if (queue) queue->stop();

    lock.lock();
    m_extensions.clear();
    const std::vector<IDevice*> devices = std::exchange(m_keptDevices, {});
    lock.unlock();
    for (IDevice* const device : devices)
        delete device;
}

void Worker::Send(IConnectedDeviceAddress* address, bool connected, IDeviceExtInternal* extension) {
    const std::shared_ptr<IConnectedDeviceAddress> owned(address, IDisposableDeleter());
    const std::lock_guard lock(m_mutex);
    if (!m_queue || !extension || !extension->getDevice()) return;
    auto known =
        std::ranges::find(m_extensions, extension, &std::pair<const uint32_t, IDeviceExtInternal*>::second);
    if (known == m_extensions.end()) known = m_extensions.emplace(++m_lastId, extension).first;
    m_queue->post([this, owned, connected, id = known->first] { deliver(owned.get(), connected, id); });
}

void Worker::AfterEvents(std::function<void()> action) {
    const std::lock_guard lock(m_mutex);
    if (m_queue) m_queue->post(std::move(action));
}

void Worker::Forget(IDeviceExtInternal* extension) {
    std::unique_lock lock(m_mutex);
    std::erase_if(m_extensions, [&](const auto& entry) { return entry.second == extension; });
    m_changed.wait(lock, [&] { return m_questioned != extension; });
}

bool Worker::DeviceInvalid(IDeviceExtInternal* extension, bool keep) {
    Forget(extension);
    IDevice* const device = extension->getDevice();
    const std::lock_guard lock(m_mutex);
    if (device != m_deviceInUse && !keep) return true;
    if (std::ranges::find(m_keptDevices, device) == m_keptDevices.end()) m_keptDevices.push_back(device);
    return false;
}

void Worker::deliver(IConnectedDeviceAddress* address, bool connected, uint32_t extensionId) {
    try {
        // Spreads the events of a full enumeration over time.
        const auto pause = address->fromEnumeration() ? 500ms : 0ms;
        std::unique_lock lock(m_mutex);
        if (Platform::waitFor(m_changed, lock, pause, [this] { return !m_running; })) return;
        lock.unlock();

        LOG_INFO("Invoking connected device call back");
        IDeviceExtInternal* const extension = IsValid(extensionId);
        const bool isIgnorable = extension && hangsOnIgnorablePort(address, extension);
        endQuestion();
        if (extension && !isIgnorable) extension->InvokeCallbacks(connected, address);
    } catch (...) {
        LOG_INFO("Exception occurred in ConnectedDeviceConnectDisconnectThreadObject");
    }
    endUse();
}

IDeviceExtInternal* Worker::IsValid(uint32_t extensionId) {
    const std::lock_guard lock(m_mutex);
    const auto known = m_extensions.find(extensionId);
    if (known == m_extensions.end()) return nullptr;
    m_deviceInUse = known->second->getDevice();
    m_questioned = known->second;
    return known->second;
}

void Worker::endQuestion() {
    {
        const std::lock_guard lock(m_mutex);
        m_questioned = nullptr;
    }
    m_changed.notify_all();
}

void Worker::endUse() {
    {
        const std::lock_guard lock(m_mutex);
        m_deviceInUse = nullptr;
    }
    endQuestion(); // an exception may have skipped it in `deliver`
}

bool Worker::hangsOnIgnorablePort(IConnectedDeviceAddress* address, IDeviceExtInternal* extension) {
    auto* const external = dynamic_cast<IConnectedDeviceExternalAddress*>(address);
    if (!external) return false;
    const std::unique_ptr<IConnectedDeviceExternalAddress, IDisposableDeleter> parentAddress(
        external->getUpStreamParentAddress());
    IConnectedDeviceInternal* parent = nullptr;
    return parentAddress &&
           extension->getConnectedDeviceFromExternalAddress(parentAddress.get(), &parent) ==
               DM_RESULT_SUCCESS &&
           parent && parent->ignorablePort(external->getUpStreamPort());
}
