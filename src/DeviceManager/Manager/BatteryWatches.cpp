#include "DeviceManager/Manager/BatteryWatches.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/InterfaceOf.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/Common/SharedByDevice.h"
#include "DeviceManager/Manager/BatteryCorrection.h"
#include "DeviceManager/Manager/BatteryWatcher.h"
#include "DeviceManager/SecondGeneration/Events/HeadsetRange.h"

#include <chrono>
#include <memory>
#include <mutex>
#include <optional>

using AttachedWatch = BatteryWatcherDeviceEventsExtCallback;
using AdapterWatch = BatteryWatcherConnectedDeviceCallback;

namespace {

/// A device that reports its changes itself need not be asked for this long.
constexpr Platform::Duration kTellsChanges = std::chrono::days(7);

void setCharging(BatteryWatcherData& data, BTChargingStatus status) {
    data.chargingStatus = status;
    data.isCharging = BatteryWatcher::isCharging(status);
}

void setBatteryInfo(BatteryWatcherData& data, const HeadsetStateEventArgs& args) {
    data.batteryStatus = args.batteryStatus;
    data.batteryLife = args.remainingTime;
    data.levelIndex = args.levelIndex;
    data.levelCount = args.levelCount;
    setCharging(data, args.chargingStatus);
    if (args.batteryStatus != BT_BATTERY_STATUS_UNKNOWN &&
        args.batteryStatus != BT_BATTERY_STATUS_NOT_BATTERY_POWERED)
        data.batteryLevel = static_cast<BatteryLevel>(args.batteryStatus - 1);
}

/// What one battery query answers.
struct BatteryInfo {
    BTBatteryStatus status{};
    int talkTime = 0;
    BTChargingStatus charging{};
    BatteryLevel level{};
    int levelIndex = 0;
    int levelCount = 0;

    void store(BatteryWatcherData& data) const {
        data.batteryStatus = status;
        data.batteryLife = talkTime;
        data.levelIndex = levelIndex;
        data.levelCount = levelCount;
        setCharging(data, charging);
    }
};

} // namespace

// --- Battery data -----------------------------------------------------------------------------------------

BatteryWatcherData BatteryRecord::data() const {
    const std::lock_guard lock(m_mutex);
    return m_data;
}

bool BatteryRecord::isValid() const {
    const std::lock_guard lock(m_mutex);
    return m_valid;
}

bool BatteryRecord::isDue() const {
    const std::lock_guard lock(m_mutex);
    return !m_valid || Platform::now() > m_lastUpdate + getBatteryInfoPullInterval(m_data);
}

void BatteryRecord::reset(bool fromInfo) {
    const std::lock_guard lock(m_mutex);
    m_data = {.btFromInfo = fromInfo};
    m_valid = false;
}

// --- Attached devices -------------------------------------------------------------------------------------

AttachedWatch::BatteryWatcherDeviceEventsExtCallback(BatteryWatcher& owner, OwnedDevice device)
    : productId(device->getProductID()), serialNumber(DeviceDecorator(device.get()).getSerialNumber()),
      m_owner(owner), m_device(std::move(device)), m_range(sharedByDevice<HeadsetRange>(m_device.get())) {
    record.adjust([this](BatteryWatcherData& data) { data.btFromInfo = checkPids(productId); });
    m_events = interfaceOf<IDeviceEventsExt>(DeviceDecorator(m_device.get()).getDeviceEvents());
    if (m_events) m_events->regCbDeviceEventsExt(this);
}

AttachedWatch::~BatteryWatcherDeviceEventsExtCallback() {
    if (m_events) m_events->unregCbDeviceEventsExt(this);
    m_device->detach();
}

void AttachedWatch::onBatteryLevelChanged(const BatteryLevelEventArgs& args) {
    const bool fromInfo = record.data().btFromInfo;
    LOG_DEBUG("btFromInfo %d level %d", fromInfo, static_cast<int>(args.level));
    record.update(
        [&](BatteryWatcherData& data) {
            // A headset without level steps tells its status and talk time only when it is asked. What it
            // told for another level no longer holds.
            if (!fromInfo && data.levelCount == 0 && data.batteryLevel != args.level) {
                data.batteryStatus = BT_BATTERY_STATUS_UNKNOWN;
                data.batteryLife = 0;
            }
            data.batteryLevel = args.level;
        },
        fromInfo ? Platform::Duration() : kTellsChanges);
    m_owner.raiseEventLater();
}

void AttachedWatch::onHeadsetStateChanged(const HeadsetStateEventArgs& args) {
    const auto charging = [this](BTChargingStatus status) {
        record.adjust([=](BatteryWatcherData& data) { setCharging(data, status); });
    };
    switch (args.state) {
    case HEADSET_STATE_OUT_OF_RANGE:
        m_isAway = true;
        break;
    case HEADSET_STATE_IN_RANGE:
    case HEADSET_STATE_PRODUCT_NAME:
        // It may be another headset than the last one.
        if (m_isAway.exchange(false)) record.reset(checkPids(productId));
        break;
    case HEADSET_STATE_DOCKED:
        charging(BT_CHARGING_STATUS_CONNECTED_NOT_CHARGING);
        break;
    case HEADSET_STATE_UNDOCKED:
        charging(BT_CHARGING_STATUS_NOT_CONNECTED);
        break;
    case HEADSET_STATE_DOCKED_CHARGING:
        charging(BT_CHARGING_STATUS_CONNECTED_AND_FAST_CHARGING);
        break;
    case HEADSET_STATE_BATTERY_INFO:
        record.update([&](BatteryWatcherData& data) {
            setBatteryInfo(data, args);
            getBatteryCorrectedData(data, productId);
        });
        break;
    default:
        break;
    }
    m_owner.raiseEventLater();
}

/// The headset of a second-generation base tells whether it charges. The others' events come to
/// `onHeadsetStateChanged`, a headset with battery information is asked for that, and the headset behind an
/// adapter has a record of its own.
void AttachedWatch::takeCharging() {
    const BTChargingStatus status = m_range->charging();
    const BatteryWatcherData known = record.data();
    if (status == BT_CHARGING_STATUS_UNKNOWN || known.btFromInfo || isBluetoothAdapter(productId)) return;
    const bool isNews = known.chargingStatus == BT_CHARGING_STATUS_UNKNOWN ||
                        known.isCharging != BatteryWatcher::isCharging(status);
    if (!isNews) return;
    record.adjust([=](BatteryWatcherData& data) { setCharging(data, status); });
    m_owner.raiseEventLater();
}

std::optional<DMResult> AttachedWatch::pull() {
    if (m_isAway) return {};
    if (lacksHeadset(*m_device)) {
        if (record.isValid()) m_owner.raiseEventLater();
        record.reset(checkPids(productId));
        return DM_RESULT_DATA_NOT_AVAILABLE;
    }
    takeCharging();
    if (!record.isDue()) return {};
    return DM_xcptnet([this] {
        const DeviceDecorator device(m_device.get());
        LOG_DEBUG("dev " + utf8(device.getDevicePath()));
        const auto* const command = interfaceOf<IHostCommandExt>(device.getHostCommand());
        BatteryLevel level{};
        const bool isKnown = command && command->getBatteryLevel(level) == DM_RESULT_SUCCESS;
        if (!isKnown && !record.data().btFromInfo) return DM_RESULT_DATA_NOT_AVAILABLE;
        // Listeners that have asked in vain wait for this. Many devices tell nothing but their level.
        if (!record.isValid()) m_owner.raiseEventLater();
        record.update([&](BatteryWatcherData& data) {
            if (isKnown) data.batteryLevel = level;
        });
        BatteryInfo info;
        const DMResult result = device.getBatteryInfo(info.status, info.talkTime, info.charging, &info.level,
                                                      &info.levelIndex, &info.levelCount);
        if (result == DM_RESULT_SUCCESS) record.adjust([&](BatteryWatcherData& data) { info.store(data); });
        return result;
    });
}

// --- Bluetooth adapters -----------------------------------------------------------------------------------

AdapterWatch::BatteryWatcherConnectedDeviceCallback(BatteryWatcher& owner, OwnedDevice adapter)
    : m_owner(owner), m_adapter(std::move(adapter)) {
    m_adapter->attach();
    if (IHostCommand* const command = DeviceDecorator(m_adapter.get()).getHostCommand())
        command->registerCommand(REGISTRATION_ATTACH);
    m_extension =
        interfaceOf<IDeviceExt>(m_adapter->getDeviceManager()->getDeviceExtension(m_adapter.get(), false));
}

AdapterWatch::~BatteryWatcherConnectedDeviceCallback() {
    unregisterConnectedCallbacks();
    setChild(nullptr);
    void_xcptnet([this] {
        if (IHostCommand* const command = DeviceDecorator(m_adapter.get()).getHostCommand())
            command->registerCommand(REGISTRATION_DETACH);
    });
    m_adapter->detach();
}

void AdapterWatch::registerForCallbacks() {
    if (!m_extension) return;
    m_extension->registerCallback(this);
    m_extension->getAllConnectedDevices();
}

void AdapterWatch::unregisterConnectedCallbacks() {
    if (m_extension) m_extension->unregisterCallback(this);
}

void AdapterWatch::setChild(IConnectedDevice* child) {
    if (m_child) m_child->unregisterCallback(this);
    m_child.reset(child);
    if (m_child) m_child->registerCallback(this);
}

void AdapterWatch::onConnected(IConnectedDeviceAddress* const& address) {
    queue(address, &BatteryWatcher::childConnected);
}

void AdapterWatch::onDisconnected(IConnectedDeviceAddress* const& address) {
    queue(address, &BatteryWatcher::childDisconnected);
}

/// The adapter may be gone before the task runs; the task is dropped then.
void AdapterWatch::queue(IConnectedDeviceAddress* address, Task task) {
    const std::shared_ptr<IConnectedDeviceAddress> copy(address->clone(), IDisposableDeleter());
    m_owner.m_work.post([&owner = m_owner, adapter = weak_from_this(), copy, task] {
        if (const auto alive = adapter.lock()) (owner.*task)(alive, copy.get());
    });
}

void AdapterWatch::onHeadsetStateChanged(const HeadsetStateEventArgs& args) {
    if (args.state != HEADSET_STATE_BATTERY_INFO) return;
    record.update([&](BatteryWatcherData& data) { setBatteryInfo(data, args); }, kTellsChanges);
    m_owner.raiseEventLater();
}

void AdapterWatch::onBatteryLevelChanged(const BatteryLevelEventArgs& args) {
    LOG_DEBUG("btFromInfo %d level %d", record.data().btFromInfo, static_cast<int>(args.level));
    record.update([&](BatteryWatcherData& data) { data.batteryLevel = args.level; }, kTellsChanges);
    m_owner.raiseEventLater();
}

std::optional<DMResult> AdapterWatch::pull() {
    if (!m_child || !record.isDue()) return {};
    return DM_xcptnet([this] {
        IConnectedDeviceSettings* found = nullptr;
        if (m_child->getDeviceSettings(&found) != DM_RESULT_SUCCESS || !found) return DM_RESULT_FAIL;
        const std::unique_ptr<IConnectedDeviceSettings, IDisposableDeleter> settings(found);
        record.update([](BatteryWatcherData&) {});
        BatteryInfo info;
        const DMResult result = settings->getBatteryInfo(&info.status, &info.talkTime, &info.charging,
                                                         &info.level, &info.levelIndex, &info.levelCount);
        if (result != DM_RESULT_SUCCESS) return result;
        record.adjust([&](BatteryWatcherData& data) {
            info.store(data);
            data.batteryLevel = info.level;
        });
        return result;
    });
}
