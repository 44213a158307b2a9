#pragma once

#include "Api/Devices/DMResult.h"
#include "DevSettingCoordinator/SoftwareLocks.h"

#include <memory>
#include <optional>
#include <string>

class IConnectedDevice;
class IDevice;

namespace DeviceSettings {

/// The device that a setter works on. It hides whether that is attached or a child, and of which generation.
/// For one thread, which must not be one that delivers device events. Exceptions of the device layers pass
/// through.
class BoundDevice {
public:
    /// An attached device is signed on from here until the object ends, unless `inDfuMode`. The `attached`
    /// functions throw when there is no such device, or when it hands out no host command.
    static std::unique_ptr<BoundDevice> attached(PID_T productId, bool inDfuMode);
    static std::unique_ptr<BoundDevice> attached(const std::wstring& path, bool inDfuMode);
    static std::unique_ptr<BoundDevice> attached(IDevice* owned, bool inDfuMode);
    /// Returns null for an empty pointer.
    static std::unique_ptr<BoundDevice> child(std::shared_ptr<IConnectedDevice> device);

    virtual ~BoundDevice() = default;

    virtual bool isChild() const = 0;
    virtual PID_T productId() const = 0;
    virtual std::wstring serialNumber() const = 0;
    /// For a child it is the path of the attached device that carries it.
    virtual std::wstring path() const = 0;

    /// See `GetDevSet` and `SetDevSet`. A device with fewer than two languages does not support writing one.
    virtual DMResult read(DevSettingData& data) = 0;
    virtual DMResult write(const DevSettingData& data) = 0;
    /// Whether a read has failed because the device does not answer; see `ISilence`.
    virtual bool isSilent() = 0;

    /// Whether locks are looked up when the device is bound, which is not so in the client mode "DFU".
    virtual bool readsLocks() const { return true; }
    /// Returns false for an attached device without a host command.
    virtual bool takesLocks() const { return true; }
    /// Whether the device refuses to change a setting that is locked.
    virtual bool enforcesLocks() const { return true; }
    /// Whether a first-generation device lacks the setting's feature. The setting then shows as locked, but
    /// nobody has locked it, and a firmware update may bring the feature.
    virtual bool lacksFeatureOf(NDevSettingId) const { return false; }
    /// Asks which settings the device has locked, and waits briefly. Returns nothing without an answer.
    virtual std::optional<Locks> askLocks() = 0;
    /// Whether the last answer may in truth be no answer. When a first-generation question cannot be sent,
    /// the result looks like the answer that nothing is locked.
    virtual bool isAnswerInDoubt() const { return false; }
    /// Call it when `askLocks` brought no sure answer. It takes the late answer if one has come; otherwise it
    /// asks once more and waits up to a second.
    virtual std::optional<Locks> askLocksAgain() = 0;
    /// Replaces all locks of the device. Those that it cannot hold are left out.
    virtual DMResult sendLocks(const Locks& locked) = 0;

    /// Asks for the settings password and waits up to a second. Returns nothing without an answer. A child
    /// has no password.
    virtual std::optional<std::string> askPassword() { return std::nullopt; }
    virtual void sendPassword(const char*) {}
};

} // namespace DeviceSettings
