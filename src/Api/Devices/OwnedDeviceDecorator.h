#pragma once

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IDeviceEvents.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Devices/PendingAnswers.h"

#include <cstddef>
#include <cstdint>
#include <future>
#include <set>
#include <string>

/// A wrapper that owns its device, and adds the requests that a device answers with an event: the settings
/// password and the feature lock.
///
/// When a request cannot be sent, its future is ready at once: it holds "" for the password, 0 for a
/// first-generation lock and {SETTING_NONE} for a second-generation one. Otherwise wait with a time limit, as
/// the device may never answer. A future that still waits when this object is destroyed throws. The device
/// must be attached, or no event comes. Requests and writes throw DevMgrExc when the device hands out no host
/// command.
class OwnedDeviceDecorator : public DeviceDecorator {
public:
    explicit OwnedDeviceDecorator(IDevice* device); ///< takes ownership
    /// These look the device up, and throw DevMgrExc when there is no such device.
    explicit OwnedDeviceDecorator(eProductID productId);
    explicit OwnedDeviceDecorator(const std::wstring& path);
    ~OwnedDeviceDecorator() override;
    OwnedDeviceDecorator(const OwnedDeviceDecorator&) = delete;
    OwnedDeviceDecorator& operator=(const OwnedDeviceDecorator&) = delete;

    /// The future holds all 30 bytes of the device's answer, including the zeros after the password.
    std::future<std::string> GetPassword();
    DMResult SetPassword(const char* text);

    /// The `HID1_` operations are for first-generation devices, whose lock is a mask of bits. The `HID2_`
    /// operations are for second-generation devices, and use neutral setting ids.
    std::future<unsigned> HID1_GetFeatureLock();
    DMResult HID1_SetFeatureLock(unsigned mask);
    std::future<std::set<unsigned>> HID2_GetFeatureLock();
    DMResult HID2_SetFeatureLock(const std::set<unsigned>& ids);

    void LockedReceived(const FeatureLock* entries, size_t count);
    void PasswordReceived(const unsigned char* bytes, size_t length);

private:
    class BaseDeviceEventsReceiver : public IBaseEventsCallback {
    public:
        explicit BaseDeviceEventsReceiver(OwnedDeviceDecorator& owner) : m_owner(owner) {}
        void onBaseEventReceived(const BaseEventArgs& args) override;

    private:
        OwnedDeviceDecorator& m_owner;
    };

    bool request(CustomData kind);
    DMResult send(CustomData kind, const uint8_t* data, int length);

    PendingAnswers<std::string> m_passwords;
    PendingAnswers<unsigned> m_hid1Locks;
    PendingAnswers<std::set<unsigned>> m_hid2Locks;
    BaseDeviceEventsReceiver m_receiver{*this};
};
