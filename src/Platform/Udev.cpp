#include "Platform/Udev.h"

#include <stdexcept>

namespace Platform {

std::vector<Udev<udev_device>> presentDevices(udev* context, const char* subsystem) {
    std::vector<Udev<udev_device>> devices;
    const Udev<udev_enumerate> enumeration(udev_enumerate_new(context));
    if (!enumeration) return devices;
    udev_enumerate_add_match_subsystem(enumeration.get(), subsystem);
    udev_enumerate_scan_devices(enumeration.get());
    for (udev_list_entry* entry = udev_enumerate_get_list_entry(enumeration.get()); entry;
         entry = udev_list_entry_get_next(entry)) {
        Udev<udev_device> device(udev_device_new_from_syspath(context, udev_list_entry_get_name(entry)));
        if (device) devices.push_back(std::move(device));
    }
    return devices;
}

UdevMonitor::UdevMonitor(const char* subsystem, const char* deviceType) : m_context(udev_new()) {
    if (!m_context) throw std::runtime_error("udev is missing");
    m_monitor.reset(udev_monitor_new_from_netlink(m_context.get(), "udev"));
    if (!m_monitor ||
        udev_monitor_filter_add_match_subsystem_devtype(m_monitor.get(), subsystem, deviceType) < 0 ||
        udev_monitor_enable_receiving(m_monitor.get()) < 0)
        throw std::runtime_error("udev does not tell of devices");
}

void UdevMonitor::watch(PollLoop& loop, Handler handler) {
    loop.watch(udev_monitor_get_fd(m_monitor.get()), [this, handler = std::move(handler)] {
        if (const Udev<udev_device> device{udev_monitor_receive_device(m_monitor.get())})
            handler(textOf(udev_device_get_action(device.get())), device.get());
        return true;
    });
}

} // namespace Platform
