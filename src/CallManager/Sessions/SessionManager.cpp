// Start and end of the session manager, the sessions, and what is passed on to listeners.
#include "CallManager/Sessions/SessionManager.h"

#include "Api/Calls/ICallManagerState.h"
#include "Api/Devices/DevMgrExc.h"
#include "Api/Sessions/ICallEvents.h"
#include "Base/TypeConverter.h"
#include "CallManager/CallManager.h"
#include "CallManager/SessionName.h"
#include "CallManager/Sessions/PluginLoader.h"
#include "CallManager/Sessions/Session.h"
#include "CallManager/Sessions/SessionDevices.h"

#include <algorithm>

namespace {

/// The last id given to a session that came without a plug-in id. Such ids go up in steps of 100.
std::atomic<int32_t> generatedPluginId = 9200;

int32_t idOf(Session& session) {
    int32_t id = 0;
    session.getPluginId(&id);
    return id;
}

ThirdPartyAppPluginEventArgs makeThirdPartyAppPluginEventArgs(const std::wstring& name, int32_t pluginId,
                                                              ThirdPartyAppPluginState state) {
    ThirdPartyAppPluginEventArgs args{.pluginId = pluginId, .state = state};
    const size_t longest = std::size(args.name) - 1;
    name.copy(args.name, longest);
    if (name.size() > longest) {
        args.pluginId = 0;
        LOG_ERROR("Third party app plugin name too long: %zu characters", name.size());
    }
    LOG_INFO("Created third party app plugin info with name " + utf8(args.name) + " and id " +
             std::to_string(args.pluginId));
    return args;
}

/// Whether the state is passed on to the listeners. The other states are requests to the call's softphone.
bool isRelayed(eCallState state) {
    // clang-format off
    constexpr std::pair<eCallState, eCallState> kRelayed[] = {
        {HOLD_CALL,   CALL_ENDED},
        {MUTEON,      STOP},
        {REJECT_CALL, REJECT_CALL},
        {TALK_PRESS,  DEVICE_REMOVED},
    };
    // clang-format on
    return std::ranges::any_of(
        kRelayed, [state](const auto& range) { return range.first <= state && state <= range.second; });
}

template <typename Value>
SMResult ask(ICallManager* manager, Value* (ICallManager::*get)(), Value** out, const char* operation) {
    if (!out) return SM_RESULT_INVALID_ARGUMENT;
    return xcptnet(SM_RESULT_FAIL, [&] {
        if (!manager) {
            LOG_ERROR("SessionManager::%s, Unable to get Call manager", operation);
            return SM_RESULT_FAIL;
        }
        *out = (manager->*get)();
        return SM_RESULT_SUCCESS;
    });
}

template <typename Listener>
SMResult subscribe(Observable<Listener>& events, Listener* listener) {
    return events.subscribe(listener) == events.RESULT_DONE ? SM_RESULT_SUCCESS : SM_RESULT_FAIL;
}

template <typename Listener>
SMResult unsubscribe(Observable<Listener>& events, Listener* listener) {
    return events.cancel_subscription(listener) == events.RESULT_DONE ? SM_RESULT_SUCCESS : SM_RESULT_FAIL;
}

} // namespace

// --- Life --------------------------------------------------------------------------------------------------

SessionManager::SessionManager(IDeviceManager* deviceManager, INotificationManagerInt* notificationManager,
                               PluginFilter mayRun)
    : m_deviceManager(deviceManager), m_notificationManager(notificationManager),
      m_plugins(std::make_unique<PluginLoader>(PluginLoader::Host{
          .sessionManager = this,
          .sessionManagerInt = this,
          .mayRun = std::move(mayRun),
          .isInCall = [this](const std::wstring& name) { return isPluginInCall(name); },
          .tellState = [this](int32_t pluginId, int32_t state) { tellPluginState(pluginId, state); },
      })) {
    FUNCLOG;
    try {
        if (m_notificationManager) m_notificationManager->registerForNotificationEvents(this);
        startCallManager();
        ProcWatch_Add_AllProc(&noteSoftphoneVersion);
    } catch (...) {
        Exit();
        throw;
    }
}

SessionManager::~SessionManager() {
    FUNCLOG;
    Exit();
}

void SessionManager::Exit() {
    FUNCLOG;
    ProcWatch_Remove_AllProc(&noteSoftphoneVersion);
    // Unregister before the plug-ins end, because this waits for a firmware update that is just pausing them.
    if (m_notificationManager) m_notificationManager->unregisterForNotificationEvents(this);
    void_xcptnet([&] { m_plugins->exit(); });
    void_xcptnet([&] { exitCallManager(); });
}

void SessionManager::startCallManager() {
    FUNCLOG;
    auto* const manager = new Corvex::CallManager(m_deviceManager, this, m_notificationManager);
    const auto unused = std::make_shared<std::promise<void>>();
    m_callManagerUnused = unused->get_future();
    {
        const std::lock_guard lock(m_callManagerMutex);
        m_callManager = {manager, [unused](Corvex::CallManager*) { unused->set_value(); }};
    }
    manager->Init(this);
    manager->registerCallback(this);
}

void SessionManager::exitCallManager() {
    FUNCLOG;
    std::shared_ptr<Corvex::CallManager> share;
    {
        const std::lock_guard lock(m_callManagerMutex);
        share.swap(m_callManager);
    }
    if (!share) {
        LOG_ERROR("SesssionManager::ExitCallManager, Unable to get Call manager");
        return;
    }
    share->unregisterCallback(this);
    Corvex::CallManager* const manager = share.get();
    share.reset();
    m_callManagerUnused.wait();
    manager->Exit(); // which destroys it
}

std::shared_ptr<Corvex::CallManager> SessionManager::callManager() const {
    const std::lock_guard lock(m_callManagerMutex);
    return m_callManager;
}

void SessionManager::onFirmwareUpdateStarting() {
    FUNCLOG;
    void_xcptnet([&] { m_plugins->pause(); });
}

void SessionManager::onFirmwareUpdateEnded() {
    FUNCLOG;
    void_xcptnet([&] { m_plugins->resume(); });
}

// --- Sessions ----------------------------------------------------------------------------------------------

SMResult SessionManager::registerSession(const wchar_t* name, ISession** session) {
    FUNCLOG;
    return xcptnet(SM_RESULT_FAIL, [&] { return addSession(name, std::nullopt, session); });
}

SMResult SessionManager::registerSession(const wchar_t* name, int32_t pluginId, ISession** session) {
    FUNCLOG;
    return xcptnet(SM_RESULT_FAIL, [&] { return addSession(name, pluginId, session); });
}

SMResult SessionManager::addSession(const wchar_t* name, std::optional<int32_t> pluginId,
                                    ISession** session) {
    if (!name || !session) return SM_RESULT_INVALID_ARGUMENT;
    Session* added = nullptr;
    while (const std::unique_ptr<Session> replaced = addOrTakeOut(name, pluginId, added))
        tellRemoved(*replaced);
    if (!added) {
        LOG_ERROR("The name belongs to a plug-in: " + utf8(name));
        return SM_RESULT_FAIL;
    }
    *session = added;
    LOG_INFO(added->toString());
    tellThirdPartyApp(name, idOf(*added), THIRD_PARTY_APP_REGISTERED);
    return SM_RESULT_SUCCESS;
}

std::unique_ptr<Session> SessionManager::addOrTakeOut(const wchar_t* name, std::optional<int32_t> pluginId,
                                                      Session*& added) {
    ICallManager* const manager = callManager().get();
    const std::lock_guard lock(m_sessionsMutex);
    if (Session* const sameName = sessionNamed(name)) {
        if (!pluginId && isCorvexPlugin(idOf(*sameName))) return nullptr;
        auto copy = std::make_unique<Session>(*sameName);
        std::erase(m_sessions, sameName);
        return copy;
    }
    if (!pluginId) pluginId = generatedPluginId += 100;
    auto session = std::make_unique<Session>(name, *pluginId, manager);
    m_sessions.push_back(session.get());
    added = session.release();
    return nullptr;
}

SMResult SessionManager::unregisterSession(ISession* session) {
    FUNCLOG;
    return xcptnet(SM_RESULT_FAIL, [&] {
        std::unique_ptr<Session> removed;
        {
            const std::lock_guard lock(m_sessionsMutex);
            const auto found = std::ranges::find(m_sessions, session);
            if (found == m_sessions.end()) return SM_RESULT_NOT_FOUND;
            removed = std::make_unique<Session>(**found);
            m_sessions.erase(found);
        }
        tellRemoved(*removed);
        return SM_RESULT_SUCCESS;
    });
}

void SessionManager::tellRemoved(Session& session) {
    if (const auto manager = callManager())
        manager->sessionRemoved(&session);
    else
        LOG_ERROR("SesssionManager::unregisterSession, Call manager is nullptr");
    tellThirdPartyApp(Corvex::pluginNameOf(&session).value_or(L""), idOf(session),
                      THIRD_PARTY_APP_UNREGISTERED);
}

void SessionManager::tellThirdPartyApp(const std::wstring& name, int32_t pluginId,
                                       ThirdPartyAppPluginState state) {
    if (isCorvexPlugin(pluginId)) return;
    m_pluginEvents.fire_to_all(&ISessionManagerEventsExt::onThirdPartyAppRegisterStatusChanged,
                               makeThirdPartyAppPluginEventArgs(name, pluginId, state));
}

std::vector<ThirdPartyAppPluginEventArgs> SessionManager::GetThirdPartyApps() {
    FUNCLOG;
    std::vector<ThirdPartyAppPluginEventArgs> apps;
    const std::lock_guard lock(m_sessionsMutex);
    for (Session* const session : m_sessions)
        if (!isCorvexPlugin(idOf(*session)))
            apps.push_back(makeThirdPartyAppPluginEventArgs(Corvex::pluginNameOf(session).value_or(L""),
                                                            idOf(*session), THIRD_PARTY_APP_REGISTERED));
    return apps;
}

Session* SessionManager::sessionNamed(const std::wstring& name) const {
    for (Session* const session : m_sessions) {
        const std::optional<std::wstring> sessionName = Corvex::pluginNameOf(session);
        if (sessionName && wcscasecmp(sessionName->c_str(), name.c_str()) == 0) return session;
    }
    return nullptr;
}

std::unique_ptr<Session> SessionManager::sessionOf(int32_t pluginId) const {
    const std::lock_guard lock(m_sessionsMutex);
    const auto found =
        std::ranges::find(m_sessions, pluginId, [](Session* session) { return idOf(*session); });
    return found == m_sessions.end() ? nullptr : std::make_unique<Session>(**found);
}

SMResult SessionManager::MakeCall(int32_t pluginId, IContact* contact) {
    FUNCLOG;
    if (!contact) return SM_RESULT_INVALID_ARGUMENT;
    return xcptnet(SM_RESULT_FAIL, [&] {
        const std::unique_ptr<Session> session = sessionOf(pluginId);
        if (!session) return SM_RESULT_NOT_FOUND;
        session->fireCallRequest(makeCallRequestEventArgs(contact));
        return SM_RESULT_SUCCESS;
    });
}

// --- Calls and devices -------------------------------------------------------------------------------------

SMResult SessionManager::getUserPreference(IUserPreference** preference) {
    FUNCLOG;
    return ask(callManager().get(), &ICallManager::getUserPreference, preference, "getUserPreference");
}

SMResult SessionManager::getCallManagerState(ICallManagerState** state) {
    FUNCLOG;
    return ask(callManager().get(), &ICallManager::getState, state, "getCallManagerState");
}

bool SessionManager::isAnyCallActive() {
    FUNCLOG;
    return numOfCallsActive() > 0;
}

int32_t SessionManager::numOfCallsActive() {
    FUNCLOG;
    int32_t count = 0;
    visitCalls([&](ICallInfo&) { ++count; });
    return count;
}

bool SessionManager::isPluginInCall(const std::wstring& name) {
    FUNCLOG;
    bool inCall = false;
    visitCalls([&](ICallInfo& call) {
        wchar_t source[512] = {};
        if (name.empty() || (call.getSource(source, 512) && wcscasecmp(source, name.c_str()) == 0))
            inCall = true;
    });
    return inCall;
}

void SessionManager::visitCalls(const std::function<void(ICallInfo&)>& visit) {
    ICallManagerState* snapshot = nullptr;
    if (getCallManagerState(&snapshot) != SM_RESULT_SUCCESS || !snapshot) return;
    const std::unique_ptr<ICallManagerState, IDisposableDeleter> state(snapshot);
    ICallInfoGroup* calls = nullptr;
    if (!state->getCalls(&calls) || !calls) return;
    for (uint32_t index = 0; index < calls->numCalls(); ++index)
        if (ICallInfo* const call = calls->getCall(index)) visit(*call);
}

SMResult SessionManager::getActiveDevice(IDevice** device) {
    return SessionDevices::getActiveDevice(callManager().get(), device);
}

SMResult SessionManager::getDeviceForPath(const wchar_t* path, IDevice** device) {
    return SessionDevices::getDeviceForPath(callManager().get(), path, device);
}

SMResult SessionManager::getDevices(IDeviceGroup** devices) {
    return SessionDevices::getDevices(devices);
}

SMResult SessionManager::getDevice(const wchar_t* path, IDevice** device) {
    return SessionDevices::getDevice(path, device);
}

SMResult SessionManager::getHIDDevices(uint16_t usagePage, IDeviceGroup** devices) {
    return SessionDevices::getHIDDevices(usagePage, devices);
}

SMResult SessionManager::SetActiveDevice(int32_t productId) {
    return SessionDevices::SetActiveDevice(callManager().get(), productId);
}

SMResult SessionManager::SetActiveDevice(const std::wstring& path) {
    return SessionDevices::SetActiveDevice(callManager().get(), path);
}

// --- Events ------------------------------------------------------------------------------------------------

bool SessionManager::OnCallStateChanged(const CallStateEventArgs& args) {
    FUNCLOG;
    if (isRelayed(args.callState)) m_events.fire_to_all(&ISessionManagerEvents::OnCallStateChanged, args);
    return true;
}

bool SessionManager::OnDeviceStateChanged(const DeviceStateEventArgs& args) {
    FUNCLOG;
    m_events.fire_to_all(&ISessionManagerEvents::OnDeviceStateChanged, args);
    return true;
}

void SessionManager::onDeviceAdded(const wchar_t* path) {
    FUNCLOG;
    m_deviceEvents.fire_to_all(&ISessionManagerIntDevEvents::onDeviceAdded, path);
}

void SessionManager::onDeviceRemoved(const wchar_t* path) {
    FUNCLOG;
    m_deviceEvents.fire_to_all(&ISessionManagerIntDevEvents::onDeviceRemoved, path);
}

void SessionManager::setSoundscapeThemeDownloadStatus(SoundScaping::DownloadState state) {
    FUNCLOG;
    m_soundscapeEvents.fire_to_all(&ISessionManagerIntSoundscapeEvents::onSoundscapeThemeDownloadState,
                                   state);
}

void SessionManager::setSoundscapeThemePlayTime(double milliseconds) {
    FUNCLOG;
    m_soundscapeEvents.fire_to_all(&ISessionManagerIntSoundscapeEvents::onSoundscapeThemePaused,
                                   milliseconds);
}

SMResult SessionManager::SetVDIInfo(const VDIInfo& info) {
    FUNCLOG;
    {
        const std::lock_guard lock(m_vdiMutex);
        m_vdiInfo = info;
    }
    m_vdiEvents.fire_to_all(&ISessionManagerIntVDIEvents::onVDIInfoChanged, info);
    return SM_RESULT_SUCCESS;
}

SMResult SessionManager::GetVDIInfo(VDIInfo& info) {
    FUNCLOG;
    const std::lock_guard lock(m_vdiMutex);
    info = m_vdiInfo;
    return SM_RESULT_SUCCESS;
}

// clang-format off
SMResult SessionManager::registerCallback(ISessionManagerEvents* events)                    { return subscribe(m_events, events); }
SMResult SessionManager::unregisterCallback(ISessionManagerEvents* events)                  { return unsubscribe(m_events, events); }
SMResult SessionManager::regCbPluginEvents(ISessionManagerEventsExt* events)                { return subscribe(m_pluginEvents, events); }
SMResult SessionManager::unregCbPluginEvents(ISessionManagerEventsExt* events)              { return unsubscribe(m_pluginEvents, events); }
SMResult SessionManager::regCbDevEvents(ISessionManagerIntDevEvents* events)                { return subscribe(m_deviceEvents, events); }
SMResult SessionManager::unregCbDevEvents(ISessionManagerIntDevEvents* events)              { return unsubscribe(m_deviceEvents, events); }
SMResult SessionManager::regVDIEvents(ISessionManagerIntVDIEvents* events)                  { return subscribe(m_vdiEvents, events); }
SMResult SessionManager::unregVDIEvents(ISessionManagerIntVDIEvents* events)                { return unsubscribe(m_vdiEvents, events); }
SMResult SessionManager::regSoundscapeEvents(ISessionManagerIntSoundscapeEvents* events)    { return subscribe(m_soundscapeEvents, events); }
SMResult SessionManager::unregSoundscapeEvents(ISessionManagerIntSoundscapeEvents* events)  { return unsubscribe(m_soundscapeEvents, events); }
// clang-format on
