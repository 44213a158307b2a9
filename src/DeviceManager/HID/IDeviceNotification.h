#pragma once

enum eDeviceNotificationEvent : int {
    DeviceArrival = 0,
    DeviceRemoval = 1,
    SystemSuspending = 2, ///< with an empty path
    SystemResuming = 3,   ///< with an empty path
};

using DeviceNotificationCallback = void (*)(eDeviceNotificationEvent event, const wchar_t* path);

/// Tells its callbacks of the devices of one kind that arrive and leave, and of sleep and wake. Get one from
/// `hidal_make_notificator`, `csr_make_notificator` or `usbraw_make_notificator`, and then call `Init` and
/// `Register`. Callbacks run on the object's own thread, one at a time, and only the newest 64 events wait
/// for them.
class IDeviceNotification {
public:
    /// Starts the delivery. Returns 0 on success or when it is already running, and -1 when it cannot start.
    virtual int Init() = 0;
    /// Whether the device of that path is attached. Always false for raw USB devices.
    virtual bool HasArrived(const wchar_t* path) const = 0;
    /// Returns 0 on success, 4 for a null callback and 3 for one that is already registered.
    virtual int Register(DeviceNotificationCallback callback) = 0;
    /// Returns 0 on success, 4 for a null callback and 2 for one that is not registered.
    virtual int Unregister(DeviceNotificationCallback callback) = 0;
    virtual ~IDeviceNotification() = default;
    /// Forgets the callbacks and ends the delivery; waits for a running callback.
    virtual void Deinit() = 0;
};
