#include "ClientRestAPI/WatchedDevice.h"

#include "Api/Configuration/IConfigurationManager.h"
#include "Api/Devices/ConnectedDeviceDecorator.h"
#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IDefaultSettings.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Devices/IDeviceSettings.h"
#include "Api/Devices/IDeviceSettingsExt.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/IHostCommandInternal.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/ProductIds.h"
#include "DevSettingCoordinator/DeviceSettingsCoordinator.h"
#include "DeviceManager/Manager/BatteryCorrection.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace LocalApi {
namespace {

// clang-format off
constexpr std::pair<const char*, VersionType> kVersions[] = {
    {"usb",     VERSION_TYPE_USB},
    {"base",    VERSION_TYPE_BASE},
    {"headset", VERSION_TYPE_REMOTE},
    {"tuning",  VERSION_TYPE_TUNING},
};
// clang-format on

/// A headset behind a base needs this long before it reports its version.
constexpr auto kVersionDelay = std::chrono::milliseconds(300);

/// How long a device that does not answer is left alone.
constexpr int kSilenceMilliseconds = 3000;

/// What is known of the version stays when the device does not answer. A part that is away has the version 0.
template <typename Source>
void askVersion(Source& source, const std::pair<const char*, VersionType>& version,
                std::map<std::string, std::string>& versions) {
    wchar_t text[64] = {};
    if (source.getVersion(version.second, text, std::size(text)) != DM_RESULT_SUCCESS) return;
    versions.erase(version.first);
    if (std::wstring_view(text).find_first_not_of(L"0.") != std::wstring_view::npos)
        versions[version.first] = utf8(text);
}

template <typename Settings>
std::vector<uint16_t> askLanguages(Settings* settings) {
    std::vector<uint16_t> languages(64);
    uint32_t count = languages.size();
    if (!settings || settings->getSupportedLanguages(languages.data(), count) != DM_RESULT_SUCCESS) count = 0;
    languages.resize(std::min<size_t>(count, languages.size()));
    return languages;
}

const char* kindOf(int productId, const IHostCommand& command) {
    if (isIn(ProductSet::kBluetoothAdapters, productId) || isIn(ProductSet::kRX640, productId) ||
        command.isSupported(FEATURE_TYPE_DONGLE))
        return "adapter";
    if (command.isSupported(FEATURE_TYPE_MULTIPLE_INTERFACE_SUPPORT) || isIn(ProductSet::kGorvath, productId))
        return "base";
    if (command.isSupported(FEATURE_TYPE_DISPLAY_DEVICE)) return "speakerphone";
    const bool isWireless =
        command.isSupported(FEATURE_TYPE_BT_HEADSET) || command.isSupported(FEATURE_TYPE_BATTERY_LEVEL);
    return isWireless ? "wireless" : "headset";
}

/// Asks a child for its battery directly, because the battery watcher follows only the headsets behind
/// Bluetooth adapters.
std::optional<BatteryWatcherData> askChildBattery(IConnectedDevice& child) {
    ConnectedDeviceDecorator decorator(&child);
    IConnectedDeviceSettings* const settings = decorator.getDeviceSettings();
    BatteryWatcherData data;
    if (!settings ||
        settings->getBatteryInfo(&data.batteryStatus, &data.batteryLife, &data.chargingStatus,
                                 &data.batteryLevel, &data.levelIndex, &data.levelCount) != DM_RESULT_SUCCESS)
        return {};
    data.isCharging = isChargingStatus(data.chargingStatus);
    getBatteryCorrectedData(data, child.getProductID());
    return data;
}

} // namespace

WatchedDevice::WatchedDevice(std::shared_ptr<IDevice> device, const Surroundings& surroundings)
    : m_device(std::move(device)), m_surroundings(surroundings),
      m_widePath(DeviceDecorator(m_device.get()).getDevicePath()), m_path(utf8(m_widePath)) {
    const DeviceDecorator decorator(m_device.get());
    m_facts.push_back({.path = m_path,
                       .productId = m_device->getProductID(),
                       .name = utf8(decorator.getProductName()),
                       .serialNumber = utf8(decorator.getSerialNumber())});
    post([this] { open(); });
}

WatchedDevice::~WatchedDevice() {
    abandon();
    m_worker.stop();
    m_muteWorker.stop();
    for (const DeviceFacts& known : facts())
        if (known.child) known.child->unregisterCallback(this);
    if (m_extension) m_extension->unregisterCallback(this);
    if (m_baseEvents) m_baseEvents->unregCbBaseEvents(this);
    if (m_listener) m_listener->unregisterCallback(this);
    m_device->detach();
}

void WatchedDevice::abandon() {
    {
        const std::lock_guard lock(m_mutex);
        m_abandoned = true;
    }
    m_abandonment.notify_all();
}

std::vector<DeviceFacts> WatchedDevice::facts() const {
    const std::lock_guard lock(m_mutex);
    return m_facts;
}

std::optional<DeviceFacts> WatchedDevice::factsOf(const std::string& path) const {
    const std::lock_guard lock(m_mutex);
    const auto found = std::ranges::find(m_facts, path, &DeviceFacts::path);
    return m_abandoned || found == m_facts.end() ? std::nullopt : std::optional(*found);
}

/// Edits the facts of a device, unless it is a child that has left, and tells the page.
void WatchedDevice::change(const std::string& path, const char* kind,
                           const std::function<void(DeviceFacts&)>& edit) {
    const std::lock_guard lock(m_mutex);
    const auto found = std::ranges::find(m_facts, path, &DeviceFacts::path);
    if (found == m_facts.end()) return;
    edit(*found);
    m_surroundings.changes->add(kind);
}

void WatchedDevice::post(std::function<void()> task) {
    post(m_worker, std::move(task));
}

void WatchedDevice::post(Platform::SerialQueue& worker, std::function<void()> task) {
    worker.post([this, task = std::move(task)] {
        if (!m_abandoned) task();
    });
}

/// Queues the task unless it is queued already, so that a burst of events asks the device only once.
void WatchedDevice::postOnce(std::atomic<bool>& isQueued, Task task) {
    if (isQueued.exchange(true)) return;
    post([this, &isQueued, task] {
        isQueued = false;
        (this->*task)();
    });
}

// --- The attached device

void WatchedDevice::open() {
    m_device->attach();
    m_device->getDeviceListener(&m_listener);
    if (m_listener) m_listener->registerCallback(this);
    m_baseEvents = interfaceOf<IBaseEvents>(DeviceDecorator(m_device.get()).getDeviceEvents());
    if (m_baseEvents) m_baseEvents->regCbBaseEvents(this);
    m_extension =
        interfaceOf<IDeviceExt>(m_surroundings.deviceManager->getDeviceExtension(m_device.get(), true));
    if (m_extension) m_extension->registerCallback(this);

    askKind();
    post(m_muteWorker, [this] { askMute(); });
    readBatteries();
    readSettings();
    askIdentityAndChildren();
}

void WatchedDevice::askKind() {
    const IHostCommand& command = *DeviceDecorator(m_device.get()).getHostCommand();
    const char* const kind = kindOf(m_device->getProductID(), command);
    const bool callControl =
        !command.isSupported(FEATURE_TYPE_BT_HEADSET) && !command.isSupported(FEATURE_TYPE_NO_CALL_CONTROL);
    change(m_path, "devices", [&](DeviceFacts& known) {
        known.kind = kind;
        known.callControl = callControl;
    });
}

void WatchedDevice::askIdentityAndChildren() {
    postOnce(m_identityQueued, &WatchedDevice::askIdentity);
    post([this] {
        if (m_extension) m_extension->getAllConnectedDevices();
    });
}

void WatchedDevice::askIdentity() {
    std::unique_lock lock(m_mutex);
    if (Platform::waitFor(m_abandonment, lock, kVersionDelay, [this] { return m_abandoned.load(); })) return;
    lock.unlock();
    askKind(); // It may not have answered at first.
    askVersions(true);
}

/// The tuning takes several questions, and some devices answer none of them.
void WatchedDevice::askVersions(bool withTuning) {
    IHostCommand& command = *DeviceDecorator(m_device.get()).getHostCommand();
    std::map<std::string, std::string> versions = facts().front().versions;
    for (const auto& version : kVersions)
        if (!m_abandoned && (withTuning || version.second != VERSION_TYPE_TUNING))
            askVersion(command, version, versions);
    change(m_path, "devices", [&](DeviceFacts& known) { known.versions = versions; });
}

void WatchedDevice::askMute() {
    bool muted = false;
    if (!m_listener || m_listener->getMute(muted) != DM_RESULT_SUCCESS) return;
    change(m_path, "devices", [&](DeviceFacts& known) { known.muted = muted; });
}

void WatchedDevice::onHeadsetStateChanged(const DeviceListenerEventArgs& args) {
    const bool isMuted = args.headsetStateChange == HS_STATE_CHANGE_MUTE_ON;
    if (isMuted || args.headsetStateChange == HS_STATE_CHANGE_MUTE_OFF ||
        args.headsetStateChange == HS_STATE_CHANGE_OUT_OF_RANGE)
        post(m_muteWorker, [this, isMuted] {
            change(m_path, "devices", [&](DeviceFacts& known) { known.muted = isMuted; });
        });
    if (args.headsetStateChange == HS_STATE_CHANGE_BATTERY_LEVEL) readBatteries();
    if (args.headsetStateChange != HS_STATE_CHANGE_IN_RANGE) return;
    post(m_muteWorker, [this] { askMute(); });
    // It may be another headset than the last one.
    IHostCommand* const command = DeviceDecorator(m_device.get()).getHostCommand();
    if (auto* const reported = interfaceOf<IHostCommandInternal>(command)) reported->setRemoteVersion(L"");
    readAnew();
}

/// Each change of a setting brings this event too, and the next change waits for what is asked here.
void WatchedDevice::onBaseEventReceived(const BaseEventArgs& args) {
    if (args.type == BASE_EVENT_TYPE_VERSION) post([this] { askVersions(false); });
}

void WatchedDevice::readBatteries() {
    postOnce(m_batteriesQueued, &WatchedDevice::askBatteries);
}

void WatchedDevice::askBatteries() {
    for (const DeviceFacts& device : facts()) {
        std::optional<BatteryWatcherData> battery;
        if (!device.child) {
            battery = askOwnBattery();
        } else if (!device.child->IsMobilePhone() && hasBatteryToShow(device.productId)) {
            battery = askChildBattery(*device.child);
        }
        change(device.path, "devices", [&](DeviceFacts& known) { known.battery = battery; });
        // It may have fallen silent. Its battery is asked for again once it has answered for its settings.
        if (device.battery && !battery) readSettings();
    }
}

/// The battery watcher rests while call control is off, so the device itself is asked then.
std::optional<BatteryWatcherData> WatchedDevice::askOwnBattery() const {
    const auto& [manager, coordinator, watcher, configuration, changes, childArrived] = m_surroundings;
    BatteryWatcherData data;
    if (!configuration || configuration->GetCallControl()) {
        const bool isKnown =
            watcher && watcher->GetDeviceWatcherData(m_widePath.c_str(), data, nullptr) == BATTERY_WATCHER_OK;
        return isKnown ? std::optional(data) : std::nullopt;
    }
    const DeviceDecorator device(m_device.get());
    const int productId = m_device->getProductID();
    const auto* const command = interfaceOf<IHostCommandExt>(device.getHostCommand());
    if (!command || !hasBatteryToShow(productId) ||
        !device.getHostCommand()->isSupported(FEATURE_TYPE_BATTERY_LEVEL) || lacksHeadset(*m_device) ||
        command->getBatteryLevel(data.batteryLevel) != DM_RESULT_SUCCESS)
        return {};
    BatteryLevel ignored{};
    device.getBatteryInfo(data.batteryStatus, data.batteryLife, data.chargingStatus, &ignored,
                          &data.levelIndex, &data.levelCount);
    data.isCharging = isChargingStatus(data.chargingStatus);
    getBatteryCorrectedData(data, productId);
    return data;
}

// --- Children

void WatchedDevice::onConnected(IConnectedDeviceAddress* const& address) {
    post([this, copy = std::shared_ptr<IConnectedDeviceAddress>(address->clone(), IDisposableDeleter())] {
        addChild(copy);
    });
}

void WatchedDevice::onDisconnected(IConnectedDeviceAddress* const& address) {
    removeChild(*address); // at once, because the worker may be waiting for its answer
    // Once more behind the worker's tasks, one of which may be adding it.
    post([this, copy = std::shared_ptr<IConnectedDeviceAddress>(address->clone(), IDisposableDeleter())] {
        removeChild(*copy);
    });
}

void WatchedDevice::addChild(const std::shared_ptr<IConnectedDeviceAddress>& address) {
    const auto isSame = [&](const DeviceFacts& known) {
        return known.address && known.address->isEqual(address.get());
    };
    IConnectedDevice* child = nullptr;
    if (std::ranges::any_of(facts(), isSame) ||
        m_extension->getConnectedDevice(address.get(), &child) != DM_RESULT_SUCCESS || !child)
        return;

    // A child lives as long as the attached device's object, also after it has left.
    const ConnectedDeviceDecorator decorator(child);
    const bool isPhone = child->IsMobilePhone();
    DeviceFacts added{.path = m_path + "#" + std::to_string(++m_childrenSeen),
                      .productId = child->getProductID(),
                      .name = utf8(decorator.getProductName()),
                      .kind = isPhone ? "phone" : "wireless",
                      .child = {m_device, child},
                      .address = address};
    if (!isPhone) {
        added.serialNumber = utf8(decorator.getSerialNumber());
        askVersion(*child, kVersions[0], added.versions);
    }
    child->registerCallback(this);
    {
        const std::lock_guard lock(m_mutex);
        m_facts.insert(isPhone ? m_facts.end() : m_facts.begin() + 1, added);
    }
    m_surroundings.changes->add("devices");
    m_surroundings.childArrived(added.productId, m_device->getProductID());
    readBatteries();
    readSettings();
}

void WatchedDevice::removeChild(IConnectedDeviceAddress& address) {
    for (const DeviceFacts& device : facts()) {
        if (!device.child || !address.contains(device.address.get())) continue;
        device.child->unregisterCallback(this);
        // Another device may come at this address. Releasing also ends the devices behind this one.
        if (address.isEqual(device.address.get())) device.child->Release();
        const std::lock_guard lock(m_mutex);
        std::erase_if(m_facts, [&](const DeviceFacts& known) { return known.path == device.path; });
    }
    m_surroundings.changes->add("devices");
    readBatteries();
}

// --- Settings

DeviceSettingSetter WatchedDevice::setterFor(const DeviceFacts& device) const {
    DeviceSettingsCoordinator& coordinator = *m_surroundings.coordinator;
    return device.child ? coordinator.StartConnectedDeviceSettings(device.productId, device.child)
                        : coordinator.StartDeviceSettings(m_widePath);
}

/// Signing on for the settings makes a device report its versions, so these are read afterwards.
void WatchedDevice::readAnew() {
    readSettings();
    postOnce(m_identityQueued, &WatchedDevice::askIdentity);
}

void WatchedDevice::readSettings() {
    m_readsAnew = true;
    readOn();
}

void WatchedDevice::readOn() {
    postOnce(m_settingsQueued, &WatchedDevice::askSettings);
}

void WatchedDevice::askSettings() {
    if (m_readsAnew.exchange(false))
        for (auto& [path, settings] : m_toRead)
            settings.restart();
    for (const DeviceFacts& device : facts()) {
        if (givesWay()) return;
        const bool hasSettings =
            m_surroundings.coordinator && !(device.child && device.child->IsMobilePhone());
        if (hasSettings && !askSettingsOf(device)) continue;
        // It may have left the other questions unanswered too.
        if (!device.child && std::exchange(m_wasSilent, false)) askIdentityAndChildren();
        if (!device.battery) readBatteries();
        const bool canRestore = canRestoreDefaults(device);
        change(device.path, "settings", [=](DeviceFacts& known) {
            known.settings.canRestoreDefaults = canRestore;
            known.settings.wereRead = true;
        });
    }
}

/// Goes on where the last reading of this device ended. Returns whether everything has been read.
bool WatchedDevice::askSettingsOf(const DeviceFacts& device) {
    SettingsToRead& toRead = m_toRead[device.path];
    if (!toRead.next()) return true;
    DeviceSettingSetter source = setterFor(device);
    while (const std::optional<NDevSettingId> id = toRead.next()) {
        if (givesWay()) return false;
        DevSettingDataLockable setting;
        setting.id = *id;
        const bool wasSilent = source.isSilent();
        const SettingAnswer answer = source.Get(setting);
        const std::vector<NDevSettingId> absent = toRead.note(answer, wasSilent);
        const bool hasLanguage = answer == SettingAnswer::Value && setting.id == SETTING_LANGUAGE;
        const std::vector<uint16_t> languages =
            hasLanguage ? askLanguagesOf(device) : std::vector<uint16_t>();
        change(device.path, "settings", [&](DeviceFacts& known) {
            if (m_unfinishedWrites > 0) return; // it may have been read before the write
            if (answer == SettingAnswer::Value) known.settings.store(setting);
            if (hasLanguage) known.settings.languages = languages;
            for (const NDevSettingId lacking : absent)
                known.settings.remove(lacking);
        });
        if (answer != SettingAnswer::Silence) continue;
        if (!device.child) m_wasSilent = true;
        if (source.hasLostValues()) m_readsAnew = true; // this setter forgets them
        m_silence.Stop();
        m_silence.StartOnce([this] { readOn(); }, kSilenceMilliseconds);
        return false;
    }
    source.restoreLockedValues();
    return true;
}

std::vector<uint16_t> WatchedDevice::askLanguagesOf(const DeviceFacts& device) const {
    if (device.child) return askLanguages(ConnectedDeviceDecorator(device.child.get()).getDeviceSettings());
    return askLanguages(interfaceOf<IDeviceSettingsExt>(DeviceDecorator(m_device.get()).getHostCommand()));
}

bool WatchedDevice::canRestoreDefaults(const DeviceFacts& device) const {
    const auto can = [](auto* part) {
        auto* const defaults = interfaceOf<IDefaultSettings>(part);
        return defaults && defaults->canRestoreDefaults();
    };
    if (device.child) return can(ConnectedDeviceDecorator(device.child.get()).getDeviceSettings());
    return can(DeviceDecorator(m_device.get()).getHostCommand());
}

/// Whether reading has to stop now. After a write it begins anew.
bool WatchedDevice::givesWay() const {
    const std::lock_guard lock(m_mutex);
    return m_abandoned || m_unfinishedWrites > 0;
}

void WatchedDevice::beginWrite() {
    const std::lock_guard lock(m_mutex);
    ++m_unfinishedWrites;
}

void WatchedDevice::endWrite() {
    {
        const std::lock_guard lock(m_mutex);
        --m_unfinishedWrites;
    }
    readSettings();
}

void WatchedDevice::write(const std::string& path, const DevSettingData& wanted) {
    beginWrite(); // before it is shown, so that no read can put the old value back in between
    DevSettingData former;
    change(path, "settings", [&](DeviceFacts& known) { former = known.settings.assume(wanted); });
    m_worker.post([this, path, wanted, former] {
        const std::optional<DeviceFacts> device = factsOf(path);
        const auto failures = device ? setterFor(*device).GroupSet({wanted}) : std::nullopt;
        endWrite();
        if (failures && failures->empty()) return;
        change(path, "settings", [&](DeviceFacts& known) { known.settings.assume(former); });
        m_surroundings.changes->add(
            "settingRefused", object({{"path", path}, {"name", DeviceSettingsDefs_GetName(wanted.id)}}));
    });
}

void WatchedDevice::restoreDefaults(const std::string& path) {
    beginWrite();
    m_worker.post([this, path] {
        const auto restore = [](auto* settings) {
            return settings && settings->restoreDefaultSettings() == DM_RESULT_SUCCESS;
        };
        const DeviceDecorator attached(m_device.get());
        const std::optional<DeviceFacts> device = factsOf(path);
        const bool restored =
            device && xcptnet(false, [&] {
                return device->child
                           ? restore(ConnectedDeviceDecorator(device->child.get()).getDeviceSettings())
                           : restore(interfaceOf<IDeviceSettings>(attached.getHostCommand()));
            });
        if (restored)
            m_surroundings.coordinator->OnRestoreDefaultsApplied(device->productId,
                                                                 wide(device->serialNumber), m_widePath);
        m_surroundings.changes->add(restored ? "restored" : "restoreRefused", object({{"path", path}}));
        endWrite();
    });
}

void WatchedDevice::onConnectedDeviceSettingsChanged(const ConnectedDeviceSettingsChangedEventArgs& args) {
    post([this, productId = args.productId] { tellOfChangedSettings(productId); });
}

/// Writing an empty list makes the coordinator tell its listeners, of which this service is one.
void WatchedDevice::tellOfChangedSettings(int productId) {
    if (!m_surroundings.coordinator) return;
    for (const DeviceFacts& device : facts())
        if (device.productId == productId) setterFor(device).GroupSet({});
}

} // namespace LocalApi
