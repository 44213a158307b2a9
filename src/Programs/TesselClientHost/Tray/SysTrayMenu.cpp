#include "Programs/TesselClientHost/Tray/SysTrayMenu.h"

#include "Api/Calls/IUserPreference.h"
#include "Api/Devices/DeviceTest.h"
#include "Api/Devices/DeviceTexts.h"
#include "Api/Devices/IDevice.h"
#include "Api/Sessions/SessionManagerDecorator.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Programs/TesselClientHost/Window/MenuHandler.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>

namespace ClientHost {
namespace {

// The values of the soundscape's states.
constexpr int32_t kPlay = 0, kPause = 1;
constexpr int32_t kMenuBusy = -1, kMenuStopped = 0, kMenuPlaying = 1;
constexpr int32_t kDownloadStarted = 0, kDownloadFailed = 2;

constexpr wchar_t kTitleOfSeveral[] = L"Corvex"; ///< of the reminder of several updates

std::shared_ptr<IDevice> owned(IDevice* device) {
    return {device, IDisposableDeleter()};
}

} // namespace

void SysTrayMenu::Delay::post(Task task) {
    m_waiter.post([this, due = Platform::now() + m_duration, task = std::move(task)] {
        std::unique_lock lock(m_mutex);
        if (!Platform::waitFor(m_changed, lock, due - Platform::now(), [this] { return m_isStopped; }))
            m_worker.post(task);
    });
}

void SysTrayMenu::Delay::stop() {
    {
        const std::lock_guard lock(m_mutex);
        m_isStopped = true;
    }
    m_changed.notify_all();
    m_waiter.stop();
}

// --- Start and stop ---------------------------------------------------------------------------------------

SysTrayMenu::SysTrayMenu(std::shared_ptr<ISystemTray> tray, MenuHandler& menus,
                         INotificationManagerInt* notifications)
    : m_tray(std::move(tray)), m_menus(menus), m_notifications(notifications),
      m_view(*m_tray, menus,
             {.mute = [this](bool mute) { post([this, mute] { ProcessMute(mute); }); },
              .soundscape = [this] { post([this] { ProcessSoundscape(); }); },
              .voiceNotes = [this] { post([this] { toggleVoiceNotes(); }); }}) {
    if (m_notifications) m_notifications->registerForNotificationEvents(this);
}

SysTrayMenu::~SysTrayMenu() {
    if (m_notifications) m_notifications->unregisterForNotificationEvents(this);
    m_afterASecond.stop();
    m_afterTenSeconds.stop();
    m_worker.post([this] { Exit(); });
    m_worker.stop();
}

void SysTrayMenu::Init(const Services& services) {
    // The caller waits for the texts, not the worker, because a firmware update may need the worker
    // meanwhile.
    m_menus.GetString("menuBattery");
    m_worker.post([this, services] {
        if (std::exchange(m_isInitialized, true)) return;
        m_services = services;
        Start();
    });
}

void SysTrayMenu::EnableQuitMenuItem(bool enable) {
    m_worker.post([this, enable] { m_view.EnableQuitMenuItem(enable); });
}

void SysTrayMenu::post(Task task) {
    m_worker.post([this, task = std::move(task)] {
        if (m_isRunning) task();
    });
}

void SysTrayMenu::postFor(const std::wstring& path, std::function<void(TrayDevice&)> task) {
    post([this, path, task = std::move(task)] {
        if (TrayDevice* const device = find(path)) task(*device);
    });
}

void SysTrayMenu::Start() {
    if (!m_isInitialized || m_isUpdating || std::exchange(m_isRunning, true)) return;
    // Listening comes first, so that no change falls between a look and the subscription.
    const auto& [devices, sessions, sessionsInt, configuration, updates, batteries] = m_services;
    if (devices) devices->registerCallback(this);
    if (sessions) sessions->registerCallback(this);
    if (sessionsInt) sessionsInt->regCbPluginEvents(this);
    if (sessionsInt) sessionsInt->regSoundscapeEvents(this);
    if (batteries) batteries->RegisterListener(this);
    if (updates) {
        updates->Subscribe(this);
        updates->GetUpdates(); // so that `UpdatesListed` tells what has been installed meanwhile
    }
    if (configuration) configuration->RegisterListener(this);
    m_hasCallControl = !configuration || configuration->GetCallControl();
    m_isSuspended = false;
    followDevices();
}

void SysTrayMenu::Exit() {
    if (!std::exchange(m_isRunning, false)) return;
    const auto& [devices, sessions, sessionsInt, configuration, updates, batteries] = m_services;
    if (batteries) batteries->UnregisterListener(this);
    if (sessions) sessions->unregisterCallback(this);
    if (sessionsInt) sessionsInt->unregCbPluginEvents(this);
    if (sessionsInt) sessionsInt->unregSoundscapeEvents(this);
    if (updates) updates->CancelSubscription(this);
    if (devices) devices->unregisterCallback(this);
    if (configuration) configuration->UnregisterListener(this);
    m_talk.reset(); // It may end unheard.
    DetachAllDevices();
}

void SysTrayMenu::onFirmwareUpdateStarting() {
    LOG_INFO("Firmaware Update Started");
    m_worker.runAndWait([this] {
        m_isUpdating = true;
        Exit();
        m_view.setUpdating(true);
    });
    // An arrival that was queued meanwhile still holds its device, so the queue is drained once more.
    m_worker.runAndWait([] {});
}

void SysTrayMenu::onFirmwareUpdateEnded() {
    LOG_INFO("Firmaware Update Ended");
    m_worker.post([this] {
        m_isUpdating = false;
        m_view.setUpdating(false);
        Start();
    });
}

void SysTrayMenu::onSystemSuspending() {
    post([this] { m_isSuspended = true; });
}

void SysTrayMenu::onSystemResuming() {
    post([this] {
        DetachAllDevices();
        m_isSuspended = false;
        followDevices();
    });
}

void SysTrayMenu::onCallControlChanged(const bool& enabled) {
    post([this, enabled] {
        if (std::exchange(m_hasCallControl, enabled) == enabled) return;
        // They are signed on anew, or signed off: without call control the devices are only listed.
        DetachAllDevices();
        followDevices();
    });
}

// --- The attached devices ---------------------------------------------------------------------------------

void SysTrayMenu::followDevices() {
    attachDevices();
    choosePrimaryDevice();
    refresh();
}

/// Attaches the devices that are not followed yet; with `wanted`, only the products that it accepts.
void SysTrayMenu::attachDevices(bool (*wanted)(int)) {
    IDeviceGroup* found = nullptr;
    if (m_isRunning && m_services.devices) m_services.devices->getDevices(kCorvexVendorId, &found);
    const std::unique_ptr<IDeviceGroup, IDisposableDeleter> group(found);
    while (const auto device = owned(group ? group->getDevice() : nullptr)) {
        if (!wanted || wanted(device->getProductID())) attach(device);
    }
}

/// Returns null for a device that is followed already, by its path or as the headset behind the adapter.
TrayDevice* SysTrayMenu::attach(std::shared_ptr<IDevice> device) {
    const std::wstring path = textOf(*device, &IDevice::getDevicePath);
    const bool isChild =
        m_primary && m_primary->child && m_primary->child->identity.productId == device->getProductID();
    if (isChild || find(path)) return nullptr;
    const bool registers = m_hasCallControl && (!m_services.configuration ||
                                                m_services.configuration->GetClientMode() != CLIENT_MODE_DFU);
    auto followed = std::make_unique<TrayDevice>(std::move(device), *m_services.devices,
                                                 static_cast<Events&>(*this), registers);
    if (followed->isAgentAudioProcessor()) m_agentPath = path;
    return (m_devices[path] = std::move(followed)).get();
}

void SysTrayMenu::onDeviceAdded(IDevice* arrived, const wchar_t*) {
    post([this, device = owned(arrived)] {
        if (!device) return;
        if (TrayDevice* const added = attach(device)) {
            if (const std::wstring name = added->headsetName(); !name.empty()) added->name = name;
            if (added->isAdapter() && m_scan == Scan::Done) m_scan = Scan::Due;
            if (!m_primary || m_talk) choosePrimaryDevice(); // it may have taken the call over
        }
        refreshLater();
    });
}

void SysTrayMenu::onDeviceRemoved(const wchar_t* path) {
    postFor(path, [this](TrayDevice& device) {
        // The adapter's headset may also be attached by its cable. It was skipped there while the adapter
        // showed it.
        if (device.isAdapter()) {
            m_afterASecond.post([this] {
                attachDevices(DeviceTest::IsConnectedDeviceSupport);
                if (!m_primary) choosePrimaryDevice();
                refresh();
            });
        }
        // Unplugging the agent audio processor ends its call and its voice notes.
        if (device.path() == m_agentPath) m_agent = {};
        if (!m_isSuspended) m_view.forgetCharging(device.path());
        internalDeviceRemoved(device.path());
    });
}

void SysTrayMenu::internalDeviceRemoved(const std::wstring& path) {
    if (m_primary && m_primary->path() == path) ResetPrimaryDeviceProperties();
    if (path == m_agentPath) m_agentPath.clear();
    // `path` may be the device's own member, so the entry is erased by its iterator.
    m_devices.erase(m_devices.find(path));
    refreshLater();
}

void SysTrayMenu::EraseDeviceConnectedDirectly(int productId) {
    const auto twin = std::find_if(m_devices.rbegin(), m_devices.rend(),
                                   [&](const auto& entry) { return entry.second->productId() == productId; });
    if (twin != m_devices.rend()) internalDeviceRemoved(twin->first);
}

void SysTrayMenu::DetachAllDevices() {
    while (!m_devices.empty())
        internalDeviceRemoved(m_devices.begin()->first);
}

TrayDevice* SysTrayMenu::find(const std::wstring& path) const {
    const auto entry = m_devices.find(path);
    return entry == m_devices.end() ? nullptr : entry->second.get();
}

// --- The primary device -----------------------------------------------------------------------------------

bool SysTrayMenu::OnDeviceStateChanged(const DeviceStateEventArgs&) {
    // The event may be out of date when its turn comes, so the session manager is asked instead.
    post([this] {
        choosePrimaryDevice();
        refreshLater();
    });
    return true;
}

void SysTrayMenu::followCall(eCallState state, int32_t callId, const std::wstring& path) {
    const bool isTalk = m_talk && m_talk->callId == callId;
    if (state == CALL_IN_PROGRESS || (isTalk && state == DEVICE_CHANGED))
        m_talk = {callId, path};
    else if (state == CALL_IDLE || (isTalk && (state == HOLD_CALL || state == CALL_ENDED)))
        m_talk.reset();
    else
        return;
    choosePrimaryDevice();
    refreshLater();
}

/// Makes the headset of the call in progress the primary device, because the user wants to mute that one, or
/// else the session manager's active device. There is none while that is not followed.
void SysTrayMenu::choosePrimaryDevice() {
    if (m_isSuspended || !m_services.sessions) return;
    IDevice* proxy = nullptr;
    m_services.sessions->getActiveDevice(&proxy);
    const OwnedDevice active(proxy);
    TrayDevice* device = active && m_talk ? find(m_talk->path) : nullptr;
    if (!device && active) device = find(textOf(*active, &IDevice::getDevicePath));
    if (device == m_primary) return;
    ResetPrimaryDeviceProperties();
    if (!device || !device->isAttached()) return;

    m_primary = device;
    m_isMuted = device->isMuted();
    m_primaryName = device->productName();
    UpdatePrimaryDeviceName();
    if (m_primaryName.empty()) m_primaryName = m_menus.GetString("menuNoHeadset");
    if (device->isAgentAudioProcessor()) m_agentPath = device->path();
    device->followChildren();
}

void SysTrayMenu::ResetPrimaryDeviceProperties() {
    if (!m_primary) return;
    std::exchange(m_primary, nullptr)->leaveChildren();
    m_isMuted = false;
    m_requestedMute.reset();
    if (m_scan == Scan::Done) m_scan = Scan::Due;
    m_view.showDisconnected();
}

void SysTrayMenu::UpdatePrimaryDeviceName() {
    if (const std::wstring model = m_primary->headsetModel(); !model.empty()) m_primaryName = model;
}

void SysTrayMenu::setName(TrayDevice& device, const std::wstring& name) {
    if (name.empty()) return;
    device.name = name;
    if (&device == m_primary) m_primaryName = name;
}

void SysTrayMenu::onChildLink(const std::wstring& path, TrayDevice::Address address, bool isConnected) {
    postFor(path, [=, this](TrayDevice& device) {
        if (m_isSuspended || !address) return;
        if (!(isConnected ? device.childConnected(address) : device.childDisconnected(address))) return;
        if (isConnected) {
            EraseDeviceConnectedDirectly(device.child->identity.productId);
        } else {
            m_tray->HideBalloon();
            attachDevices(DeviceTest::IsConnectedDeviceSupport); // it may still be attached by its cable
        }
        refreshLater();
    });
}

/// An adapter that has named no headset is asked once more.
void SysTrayMenu::ScanForConnectedDevices() {
    if (m_scan != Scan::Due) return;
    m_scan = Scan::Pending;
    m_afterTenSeconds.post([this] {
        const bool asks = m_primary && m_primary->isAdapter() && !m_primary->child;
        if (asks) m_primary->askForChildren();
        m_scan = asks ? Scan::Done : Scan::Due;
    });
}

// --- Headset states and mute ------------------------------------------------------------------------------

void SysTrayMenu::onHeadsetState(const std::wstring& path, const HeadsetStateEventArgs& args) {
    postFor(path, [this, args](TrayDevice& device) { reactTo(device, args); });
}

void SysTrayMenu::reactTo(TrayDevice& device, const HeadsetStateEventArgs& args) {
    switch (args.state) {
    case HEADSET_STATE_IN_RANGE:
    case HEADSET_STATE_PRODUCT_NAME:
        LOG_DEBUG("HEADSET_STATE_IN_RANGE, HEADSET_STATE_PRODUCT_NAME");
        LOG_DEBUG("HS Name is: %s", args.text);
        device.isOutOfRange = false;
        setName(device, wide(args.text));
        if (&device == m_primary) UpdatePrimaryDeviceName();
        return refreshLater();
    case HEADSET_STATE_OUT_OF_RANGE:
        LOG_DEBUG("HEADSET_STATE_OUT_OF_RANGE");
        device.isOutOfRange = true;
        setName(device, device.productName());
        LOG_DEBUG("Product Name: " + utf8(device.name));
        return refreshLater();
    case HEADSET_STATE_DOCKED:
    case HEADSET_STATE_DOCKED_CHARGING:
    case HEADSET_STATE_UNDOCKED:
        LOG_DEBUG("HEADSET_STATE_DOCKED, HEADSET_STATE_DOCKED_CHARGING, HEADSET_STATE_UNDOCKED");
        return refreshLater();
    case HEADSET_STATE_BATTERY_INFO:
        LOG_DEBUG("HEADSET_STATE_BATTERY_INFO");
        return refreshLater();
    case HEADSET_STATE_IN_CONFERENCE:
        LOG_DEBUG("HEADSET_STATE_IN_CONFERENCE ");
        LOG_DEBUG("Number of HS in conference: %d", args.value);
        m_tray->PopupBalloon(args.value ? m_menus.GetString("subHeadset") + std::to_wstring(args.value) : L"",
                             m_menus.GetString("newHeadset"), {}, BalloonIcon::Notice, 5000);
        return refresh();
    case HEADSET_STATE_VOICE_MUTE_ALERT:
        if (device.showsMuteReminder()) showMuteReminder(&device == m_primary ? m_primaryName : device.name);
        return;
    default:
        return;
    }
}

void SysTrayMenu::onChildState(const std::wstring& path, HeadsetState state) {
    postFor(path, [this, state](TrayDevice& device) {
        std::optional<TrayDevice::Child>& child = device.child;
        if (!child) return;
        if (state == HEADSET_STATE_MUTE_ALERT_ENABLED) child->showsMuteAlert = true;
        if (state == HEADSET_STATE_MUTE_ALERT_DISABLED) child->showsMuteAlert = false;
        if (state == HEADSET_STATE_VOICE_MUTE_ALERT && child->showsMuteAlert)
            showMuteReminder(child->identity.name);
    });
}

void SysTrayMenu::showMuteReminder(const std::wstring& title) {
    m_tray->PopupBalloon(m_menus.GetString("muteison"), title, {}, BalloonIcon::Mute, 6000);
}

void SysTrayMenu::onMute(const std::wstring& path, bool isMuted) {
    postFor(path, [this, isMuted](TrayDevice& device) {
        if (&device == m_primary) muteChanged(isMuted);
    });
}

void SysTrayMenu::muteChanged(bool isMuted) {
    if (std::exchange(m_isMuted, isMuted) == isMuted) return;
    LOG_INFO("Mute is: %s", isMuted ? "ON" : "OFF");
    if (!isMuted && m_agent.hasVoiceNotes) endVoiceNotes();
    refresh();
    if (std::exchange(m_requestedMute, std::nullopt) == isMuted) return;
    m_tray->PopupBalloon(m_menus.GetString(isMuted ? "menuMUTEON" : "menuMUTEOFF"),
                         primaryState().shown().name, {},
                         isMuted ? std::optional(BalloonIcon::Mute) : std::nullopt, 2000);
}

void SysTrayMenu::ProcessMute(bool mute) {
    LOG_DEBUG("Mute State: %s", m_isMuted ? "MUTED" : "UNMUTED");
    if (m_primary && m_primary->setMute(mute)) m_requestedMute = mute;
}

// --- The agent audio processor ----------------------------------------------------------------------------

bool SysTrayMenu::OnCallStateChanged(const CallStateEventArgs& args) {
    post([this, state = args.callState, callId = args.callId, path = std::wstring(args.devicePath)] {
        followCall(state, callId, path);
    });
    const bool hasEnded = args.callState == CALL_ENDED;
    const bool isPstn = std::string_view(args.options[0].value) == Corvex::LineTypeText::PSTN;
    postFor(args.devicePath, [=, this](TrayDevice& device) {
        if (device.path() != m_agentPath) return;
        const uint32_t calls =
            SessionManagerDecorator{m_services.sessions, m_services.sessionsInt}.NumOfActiveCalls();
        if (hasEnded) {
            if (calls == 0) m_agent.hasPstnCall = false;
            endVoiceNotes();
        } else {
            m_agent.hasPstnCall = calls == 1 && (isPstn || m_agent.hasPstnCall);
        }
        refresh();
    });
    return true;
}

void SysTrayMenu::toggleVoiceNotes() {
    TrayDevice* const device = find(m_agentPath);
    if (!device) return;
    m_agent.hasVoiceNotes = !m_agent.hasVoiceNotes;
    device->setVoiceNotes(m_agent.hasVoiceNotes);
    refresh();
}

void SysTrayMenu::endVoiceNotes() {
    m_agent.hasVoiceNotes = false;
    if (TrayDevice* const device = find(m_agentPath)) device->endVoiceNotes();
}

// --- Soundscape and updates -------------------------------------------------------------------------------

void SysTrayMenu::onPluginStateChanged(const PluginEventArgs& args) {
    if (args.pluginId != PluginId::SoundScape) return;
    const bool runs = args.pluginState == PLUGIN_STATE_ATTACHED || args.pluginState == PLUGIN_STATE_ACTIVE;
    LOG_DEBUG(runs ? "Received Soundscape running event." : "Received Soundscape not running event.");
    post([this, runs] {
        m_soundscape = {.isAvailable = runs};
        refresh();
    });
}

void SysTrayMenu::onSoundscapeChangeMenuState(const SoundScaping::MenuState& state) {
    post([this, value = state.value] {
        if (value == kMenuStopped || value == kMenuPlaying) m_soundscape.isPlaying = value == kMenuPlaying;
        if (value >= kMenuBusy && value <= kMenuPlaying) m_soundscape.isBusy = value == kMenuBusy;
        refresh();
    });
}

void SysTrayMenu::onSoundscapeThemeDownloadState(const SoundScaping::DownloadState& state) {
    post([this, value = state.value] {
        if (value >= kDownloadStarted && value <= kDownloadFailed)
            m_soundscape.isBusy = value == kDownloadStarted;
        refresh();
    });
}

void SysTrayMenu::OnUserPreferencesChanged(const UserPreferenceConfig& preferences) {
    post([this, isWanted = preferences.enableSoundscaping.value] {
        if (std::exchange(m_soundscape.isAvailable, isWanted) == isWanted) return;
        if (!isWanted && m_services.sessions)
            m_services.sessions->setOption(SM_OPTION_SOUNDSCAPE_PLAY_STATE, kPause);
        refresh();
    });
}

void SysTrayMenu::ProcessSoundscape() {
    m_soundscape.isPlaying = !m_soundscape.isPlaying;
    m_services.sessions->setOption(SM_OPTION_SOUNDSCAPE_PLAY_STATE, m_soundscape.isPlaying ? kPlay : kPause);
    refresh();
}

bool SysTrayMenu::isSoundscapeAvailable() const {
    bool isActive = false;
    IUserPreference* preference = nullptr;
    m_services.sessions->getActive(PluginId::SoundScape, isActive);
    if (isActive) m_services.sessions->getUserPreference(&preference);
    return preference && preference->getEnableMeadowsong();
}

void SysTrayMenu::ReceiveNotification(const wchar_t* const& name) {
    LOG_INFO("Update Received");
    post([this, name = std::wstring(name ? name : L"")] {
        const bool areSeveral = name == L"multiple";
        LOG_DEBUG("Show Popup Balloon");
        if (areSeveral) m_tray->KeepReminders({kTitleOfSeveral});
        m_tray->PopupBalloon(
            m_menus.GetString(areSeveral ? "updatesAvailable" : "updateAvailable"),
            areSeveral ? kTitleOfSeveral : name, [this] { m_menus.ShowUpdatePage(); }, BalloonIcon::Notice,
            10000);
    });
}

void SysTrayMenu::UpdatesListed(const std::vector<IUpdateCoordinator::Info>& updates) {
    std::set<std::wstring> titles;
    for (const IUpdateCoordinator::Info& update : updates)
        titles.insert(update.description);
    if (updates.size() > 1) titles.insert(kTitleOfSeveral);
    post([this, titles] { m_tray->KeepReminders(titles); });
}

// --- The refresh ------------------------------------------------------------------------------------------

void SysTrayMenu::OnBatteryEvent() {
    post([this] { refreshLater(); });
}

/// The battery watcher needs a moment to take in the same event. Requests that come meanwhile share the
/// refresh.
void SysTrayMenu::refreshLater() {
    if (std::exchange(m_isRefreshDue, true)) return;
    m_afterASecond.post([this] {
        m_isRefreshDue = false;
        refresh();
    });
}

void SysTrayMenu::refresh() {
    TrayState state;
    for (const auto& [path, device] : m_devices)
        state.devices.push_back({device->name, device->productId()});
    if (m_primary) {
        state.primary = primaryState();
        m_soundscape.isAvailable = isSoundscapeAvailable();
    }
    QueryBatteryInfo(state);
    state.soundscape = m_soundscape;
    state.agent = m_agent;
    state.agent.isAttached = !m_agentPath.empty();
    m_view.DoUpdateSysTray(state);
}

TrayState::Primary SysTrayMenu::primaryState() const {
    TrayState::Primary primary{
        {m_primaryName, m_primary->productId()}, {}, m_isMuted, m_primary->isOutOfRange};
    if (m_primary->child && m_primary->isAdapter()) primary.child = m_primary->child->identity;
    return primary;
}

/// Stores the primary device's battery or, when there is no primary device, that of the first device that has
/// one.
void SysTrayMenu::QueryBatteryInfo(TrayState& state) {
    if (!m_services.batteries) return;
    if (m_primary && m_primary->isAdapter() && !m_primary->child) ScanForConnectedDevices();
    for (const auto& [path, device] : m_devices) {
        if (m_primary && m_primary != device.get()) continue;
        BatteryWatcherData data;
        // A base reports the battery of its headset as its own.
        const bool isChilds = device->child && device->isAdapter();
        IConnectedDeviceAddress* const child = isChilds ? device->child->address.get() : nullptr;
        if (m_services.batteries->GetDeviceWatcherData(path.c_str(), data, child) != BATTERY_WATCHER_OK)
            continue;
        state.battery = data;
        state.batteryPath = isChilds ? path + L"#" : path;
        return;
    }
}

} // namespace ClientHost
