#pragma once

class IConnectedDeviceAddress;
struct BaseEventArgs;
struct BatteryLevelEventArgs;
struct ConnectedDeviceSettingsChangedEventArgs;
struct HeadsetStateEventArgs;

/// Receives the events of devices that are connected behind an attached one. The records are in
/// EventRecords.h.
class IConnectedDeviceCallback {
public:
    /// `onConnected` and `onDisconnected` run one at a time, on one thread for the whole process. The event
    /// owns the address: clone it to keep it.
    virtual void onConnected(IConnectedDeviceAddress* const& address) = 0;
    virtual void onDisconnected(IConnectedDeviceAddress* const& address) = 0;
    /// Runs on the thread that reads the attached device's reports, so it must not wait for an answer from
    /// that device.
    virtual void onHeadsetStateChanged(const HeadsetStateEventArgs& args) = 0;
    virtual void onBaseEventReceived(const BaseEventArgs& args) = 0;
    virtual void onBatteryLevelChanged(const BatteryLevelEventArgs& args) = 0;
    virtual void onConnectedDeviceSettingsChanged(const ConnectedDeviceSettingsChangedEventArgs& args) = 0;

protected:
    ~IConnectedDeviceCallback() = default;
};
