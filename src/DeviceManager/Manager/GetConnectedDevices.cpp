#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandOption.h"
#include "Api/Devices/InterfaceOf.h"
#include "DeviceManager/Manager/ConnectedDeviceConnectDisconnectThreadObject.h"
#include "Portico/Clock.h"

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

namespace {

IDeviceExt* extensionOf(IDevice* device, IDeviceManager* manager) {
    return manager ? interfaceOf<IDeviceExt>(manager->getDeviceExtension(device, true)) : nullptr;
}

/// Returns how many devices the attached one reports behind itself, or 0 when it does not tell.
size_t numberBehind(IDevice& device) {
    IHostCommand* command = nullptr;
    device.getHostCommand(&command);
    auto* const options = interfaceOf<IHostCommandOption>(command);
    int number = 0;
    const bool isTold = options && options->getOption(COMMAND_OPTION_CONNECTED_DEVICES, &number, 0,
                                                      nullptr) == DM_RESULT_SUCCESS;
    return isTold ? static_cast<size_t>(number) : 0;
}

/// Makes the device objects of what connects, and waits for them.
class ConnectionListener : public IConnectedDeviceCallback {
public:
    /// Returns when the events that are waiting now have been delivered, and there is a first device. Each
    /// device connects once it has answered, so the others of this `number` get a little longer.
    void waitForAll(size_t number) {
        const std::shared_ptr<State> state = m_state;
        ConnectedDeviceConnectDisconnectThreadObject::Instance().AfterEvents([state] {
            const std::lock_guard lock(state->mutex);
            state->isAnnounced = true;
            state->changed.notify_all();
        });
        std::unique_lock lock(state->mutex);
        Platform::waitFor(state->changed, lock, std::chrono::seconds(5),
                          [&] { return state->isAnnounced && !state->connected.empty(); });
        if (state->connected.empty()) return;
        Platform::waitFor(state->changed, lock, std::chrono::seconds(2),
                          [&] { return state->connected.size() >= number; });
    }

    void onConnected(IConnectedDeviceAddress* const& address) override {
        // Making the device may take longer than this listener lives.
        const std::shared_ptr<State> state = m_state;
        IDevice* const origin = address->getOriginDevice();
        IDeviceExt* const extension = origin ? extensionOf(origin, origin->getDeviceManager()) : nullptr;
        IConnectedDevice* device = nullptr;
        if (!extension || extension->getConnectedDevice(address, &device) != DM_RESULT_SUCCESS || !device)
            return;
        const std::lock_guard lock(state->mutex);
        state->connected.insert(device);
        state->changed.notify_all();
    }
    void onDisconnected(IConnectedDeviceAddress* const&) override {}
    void onHeadsetStateChanged(const HeadsetStateEventArgs&) override {}
    void onBaseEventReceived(const BaseEventArgs&) override {}
    void onBatteryLevelChanged(const BatteryLevelEventArgs&) override {}
    void onConnectedDeviceSettingsChanged(const ConnectedDeviceSettingsChangedEventArgs&) override {}

private:
    struct State {
        std::mutex mutex;
        std::condition_variable changed;
        std::set<IConnectedDevice*> connected;
        bool isAnnounced = false;
    };
    const std::shared_ptr<State> m_state = std::make_shared<State>();
};

} // namespace

std::vector<BorrowedConnectedDevice> GetConnectedDevices(IDevice* device) {
    std::vector<BorrowedConnectedDevice> devices;
    IDeviceManager* manager = nullptr;
    if (!device || getDeviceManager(&manager) != DM_RESULT_SUCCESS) return devices;
    IDeviceExt* const extension = extensionOf(device, manager);
    if (!extension) return devices;
    if (!device->isAttached()) device->attach();

    ConnectionListener listener;
    extension->registerCallback(&listener);
    extension->getAllConnectedDevices();
    listener.waitForAll(numberBehind(*device));
    extension->unregisterCallback(&listener);

    IConnectedDeviceGroup* found = nullptr;
    if (extension->getConnectedDevices(&found) != DM_RESULT_SUCCESS) return devices;
    const std::unique_ptr<IConnectedDeviceGroup, IDisposableDeleter> group(found);
    while (IConnectedDevice* const connected = group->getConnectedDevice())
        devices.emplace_back(connected);
    return devices;
}
