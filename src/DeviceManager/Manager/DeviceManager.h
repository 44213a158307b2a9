#pragma once

#include "Api/Devices/IDeviceEvents.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Devices/IHostCommand.h"
#include "DeviceManager/HID/IDeviceNotification.h"
#include "DeviceManager/HID/INonCvxDeviceNotification.h"
#include "DeviceManager/Manager/HandlerRegistry.h"
#include "DeviceManager/Manager/HeldDevices.h"
#include "DeviceManager/Manager/OrderedListeners.h"
#include "DeviceManager/Model/SOL.h"
#include "DeviceManager/Model/SOS.h"
#include "DeviceManager/SecondGeneration/Session/WQController.h"

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

class Device;

/// Turns every arrival of a supported device into device objects with the handlers of its family, and
/// announces them. It keeps no list of devices: each look-up and each listener of an arrival gets an object
/// of its own.
///
/// Beside its interfaces it offers the registration of family classes to the start of the framework.
class DeviceManager : public IDeviceManager, public IDeviceManagerInternal {
public:
    /// Makes the manager on first use. Returns null when that fails or while the last one ends.
    static DeviceManager* instance();
    /// Ends the notifications and destroys the manager. Devices handed out stay with their owners.
    void Release() override;

    DMResult getDevice(eVendorID vendorId, eProductID productId, IDevice** out) override;
    DMResult getDevice(eVendorID vendorId, IDevice** out) override;
    DMResult getDevice(const wchar_t* path, IDevice** out) override;
    DMResult getDevices(IDeviceGroup** out) override;
    DMResult getHIDDevices(uint16_t usagePage, IDeviceGroup** out) override;
    DMResult getDevices(eVendorID vendorId, IDeviceGroup** out) override;
    DMResult getDevices(eVendorID vendorId, eProductID productId, IDeviceGroup** out) override;
    DMResult setOption(DMOption option, int32_t value) override;
    DMResult getOption(DMOption option, int32_t* value, int16_t size, int16_t* count) override;
    DMResult registerCallback(IDeviceManagerCallback* listener) override;
    DMResult unregisterCallback(IDeviceManagerCallback* listener) override;
    DMResult registerCallback(IGenericDeviceCallback* listener) override;
    DMResult unregisterCallback(IGenericDeviceCallback* listener) override;
    DMResult setDeviceFilterEnabled(bool enabled) override;
    bool getDeviceFilterEnabled() override;
    IDeviceBaseExt* getDeviceExtension(IDevice* device, bool create) override;

    DMResult getNonOperDeviceInfo(int32_t maxCount, int32_t* count, NonOperDevice* devices) override;
    DMResult GetHandlerVersion(eProductID productId, int32_t size, char* version) override;
    DMResult UnloadHandler(eProductID productId) override;
    DMResult issueAPB(int32_t productId, const wchar_t* serialNumber) override;
    DMResult cancelAPB(int32_t productId, const wchar_t* serialNumber) override;
    DMResult getNonCvxDevices(NonCvxDeviceArgs** devices, int32_t& count) override;

    void AddBehaveHC(const std::wstring& name, HandlerRegistry<IHostCommandDisposable>::Factory factory);
    void AddBehaveDE(const std::wstring& name, HandlerRegistry<IDeviceEventsDisposable>::Factory factory);
    void AddBehaveDL(const std::wstring& name, HandlerRegistry<IDeviceListenerDisposable>::Factory factory);

    /// Registered with the notifiers, on whose threads they run. They use the live manager only.
    static void HandleHidDeviceNotification(eDeviceNotificationEvent event, const wchar_t* path);
    static void HandleUsbRawDeviceNotification(eDeviceNotificationEvent event, const wchar_t* path);

    /// Watches other makers' audio devices with the notifier that `make` returns.
    void watchNonCvxDevices(
        const std::function<std::unique_ptr<INonCvxDeviceNotification>(NonCvxDeviceCallback)>& make);

private:
    using BuiltDevice = std::unique_ptr<Device, IDisposableDeleter>;

    DeviceManager();
    ~DeviceManager() override;
    static DeviceManager* live();

    // DeviceManagerBuild.cpp: from a path to a device with its handlers. A null device means that the path
    // cannot be used.
    BuiltDevice openDevice(const wchar_t* path);
    BuiltDevice getDeviceImp(const wchar_t* path);
    /// With `filter` it refuses devices that are not supported.
    BuiltDevice getDeviceImp(const wchar_t* path, bool filter);
    BuiltDevice getDeviceImp(uint16_t usagePage, const wchar_t* path);
    void keepOpen(const wchar_t* path);
    bool isSupportedDevice(Device& device);
    int setDeviceBehavior(Device& device);
    void setHandlers(Device& device, const std::wstring& hostCommand, const std::wstring& deviceEvents,
                     const std::wstring& deviceListener);

    // DeviceManagerNotifications.cpp
    void hidDeviceArrived(const wchar_t* path);
    void hidDeviceRemoved(const wchar_t* path);
    void notifyDeviceAdded(OwnedDevice device, const std::wstring& path);
    void notifyDeviceRemoved(const std::wstring& path);
    void notifySuspend();
    void notifyResume();
    void notifyNonCvxDeviceEvent(eNonCvxDeviceNotificationEvent event, const NonCvxDeviceInfo& info);

    template <typename Matches>
    DMResult findDevice(IDevice** out, Matches matches);
    template <typename Build>
    DMResult collectDevices(IDeviceGroup** out, Build build);

    std::atomic<bool> m_filterEnabled{true};
    SOS<SOL_Device> m_modules;
    OrderedListeners<IDeviceManagerCallback> m_listeners;
    OrderedListeners<IGenericDeviceCallback> m_genericListeners;
    HandlerRegistry<IHostCommandDisposable> m_hostCommands;
    HandlerRegistry<IDeviceEventsDisposable> m_deviceEvents;
    HandlerRegistry<IDeviceListenerDisposable> m_deviceListeners;
    const WQController::Lifetime m_wqController{this};
    HeldDevices m_held;
    std::mutex m_extensionMutex; ///< an extension is made once
    std::mutex m_internalMutex;
    BuiltDevice m_internalDevice; ///< nobody reads it; it only keeps a device open that needs that
    std::unique_ptr<IDeviceNotification> m_hidNotifier;
    std::unique_ptr<IDeviceNotification> m_usbRawNotifier;
    std::unique_ptr<INonCvxDeviceNotification> m_nonCvxNotifier;
};
