#include "DevSettingCoordinator/DeviceSettingSetter.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Settings/FeatureLockConversion.h"
#include "DevSettingCoordinator/DeviceSettingsCoordinator.h"

#include <cstring>
#include <mutex>
#include <utility>

using namespace DeviceSettings;

namespace {

/// Two lockable writes at once would unlock under each other, and each would save without the other's locks.
std::mutex lockableWriteMutex;

bool isSameValue(const DevSettingData& a, const DevSettingData& b) {
    switch (DeviceSettingsDefs_GetType(a.id)) {
    case DST_BOOL:
        return a.value.boolValue == b.value.boolValue;
    case DST_INT:
        return a.value.intValue == b.value.intValue;
    case DST_TEXT:
        return std::strcmp(a.value.text, b.value.text) == 0;
    default:
        return a.value.symbol == b.value.symbol ||
               (a.value.symbol && b.value.symbol && std::strcmp(a.value.symbol, b.value.symbol) == 0);
    }
}

std::nullopt_t nothingAttempted() {
    LOG_ERROR("Failed to set settings");
    return std::nullopt;
}

} // namespace

DeviceSettingSetter::DeviceSettingSetter(PID_T productId, DeviceSettingsCoordinator& coordinator)
    : DeviceSettingSetter(BoundDevice::attached(productId, coordinator.isInDfuMode()), coordinator) {}

DeviceSettingSetter::DeviceSettingSetter(PID_T, const std::shared_ptr<IConnectedDevice>& device,
                                         DeviceSettingsCoordinator& coordinator)
    : DeviceSettingSetter(BoundDevice::child(device), coordinator) {}

DeviceSettingSetter::DeviceSettingSetter(std::unique_ptr<BoundDevice> device,
                                         DeviceSettingsCoordinator& coordinator)
    : m_device(std::move(device)), m_coordinator(&coordinator) {
    FUNCLOG;
    if (!m_device || !m_device->readsLocks()) return;
    mergeDeviceLocks(m_device->askLocks());
    m_locked.merge(loadswlocks(m_device->productId()));
    m_lockedValues = loadLockedValues(m_device->productId());
}

std::vector<NDevSettingId> DeviceSettingSetter::getLocked() const {
    FUNCLOG;
    std::vector<NDevSettingId> shown;
    for (int number = 0; m_device && number < SETTING_NONE; ++number)
        if (const auto id = static_cast<NDevSettingId>(number); showsAsLocked(id)) shown.push_back(id);
    return shown;
}

bool DeviceSettingSetter::showsAsLocked(NDevSettingId id) const {
    return m_locked.contains(id) || m_device->lacksFeatureOf(id);
}

bool DeviceSettingSetter::isSilent() const {
    return !m_device || xcptnet(true, [this] { return m_device->isSilent(); });
}

SettingAnswer DeviceSettingSetter::Get(DevSettingDataLockable& data) {
    FUNCLOG;
    if (!m_device) return SettingAnswer::Silence;
    try {
        if (m_device->read(data) == DM_RESULT_SUCCESS) {
            data.lockState = showsAsLocked(data.id) ? LOCK_STATE_LOCKED : LOCK_STATE_UNLOCKED;
            checkLockedValue(data);
            return SettingAnswer::Value;
        }
    } catch (...) {
        LOG_WARN("Error while reading device setting, id = %d", data.id);
    }
    if (!isSilent()) return SettingAnswer::NoValue;
    LOG_WARN("The device does not answer for its setting, id = %d", data.id);
    return SettingAnswer::Silence;
}

void DeviceSettingSetter::checkLockedValue(const DevSettingData& data) {
    const auto wanted = m_lockedValues.find(data.id);
    if (wanted == m_lockedValues.end() || !m_locked.contains(data.id) || data.isConstant) return;
    if (isSameValue(wanted->second, data))
        m_heldValues.push_back(data.id);
    else
        m_lostValues.push_back({wanted->second, LOCK_STATE_LOCKED});
}

void DeviceSettingSetter::restoreLockedValues() {
    FUNCLOG;
    std::vector<DevSettingDataLockable> lost = std::exchange(m_lostValues, {});
    const std::vector<NDevSettingId> held = std::exchange(m_heldValues, {});
    if (lost.empty()) {
        // Not sooner, because two settings that are one in the device would undo each other for ever.
        for (const NDevSettingId id : held)
            m_coordinator->lockedValueHolds(*m_device, id);
        return;
    }
    {
        const std::lock_guard oneAtATime(lockableWriteMutex);
        // An administrator may have changed values and locks since this setter was made.
        const LockedValues wanted = loadLockedValues(m_device->productId());
        std::erase_if(lost, [&](const DevSettingData& data) {
            const auto now = wanted.find(data.id);
            return now == wanted.end() || !isSameValue(now->second, data) ||
                   !m_coordinator->mayRestoreLockedValue(*m_device, data.id);
        });
        if (lost.empty()) return;
        LOG_INFO("Locked settings get their values again.");
        void_xcptnet([this] {
            if (const std::optional<Locks> locked = m_device->askLocksAgain()) m_locked = *locked;
        });
        // Nothing is stored, because this device may hold locks that its product no longer has.
        writeAndLock(lost, false);
    }
    reportChange();
}

SetReturnCode DeviceSettingSetter::Set(DevSettingData data) {
    FUNCLOG;
    if (!m_device) return SET_RETURN_FAIL;
    try {
        const DMResult result = m_device->write(data);
        if (result == DM_RESULT_SUCCESS) return SET_RETURN_SUCCESS;
        if (result == DM_RESULT_NOT_SUPPORTED) return SET_RETURN_UNSUPPORTED;
    } catch (...) {
        LOG_WARN("Error while applying device setting, id = %d", data.id);
    }
    return SET_RETURN_FAIL;
}

std::optional<DeviceSettingSetter::Failures>
DeviceSettingSetter::GroupSet(const std::vector<DevSettingData>& list) {
    FUNCLOG;
    if (!m_device) return nothingAttempted();
    Failures failures;
    for (const DevSettingData& data : list)
        write(data, failures);
    reportChange();
    return failures;
}

std::optional<DeviceSettingSetter::Failures>
DeviceSettingSetter::GroupSet(const std::vector<DevSettingDataLockable>& list, bool force) {
    FUNCLOG;
    if (!m_device || !xcptnet(false, [this] { return m_device->takesLocks(); })) return nothingAttempted();
    for (const DevSettingDataLockable& data : list)
        m_coordinator->lockedValueHolds(*m_device, data.id); // a new value gets tries of its own
    std::unique_lock oneAtATime(lockableWriteMutex);
    Failures failures = writeAndLock(list, force);
    void_xcptnet([this] { saveswlocks(m_locked, m_device->productId()); });
    saveLockedValues(m_lockedValues, m_device->productId());
    oneAtATime.unlock();
    reportChange();
    return failures;
}

bool DeviceSettingSetter::IsPasswordOK(const char* password) {
    FUNCLOG;
    if (!password || !*password || !m_device) return true;
    return xcptnet(false, [&] { return m_device->askPassword().value_or(password) == password; });
}

void DeviceSettingSetter::SetPassword(const char* password) {
    FUNCLOG;
    if (password && m_device) void_xcptnet([&] { m_device->sendPassword(password); });
}

void DeviceSettingSetter::write(const DevSettingData& data, Failures& failures) {
    if (const SetReturnCode code = Set(data); code != SET_RETURN_SUCCESS) failures[data.id] = code;
}

/// Is called with `lockableWriteMutex` held. Every step catches its own exceptions, so that a device that has
/// been unlocked always gets its locks back.
DeviceSettingSetter::Failures
DeviceSettingSetter::writeAndLock(const std::vector<DevSettingDataLockable>& list, bool force) {
    if (!m_knowsDeviceLocks) void_xcptnet([this] { mergeDeviceLocks(m_device->askLocksAgain()); });
    void_xcptnet([this] { mergeStoredLocks(); });
    m_lockedValues = loadLockedValues(m_device->productId());
    void_xcptnet([this] {
        if (m_device->enforcesLocks()) m_device->sendLocks({});
    });

    Failures failures;
    for (const DevSettingDataLockable& data : list) {
        const bool locks = data.lockState == LOCK_STATE_LOCKED;
        if (locks || force) write(data, failures);
        m_locked.erase(data.id);
        m_lockedValues.erase(data.id);
        if (!locks || !DeviceSettingsDefs_GetName(data.id)) continue;
        m_locked.insert(data.id);
        m_lockedValues[data.id] = data;
    }

    if (sendLocks(m_locked) || sendLocks(m_locked))
        m_knowsDeviceLocks = true; // a late answer would name the locks that were just replaced
    else
        LOG_ERROR("The device did not take its locks");
    return failures;
}

void DeviceSettingSetter::mergeDeviceLocks(std::optional<Locks> answer) {
    m_knowsDeviceLocks = answer && !m_device->isAnswerInDoubt();
    if (answer) m_locked.merge(*answer);
}

void DeviceSettingSetter::mergeStoredLocks() {
    const Locks stored = loadswlocks(m_device->productId());
    m_locked.insert(stored.begin(), stored.end());
    if (!m_device->enforcesLocks()) return;
    // The device reports these although nobody has locked them. Kept, they would be sent again with every
    // write, and the lock that they share could never be taken back.
    for (const unsigned id : hid2_locked_along_with({stored.begin(), stored.end()}))
        m_locked.erase(static_cast<NDevSettingId>(id));
}

bool DeviceSettingSetter::sendLocks(const Locks& locked) {
    return DM_xcptnet([&] { return m_device->sendLocks(locked); }) == DM_RESULT_SUCCESS;
}

void DeviceSettingSetter::reportChange() {
    void_xcptnet([this] {
        m_coordinator->DeviceSettingsChanged(m_device->productId(), m_device->serialNumber(),
                                             m_device->path());
    });
}
