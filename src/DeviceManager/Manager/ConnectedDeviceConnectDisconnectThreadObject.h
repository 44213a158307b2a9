#pragma once

#include "Api/Devices/IConnectedDeviceAddress.h"
#include "Api/Devices/IDeviceExt.h"
#include "Base/SerialQueue.h"

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

/// Tells the listeners of all devices that something connected or disconnected behind them: one event at a
/// time, on one thread for the whole process. Also keeps released device objects alive that such an event may
/// still use. Events are delivered between `Start` and `Stop`, which the device manager calls.
class ConnectedDeviceConnectDisconnectThreadObject {
public:
    static ConnectedDeviceConnectDisconnectThreadObject& Instance();

    void Start();
    /// Drops the waiting events, waits for the running one and destroys the kept devices.
    void Stop();

    /// Takes the address over.
    void Send(IConnectedDeviceAddress* address, bool connected, IDeviceExtInternal* extension);

    /// Runs `action` on that thread, when the events that are waiting now have been delivered.
    void AfterEvents(std::function<void()> action);

    /// Call it when an extension is being released. Afterwards none of its events begins, and none looks at
    /// its connected devices. A listener that is being called right now may go on.
    void Forget(IDeviceExtInternal* extension);
    /// Does what `Forget` does, and decides who destroys the extension's device. Returns true when no event
    /// is using the device and `keep` is false. Otherwise it returns false: the device object is then kept
    /// here, and its owner must not destroy it.
    bool DeviceInvalid(IDeviceExtInternal* extension, bool keep);

private:
    void deliver(IConnectedDeviceAddress* address, bool connected, uint32_t extensionId);
    /// Returns the extension with this id, or null when it has been released. Its connected devices may be
    /// asked until `endQuestion`, and its device counts as in use until `endUse`.
    IDeviceExtInternal* IsValid(uint32_t extensionId);
    void endQuestion();
    void endUse();
    static bool hangsOnIgnorablePort(IConnectedDeviceAddress* address, IDeviceExtInternal* extension);

    std::mutex m_mutex; ///< guards everything
    std::condition_variable m_changed;
    bool m_running = false;
    std::unique_ptr<Platform::SerialQueue> m_queue;
    uint32_t m_lastId = 0;
    std::map<uint32_t, IDeviceExtInternal*> m_extensions; ///< by an id that is never used again
    IDevice* m_deviceInUse = nullptr;           ///< the device whose extension is receiving an event
    IDeviceExtInternal* m_questioned = nullptr; ///< the extension whose connected device is being asked
    std::vector<IDevice*> m_keptDevices;
};
