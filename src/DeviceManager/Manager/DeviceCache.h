#pragma once

#include "Api/Devices/IConnectedDeviceAddress.h"
#include "Api/Devices/IConnectedDeviceCallback.h"
#include "Api/Devices/IDeviceCache.h"
#include "Api/Devices/IDeviceManager.h"
#include "Base/SerialQueue.h"
#include "Portico/Clock.h"

#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

class IConnectedDevice;

/// Reads a device's name, serial number and versions when it arrives, on a thread of its own, and keeps every
/// device attached until it leaves. Made and owned by the runtime; the device manager outlives it.
class DeviceCache : public IDeviceCache, public IConnectedDeviceCallback, public IDeviceManagerCallback {
public:
    explicit DeviceCache(IDeviceManager* deviceManager);
    /// Gives up what is still being read.
    ~DeviceCache() override;

    /// Returns when the devices that were attached at the start have been read.
    void waitForAttached();

    std::vector<CachedDeviceInfo> GetCachedDevicesInfo() const override;
    std::optional<CachedDeviceInfo> GetCachedDevice(unsigned int productId) const override;
    std::optional<CachedDeviceInfo> GetCachedDevice(const std::wstring& path) const override;

    void onDeviceAdded(IDevice* device, const wchar_t* path) override;
    void onDeviceRemoved(const wchar_t* path) override;
    void onSystemSuspending() override {}
    void onSystemResuming() override {}

    void onConnected(IConnectedDeviceAddress* const& address) override;
    void onDisconnected(IConnectedDeviceAddress* const& address) override;
    void onHeadsetStateChanged(const HeadsetStateEventArgs&) override {}
    void onBaseEventReceived(const BaseEventArgs&) override {}
    void onBatteryLevelChanged(const BatteryLevelEventArgs&) override {}
    void onConnectedDeviceSettingsChanged(const ConnectedDeviceSettingsChangedEventArgs&) override {}

private:
    using Address = std::shared_ptr<IConnectedDeviceAddress>;
    struct Entry {
        std::shared_ptr<IDevice> device;
        bool read = false; ///< whether `info` is complete; queries leave the device out until then
        CachedDeviceInfo info;
        std::map<uint64_t, Address> connected; ///< by the key in `info.connectedDevices`
    };

    bool add(const std::shared_ptr<IDevice>& device, const std::wstring& path);
    void stopUsing(IDevice& device);
    Entry* find(const IDevice* device);
    void post(const std::weak_ptr<IDevice>& device, const std::function<void(IDevice*)>& task);
    void queue(IConnectedDeviceAddress* address, void (DeviceCache::*task)(IDevice*, const Address&));

    // All that follows runs on the worker.
    void readAttached();
    void read(IDevice* device);
    bool endsWithin(Platform::Duration time);
    void addConnected(IDevice* origin, const Address& address);
    void removeConnected(IDevice* origin, const Address& address);

    IDeviceManager* const m_deviceManager;
    mutable std::mutex m_mutex;              ///< guards what follows; never held while a device is asked
    std::map<std::wstring, Entry> m_devices; ///< by path
    uint64_t m_lastKey = 0;
    bool m_isEnding = false;
    std::condition_variable m_endBegins;
    Platform::SerialQueue m_worker{"DeviceCache"};
};
