#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

enum eNonCvxDeviceNotificationEvent : int {
    NonCvxDeviceAdded = 0,
    NonCvxDeviceRemoved = 1,
};

/// A USB audio device of another maker.
struct NonCvxDeviceInfo {
    std::wstring name;
    std::wstring deviceId;
    uint16_t productId = 0;
    uint16_t vendorId = 0;
};

using NonCvxDeviceCallback = std::function<void(eNonCvxDeviceNotificationEvent, NonCvxDeviceInfo)>;

/// Tells its callback, on a thread of its own, of other makers' audio devices that arrive and leave.
class INonCvxDeviceNotification {
public:
    /// Returns 0 when the watch is running, and -1 without a sound server. The watch then begins with the
    /// server, and tells of the devices that it finds there.
    virtual int Init() = 0;
    /// Appends the devices that are present now. Returns false when they cannot be listed.
    virtual bool getNonCvxDevices(std::vector<NonCvxDeviceInfo>& devices) = 0;
    /// Waits for a running callback.
    virtual ~INonCvxDeviceNotification() = default;
};

std::unique_ptr<INonCvxDeviceNotification> createNonCvxDeviceNotifier(NonCvxDeviceCallback callback);
