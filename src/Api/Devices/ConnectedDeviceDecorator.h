#pragma once

#include "Api/Devices/EventRecords.h"
#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/PendingAnswers.h"

#include <cstddef>
#include <future>
#include <memory>
#include <mutex>
#include <set>
#include <string>

/// A convenience wrapper for an `IConnectedDevice`, as `DeviceDecorator` is for an attached device. It does
/// not own the device, which must not be null and must outlive it. The getters ask the device and wait for
/// its answer.
class ConnectedDeviceDecorator {
public:
    explicit ConnectedDeviceDecorator(IConnectedDevice* device) : m_device(device) {}
    ~ConnectedDeviceDecorator();
    ConnectedDeviceDecorator(const ConnectedDeviceDecorator&) = delete;
    ConnectedDeviceDecorator& operator=(const ConnectedDeviceDecorator&) = delete;

    /// The texts are empty when the device fails.
    std::wstring getProductName() const;
    std::wstring getManufacturerName() const;
    std::wstring getSerialNumber() const; ///< 32 lower-case digits
    /// The path of the attached device through which it is reached.
    std::wstring getOriginDevicePath() const;

    /// Returns the device's settings, which this object owns, or null when the device has none.
    IConnectedDeviceSettings* getDeviceSettings();

    /// Asks for the neutral ids of the locked settings. The future holds {SETTING_NONE} at once when the
    /// request cannot be sent. Wait for it with a time limit.
    std::future<std::set<unsigned>> GetFeatureLock();
    DMResult SetFeatureLock(const std::set<unsigned>& ids);

    void LockedReceived(const FeatureLock* entries, size_t count);
    /// Returns `ids`, without the ring tone, ring volume and tone control of the desk-phone line when the
    /// device is one of ProductSet::kReportConnectedDevices, which have no such line.
    std::set<unsigned> filterFeatureLock(const std::set<unsigned>& ids) const;

private:
    class ConnectedDeviceEventsReceiver : public IConnectedDeviceCallback {
    public:
        explicit ConnectedDeviceEventsReceiver(ConnectedDeviceDecorator& owner) : m_owner(owner) {}
        void onConnected(IConnectedDeviceAddress* const&) override {}
        void onDisconnected(IConnectedDeviceAddress* const&) override {}
        void onHeadsetStateChanged(const HeadsetStateEventArgs&) override {}
        void onBaseEventReceived(const BaseEventArgs& args) override;
        void onBatteryLevelChanged(const BatteryLevelEventArgs&) override {}
        void onConnectedDeviceSettingsChanged(const ConnectedDeviceSettingsChangedEventArgs&) override {}

    private:
        ConnectedDeviceDecorator& m_owner;
    };

    using Settings = std::unique_ptr<IConnectedDeviceSettings, IDisposableDeleter>;

    IConnectedDevice* const m_device;
    std::mutex m_mutex; ///< guards m_settings
    Settings m_settings;
    PendingAnswers<std::set<unsigned>> m_locks;
    ConnectedDeviceEventsReceiver m_receiver{*this};
};
