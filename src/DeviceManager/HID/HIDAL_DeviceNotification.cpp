#include "DeviceManager/HID/HIDAL_DeviceNotification.h"

#include "Api/Devices/ProductIds.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/HID/DeviceNotification.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <cstdio>

using namespace std::chrono_literals;
using Platform::HidBus;

namespace {

/// The vendors whose devices the product serves. Which interfaces of them, the device manager decides.
// clang-format off
constexpr Platform::HidMatch kServed[] = {
    {kPnxVendorId,             ProductId::kPnxBootloader},
    {kCorvexVendorId,          0},
    {kVenloBootloaderVendorId, 0},
    {kOrvanecomVendorId,       0},
    {kDellVendorId,            0},
};
// clang-format on

/// A device that has just been plugged in may not answer for this long.
constexpr auto kArrivalDelay = 800ms;

bool has(const HidBus& bus, const Platform::HidDeviceInfo& device) {
    return std::ranges::any_of(bus.devices(), [&](const Platform::HidDeviceInfo& attached) {
        return attached.number == device.number;
    });
}

} // namespace

std::string hidal_private_path_from_hid_device_info(const Platform::HidDeviceInfo& device) {
    char path[128];
    std::snprintf(path, sizeof(path), "HID_Device:vid_%04hx_pid_%04hx_lid_%x_pu_%02d_pup_%02d",
                  device.vendorId, device.productId, device.locationId, device.primaryUsage,
                  device.primaryUsagePage);
    return path;
}

struct HIDAL_DeviceNotification::UsbWatchers {
    UsbWatchers(HIDAL_DeviceNotification& listener, Platform::SerialQueue& monitor)
        : csr(listener, monitor), raw(listener) {}

    void stop() {
        csr.stopListen();
        raw.stopListen();
        pnx.stopListen();
    }

    CSRDeviceNotification csr;
    USBRawDeviceNotification raw;
    PNXDeviceNotification pnx;
};

HIDAL_DeviceNotification::HIDAL_DeviceNotification(DeviceNotificationCallback callback,
                                                   std::shared_ptr<Platform::SerialQueue> queue)
    : m_callback(callback), m_queue(std::move(queue)) {}

bool HIDAL_DeviceNotification::StartListen() {
    LOG_DEBUG("hidal:HIDAL_DeviceNotification:StartListen");
    if (bus()) return true;
    try {
        {
            const std::lock_guard lock(m_mutex);
            m_stopping = false;
            m_monitor = std::make_unique<Platform::SerialQueue>("HIDAL_DeviceNotification_Thread");
        }
        m_monitor->runAndWait([this] { startUsbWatchers(*m_monitor); });
        auto sleepWatch = std::make_unique<Platform::SleepWatch>(
            [this](bool sleeping) { powerEvent(sleeping ? SystemSuspending : SystemResuming); });
        LOG_DEBUG("hidal:HIDAL_DeviceNotification:init_hid_manager");
        auto bus = std::make_shared<HidBus>(
            "HIDAL_HidManager_Thread", std::vector(std::begin(kServed), std::end(kServed)),
            [this](HidBus::Event event, const Platform::HidDeviceInfo& device) { busEvent(event, device); });
        const std::lock_guard lock(m_mutex);
        m_sleepWatch = std::move(sleepWatch);
        m_bus = std::move(bus);
        return true;
    } catch (const std::exception& error) {
        LOG_ERROR("the HID bus cannot start: %s", error.what());
        StopListen();
        return false;
    }
}

void HIDAL_DeviceNotification::startUsbWatchers(Platform::SerialQueue& monitor) {
    const auto watchers = std::make_shared<UsbWatchers>(*this, monitor);
    if (!watchers->csr.startListen()) return; // without udev the others would fail too
    watchers->raw.startListen();
    watchers->pnx.startListen();
    for (const std::wstring& path : watchers->csr.getAllAttachedCSRDevicesPaths())
        noteAttached(DeviceArrival, path, DeviceType::CsrDfu);
    const std::lock_guard lock(m_mutex);
    m_usbWatchers = watchers;
}

void HIDAL_DeviceNotification::StopListen() {
    LOG_DEBUG("hidal:HIDAL_DeviceNotification:StopListen");
    std::shared_ptr<HidBus> bus;
    std::unique_ptr<Platform::SerialQueue> monitor;
    std::unique_ptr<Platform::SleepWatch> sleepWatch;
    std::shared_ptr<UsbWatchers> usbWatchers;
    {
        const std::lock_guard lock(m_mutex);
        m_stopping = true;
        bus.swap(m_bus);
        monitor.swap(m_monitor);
        sleepWatch.swap(m_sleepWatch);
        usbWatchers.swap(m_usbWatchers);
    }
    m_stopChanged.notify_all();
    LOG_DEBUG("hidal:HIDAL_DeviceNotification:close_hid_manager");
    if (bus) bus->stop(); // a look-up may still hold it
    sleepWatch.reset();
    if (usbWatchers) monitor->runAndWait([&] { usbWatchers->stop(); });
    usbWatchers.reset();
    monitor.reset();
    const std::lock_guard lock(m_attachedMutex);
    for (auto& paths : m_attached)
        paths.clear();
}

bool HIDAL_DeviceNotification::RegisterListener(DeviceNotification* listener) {
    if (!listener) return false;
    const std::lock_guard lock(m_listenersMutex);
    if (std::ranges::find(m_listeners, listener) == m_listeners.end()) m_listeners.push_back(listener);
    return true;
}

void HIDAL_DeviceNotification::UnregisterListener(DeviceNotification* listener) {
    const std::lock_guard lock(m_listenersMutex);
    std::erase(m_listeners, listener);
}

// --- Events ------------------------------------------------------------------------------------------------

void HIDAL_DeviceNotification::busEvent(HidBus::Event event, const Platform::HidDeviceInfo& device) {
    switch (event) {
    case HidBus::Event::Arrived: {
        if (!device.isAccessible) return;
        // A loose plug can come and go faster than the arrival delay. A device that has already left is
        // skipped.
        if (const auto attachedBus = bus(); attachedBus && !has(*attachedBus, device)) return;
        std::unique_lock lock(m_mutex);
        // Devices that were plugged in together wait together.
        const Platform::Duration remaining = device.since + kArrivalDelay - Platform::now();
        if (Platform::waitFor(m_stopChanged, lock, remaining, [this] { return m_stopping; })) return;
        lock.unlock();
        notifyObservers(DeviceType::Hid, DeviceArrival, hidal_private_path_from_hid_device_info(device));
        return;
    }
    case HidBus::Event::Removed:
        notifyObservers(DeviceType::Hid, DeviceRemoval, hidal_private_path_from_hid_device_info(device));
        return;
    case HidBus::Event::Sleeping:
        powerEvent(SystemSuspending);
        return;
    case HidBus::Event::Woken:
        powerEvent(SystemResuming);
        return;
    }
}

void HIDAL_DeviceNotification::powerEvent(eDeviceNotificationEvent event) {
    const std::lock_guard lock(m_mutex);
    if (m_monitor) m_monitor->post([this, event] { notifyObservers(DeviceType::Hid, event, ""); });
}

void HIDAL_DeviceNotification::CSRDeviceNotificationListenerEventHandler(eDeviceNotificationEvent event,
                                                                         const std::string& path) {
    notifyObservers(DeviceType::CsrDfu, event, path);
}

void HIDAL_DeviceNotification::USBRawDeviceNotificationListenerEventHandler(eDeviceNotificationEvent event,
                                                                            const std::string& path) {
    notifyObservers(DeviceType::UsbRaw, event, path);
}

void HIDAL_DeviceNotification::notifyObservers(DeviceType type, eDeviceNotificationEvent event,
                                               const std::string& path) {
    static constexpr const char* kNames[] = {"HID", "CSR", "USBRaw"}; // by DeviceType
    LOG_DEBUG("hidal:HIDAL_DeviceNotification:notifyObserversWith%sDeviceEvent: event=%d path=%s",
              kNames[static_cast<int>(type)], event, path.c_str());
    const std::wstring widePath = wide(path);
    noteAttached(event, widePath, type);
    if (type == DeviceType::Hid && m_callback)
        m_queue->runAndWait([&] { m_callback(event, widePath.c_str()); });
    notifyListeners(event, widePath, type);
}

void HIDAL_DeviceNotification::noteAttached(eDeviceNotificationEvent event, const std::wstring& path,
                                            DeviceType type) {
    if (type == DeviceType::UsbRaw) return; // their removals name no device
    const std::lock_guard lock(m_attachedMutex);
    auto& attached = m_attached[static_cast<int>(type)];
    if (event == DeviceArrival) attached.insert(path);
    if (event == DeviceRemoval) attached.erase(path);
}

void HIDAL_DeviceNotification::notifyListeners(eDeviceNotificationEvent event, const std::wstring& path,
                                               DeviceType type) {
    const auto data = std::make_shared<const DeviceNotificationData>(event, path, type);
    const std::lock_guard lock(m_listenersMutex);
    for (DeviceNotification* const listener : m_listeners)
        listener->OnNotificationReceived(data);
}

// --- Look-ups ----------------------------------------------------------------------------------------------

std::shared_ptr<HidBus> HIDAL_DeviceNotification::bus() const {
    const std::lock_guard lock(m_mutex);
    return m_bus;
}

std::vector<std::wstring> HIDAL_DeviceNotification::GetAllAttachedHIDDevicesPath() {
    const std::shared_ptr<HidBus> attachedBus = bus();
    if (!attachedBus) return {};
    Platform::sleepFor(100ms);

    // The bus forgets a device before it reports the removal. It is read under this lock, so that a device
    // that an event removes meanwhile cannot get back into the set.
    const std::lock_guard lock(m_attachedMutex);
    std::vector<std::wstring> paths;
    for (const Platform::HidDeviceInfo& device : attachedBus->devices())
        if (device.isAccessible) paths.push_back(wide(hidal_private_path_from_hid_device_info(device)));
    m_attached[static_cast<int>(DeviceType::Hid)] = {paths.begin(), paths.end()};
    return paths;
}

std::vector<std::wstring> HIDAL_DeviceNotification::GetAllAttachedDevicesPath(DeviceType type) const {
    if (type == DeviceType::CsrDfu) {
        std::unique_lock lock(m_mutex);
        const std::shared_ptr<UsbWatchers> watchers = m_usbWatchers;
        lock.unlock();
        return watchers ? watchers->csr.getAllAttachedCSRDevicesPaths() : std::vector<std::wstring>{};
    }
    const std::lock_guard lock(m_attachedMutex);
    const auto& paths = m_attached[static_cast<int>(type)];
    return {paths.begin(), paths.end()};
}

std::shared_ptr<Platform::HidDevice>
HIDAL_DeviceNotification::OpenHIDDeviceWithPath(const std::wstring& path) const {
    const std::shared_ptr<HidBus> attachedBus = bus();
    if (!attachedBus) return nullptr;
    for (const Platform::HidDeviceInfo& device : attachedBus->devices()) {
        const std::string devicePath = hidal_private_path_from_hid_device_info(device);
        LOG_DEBUG("devicePath from hid_device_ref: " + devicePath + " wideDevicePath: " + devicePath);
        if (wide(devicePath) != path) continue;
        std::shared_ptr<Platform::HidDevice> opened = attachedBus->open(device);
        if (!opened) continue;
        LOG_DEBUG("Device can be open for communication for the path: " + devicePath);
        return opened;
    }
    return nullptr;
}

bool HIDAL_DeviceNotification::IsPresent(const Platform::HidDevice& device) const {
    const std::shared_ptr<HidBus> attachedBus = bus();
    return attachedBus && has(*attachedBus, device.info());
}

bool HIDAL_DeviceNotification::IsDeviceAttached(const std::wstring& path) const {
    const std::lock_guard lock(m_attachedMutex);
    return m_attached[static_cast<int>(DeviceType::Hid)].contains(path) ||
           m_attached[static_cast<int>(DeviceType::CsrDfu)].contains(path);
}
