#include "ClientRestAPI/DeviceRestService.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/ProductIds.h"
#include "Api/Devices/ShownBattery.h"
#include "Base/TypeConverter.h"
#include "DevSettingCoordinator/HCISettingsCoordinator.h"
#include "Firmware/Manager/DFUHandlerFactory.h"

#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace LocalApi {
namespace {

bool hasModuleSettings(const DeviceFacts& device) {
    return !device.child && isIn(ProductSet::kBluetoothModuleSettings, device.productId);
}

Json::Value describeBattery(const BatteryWatcherData& battery, int productId) {
    constexpr const char* kShownKinds[] = {"nothing", "unavailable", "percent", "word", "talkTime"};
    const auto [shownKind, shownValue] = ShownBattery::of(battery, productId);
    // clang-format off
    return object({
        {"batteryStatus",        battery.batteryStatus},
        {"chargingStatus",       battery.chargingStatus},
        {"batteryLife",          battery.batteryLife},
        {"fromInfo",             battery.btFromInfo},
        {"isCharging",           battery.isCharging},
        {"batteryLevel",         battery.batteryLevel},
        {"batteryPercent",       battery.batteryPercent},
        {"batteryLevelSpecific", battery.batteryLevelSpecific},
        {"talkTimeH",            battery.talkTimeH},
        {"talkTimeMin",          battery.talkTimeMin},
        {"shownAs",              kShownKinds[shownKind]},
        {"shownValue",           shownValue},
    });
    // clang-format on
}

Json::Value describe(const DeviceFacts& device) {
    // clang-format off
    Json::Value described = object({
        {"path",              device.path},
        {"pid",               device.productId},
        {"name",              device.name},
        {"kind",              device.kind},
        {"active",            false},
        {"callControl",       device.callControl},
        {"muted",             device.muted},
        {"hasModuleSettings", hasModuleSettings(device)},
        {"serialNumber",      device.serialNumber},
        {"versions",          Json::objectValue},
        {"children",          Json::arrayValue},
    });
    // clang-format on
    for (const auto& [kind, version] : device.versions)
        described["versions"][kind] = version;
    if (device.battery) described["battery"] = describeBattery(*device.battery, device.productId);
    return described;
}

} // namespace

/// The coordinator does not say whose settings were written, so all are read again.
class DeviceRestService::SettingsListener : public DeviceSettingsCoordinatorListener {
public:
    explicit SettingsListener(DeviceRestService& service) : m_service(service) {}
    void DeviceSettingsChanged() override { m_service.forEachDevice(&WatchedDevice::readSettings); }

private:
    DeviceRestService& m_service;
};

DeviceRestService::DeviceRestService(const Framework& framework, ChangeQueue& changes)
    : m_framework(framework), m_changes(changes),
      m_settingsListener(std::make_shared<SettingsListener>(*this)) {
    if (framework.coordinator) {
        framework.coordinator->RegisterConnectedDeviceProvider(this);
        framework.coordinator->RegisterListener(m_settingsListener);
    }
    if (framework.sessions) framework.sessions->registerCallback(this);
    if (framework.batteries) framework.batteries->RegisterListener(this);
    if (framework.notifications) framework.notifications->registerForNotificationEvents(this);
    if (framework.deviceManager) framework.deviceManager->registerCallback(this);
    m_arrivals.post([this] { watchAttachedDevices(); });
}

DeviceRestService::~DeviceRestService() {
    if (m_framework.deviceManager) m_framework.deviceManager->unregisterCallback(this);
    if (m_framework.notifications) m_framework.notifications->unregisterForNotificationEvents(this);
    if (m_framework.batteries) m_framework.batteries->UnregisterListener(this);
    if (m_framework.sessions) m_framework.sessions->unregisterCallback(this);
    if (m_framework.coordinator) {
        m_framework.coordinator->UnRegisterListener(m_settingsListener);
        m_framework.coordinator->RegisterConnectedDeviceProvider(nullptr);
    }
    letAllGo();
    m_commands.stop();
}

// --- Arrivals and removals

void DeviceRestService::watch(std::shared_ptr<IDevice> device) {
    const auto childArrived = [this](int productId, int originProductId) {
        m_providerListeners.fire(&IConnectedDeviceProviderListener::onConnectedDeviceArrived,
                                 ConnectedDeviceArrivedArgs{productId, originProductId});
    };
    const std::wstring path = DeviceDecorator(device.get()).getDevicePath();
    const std::lock_guard lock(m_mutex);
    if (m_isPaused || m_devices.contains(path)) return;
    m_devices[path] = std::make_shared<WatchedDevice>(
        device,
        WatchedDevice::Surroundings{m_framework.deviceManager, m_framework.coordinator, m_framework.batteries,
                                    m_framework.configuration, &m_changes, childArrived});
    m_changes.add("devices");
}

void DeviceRestService::watchAttachedDevices() {
    IDeviceGroup* found = nullptr;
    if (!m_framework.deviceManager || m_framework.deviceManager->getDevices(&found) != DM_RESULT_SUCCESS ||
        !found)
        return;
    const std::unique_ptr<IDeviceGroup, IDisposableDeleter> group(found);
    while (IDevice* const device = group->getDevice())
        watch({device, IDisposableDeleter()});

    IDevice* active = nullptr;
    if (!m_framework.sessions || m_framework.sessions->getActiveDevice(&active) != SM_RESULT_SUCCESS) return;
    const std::string path = utf8(DeviceDecorator(OwnedDevice(active).get()).getDevicePath());
    const std::lock_guard lock(m_mutex);
    if (m_activePath.empty()) m_activePath = path;
    m_changes.add("devices");
}

/// Takes the devices off the list. They are closed later, because closing waits for a device that is silent.
void DeviceRestService::letGo(const std::function<bool(const std::wstring& path)>& isMeant) {
    std::vector<std::shared_ptr<WatchedDevice>> leaving;
    const std::lock_guard lock(m_mutex);
    std::erase_if(m_devices, [&](const auto& entry) {
        if (!isMeant(entry.first)) return false;
        entry.second->abandon();
        leaving.push_back(entry.second);
        return true;
    });
    m_changes.add("devices");
    m_closings.post([leaving = std::move(leaving)]() mutable { leaving.clear(); });
}

/// Returns when all devices are closed, also those that have left earlier.
void DeviceRestService::letAllGo() {
    {
        const std::lock_guard lock(m_mutex);
        m_isPaused = true;
    }
    m_arrivals.runAndWait([this] { letGo([](const std::wstring&) { return true; }); });
    m_closings.runAndWait([] {});
}

void DeviceRestService::onDeviceAdded(IDevice* device, const wchar_t*) {
    m_arrivals.post([this, owned = std::shared_ptr<IDevice>(device, IDisposableDeleter())] { watch(owned); });
}

void DeviceRestService::onDeviceRemoved(const wchar_t* path) {
    m_arrivals.post(
        [this, gone = std::wstring(path)] { letGo([&](const std::wstring& each) { return each == gone; }); });
}

void DeviceRestService::onFirmwareUpdateStarting() {
    letAllGo();
}

void DeviceRestService::onFirmwareUpdateEnded() {
    const std::lock_guard lock(m_mutex);
    m_isPaused = false;
    m_modules.clear();
    m_changes.add("devices");
    m_arrivals.post([this] { watchAttachedDevices(); });
}

bool DeviceRestService::OnDeviceStateChanged(const DeviceStateEventArgs& args) {
    const std::string path = utf8(args.devicePath);
    const std::lock_guard lock(m_mutex);
    if (args.state == DEVICE_STATE_ACTIVE)
        m_activePath = path;
    else if (path == m_activePath)
        m_activePath.clear();
    m_changes.add("devices");
    return true;
}

// --- Look-ups

void DeviceRestService::forEachDevice(void (WatchedDevice::*request)()) {
    const std::lock_guard lock(m_mutex);
    for (const auto& [path, device] : m_devices)
        (*device.*request)();
}

std::vector<std::vector<DeviceFacts>> DeviceRestService::allFacts() {
    std::vector<std::vector<DeviceFacts>> all;
    const std::lock_guard lock(m_mutex);
    for (const auto& [path, device] : m_devices)
        all.push_back(device->facts());
    return all;
}

Json::Value
DeviceRestService::withDevice(const Fields& fields,
                              const std::function<Json::Value(WatchedDevice&, const DeviceFacts&)>& use) {
    const std::string& wanted = fields.text("path");
    const std::lock_guard lock(m_mutex);
    for (const auto& [path, device] : m_devices)
        for (const DeviceFacts& facts : device->facts())
            if (facts.path == wanted) return use(*device, facts);
    throw Refusal("This device is not connected.");
}

std::shared_ptr<IConnectedDeviceProvider::IConnectedDeviceData>
DeviceRestService::getConnectedDeviceFromPid(int32_t productId) {
    const std::vector<std::shared_ptr<IConnectedDevice>> children = getConnectedDevices(productId);
    if (children.empty()) return nullptr;
    const std::shared_ptr<IConnectedDevice>& child = children.front();
    IConnectedDeviceSettings* settings = nullptr;
    child->getDeviceSettings(&settings);
    const auto release = [keptOpen = child](IConnectedDeviceSettings* used) {
        if (used) used->Release();
    };
    return std::make_shared<IConnectedDeviceData>(IConnectedDeviceData{child, {settings, release}});
}

std::vector<std::shared_ptr<IConnectedDevice>> DeviceRestService::getConnectedDevices(int32_t productId) {
    std::vector<std::shared_ptr<IConnectedDevice>> children;
    for (const std::vector<DeviceFacts>& family : allFacts())
        for (const DeviceFacts& device : std::span(family).subspan(1))
            if (productId != 0 && device.productId == productId) children.push_back(device.child);
    return children;
}

std::vector<int32_t> DeviceRestService::getListOfConnectedDevices(int32_t originProductId) {
    std::vector<int32_t> productIds;
    for (const std::vector<DeviceFacts>& family : allFacts())
        for (const DeviceFacts& device : std::span(family).subspan(1))
            if (family.front().productId == originProductId && device.productId != 0)
                productIds.push_back(device.productId);
    return productIds;
}

void DeviceRestService::registerConnectedDeviceProviderListener(IConnectedDeviceProviderListener* listener) {
    m_providerListeners.subscribe(listener);
}

void DeviceRestService::unregisterConnectedDeviceProviderListener(
    IConnectedDeviceProviderListener* listener) {
    m_providerListeners.cancel_subscription(listener);
}

// --- Commands

Json::Value DeviceRestService::execute(const std::string& command, const Fields& fields) {
    // clang-format off
    static constexpr Command<DeviceRestService> kCommands[] = {
        {"list",               &DeviceRestService::list},
        {"setactive",          &DeviceRestService::setActive},
        {"getallsettings",     &DeviceRestService::getAllSettings},
        {"readsettings",       &DeviceRestService::readSettings},
        {"setsetting",         &DeviceRestService::setSetting},
        {"restoredefaults",    &DeviceRestService::restoreDefaults},
        {"getmodulesettings",  &DeviceRestService::getModuleSettings},
        {"readmodulesettings", &DeviceRestService::readModuleSettings},
        {"setmodulesetting",   &DeviceRestService::setModuleSetting},
    };
    // clang-format on
    return dispatch(*this, kCommands, command, fields);
}

Json::Value DeviceRestService::list(const Fields& fields) {
    const std::vector<std::vector<DeviceFacts>> all = allFacts();
    const std::lock_guard lock(m_mutex);
    const auto describeFamily = [this](const std::vector<DeviceFacts>& family) {
        Json::Value attached = describe(family.front());
        // The call manager announces the first device as active even when it takes no part in calls.
        attached["active"] = family.front().callControl && family.front().path == m_activePath;
        attached["children"] = arrayOf(std::span(family).subspan(1), describe);
        return attached;
    };
    Json::Value answer;
    answer["updating"] = m_isPaused;
    answer["devices"] = arrayOf(all, describeFamily);
    return inPortions(answer, "devices", fields);
}

Json::Value DeviceRestService::setActive(const Fields& fields) {
    return withDevice(fields, [this](WatchedDevice&, const DeviceFacts& device) {
        if (device.child)
            throw Refusal("Choose the base or the adapter through which this device is connected.");
        if (!device.callControl) throw Refusal("This device cannot be used for calls.");
        if (m_framework.configuration && !m_framework.configuration->GetCallControl())
            throw Refusal("Call control is off. Switch it on under Preferences first.");
        m_commands.post([&sessions = required(m_framework.sessionsInternal), path = device.path] {
            sessions.SetActiveDevice(wide(path));
        });
        return done();
    });
}

Json::Value DeviceRestService::getAllSettings(const Fields& fields) {
    return withDevice(fields, [](WatchedDevice&, const DeviceFacts& device) {
        return device.settings.describe(device.productId);
    });
}

Json::Value DeviceRestService::readSettings(const Fields& fields) {
    return withDevice(fields, [](WatchedDevice& watched, const DeviceFacts& device) {
        // The first reading would only begin anew.
        if (device.settings.wereRead) watched.readAnew();
        return done();
    });
}

Json::Value DeviceRestService::setSetting(const Fields& fields) {
    return withDevice(fields, [&](WatchedDevice& watched, const DeviceFacts& device) {
        watched.write(device.path, device.settings.requestedChange(fields, device.productId));
        return done();
    });
}

Json::Value DeviceRestService::restoreDefaults(const Fields& fields) {
    required(m_framework.coordinator);
    return withDevice(fields, [](WatchedDevice& watched, const DeviceFacts& device) {
        watched.restoreDefaults(device.path);
        return done();
    });
}

// --- The Bluetooth module

KnownModuleSettings& DeviceRestService::moduleOf(const DeviceFacts& device) {
    if (!hasModuleSettings(device)) throw Refusal("This device keeps no settings in a Bluetooth module.");
    return m_modules[device.productId];
}

Json::Value DeviceRestService::getModuleSettings(const Fields& fields) {
    return withDevice(
        fields, [this](WatchedDevice&, const DeviceFacts& device) { return moduleOf(device).describe(); });
}

Json::Value DeviceRestService::readModuleSettings(const Fields& fields) {
    return withDevice(fields,
                      [this](WatchedDevice&, const DeviceFacts& device) { return visitModule(device, {}); });
}

Json::Value DeviceRestService::setModuleSetting(const Fields& fields) {
    return withDevice(fields, [&](WatchedDevice&, const DeviceFacts& device) {
        return visitModule(device, moduleOf(device).requestedChange(fields));
    });
}

/// Queues a write, or a read when there is nothing to write. Each access restarts the device, so a write is
/// not read back.
Json::Value DeviceRestService::visitModule(const DeviceFacts& device, const ModuleSettings& toWrite) {
    using State = KnownModuleSettings::State;
    if (std::exchange(moduleOf(device).state, State::Reading) == State::Reading) return done();

    m_commands.post([this, toWrite, productId = device.productId, path = device.path] {
        HCISettingsCoordinator module(productId, m_framework.deviceManager, makeSettingsHandler);
        ModuleSettings values = toWrite;
        const DMResult result =
            toWrite.empty() ? module.getSettings({}, values) : module.setSettings(toWrite);
        const bool succeeded = result == DM_RESULT_SUCCESS;

        const std::lock_guard lock(m_mutex);
        KnownModuleSettings& known = m_modules[productId];
        known.state = succeeded                       ? State::Ready
                      : result == DM_RESULT_NOT_FOUND ? State::NoKeyMap
                                                      : State::Failed;
        if (succeeded)
            for (const auto& [name, value] : values)
                known.values[name] = value;
        if (!succeeded && !toWrite.empty())
            m_changes.add("settingRefused", object({{"path", path}, {"name", toWrite.begin()->first}}));
        m_changes.add("settings");
    });
    return done();
}

} // namespace LocalApi
