#include "DeviceManager/Manager/DeviceManager.h"

#include "Api/Devices/DevMgrExc.h"
#include "DeviceManager/HID/HidAccess.h"
#include "DeviceManager/Manager/ConnectedDeviceConnectDisconnectThreadObject.h"
#include "DeviceManager/Manager/ConnectedDeviceExt.h"
#include "DeviceManager/Model/Device.h"
#include "DeviceManager/Model/DeviceModules.h"

#include <vector>

namespace {

class DeviceGroup : public IDeviceGroup {
public:
    explicit DeviceGroup(std::vector<OwnedDevice> devices) : m_devices(std::move(devices)) {}
    void Release() override { delete this; }
    IDevice* getDevice() override {
        return m_next < m_devices.size() ? m_devices[m_next++].release() : nullptr;
    }
    int32_t numDevices() override { return static_cast<int32_t>(m_devices.size() - m_next); }

private:
    std::vector<OwnedDevice> m_devices;
    size_t m_next = 0;
};

std::mutex s_instanceMutex; ///< never held while a manager ends: its notifiers' threads take it
DeviceManager* s_instance = nullptr;
bool s_ending = false;

eVendorID vendorOf(uint32_t ids) {
    return static_cast<eVendorID>(ids & 0xFFFF);
}
eProductID productOf(uint32_t ids) {
    return static_cast<eProductID>(ids >> 16);
}

void logFailure(const char* text) {
    LogWriter_error(text, __PRETTY_FUNCTION__, "DeviceManager");
}

bool started(const std::unique_ptr<IDeviceNotification>& notifier, const char* failure) {
    if (notifier && notifier->Init() == 0) return true;
    logFailure(failure);
    return false;
}

} // namespace

// --- Life -------------------------------------------------------------------------------------------------

DeviceManager* DeviceManager::instance() {
    return xcptnet(static_cast<DeviceManager*>(nullptr), [] {
        const std::lock_guard lock(s_instanceMutex);
        if (!s_instance && !s_ending) s_instance = new DeviceManager;
        return s_instance;
    });
}

DeviceManager* DeviceManager::live() {
    const std::lock_guard lock(s_instanceMutex);
    return s_instance;
}

DeviceManager::DeviceManager() {
    FUNCLOG;
    if (hidal_init() != 0) logFailure("hidal_init() failed");
    ConnectedDeviceConnectDisconnectThreadObject::Instance().Start();

    m_hidNotifier = hidal_make_notificator();
    const bool hidStarted = started(m_hidNotifier, "HID Device Notifier init failed");
    m_usbRawNotifier = usbraw_make_notificator();
    const bool usbRawStarted = started(m_usbRawNotifier, "USB RAW notifier init failed");
    watchNonCvxDevices(createNonCvxDeviceNotifier);

    // The handlers are registered last. A handler waits until this manager has been constructed, so a failure
    // after this point would end a notifier whose thread is waiting.
    if (hidStarted) m_hidNotifier->Register(HandleHidDeviceNotification);
    if (usbRawStarted) m_usbRawNotifier->Register(HandleUsbRawDeviceNotification);
}

void DeviceManager::Release() {
    FUNCLOG;
    {
        const std::lock_guard lock(s_instanceMutex);
        if (s_instance != this) return;
        s_instance = nullptr;
        s_ending = true; // a new manager would use the HID layer that this one ends
    }
    delete this;
    const std::lock_guard lock(s_instanceMutex);
    s_ending = false;
}

DeviceManager::~DeviceManager() {
    // The notifiers stay until their threads have ended, which may still ask them.
    for (const auto& notifier : {m_hidNotifier.get(), m_usbRawNotifier.get()})
        if (notifier) notifier->Deinit();
    m_hidNotifier.reset();
    m_usbRawNotifier.reset();
    m_internalDevice.reset();
    m_modules.UnloadAll();
    ConnectedDeviceConnectDisconnectThreadObject::Instance().Stop();
    hidal_deinit();
}

DMResult getDeviceManager(IDeviceManager** out) {
    if (!out) return DM_RESULT_ILLEGAL_ARGUMENT;
    *out = DeviceManager::instance();
    return *out ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
}

DMResult getDeviceManagerInternal(IDeviceManagerInternal** out) {
    if (!out) return DM_RESULT_ILLEGAL_ARGUMENT;
    *out = DeviceManager::instance();
    return *out ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
}

// --- Look-ups ---------------------------------------------------------------------------------------------

template <typename Matches>
DMResult DeviceManager::findDevice(IDevice** out, Matches matches) {
    return DM_xcptnet([&] {
        if (!out) return DM_RESULT_ILLEGAL_ARGUMENT;
        *out = nullptr;
        for (const std::wstring& path : hidal_get_all_paths()) {
            if (!matches(hidal_get_vid_pid(path))) continue;
            *out = getDeviceImp(path.c_str()).release();
            if (*out) return DM_RESULT_SUCCESS;
        }
        return DM_RESULT_NOT_FOUND;
    });
}

DMResult DeviceManager::getDevice(eVendorID vendorId, eProductID productId, IDevice** out) {
    return findDevice(out,
                      [=](uint32_t ids) { return vendorOf(ids) == vendorId && productOf(ids) == productId; });
}

DMResult DeviceManager::getDevice(eVendorID vendorId, IDevice** out) {
    return findDevice(out, [=](uint32_t ids) { return vendorOf(ids) == vendorId; });
}

DMResult DeviceManager::getDevice(const wchar_t* path, IDevice** out) {
    return DM_xcptnet([&] {
        if (!path || !out) return DM_RESULT_ILLEGAL_ARGUMENT;
        *out = nullptr;
        *out = getDeviceImp(path).release();
        return *out ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
    });
}

/// `build` returns the device of a path, or null to leave it out.
template <typename Build>
DMResult DeviceManager::collectDevices(IDeviceGroup** out, Build build) {
    return DM_xcptnet([&] {
        if (!out) return DM_RESULT_ILLEGAL_ARGUMENT;
        *out = nullptr;
        std::vector<OwnedDevice> devices;
        for (const std::wstring& path : hidal_get_all_paths()) {
            if (!m_hidNotifier || !m_hidNotifier->HasArrived(path.c_str())) continue;
            if (OwnedDevice device = build(path)) devices.push_back(std::move(device));
        }
        if (devices.empty()) return DM_RESULT_NOT_FOUND;
        *out = new DeviceGroup(std::move(devices));
        return DM_RESULT_SUCCESS;
    });
}

DMResult DeviceManager::getDevices(IDeviceGroup** out) {
    return getDevices(kCorvexVendorId, out);
}

DMResult DeviceManager::getDevices(eVendorID vendorId, IDeviceGroup** out) {
    return collectDevices(out, [&](const std::wstring& path) {
        const eVendorID vendor = vendorOf(hidal_get_vid_pid(path));
        const bool wanted = vendor == vendorId || vendor == kOrvanecomVendorId || vendor == kDellVendorId;
        return wanted ? getDeviceImp(path.c_str()) : nullptr;
    });
}

DMResult DeviceManager::getDevices(eVendorID vendorId, eProductID productId, IDeviceGroup** out) {
    return collectDevices(out, [&](const std::wstring& path) {
        const uint32_t ids = hidal_get_vid_pid(path);
        const bool wanted = vendorOf(ids) == vendorId && productOf(ids) == productId;
        return wanted ? getDeviceImp(path.c_str()) : nullptr;
    });
}

DMResult DeviceManager::getHIDDevices(uint16_t usagePage, IDeviceGroup** out) {
    return collectDevices(out,
                          [&](const std::wstring& path) { return getDeviceImp(usagePage, path.c_str()); });
}

DMResult DeviceManager::setOption(DMOption, int32_t) {
    return DM_RESULT_FAIL;
}

DMResult DeviceManager::getOption(DMOption, int32_t*, int16_t, int16_t*) {
    return DM_RESULT_FAIL;
}

DMResult DeviceManager::setDeviceFilterEnabled(bool enabled) {
    m_filterEnabled = enabled;
    return DM_RESULT_SUCCESS;
}

bool DeviceManager::getDeviceFilterEnabled() {
    return m_filterEnabled;
}

IDeviceBaseExt* DeviceManager::getDeviceExtension(IDevice* device, bool create) {
    auto* const attached = dynamic_cast<Device*>(device);
    if (!attached) return nullptr;
    const std::lock_guard lock(m_extensionMutex);
    IDeviceExtInternal* extension = nullptr;
    if (attached->getDeviceExtInternal(&extension) == DM_RESULT_SUCCESS && extension) return extension;
    const std::shared_ptr<IDeviceExtInternal> made = ConnectedDeviceExt::createExtension(device, create);
    return attached->setDeviceExtInternal(made) == DM_RESULT_SUCCESS ? made.get() : nullptr;
}

// --- Family classes ---------------------------------------------------------------------------------------

void DeviceManager::AddBehaveHC(const std::wstring& name,
                                HandlerRegistry<IHostCommandDisposable>::Factory factory) {
    void_xcptnet([&] { m_hostCommands.add(name, std::move(factory)); });
}

void DeviceManager::AddBehaveDE(const std::wstring& name,
                                HandlerRegistry<IDeviceEventsDisposable>::Factory factory) {
    void_xcptnet([&] { m_deviceEvents.add(name, std::move(factory)); });
}

void DeviceManager::AddBehaveDL(const std::wstring& name,
                                HandlerRegistry<IDeviceListenerDisposable>::Factory factory) {
    void_xcptnet([&] { m_deviceListeners.add(name, std::move(factory)); });
}

DMResult DeviceManager::GetHandlerVersion(eProductID productId, int32_t size, char* version) {
    return GetDeviceModuleVersion(productId, size, version);
}

DMResult DeviceManager::UnloadHandler(eProductID productId) {
    return UnloadDeviceModule(m_modules, productId);
}
