#pragma once

#include "DevSettingCoordinator/BoundDevice.h"

#include <map>
#include <memory>
#include <optional>
#include <vector>

class DeviceSettingsCoordinator;

/// What a device says when it is asked for a setting. `NoValue` stands for all that brings no value: a
/// setting that the device lacks, a refusal, a value that does not exist.
enum class SettingAnswer { Value, NoValue, Silence };

/// Reads, writes and locks the settings of one device, attached or a child. It comes from the coordinator,
/// which must outlive it, serves one job, and lets the device go when it is destroyed.
///
/// It is for one thread at a time. Its operations wait for the device, so never make or use one on a thread
/// that delivers device events. Only the constructors throw.
class DeviceSettingSetter {
public:
    /// The settings whose write did not succeed. A list write returns no map when nothing was attempted.
    using Failures = std::map<NDevSettingId, SetReturnCode>;

    /// Makes an unusable setter. A setter that has been moved from is unusable too.
    DeviceSettingSetter() = default;
    /// Signs on at the attached device and waits up to 300 ms for its locks. Throws when there is none.
    DeviceSettingSetter(PID_T productId, DeviceSettingsCoordinator& coordinator);
    /// Waits up to a second for the child's locks; the product id is not used. An empty pointer makes an
    /// unusable setter.
    DeviceSettingSetter(PID_T productId, const std::shared_ptr<IConnectedDevice>& device,
                        DeviceSettingsCoordinator& coordinator);
    DeviceSettingSetter(std::unique_ptr<DeviceSettings::BoundDevice> device,
                        DeviceSettingsCoordinator& coordinator);

    bool isHIDValid() const { return m_device && !m_device->isChild(); }
    bool isConnectedValid() const { return m_device && m_device->isChild(); }

    /// Whether questions fail because the device does not answer; see `ISilence`. An unusable setter is
    /// silent.
    bool isSilent() const;

    /// The settings that show as locked, in ascending order: by the device, by the software-lock file, or
    /// because the device lacks their feature.
    std::vector<NDevSettingId> getLocked() const;

    /// Reads the setting whose `id` is set, and whether it shows as locked.
    SettingAnswer Get(DevSettingDataLockable& data);

    /// Call it when the last setting has been read. Of those that `Get` has read, the locked ones that do not
    /// have the administrator's value get it again, all in one lockable write. A device that refuses a value
    /// is left alone after a few such writes.
    void restoreLockedValues();
    bool hasLostValues() const { return !m_lostValues.empty(); }

    /// Writes one setting, and tells no listener.
    SetReturnCode Set(DevSettingData data);

    /// Writes the settings in order, and then tells the coordinator's listeners, even when the list is empty.
    std::optional<Failures> GroupSet(const std::vector<DevSettingData>& list);

    /// Writes and locks the records with LOCK_STATE_LOCKED. All others are unlocked, and written only with
    /// `force`. Settings that are not listed keep their locks. Then all locks go to the device and into the
    /// software-lock file, and the listeners are told. A failure to store the locks is only logged. The
    /// values of the locked settings are stored too, also those that the device has not taken.
    ///
    /// The process runs one such write at a time, and holds a lock for it while it talks to the device. No
    /// listener runs under that lock.
    std::optional<Failures> GroupSet(const std::vector<DevSettingDataLockable>& list, bool force);

    /// Compares with the settings password of the attached device. This is no access check: it is also true
    /// for an empty text, for a child, for an unusable setter, and when no answer comes within a second, as
    /// with every second-generation device.
    bool IsPasswordOK(const char* password);
    /// Only a device that is attached itself takes a password.
    void SetPassword(const char* password);

private:
    bool showsAsLocked(NDevSettingId id) const;
    void checkLockedValue(const DevSettingData& data);
    void write(const DevSettingData& data, Failures& failures);
    Failures writeAndLock(const std::vector<DevSettingDataLockable>& list, bool force);
    void mergeDeviceLocks(std::optional<DeviceSettings::Locks> answer);
    void mergeStoredLocks();
    bool sendLocks(const DeviceSettings::Locks& locked);
    void reportChange();

    std::unique_ptr<DeviceSettings::BoundDevice> m_device; ///< null in an unusable setter
    DeviceSettings::Locks m_locked;
    DeviceSettings::LockedValues m_lockedValues;
    std::vector<NDevSettingId> m_heldValues;          ///< the locked settings that have their values
    std::vector<DevSettingDataLockable> m_lostValues; ///< the values that locked settings should have
    bool m_knowsDeviceLocks = false;
    DeviceSettingsCoordinator* m_coordinator = nullptr;
};
