#pragma once

#include "Api/Devices/DMEvent.h"
#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDeviceExt.h"

#include <memory>
#include <mutex>
#include <vector>

/// The devices connected behind one attached device. Made by the device manager on first request and owned by
/// that device, which calls `PreRelease` and `Release` before it goes.
class ConnectedDeviceExt : public IDeviceExtInternal {
public:
    static std::shared_ptr<IDeviceExtInternal> createExtension(IDevice* device, bool create);
    explicit ConnectedDeviceExt(IDevice* device) : m_device(device) {}

    DMResult getAllConnectedDevices() override;
    DMResult getConnectedDevices(IConnectedDeviceGroup** out) override;
    DMResult getConnectedDevice(IConnectedDeviceAddress* address, IConnectedDevice** out) override;
    DMResult registerCallback(IConnectedDeviceCallback* listener) override;
    DMResult unregisterCallback(IConnectedDeviceCallback* listener) override;

    void PreRelease() override;
    bool Release() override;
    DMResult getConnectedDeviceFromExternalAddress(IConnectedDeviceExternalAddress* address,
                                                   IConnectedDeviceInternal** out) override;
    DMResult ConnectedDisconnectedDeviceEvent(IConnectedDeviceExternalAddress* address,
                                              bool connected) override;
    DMResult RemoveConnectedDevice(IConnectedDeviceExternalAddress* address,
                                   IConnectedDeviceInternal** out) override;
    DMResult RemoveConnectedDeviceSubtree(IConnectedDeviceExternalAddress* address, bool release) override;
    DMResult ConnectedDeviceSettingsChanged(const ConnectedDeviceSettingsChangedEventArgs& args) override;
    void InvokeCallbacks(bool connected, IConnectedDeviceAddress* address) override;
    IDevice* getDevice() override { return m_device; }
    DMResult getConnectedDeviceInternal(IConnectedDeviceAddress* address, IConnectedDevice** out,
                                        IDevice* device) override;

private:
    IConnectedDeviceInternal* find(IConnectedDeviceAddress* address); ///< null when there is none
    void tellAllDisconnected();
    bool releaseChildren();
    bool hostCommandIsBusy();

    IDevice* const m_device;
    DMEvent<IConnectedDeviceCallback> m_listeners;
    /// Held while a connected device is made, so that each is made once. The report thread never takes it.
    std::recursive_mutex m_creation;
    std::recursive_mutex m_mutex; ///< guards what follows
    std::vector<IConnectedDeviceInternal*> m_children;
    std::shared_ptr<IConnectedDeviceAddress> m_beingMade; ///< null while no device is being made
    bool m_released = false;
};
