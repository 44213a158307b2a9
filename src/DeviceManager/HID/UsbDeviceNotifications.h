#pragma once

#include "Base/SerialQueue.h"
#include "DeviceManager/HID/IDeviceNotification.h"
#include "Platform/Usb.h"

#include <memory>
#include <string>
#include <vector>

class XJUsbDiscovery;

// The watchers of USB devices below the HID level. Start and stop each from one thread at a time; a stop
// waits for a running handler. `startListen` returns false without udev, and true when the watcher listens
// already. Devices that are there at the start are not announced.

class USBRawDeviceNotificationListener {
public:
    virtual void USBRawDeviceNotificationListenerEventHandler(eDeviceNotificationEvent event,
                                                              const std::string& path) = 0;
    virtual ~USBRawDeviceNotificationListener() = default;
};

class CSRDeviceNotificationListener {
public:
    virtual void CSRDeviceNotificationListenerEventHandler(eDeviceNotificationEvent event,
                                                           const std::string& path) = 0;
    virtual ~CSRDeviceNotificationListener() = default;
};

/// Reports every USB device of any vendor, on a thread of its own: an arrival with the path
/// "USB_Device:vid_…_pid_…_lid_…_dc_…_dp_…_dsc_…", a removal with an empty one.
class USBRawDeviceNotification {
public:
    explicit USBRawDeviceNotification(USBRawDeviceNotificationListener& listener) : m_delegate(listener) {}

    bool startListen();
    void stopListen() { m_watch.reset(); }

private:
    USBRawDeviceNotificationListener& m_delegate;
    std::unique_ptr<Platform::UsbWatch> m_watch;
};

/// Configures the loader of a PNX chip where the kernel has not, so that it arrives as a HID device.
class PNXDeviceNotification {
public:
    bool startListen();
    void stopListen() { m_watch.reset(); }

private:
    std::unique_ptr<Platform::UsbWatch> m_watch;
};

/// Reports Corvex's CSR chips in DFU mode with the path "CSR_Device:vid_…_pid_…_lid_…_dc_…_dp_…_dsc_…". When
/// one change both removes and adds chips, the removals come first. The handler runs on `runLoop`, where the
/// watcher is started and stopped too.
class CSRDeviceNotification {
public:
    CSRDeviceNotification(CSRDeviceNotificationListener& listener, Platform::SerialQueue& runLoop);
    ~CSRDeviceNotification();

    bool startListen();
    void stopListen();
    /// Returns the paths in the order of the devices' arrival. Any thread may ask.
    std::vector<std::wstring> getAllAttachedCSRDevicesPaths() const;

private:
    std::vector<std::string> presentPaths() const;
    void usbDiscoveryKnownDevicesDidChange();

    CSRDeviceNotificationListener& m_delegate;
    std::vector<std::string> m_knownDevices; ///< used on the run loop only
    const std::unique_ptr<XJUsbDiscovery> m_usbDiscovery;
};

/// Lets devices that do not work after the computer's sleep leave and arrive anew.
class HIDAL_DeviceReanimator {
public:
    static bool needsReanimation(const std::wstring& path);
    /// Resets the USB device of each HID path, and takes the path off the list, also when the reset fails. It
    /// blocks meanwhile.
    static void reanimateDevices(std::vector<std::wstring>& paths);
};
