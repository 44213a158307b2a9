#pragma once

/// Tells whether `restoreDefaultSettings` can do anything. Find it with a dynamic cast in an `IHostCommand`
/// or an `IConnectedDeviceSettings`; one without it cannot.
class IDefaultSettings {
public:
    /// Whether the device has a command that restores its defaults. It may be asked for what it can do.
    virtual bool canRestoreDefaults() = 0;

protected:
    ~IDefaultSettings() = default;
};
