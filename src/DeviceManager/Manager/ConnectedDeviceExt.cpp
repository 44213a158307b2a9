#include "DeviceManager/Manager/ConnectedDeviceExt.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/EventRecords.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandOption.h"
#include "Api/Devices/InterfaceOf.h"
#include "DeviceManager/Manager/ConnectedDeviceConnectDisconnectThreadObject.h"

#include <algorithm>

namespace {

using Address = std::unique_ptr<IConnectedDeviceAddress, IDisposableDeleter>;

class ConnectedDeviceGroup : public IConnectedDeviceGroup {
public:
    explicit ConnectedDeviceGroup(std::vector<IConnectedDevice*> devices) : m_devices(std::move(devices)) {}
    void Release() override { delete this; }
    IConnectedDevice* getConnectedDevice() override {
        return m_next < m_devices.size() ? m_devices[m_next++] : nullptr;
    }
    int numDevices() override { return static_cast<int>(m_devices.size() - m_next); }

private:
    const std::vector<IConnectedDevice*> m_devices;
    size_t m_next = 0;
};

/// Returns null when the host command has no options.
IHostCommandOption* commandOptions(IDevice* device) {
    IHostCommand* command = nullptr;
    device->getHostCommand(&command);
    return interfaceOf<IHostCommandOption>(command);
}

} // namespace

std::shared_ptr<IDeviceExtInternal> ConnectedDeviceExt::createExtension(IDevice* device, bool) {
    return std::make_shared<ConnectedDeviceExt>(device);
}

DMResult ConnectedDeviceExt::getAllConnectedDevices() {
    return DM_xcptnet([&] {
        IHostCommandOption* const options = commandOptions(m_device);
        return options ? options->setOption(COMMAND_OPTION_CONNECTED_DEVICES, 0) : DM_RESULT_FAIL;
    });
}

DMResult ConnectedDeviceExt::getConnectedDevices(IConnectedDeviceGroup** out) {
    return DM_xcptnet([&] {
        if (!out) return DM_RESULT_ILLEGAL_ARGUMENT;
        *out = nullptr;
        const std::lock_guard lock(m_mutex);
        if (m_children.empty()) return DM_RESULT_NOT_FOUND;
        *out = new ConnectedDeviceGroup({m_children.begin(), m_children.end()});
        return DM_RESULT_SUCCESS;
    });
}

DMResult ConnectedDeviceExt::getConnectedDevice(IConnectedDeviceAddress* address, IConnectedDevice** out) {
    return getConnectedDeviceInternal(address, out, nullptr);
}

DMResult ConnectedDeviceExt::getConnectedDeviceInternal(IConnectedDeviceAddress* address,
                                                        IConnectedDevice** out, IDevice*) {
    return DM_xcptnet([&] {
        if (!address || !out) return DM_RESULT_FAIL;
        auto* const external = dynamic_cast<IConnectedDeviceExternalAddress*>(address);
        if (!external) return DM_RESULT_ILLEGAL_ARGUMENT;

        // Making a device waits for answers that the report reader brings, and the reader needs m_mutex.
        const std::lock_guard creation(m_creation);
        {
            const std::lock_guard lock(m_mutex);
            *out = find(address);
            if (*out) return DM_RESULT_SUCCESS;
            if (m_released) return DM_RESULT_FAIL;
            m_beingMade = Address(address->clone());
        }
        IConnectedDeviceInternal* const made = external->createConnectedDevice();
        std::unique_lock lock(m_mutex);
        m_beingMade.reset();
        if (!made) return DM_RESULT_FAIL;
        if (m_released) {
            lock.unlock();
            made->Release();
            return DM_RESULT_FAIL;
        }
        m_children.push_back(made);
        *out = made;
        return DM_RESULT_SUCCESS;
    });
}

DMResult ConnectedDeviceExt::registerCallback(IConnectedDeviceCallback* listener) {
    return m_listeners.subscribe(listener);
}

DMResult ConnectedDeviceExt::unregisterCallback(IConnectedDeviceCallback* listener) {
    return m_listeners.cancel_subscription(listener);
}

DMResult ConnectedDeviceExt::getConnectedDeviceFromExternalAddress(IConnectedDeviceExternalAddress* address,
                                                                   IConnectedDeviceInternal** out) {
    return DM_xcptnet([&] {
        if (!address || !out) return DM_RESULT_ILLEGAL_ARGUMENT;
        const std::lock_guard lock(m_mutex);
        *out = find(address);
        return *out ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
    });
}

DMResult ConnectedDeviceExt::ConnectedDisconnectedDeviceEvent(IConnectedDeviceExternalAddress* address,
                                                              bool connected) {
    FUNCLOG;
    {
        const std::lock_guard lock(m_mutex);
        if (m_released) return DM_RESULT_FAIL;
        if (!address) return DM_RESULT_ILLEGAL_ARGUMENT;
        // A device that leaves while it is being made would stay in the list for good.
        const bool isKnown = find(address) || (m_beingMade && m_beingMade->isEqual(address));
        if (!connected && !isKnown) return DM_RESULT_NOT_FOUND;
    }
    ConnectedDeviceConnectDisconnectThreadObject::Instance().Send(address, connected, this);
    return DM_RESULT_SUCCESS;
}

DMResult ConnectedDeviceExt::RemoveConnectedDevice(IConnectedDeviceExternalAddress* address,
                                                   IConnectedDeviceInternal** out) {
    return DM_xcptnet([&] {
        if (!address || !out) return DM_RESULT_ILLEGAL_ARGUMENT;
        const std::lock_guard lock(m_mutex);
        *out = find(address);
        if (!*out) return DM_RESULT_FAIL;
        m_children.erase(std::ranges::find(m_children, *out));
        return DM_RESULT_SUCCESS;
    });
}

DMResult ConnectedDeviceExt::RemoveConnectedDeviceSubtree(IConnectedDeviceExternalAddress* address,
                                                          bool release) {
    if (!address) return DM_RESULT_ILLEGAL_ARGUMENT;
    std::vector<IConnectedDeviceInternal*> removed;
    {
        const std::lock_guard lock(m_mutex);
        std::erase_if(m_children, [&](IConnectedDeviceInternal* child) {
            const Address childAddress(child->getAddress());
            const bool below = childAddress && address->contains(childAddress.get());
            if (below) removed.push_back(child);
            return below;
        });
    }
    if (release)
        for (IConnectedDeviceInternal* const child : removed)
            child->Release();
    return DM_RESULT_SUCCESS;
}

DMResult
ConnectedDeviceExt::ConnectedDeviceSettingsChanged(const ConnectedDeviceSettingsChangedEventArgs& args) {
    m_listeners.fire(&IConnectedDeviceCallback::onConnectedDeviceSettingsChanged, args);
    return DM_RESULT_SUCCESS;
}

void ConnectedDeviceExt::InvokeCallbacks(bool connected, IConnectedDeviceAddress* address) {
    m_listeners.fire(connected ? &IConnectedDeviceCallback::onConnected
                               : &IConnectedDeviceCallback::onDisconnected,
                     address);
}

IConnectedDeviceInternal* ConnectedDeviceExt::find(IConnectedDeviceAddress* address) {
    for (IConnectedDeviceInternal* const child : m_children) {
        const Address childAddress(child->getAddress());
        if (childAddress && childAddress->isEqual(address)) return child;
    }
    return nullptr;
}

void ConnectedDeviceExt::PreRelease() {
    const std::lock_guard lock(m_mutex);
    m_released = true;
}

bool ConnectedDeviceExt::Release() {
    auto& worker = ConnectedDeviceConnectDisconnectThreadObject::Instance();
    worker.Forget(this);
    tellAllDisconnected();
    const bool keep = releaseChildren() || hostCommandIsBusy();
    return !worker.DeviceInvalid(this, keep);
}

void ConnectedDeviceExt::tellAllDisconnected() {
    std::vector<Address> addresses;
    {
        const std::lock_guard lock(m_mutex);
        for (IConnectedDeviceInternal* const child : m_children)
            addresses.emplace_back(child->getAddress());
    }
    for (const Address& address : addresses)
        if (address) InvokeCallbacks(false, address.get());
}

/// A child takes itself out of the list, and those behind it, when it is released. Returns true when one is
/// still in use.
bool ConnectedDeviceExt::releaseChildren() {
    bool anyInUse = false;
    std::vector<IConnectedDeviceInternal*> released;
    for (;;) {
        std::unique_lock lock(m_mutex);
        const auto next = std::ranges::find_if(m_children, [&](IConnectedDeviceInternal* child) {
            return std::ranges::find(released, child) == released.end();
        });
        if (next == m_children.end()) return anyInUse;
        IConnectedDeviceInternal* const child = *next;
        lock.unlock();

        released.push_back(child);
        bool inUse = false;
        child->ReleaseInternal(m_device, inUse);
        anyInUse = anyInUse || inUse;
    }
}

bool ConnectedDeviceExt::hostCommandIsBusy() {
    return xcptnet(false, [&] {
        IHostCommandOption* const options = commandOptions(m_device);
        int busy = 0;
        return options && options->getOption(COMMAND_OPTION_BUSY, &busy, 0, nullptr) == DM_RESULT_SUCCESS &&
               busy == 1;
    });
}
