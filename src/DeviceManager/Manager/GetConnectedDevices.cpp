#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandOption.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

namespace {

IDeviceExt* extensionOf(IDevice* device, IDeviceManager* manager) {
    return manager ? dynamic_cast<IDeviceExt*>(manager->getDeviceExtension(device, true)) : nullptr;
}

/// Returns how many ports of the device lead to another one, or 0 when it does not tell.
size_t portsInUse(IDevice& device) {
    IHostCommand* command = nullptr;
    device.getHostCommand(&command);
    auto* const options = dynamic_cast<IHostCommandOption*>(command);
    int count = 0;
    const bool isTold = options && options->getOption(COMMAND_OPTION_CONNECTED_DEVICES, &count, 0, nullptr) ==
                                       DM_RESULT_SUCCESS;
    return isTold ? static_cast<size_t>(count) : 0;
}

/// Makes the device objects of what connects, and counts the addresses.
class ConnectionListener : public IConnectedDeviceCallback {
public:
    void waitFor(size_t count) {
        std::unique_lock lock(m_state->mutex);
        Platform::waitFor(m_state->changed, lock, std::chrono::seconds(5),
                          [&] { return m_state->announced.size() >= count; });
    }

    void onConnected(IConnectedDeviceAddress* const& address) override {
        // Making the device may take longer than this listener lives.
        const std::shared_ptr<State> state = m_state;
        IDevice* const origin = address->getOriginDevice();
        IDeviceExt* const extension = origin ? extensionOf(origin, origin->getDeviceManager()) : nullptr;
        IConnectedDevice* device = nullptr;
        if (extension) extension->getConnectedDevice(address, &device);
        const std::lock_guard lock(state->mutex);
        const auto isSame = [&](const Address& other) { return other->isEqual(address); };
        if (std::ranges::none_of(state->announced, isSame)) state->announced.emplace_back(address->clone());
        state->changed.notify_all();
    }
    void onDisconnected(IConnectedDeviceAddress* const&) override {}
    void onHeadsetStateChanged(const HeadsetStateEventArgs&) override {}
    void onBaseEventReceived(const BaseEventArgs&) override {}
    void onBatteryLevelChanged(const BatteryLevelEventArgs&) override {}
    void onConnectedDeviceSettingsChanged(const ConnectedDeviceSettingsChangedEventArgs&) override {}

private:
    using Address = std::unique_ptr<IConnectedDeviceAddress, IDisposableDeleter>;
    struct State {
        std::mutex mutex;
        std::condition_variable changed;
        std::vector<Address> announced;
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
    listener.waitFor(std::max<size_t>(portsInUse(*device), 1));
    extension->unregisterCallback(&listener);

    IConnectedDeviceGroup* found = nullptr;
    if (extension->getConnectedDevices(&found) != DM_RESULT_SUCCESS) return devices;
    const std::unique_ptr<IConnectedDeviceGroup, IDisposableDeleter> group(found);
    while (IConnectedDevice* const connected = group->getConnectedDevice())
        devices.emplace_back(connected);
    return devices;
}
