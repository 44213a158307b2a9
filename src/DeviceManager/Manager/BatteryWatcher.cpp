#include "DeviceManager/Manager/BatteryWatcher.h"

#include "Api/Devices/ConnectedDeviceDecorator.h"
#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/DeviceTest.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/ISilence.h"
#include "Api/Devices/InterfaceOf.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/HID/HidAccess.h"
#include "DeviceManager/Manager/BatteryCorrection.h"
#include "DeviceManager/Manager/BatteryWatches.h"

#include <strings.h>

#include <algorithm>
#include <chrono>
#include <vector>

using namespace std::chrono_literals;

namespace {

using Group = std::unique_ptr<IDeviceGroup, IDisposableDeleter>;

Group attachedDevices(IDeviceManager* manager) {
    IDeviceGroup* group = nullptr;
    if (manager) manager->getDevices(&group);
    return Group(group);
}

struct AttachedProduct {
    int productId;
    std::wstring path;
};

std::vector<AttachedProduct> attachedProducts(IDeviceManager* manager) {
    std::vector<AttachedProduct> products;
    const Group group = attachedDevices(manager);
    while (const OwnedDevice device{group ? group->getDevice() : nullptr})
        products.push_back({device->getProductID(), DeviceDecorator(device.get()).getDevicePath()});
    return products;
}

/// Whether the headset that an adapter reaches is the one on a cable with this product id and serial number.
bool isSameHeadset(IConnectedDevice& child, int productId, const std::wstring& serialNumber) {
    return child.getProductID() == productId &&
           wcscasecmp(ConnectedDeviceDecorator(&child).getSerialNumber().c_str(), serialNumber.c_str()) == 0;
}

OwnedDevice deviceAt(IDeviceManager* manager, const std::wstring& path) {
    IDevice* device = nullptr;
    if (manager) manager->getDevice(path.c_str(), &device);
    return OwnedDevice(device);
}

/// Signs on for the question, because some devices answer it only then. A silent one may have a battery.
bool mayReportBattery(IHostCommand& command) {
    command.registerCommand(REGISTRATION_ATTACH);
    auto* const silence = interfaceOf<ISilence>(&command);
    const bool supported =
        command.isSupported(FEATURE_TYPE_BATTERY_LEVEL) || (silence && silence->isSilent());
    command.registerCommand(REGISTRATION_DETACH);
    return supported;
}

} // namespace

// --- Life -------------------------------------------------------------------------------------------------

BatteryWatcher::BatteryWatcher(IDeviceManager* deviceManager, INotificationManagerInt* notificationManager)
    : m_deviceManager(deviceManager), m_notificationManager(notificationManager) {
    FUNCLOG;
    if (m_notificationManager) m_notificationManager->registerForNotificationEvents(this);
}

BatteryWatcher::~BatteryWatcher() {
    FUNCLOG;
    if (m_notificationManager) m_notificationManager->unregisterForNotificationEvents(this);
    Exit();
    m_work.stop();
    m_events.stop();
}

void BatteryWatcher::Init(const Settings& settings) {
    FUNCLOG;
    m_callControl = settings.callControl;
    m_updatesOnly = settings.updatesOnly;
    start();
}

void BatteryWatcher::start() {
    m_started = true;
    // The callback is registered before the scan, so that no device can arrive unseen between the two.
    if (m_deviceManager) m_deviceManager->registerCallback(static_cast<IDeviceManagerCallback*>(this));
    m_work.post([this] { rescan(); });
}

void BatteryWatcher::Exit() {
    FUNCLOG;
    m_started = false;
    if (m_deviceManager) m_deviceManager->unregisterCallback(static_cast<IDeviceManagerCallback*>(this));
    m_work.runAndWait([this] { Disconnect(); });
}

void BatteryWatcher::onFirmwareUpdateStarting() {
    Exit();
}

void BatteryWatcher::onFirmwareUpdateEnded() {
    start();
}

void BatteryWatcher::onCallControlChanged(const bool& enabled) {
    if (m_callControl.exchange(enabled) == enabled) return;
    m_work.post([this] {
        rescan();
        raiseEventLater();
    });
}

// --- Events of the device manager -------------------------------------------------------------------------

void BatteryWatcher::onDeviceAdded(IDevice* device, const wchar_t* path) {
    const OwnedDevice owned(device);
    m_work.post([this, added = std::wstring(path)] { WatchDevice(added); });
}

void BatteryWatcher::onDeviceRemoved(const wchar_t* path) {
    m_work.post([this, removed = std::wstring(path)] { deviceRemoved(removed); });
}

void BatteryWatcher::onSystemSuspending() {
    m_work.post([this] {
        for (const auto& [path, adapter] : m_adapters)
            adapter->unregisterConnectedCallbacks();
    });
}

void BatteryWatcher::onSystemResuming() {
    m_work.post([this] { rescan(); });
}

// --- What is watched --------------------------------------------------------------------------------------

void BatteryWatcher::rescan() {
    Disconnect();
    if (!m_started || !m_callControl) return;
    for (const AttachedProduct& product : attachedProducts(m_deviceManager))
        WatchDevice(product.path);
}

/// A headset that an adapter reaches is watched through the adapter, even while it is plugged in by cable.
/// When the adapter no longer reaches it, it must be watched directly.
void BatteryWatcher::watchHeadsetsOnCable() {
    for (const AttachedProduct& product : attachedProducts(m_deviceManager))
        if (DeviceTest::IsConnectedDeviceSupport(product.productId)) WatchDevice(product.path);
}

void BatteryWatcher::Disconnect() {
    m_timer.Stop();
    m_watched.clear();
    m_adapters.clear();
    m_childrenScanned = false;
}

void BatteryWatcher::WatchDevice(const std::wstring& path) {
    if (!m_started || !m_callControl || m_updatesOnly || m_watched.contains(path)) return;
    LOG_DEBUG(utf8(path));
    void_xcptnet([&] {
        OwnedDevice device = deviceAt(m_deviceManager, path);
        if (!device) return;
        if (!device->isAttached()) device->attach();
        const int productId = device->getProductID();
        const DeviceDecorator decorator(device.get());
        if (DeviceTest::IsConnectedDeviceSupport(productId)) {
            if (IsConnectedAsBTDevice(productId, decorator.getSerialNumber())) return;
        } else if (isBluetoothAdapter(productId) && !m_adapters.contains(path)) {
            watchAdapter(path);
        }
        IHostCommand* const command = decorator.getHostCommand();
        if (!command || !mayReportBattery(*command)) return;
        m_watched[path] = std::make_unique<BatteryWatcherDeviceEventsExtCallback>(*this, std::move(device));
        startTimer();
        raiseEventLater();
    });
}

void BatteryWatcher::watchAdapter(const std::wstring& path) {
    OwnedDevice device = deviceAt(m_deviceManager, path);
    if (!device) return;
    const auto adapter = std::make_shared<BatteryWatcherConnectedDeviceCallback>(*this, std::move(device));
    m_adapters[path] = adapter;
    adapter->registerForCallbacks();
    m_childrenScanned = false;
}

bool BatteryWatcher::IsConnectedAsBTDevice(int productId, const std::wstring& serialNumber) const {
    return std::ranges::any_of(m_adapters, [&](const auto& entry) {
        IConnectedDevice* const child = entry.second->child();
        return child && isSameHeadset(*child, productId, serialNumber);
    });
}

void BatteryWatcher::RemoveWatch(const std::wstring& path) {
    LOG_DEBUG(utf8(path));
    const bool wasWatched = m_watched.erase(path) != 0;
    const bool wasAdapter = m_adapters.erase(path) != 0;
    if (wasAdapter || !wasWatched) m_childrenScanned = false;
}

void BatteryWatcher::deviceRemoved(const std::wstring& path) {
    if (!m_callControl) return;
    RemoveWatch(path);
    const int productId = static_cast<int>(hidal_get_vid_pid(path) >> 16);
    if (isBluetoothAdapter(productId)) watchHeadsetsOnCable();
    if (m_watched.empty() && m_adapters.empty()) m_timer.Stop();
}

void BatteryWatcher::startTimer() {
    if (m_timer.IsRunning()) return;
    const auto pull = [this] {
        if (m_pullQueued.exchange(true)) return;
        m_work.post([this] {
            m_pullQueued = false;
            BatteryInfoPull();
        });
    };
    constexpr std::chrono::milliseconds kPullInterval = 10s;
    m_timer.StartPeriodically(pull, kPullInterval.count());
    m_childrenScanned = false;
}

// --- Headsets behind an adapter ---------------------------------------------------------------------------

void BatteryWatcher::ScanForConnectedDevices() {
    if (m_childrenScanned) return;
    for (const auto& [path, adapter] : m_adapters)
        if (IDeviceExt* const extension = adapter->extension()) extension->getAllConnectedDevices();
    m_childrenScanned = true;
}

void BatteryWatcher::childConnected(const Adapter& adapter, IConnectedDeviceAddress* address) {
    if (adapter->child() || !adapter->extension()) return;
    IConnectedDevice* found = nullptr;
    if (adapter->extension()->getConnectedDevice(address, &found) != DM_RESULT_SUCCESS || !found) return;
    std::unique_ptr<IConnectedDevice, IDisposableDeleter> child(found);

    const int productId = child->getProductID();
    if (!DeviceTest::IsConnectedDeviceSupport(productId)) return;
    // "usb" is the name of a headset that is connected by cable.
    if (wcscasecmp(ConnectedDeviceDecorator(child.get()).getProductName().c_str(), L"usb") == 0) return;

    IConnectedDeviceSettings* settings = nullptr;
    BatteryLevel level{};
    bool fromInfo = false;
    if (child->getDeviceSettings(&settings) == DM_RESULT_SUCCESS && settings) {
        fromInfo = settings->getBatteryLevel(level) == DM_RESULT_SUCCESS;
        settings->Release();
    }
    adapter->record.reset(fromInfo);
    adapter->setChild(child.release());
    stopWatchingOnCable(*adapter->child());
    startTimer();
    raiseEventLater();
}

void BatteryWatcher::childDisconnected(const Adapter& adapter, IConnectedDeviceAddress* address) {
    if (!adapter->child()) return;
    const std::unique_ptr<IConnectedDeviceAddress, IDisposableDeleter> known(adapter->child()->getAddress());
    if (!known || !known->isEqual(address)) return;
    adapter->setChild(nullptr);
    m_childrenScanned = false;
    watchHeadsetsOnCable();
}

void BatteryWatcher::stopWatchingOnCable(IConnectedDevice& child) {
    const auto watched = std::ranges::find_if(m_watched, [&](const auto& entry) {
        return isSameHeadset(child, entry.second->productId, entry.second->serialNumber);
    });
    if (watched != m_watched.end()) RemoveWatch(std::wstring(watched->first));
}

// --- Battery data -----------------------------------------------------------------------------------------

void BatteryWatcher::BatteryInfoPull() {
    bool delivered = false;
    for (const auto& [path, device] : m_watched)
        delivered |= device->pull() == DM_RESULT_SUCCESS;
    for (const auto& [path, adapter] : m_adapters) {
        if (!adapter->child()) ScanForConnectedDevices();
        delivered |= adapter->pull() == DM_RESULT_SUCCESS;
    }
    if (delivered) raiseEventLater();
}

eBatteryWatcherStatus BatteryWatcher::GetDeviceWatcherData(const wchar_t* path, BatteryWatcherData& out,
                                                           IConnectedDeviceAddress* child) {
    if (!m_deviceManager) return BATTERY_WATCHER_NOT_FOUND;
    eBatteryWatcherStatus status = BATTERY_WATCHER_NO_DATA;
    m_work.runAndWait([&] { status = child ? readChildData(path, out) : readDeviceData(path, out); });
    return status;
}

eBatteryWatcherStatus BatteryWatcher::readDeviceData(const std::wstring& path, BatteryWatcherData& out) {
    const auto watched = m_watched.find(path);
    if (watched == m_watched.end()) return BATTERY_WATCHER_NO_DATA;
    BatteryWatcherDeviceEventsExtCallback& device = *watched->second;
    const DMResult result = device.pull().value_or(DM_RESULT_SUCCESS);
    out = device.record.data();
    if (device.isAway() || !device.record.isValid() || (result != DM_RESULT_SUCCESS && out.btFromInfo) ||
        !hasBatteryToShow(device.productId))
        return BATTERY_WATCHER_NO_DATA;
    getBatteryCorrectedData(out, device.productId);
    return BATTERY_WATCHER_OK;
}

eBatteryWatcherStatus BatteryWatcher::readChildData(const std::wstring& path, BatteryWatcherData& out) {
    const auto known = m_adapters.find(path);
    if (known == m_adapters.end()) return BATTERY_WATCHER_NO_DATA;
    BatteryWatcherConnectedDeviceCallback& adapter = *known->second;
    if (!adapter.child()) ScanForConnectedDevices();
    adapter.pull();
    out = adapter.record.data();
    if (!adapter.child()) return BATTERY_WATCHER_NO_DATA;
    const int productId = adapter.child()->getProductID();
    if (!hasBatteryToShow(productId)) return BATTERY_WATCHER_NO_DATA;
    getBatteryCorrectedData(out, productId);
    return BATTERY_WATCHER_OK;
}

void BatteryWatcher::getBatteryCorrectedDataDevicePath(BatteryWatcherData& data, const wchar_t* path) {
    const OwnedDevice device = deviceAt(m_deviceManager, path);
    getBatteryCorrectedData(data, device ? device->getProductID() : 0);
}

// --- Listeners --------------------------------------------------------------------------------------------

void BatteryWatcher::RegisterListener(IBatteryWatcherListener* listener) {
    m_listeners.subscribe(listener);
}

void BatteryWatcher::UnregisterListener(IBatteryWatcherListener* listener) {
    m_listeners.cancel_subscription(listener);
}

void BatteryWatcher::RaiseEvent() {
    m_listeners.fire_to_all(&IBatteryWatcherListener::OnBatteryEvent);
}

/// Devices report on threads that must not wait for what a listener does.
void BatteryWatcher::raiseEventLater() {
    m_events.post([this] { BatteryWatcher::RaiseEvent(); }); // not virtual, since the destructor may run
}
