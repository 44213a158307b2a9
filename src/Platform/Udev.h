#pragma once

#include "Platform/PollLoop.h"

#include <functional>
#include <libudev.h>
#include <memory>
#include <string>
#include <vector>

/// What the users of libudev inside Platform share.
namespace Platform {

struct UdevUnref {
    void operator()(udev* context) const { udev_unref(context); }
    void operator()(udev_monitor* monitor) const { udev_monitor_unref(monitor); }
    void operator()(udev_enumerate* enumeration) const { udev_enumerate_unref(enumeration); }
    void operator()(udev_device* device) const { udev_device_unref(device); }
};
template <typename T>
using Udev = std::unique_ptr<T, UdevUnref>;

inline std::string textOf(const char* text) {
    return text ? text : "";
}

inline std::string propertyOf(udev_device* device, const char* name) {
    return textOf(udev_device_get_property_value(device, name));
}

inline std::string attributeOf(udev_device* device, const char* name) {
    return textOf(udev_device_get_sysattr_value(device, name));
}

/// The devices of a subsystem that are there right now. They must not outlive `context`.
std::vector<Udev<udev_device>> presentDevices(udev* context, const char* subsystem);

/// The events of one subsystem, for one thread at a time. Make it before asking for the present devices, so
/// that none is missed.
class UdevMonitor {
public:
    /// `action` is udev's word for the event, such as "add". The device is borrowed for the call.
    using Handler = std::function<void(const std::string& action, udev_device* device)>;

    /// `deviceType` may be null for all. Throws std::runtime_error when udev is missing.
    UdevMonitor(const char* subsystem, const char* deviceType);

    udev* context() const { return m_context.get(); }
    /// Calls `handler` for each event, on the thread of `loop`. The loop must end before the monitor does.
    void watch(PollLoop& loop, Handler handler);

private:
    const Udev<udev> m_context;
    Udev<udev_monitor> m_monitor;
};

} // namespace Platform
