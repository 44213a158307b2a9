#include "Plugins/Softphones/Bramble/CVXBramble.h"

#include "Base/Guarded.h"
#include "Base/SerialQueue.h"
#include "Utility/Installation/PathUtils.h"

#include <mutex>
#include <string>
#include <utility>

namespace Jabber {
namespace {

constexpr char logPath[] = "/Corvex/logs";
/// Begins the log line for an exception. None may reach Jabber, or end the worker.
constexpr char kFailure[] = "the Jabber plug-in failed: ";
constexpr char configPath[] = "/Corvex/Tesselkit/Bramble/Tessel_Jabber.log4cxx";

constinit std::mutex g_instanceMutex;
constinit CVXBramble* pInstance = nullptr;

/// There is no framework around the plug-in, so it starts the log writer itself.
void InitializeLog() {
    std::string logs, configuration;
    if (Corvex::PathUtils::getUserAppDataDirectory(logs) == 0 &&
        Corvex::PathUtils::getCommonAppDataDirectory(configuration) == 0) {
        logs += logPath;
        configuration += configPath;
    }
    LogWriter_init(configuration.c_str(), logs.c_str(), "Tessel_Jabber", nullptr, false);
}

template <typename... Arguments>
short ignore(Arguments...) {
    return 0;
}

} // namespace

// --- Start and stop ----------------------------------------------------------------------------------------

int CVXBramble::initialize(accessoryAPIEntryPoint_t entryPoint) noexcept {
    if (getInstance()) return 0;
    bool runs = false;
    guarded(kFailure, [&] {
        InitializeLog();
        const std::shared_ptr<CVXBramble> plugin(new CVXBramble);
        {
            const std::lock_guard lock(g_instanceMutex);
            plugin->m_self = plugin;
            pInstance = plugin.get();
        }
        runs = plugin->initializeJabberPoints(entryPoint);
    });
    if (!runs) uninitialize();
    return runs ? 0 : -1;
}

void CVXBramble::uninitialize() noexcept {
    const std::shared_ptr<CVXBramble> plugin = getInstance();
    if (!plugin) return;
    guarded(kFailure, [&] { plugin->unInitializeJabberPoints(); });
    const std::lock_guard lock(g_instanceMutex);
    pInstance = nullptr;
    plugin->m_self.reset();
}

std::shared_ptr<CVXBramble> CVXBramble::getInstance() {
    const std::lock_guard lock(g_instanceMutex);
    return pInstance ? pInstance->m_self : nullptr;
}

bool CVXBramble::initializeJabberPoints(accessoryAPIEntryPoint_t entryPoint) {
    if (!m_jabber.open(entryPoint)) return false;
    m_jabber.WriteLog(
        ACCESSORY_LOG_TRACE,
        "Jabber does not support changing of activeDevice from plugin side. Jabber version '%s'",
        kModuleVersion);
    m_jabber.WriteLog(ACCESSORY_LOG_INFO, "Corvex Jabber Plug-in Version: %s ", kModuleVersion);
    m_jabber.WriteLog(ACCESSORY_LOG_TRACE,
                      "Logger API is initialized successfully. Registering callbacks...");

    // Take the host's device before registering the callbacks, or a call that connects at once would count as
    // being on another maker's device.
    const std::string path = m_host->getTesselActiveDevicePath();
    m_bridge.takeHostDevice(path);

    m_isRegistered = m_jabber.callControl().registerCallbacks(callbacks()) != ACCESSORY_FAILURE;
    if (!m_isRegistered) {
        m_jabber.WriteLog(ACCESSORY_LOG_CRITICAL, "Failed to register the AM callbacks");
        LOG_ERROR("Failed to register the callbacks.");
        return false;
    }
    m_worker = std::thread([this] { pluginThread(); });
    m_jabber.WriteLog(ACCESSORY_LOG_INFO, "Connected to Jabber successfully");
    m_host->connectToTessel(m_events, [this] { return m_bridge.hostDeviceAdded(); });
    m_jabber.WriteLog(ACCESSORY_LOG_INFO, "Connected to Tesselkit successfully");
    m_jabber.WriteLog(ACCESSORY_LOG_TRACE, "change tessel active device by force returns '%d'",
                      path.empty() ? -1 : 0);
    return true;
}

void CVXBramble::unInitializeJabberPoints() {
    if (m_worker.joinable()) {
        // The pipe stops first, or its thread could report the calls anew after the worker has ended them.
        m_host->disconnectFromTessel();
        m_events.Enqueue({.type = STOP_THREAD_EVENT});
        m_worker.join();
        m_jabber.WriteLog(ACCESSORY_LOG_INFO, "Disconnected from Tesselkit successfully");
    }
    if (m_isRegistered && m_jabber.callControl().unregisterCallbacks(callbacks()) != 0) {
        m_jabber.WriteLog(ACCESSORY_LOG_CRITICAL, "Failed to unregister callbacks...");
        LOG_ERROR("Failed to unregister the callbacks.");
    }
}

void CVXBramble::pluginThread() {
    Platform::setThreadName("CVXBramble");
    for (CVXJabberEvent event; event.type != STOP_THREAD_EVENT;) {
        m_events.Dequeue(event);
        guarded(kFailure, [&] { m_bridge.handle(event); });
    }
    guarded(kFailure,
            [this] { m_jabber.WriteLog(ACCESSORY_LOG_TRACE, "Stopping CVXBramble::pluginThread()..."); });
}

// --- Jabber's callbacks ------------------------------------------------------------------------------------

template <typename Work>
short CVXBramble::withInstance(Work work) noexcept {
    if (const std::shared_ptr<CVXBramble> plugin = getInstance()) guarded(kFailure, [&] { work(*plugin); });
    return 0;
}

template <CVXJabberEventType Event, CVXJabberCallState State, bool OnlyWhenNew>
short CVXBramble::onCall(Accessory_CallInfo_v1_0_t* info, Accessory_CallInfo_v1_0_t**, int) {
    if (!info) return 0;
    return withInstance([info](CVXBramble& plugin) {
        const bool isNew = State != JabberCallNone && plugin.m_bridge.addCall({*info, State});
        if (isNew || !OnlyWhenNew) plugin.m_events.Enqueue({.type = Event, .callId = info->callId});
    });
}

template <CVXJabberEventType Event>
short CVXBramble::onMute() {
    return withInstance([](CVXBramble& plugin) { plugin.m_events.Enqueue({.type = Event}); });
}

short CVXBramble::onActiveDeviceChanged(Accessory_AccessoryType, const char* device, const char*) {
    if (!device) return 0;
    return withInstance([device](CVXBramble& plugin) { plugin.m_bridge.changeTesselActiveDevice(device); });
}

Accessory_CallControlCallback_v1_0_t* CVXBramble::callbacks() {
    // clang-format off
    static Accessory_CallControlCallback_v1_0_t table{
        .onAudioMute                      = onMute<MUTEON_CALL_EVENT>,
        .onAudioUnmute                    = onMute<MUTEOFF_CALL_EVENT>,
        .onOffHook                        = ignore,
        .onReorder                        = onCall<OUTGOING_CALL_EVENT, JabberCallOutgoing>,
        .onBusy                           = onCall<TERMINATED_CALL_EVENT>,
        .onIncoming                       = onCall<INCOMING_CALL_EVENT, JabberCallIncoming, true>,
        .onCallWaiting                    = onCall<INCOMING_CALL_EVENT, JabberCallIncoming>,
        .onConnected                      = onCall<CONNECTED_CALL_EVENT, JabberCallConnected>,
        .onHold                           = onCall<ON_HOLD_CALL_EVENT>,
        .onOnHook                         = onCall<TERMINATED_CALL_EVENT>,
        .onRemoteAlerting                 = onCall<OUTGOING_CALL_EVENT, JabberCallOutgoing>,
        .onVolumeChanged                  = ignore,
        .onActiveDeviceChanged            = onActiveDeviceChanged,
        .setDeviceMicrophoneVolume        = ignore,
        .setDeviceSpeakerVolume           = ignore,
        .onPhoneRegistrationStatusChanged = ignore,
        .notifySubscriberNumbers          = ignore,
    };
    // clang-format on
    return &table;
}

} // namespace Jabber
