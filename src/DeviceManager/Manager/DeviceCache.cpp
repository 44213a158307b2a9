#include "DeviceManager/Manager/DeviceCache.h"

#include "Api/Devices/ConnectedDeviceDecorator.h"
#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/InterfaceOf.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <optional>

namespace {

constexpr uint32_t kVersionLength = 25;
/// The headset behind a device needs a while before it tells its version.
constexpr std::chrono::milliseconds kHeadsetDelay{300};

std::optional<std::wstring> textOrNothing(DMResult result, const wchar_t* text) {
    if (result != DM_RESULT_SUCCESS || !*text) return {};
    return text;
}

std::optional<std::wstring> GetFirmwareVersion(const DeviceDecorator& device, VersionType type) {
    wchar_t version[kVersionLength] = {};
    return textOrNothing(device.getHostCommand()->getVersion(type, version, kVersionLength), version);
}

/// Reads all but the version of the headset behind the device.
CachedDeviceInfo readDevice(IDevice& device) {
    const DeviceDecorator decorator(&device);
    CachedDeviceInfo info;
    info.productId = device.getProductID();
    info.productName = decorator.getProductName();
    info.serialNumber = decorator.getSerialNumber();
    info.firmware.usbFW = GetFirmwareVersion(decorator, VERSION_TYPE_USB);
    info.firmware.baseFW = GetFirmwareVersion(decorator, VERSION_TYPE_BASE);
    info.firmware.tuningFW = GetFirmwareVersion(decorator, VERSION_TYPE_TUNING);
    info.isCorded = decorator.getHostCommand()->isSupported(FEATURE_TYPE_CORDED);
    return info;
}

CachedConnectedDeviceInfo readConnectedDevice(IConnectedDevice& device) {
    const ConnectedDeviceDecorator decorator(&device);
    CachedConnectedDeviceInfo info;
    info.productId = device.getProductID();
    info.productName = decorator.getProductName();
    info.serialNumber = decorator.getSerialNumber();
    wchar_t version[kVersionLength] = {};
    info.firmware.usbFW =
        textOrNothing(device.getVersion(VERSION_TYPE_USB, version, kVersionLength), version);
    return info;
}

IDeviceExt* extensionOf(IDevice& device) {
    IDeviceManager* const manager = device.getDeviceManager();
    return manager ? interfaceOf<IDeviceExt>(manager->getDeviceExtension(&device, false)) : nullptr;
}

/// The extension keeps a device that has left until it is released, and would hand it out again for the next
/// one at its address.
void releaseConnectedDevice(IDeviceExt& extension, IConnectedDeviceAddress& address) {
    IConnectedDeviceGroup* found = nullptr;
    if (extension.getConnectedDevices(&found) != DM_RESULT_SUCCESS || !found) return;
    const std::unique_ptr<IConnectedDeviceGroup, IDisposableDeleter> group(found);
    while (IConnectedDevice* const device = group->getConnectedDevice()) {
        const std::unique_ptr<IConnectedDeviceAddress, IDisposableDeleter> own(device->getAddress());
        if (own && own->isEqual(&address)) return device->Release();
    }
}

} // namespace

DeviceCache::DeviceCache(IDeviceManager* deviceManager) : m_deviceManager(deviceManager) {
    FUNCLOG;
    m_deviceManager->registerCallback(static_cast<IDeviceManagerCallback*>(this));
    m_worker.post([this] { readAttached(); });
}

DeviceCache::~DeviceCache() {
    FUNCLOG;
    m_deviceManager->unregisterCallback(static_cast<IDeviceManagerCallback*>(this));
    {
        const std::lock_guard lock(m_mutex);
        m_isEnding = true;
    }
    m_endBegins.notify_all();
    m_worker.stop(); // its tasks use the devices
    for (auto& [path, entry] : m_devices)
        if (IDeviceExt* const extension = extensionOf(*entry.device)) extension->unregisterCallback(this);
}

void DeviceCache::waitForAttached() {
    m_worker.runAndWait([] {});
}

void DeviceCache::readAttached() {
    IDeviceGroup* found = nullptr;
    if (m_deviceManager->getDevices(&found) != DM_RESULT_SUCCESS || !found) return;
    const std::unique_ptr<IDeviceGroup, IDisposableDeleter> group(found);
    while (const std::shared_ptr<IDevice> device{group->getDevice(), IDisposableDeleter()})
        void_xcptnet([&] {
            if (add(device, DeviceDecorator(device.get()).getDevicePath())) read(device.get());
        });
}

void DeviceCache::onDeviceAdded(IDevice* device, const wchar_t* path) {
    FUNCLOG;
    const std::shared_ptr<IDevice> owned(device, IDisposableDeleter());
    if (add(owned, path)) post(owned, [this](IDevice* added) { read(added); });
}

/// Returns false for a second object of a device that is known.
bool DeviceCache::add(const std::shared_ptr<IDevice>& device, const std::wstring& path) {
    const std::lock_guard lock(m_mutex);
    const auto [known, isNew] = m_devices.try_emplace(path);
    if (isNew) known->second.device = device;
    return isNew;
}

void DeviceCache::read(IDevice* device) {
    if (endsWithin({})) return;
    device->attach();
    if (IDeviceExt* const extension = extensionOf(*device)) {
        extension->registerCallback(this);
        extension->getAllConnectedDevices();
    }
    CachedDeviceInfo info = readDevice(*device);
    if (!endsWithin(kHeadsetDelay))
        info.firmware.headsetFW = GetFirmwareVersion(DeviceDecorator(device), VERSION_TYPE_REMOTE);

    std::unique_lock lock(m_mutex);
    if (Entry* const entry = find(device)) {
        info.connectedDevices.swap(entry->info.connectedDevices);
        entry->info = std::move(info);
        entry->read = true;
        return;
    }
    lock.unlock();
    stopUsing(*device); // it was removed meanwhile
}

/// Waits for so long, and returns whether the end has begun.
bool DeviceCache::endsWithin(Platform::Duration time) {
    std::unique_lock lock(m_mutex);
    return Platform::waitFor(m_endBegins, lock, time, [this] { return m_isEnding; });
}

void DeviceCache::onDeviceRemoved(const wchar_t* path) {
    FUNCLOG;
    std::unique_lock lock(m_mutex);
    const auto removed = m_devices.extract(path);
    lock.unlock();
    if (removed) stopUsing(*removed.mapped().device);
}

void DeviceCache::stopUsing(IDevice& device) {
    if (IDeviceExt* const extension = extensionOf(device)) extension->unregisterCallback(this);
    device.detach();
}

/// The device may be released before the task runs; the task is dropped then.
void DeviceCache::post(const std::weak_ptr<IDevice>& device, const std::function<void(IDevice*)>& task) {
    m_worker.post([device, task] {
        if (const std::shared_ptr<IDevice> present = device.lock()) task(present.get());
    });
}

DeviceCache::Entry* DeviceCache::find(const IDevice* device) {
    for (auto& [path, entry] : m_devices)
        if (entry.device.get() == device) return &entry;
    return nullptr;
}

// --- Devices behind an attached one -----------------------------------------------------------------------

void DeviceCache::onConnected(IConnectedDeviceAddress* const& address) {
    queue(address, &DeviceCache::addConnected);
}

void DeviceCache::onDisconnected(IConnectedDeviceAddress* const& address) {
    queue(address, &DeviceCache::removeConnected);
}

void DeviceCache::queue(IConnectedDeviceAddress* address,
                        void (DeviceCache::*task)(IDevice*, const Address&)) {
    std::weak_ptr<IDevice> device;
    {
        const std::lock_guard lock(m_mutex);
        if (const Entry* const entry = find(address->getOriginDevice())) device = entry->device;
    }
    const Address copy(address->clone(), IDisposableDeleter());
    post(device, [this, copy, task](IDevice* origin) { (this->*task)(origin, copy); });
}

void DeviceCache::addConnected(IDevice* origin, const Address& address) {
    IDeviceExt* const extension = extensionOf(*origin);
    IConnectedDevice* device = nullptr;
    if (!extension || extension->getConnectedDevice(address.get(), &device) != DM_RESULT_SUCCESS || !device)
        return;
    const CachedConnectedDeviceInfo info = readConnectedDevice(*device);

    const std::lock_guard lock(m_mutex);
    Entry* const entry = find(origin);
    const auto isSame = [&](const auto& known) { return known.second->isEqual(address.get()); };
    if (!entry || std::ranges::any_of(entry->connected, isSame)) return;
    entry->connected[++m_lastKey] = address;
    entry->info.connectedDevices[m_lastKey] = info;
}

/// What is connected behind a device leaves with it.
void DeviceCache::removeConnected(IDevice* origin, const Address& address) {
    if (IDeviceExt* const extension = extensionOf(*origin)) releaseConnectedDevice(*extension, *address);

    const std::lock_guard lock(m_mutex);
    Entry* const entry = find(origin);
    if (!entry) return;
    std::erase_if(entry->connected, [&](const auto& known) {
        const bool hasLeft = address->contains(known.second.get());
        if (hasLeft) entry->info.connectedDevices.erase(known.first);
        return hasLeft;
    });
}

// --- Queries ----------------------------------------------------------------------------------------------

std::vector<CachedDeviceInfo> DeviceCache::GetCachedDevicesInfo() const {
    std::vector<CachedDeviceInfo> infos;
    const std::lock_guard lock(m_mutex);
    for (const auto& [path, entry] : m_devices)
        if (entry.read) infos.push_back(entry.info);
    return infos;
}

std::optional<CachedDeviceInfo> DeviceCache::GetCachedDevice(unsigned int productId) const {
    const std::lock_guard lock(m_mutex);
    for (const auto& [path, entry] : m_devices)
        if (entry.read && static_cast<unsigned int>(entry.info.productId) == productId) return entry.info;
    return {};
}

std::optional<CachedDeviceInfo> DeviceCache::GetCachedDevice(const std::wstring& path) const {
    const std::lock_guard lock(m_mutex);
    const auto known = m_devices.find(path);
    if (known == m_devices.end() || !known->second.read) return {};
    return known->second.info;
}
