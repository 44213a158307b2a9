#pragma once

#include "Api/Devices/IConnectedDeviceCallback.h"
#include "Api/Devices/IDeviceEvents.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IDeviceManager.h"
#include "Programs/TesselClientHost/Tray/TrayView.h"

#include <memory>
#include <optional>
#include <string>

class IConnectedDevice;
class IDeviceExt;

namespace ClientHost {

/// An attached device as the tray follows it, with the headset that may be connected behind it. It is
/// attached and listened to for as long as this object lives. Only one thread may use it, and operations may
/// wait for the device.
class TrayDevice final : IDeviceEventsCallback, IDeviceEventsExtCallback, IDeviceListenerCallback {
public:
    using Address = std::shared_ptr<IConnectedDeviceAddress>;

    /// Gets the events, with the device's path, on the framework's threads. It only queues them.
    class Events {
    public:
        virtual void onMute(const std::wstring& path, bool isMuted) = 0;
        virtual void onHeadsetState(const std::wstring& path, const HeadsetStateEventArgs& args) = 0;
        virtual void onChildLink(const std::wstring& path, Address address, bool isConnected) = 0;
        virtual void onChildState(const std::wstring& path, HeadsetState state) = 0;
        virtual void OnBatteryEvent() = 0;

    protected:
        ~Events() = default;
    };

    struct Child {
        TrayState::Device identity;
        Address address;
        bool showsMuteAlert = false;
    };

    /// With `registers` the device is told when it is attached and detached.
    TrayDevice(std::shared_ptr<IDevice> device, IDeviceManager& manager, Events& events, bool registers);
    ~TrayDevice() override;

    const std::wstring& path() const { return m_path; }
    int productId() const { return m_productId; }
    bool isAdapter() const;
    bool isAgentAudioProcessor() const;
    bool isAttached() const;
    std::wstring productName() const;
    /// Returns the name that the headset of a base reports, or an empty text when there is none.
    std::wstring headsetName() const;
    /// Returns the model of the base's headset, or an empty text when there is none. It asks the device for
    /// up to a second.
    std::wstring headsetModel() const;

    bool isMuted() const; ///< false when the device does not tell
    /// Returns whether the device takes the command, if not yet, then within a second. `onMute` tells the
    /// change.
    bool setMute(bool mute);
    /// Whether the user wants to see a reminder when speaking while muted.
    bool showsMuteReminder() const;
    /// `setVoiceNotes` and `endVoiceNotes` are for an agent audio processor.
    void setVoiceNotes(bool on);
    void endVoiceNotes();

    /// Starts the `onChildLink` events, which also come for the children that are connected already.
    void followChildren();
    /// Stops the `onChildLink` events and forgets the child.
    void leaveChildren();
    void askForChildren();
    /// These return whether `child` has changed.
    bool childConnected(const Address& address);
    bool childDisconnected(const Address& address);

    std::wstring name; ///< as the menu shows it
    bool isOutOfRange;
    std::optional<Child> child;

private:
    void onHeadsetStateChanged(const HeadsetStateEventArgs& args) override;
    void onBatteryLevelChanged(const BatteryLevelEventArgs&) override { m_events.OnBatteryEvent(); }
    void onHeadsetStateChanged(const DeviceListenerEventArgs& args) override;
    void onBaseStateChanged(const DeviceListenerEventArgs& args) override;
    void onMuteStateChanged(const DeviceEventArgs&) override {}
    void onTalkButtonPressed(const DeviceEventArgs&) override {}
    void onButtonPressed(const DeviceEventArgs&) override {}
    void onAudioStateChanged(const DeviceEventArgs&) override {}
    void onFlashButtonPressed(const DeviceEventArgs&) override {}
    void onSmartButtonPressed(const DeviceEventArgs&) override {}
    void onHeadsetButtonPressed(const DeviceListenerEventArgs&) override {}
    void onBaseButtonPressed(const DeviceListenerEventArgs&) override {}
    void onATDStateChanged(const DeviceListenerEventArgs&) override {}

    /// Listens to the extension and to the child. It is an object of its own because a child's events have
    /// the same signatures as the device's.
    class ConnectedDeviceCallbaks final : public IConnectedDeviceCallback {
    public:
        explicit ConnectedDeviceCallbaks(TrayDevice& owner) : m_owner(owner) {}
        void onConnected(IConnectedDeviceAddress* const& address) override { tell(address, true); }
        void onDisconnected(IConnectedDeviceAddress* const& address) override { tell(address, false); }
        void onHeadsetStateChanged(const HeadsetStateEventArgs& args) override;
        void onBatteryLevelChanged(const BatteryLevelEventArgs&) override {
            m_owner.m_events.OnBatteryEvent();
        }
        void onBaseEventReceived(const BaseEventArgs&) override {}
        void onConnectedDeviceSettingsChanged(const ConnectedDeviceSettingsChangedEventArgs&) override {}

    private:
        void tell(IConnectedDeviceAddress* address, bool isConnected);

        TrayDevice& m_owner;
    };

    /// Returns the host command as this interface, or null.
    template <typename Interface>
    Interface* command() const;
    void registerCommand(RegistrationType type);
    IConnectedDevice* knownChild(const Address& address) const;

    std::shared_ptr<IDevice> m_device;
    IDeviceManager& m_manager;
    Events& m_events;
    const bool m_registers;
    const std::wstring m_path;
    const int m_productId;
    IDeviceEvents* m_deviceEvents = nullptr;
    IDeviceListener* m_listener = nullptr;
    IDeviceExt* m_extension = nullptr; ///< set while children are followed
    ConnectedDeviceCallbaks m_childCallbacks{*this};
};

} // namespace ClientHost
