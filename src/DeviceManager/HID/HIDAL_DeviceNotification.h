#pragma once

#include "Base/SerialQueue.h"
#include "DeviceManager/HID/IDeviceNotification.h"
#include "DeviceManager/HID/UsbDeviceNotifications.h"
#include "Platform/HidBus.h"
#include "Platform/SleepWatch.h"

#include <condition_variable>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

enum class DeviceType { Hid, CsrDfu, UsbRaw };

struct DeviceNotificationData {
    eDeviceNotificationEvent event;
    std::wstring path;
    DeviceType type;
};

class DeviceNotification;

/// Watches the devices that come and go, and sleep and wake. For HID events the HID access layer's own
/// handler has ended before any listener hears of the event. Events of one kind keep their order.
class HIDAL_DeviceNotification : public CSRDeviceNotificationListener,
                                 public USBRawDeviceNotificationListener {
public:
    /// `callback` gets the HID events first, on `queue`.
    HIDAL_DeviceNotification(DeviceNotificationCallback callback,
                             std::shared_ptr<Platform::SerialQueue> queue);
    ~HIDAL_DeviceNotification() override { StopListen(); }

    /// Devices that are attached by now are listed and not reported.
    bool StartListen();
    /// Waits for the running handlers. Call it from none of them.
    void StopListen();

    bool RegisterListener(DeviceNotification* listener);
    void UnregisterListener(DeviceNotification* listener);

    /// Look-ups never wait for an event; they find nothing unless the watcher listens.
    /// `GetAllAttachedHIDDevicesPath` takes 100 ms. It leaves out what this user may not open, such as
    /// keyboards.
    std::vector<std::wstring> GetAllAttachedHIDDevicesPath();
    /// Lists the CSR chips that are present now, or the HID devices according to their events so far. Raw USB
    /// devices are never listed.
    std::vector<std::wstring> GetAllAttachedDevicesPath(DeviceType type) const;
    /// Returns null when the device is not there or cannot be opened.
    std::shared_ptr<Platform::HidDevice> OpenHIDDeviceWithPath(const std::wstring& path) const;
    /// Returns false as soon as the device has left, even before its removal event comes.
    bool IsPresent(const Platform::HidDevice& device) const;
    /// Knows HID devices and CSR DFU devices.
    bool IsDeviceAttached(const std::wstring& path) const;

    /// The watchers of CSR chips and raw USB devices report their events here.
    void CSRDeviceNotificationListenerEventHandler(eDeviceNotificationEvent event,
                                                   const std::string& path) override;
    void USBRawDeviceNotificationListenerEventHandler(eDeviceNotificationEvent event,
                                                      const std::string& path) override;

private:
    struct UsbWatchers;

    void startUsbWatchers(Platform::SerialQueue& monitor);
    void busEvent(Platform::HidBus::Event event, const Platform::HidDeviceInfo& device);
    void powerEvent(eDeviceNotificationEvent event);
    void notifyObservers(DeviceType type, eDeviceNotificationEvent event, const std::string& path);
    void noteAttached(eDeviceNotificationEvent event, const std::wstring& path, DeviceType type);
    void notifyListeners(eDeviceNotificationEvent event, const std::wstring& path, DeviceType type);
    std::shared_ptr<Platform::HidBus> bus() const;

    const DeviceNotificationCallback m_callback;
    const std::shared_ptr<Platform::SerialQueue> m_queue;

    mutable std::mutex m_mutex;
    std::condition_variable m_stopChanged;
    bool m_stopping = false;
    std::shared_ptr<Platform::HidBus> m_bus;
    /// Runs the events of sleep and wake, and the watchers of other kinds of device.
    std::unique_ptr<Platform::SerialQueue> m_monitor;
    std::unique_ptr<Platform::SleepWatch> m_sleepWatch;
    std::shared_ptr<UsbWatchers> m_usbWatchers;

    mutable std::mutex m_attachedMutex;
    std::set<std::wstring> m_attached[3]; ///< by DeviceType

    /// Held while listeners take an event, which only queues it.
    std::mutex m_listenersMutex;
    std::vector<DeviceNotification*> m_listeners;
};

/// The device's path text: "HID_Device:vid_…_pid_…_lid_…_pu_…_pup_…".
std::string hidal_private_path_from_hid_device_info(const Platform::HidDeviceInfo& device);
