#pragma once

class IConnectedDeviceAddress;
struct BaseEventArgs;
struct BatteryLevelEventArgs;
struct ConnectedDeviceSettingsChangedEventArgs;
struct HeadsetStateEventArgs;

/// Told of devices that are connected behind an attached one, and of their states. The records are in
/// EventRecords.h.
class IConnectedDeviceCallback {
public:
    /// One at a time, on one thread for the whole process. The event owns the address: clone it to keep it.
    virtual void onConnected(IConnectedDeviceAddress* const& address) = 0;
    virtual void onDisconnected(IConnectedDeviceAddress* const& address) = 0;
    /// On the thread that reads the reports of the attached device: nothing here may wait for an answer of
    /// it.
    virtual void onHeadsetStateChanged(const HeadsetStateEventArgs& args) = 0;
    virtual void onBaseEventReceived(const BaseEventArgs& args) = 0;
    virtual void onBatteryLevelChanged(const BatteryLevelEventArgs& args) = 0;
    virtual void onConnectedDeviceSettingsChanged(const ConnectedDeviceSettingsChangedEventArgs& args) = 0;

protected:
    ~IConnectedDeviceCallback() = default;
};
