#include "Api/TesselRuntime.h"

#include "Api/Sessions/SoftphoneTable.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "CallManager/Sessions/SessionManager.h"
#include "ClientRestAPI/TesselRestAPI.h"
#include "Config/ConfigurationManager.h"
#include "DevSettingCoordinator/DeviceSettingsCoordinator.h"
#include "DeviceManager/HID/HidAccess.h"
#include "DeviceManager/Manager/DeviceBehaviour.h"
#include "DeviceManager/Manager/DeviceCache.h"
#include "DeviceManager/Manager/DeviceManager.h"
#include "DeviceManager/Manager/NotificationManager.h"
#include "Firmware/DfuBehaviour.h"
#include "Firmware/Manager/SettingsWatch.h"
#include "Firmware/Manager/UpdateRequesterImp.h"
#include "TesselRuntime/CVXTaskManager.h"
#include "TesselRuntime/CorvexAtriumAPI.h"
#include "TesselRuntime/SoftwareCheckHandler.h"
#include "Updates/Common/CloudCommon.h"
#include "Updates/CvxCloudConnector/CloudConnector.h"
#include "Updates/SilentUpdater/SilentUpdater.h"
#include "Updates/UpdateCoordinator/UpdateCoordinator.h"
#include "Updates/UpdateCoordinator/UpdateNotifier.h"
#include "Utility/Computer/SystemInfo.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Log/Logger.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace {

enum class Role { Desktop = 0, None = 1, Metrics = 2 };

struct RunningLogger {
    explicit RunningLogger(bool append) { InitLogger(nullptr, nullptr, nullptr, nullptr, append); }
    ~RunningLogger() { StopLogger(); }
};

struct UpdateRequesterDeleter {
    void operator()(UpdateRequesterImp*) const { deleteUpdateRequester(); }
};

/// All that the runtime makes, in the order in which it is made: each uses only what stands above it. It is
/// ended in the reverse order.
struct Services {
    std::unique_ptr<RunningLogger> logger; ///< exists while the framework runs
    std::unique_ptr<IDeviceManager, IDisposableDeleter> deviceManager;
    std::unique_ptr<UpdateRequesterImp, UpdateRequesterDeleter> updateRequester;
    std::unique_ptr<NotificationManager> notificationManager;
    std::unique_ptr<ConfigurationManager> configurationManager;
    std::unique_ptr<SessionManager> sessionManager;
    // `InitTesselSupportModules` or `InitTesselUpdateModules` makes the services from here on.
    bool hasSupportModules = false;
    std::unique_ptr<DeviceSettingsCoordinator> devSettCoordinator;
    std::unique_ptr<DeviceCache> deviceCache;
    std::unique_ptr<SettingsWatch> settingsWatch;
    std::unique_ptr<UpdateCoordinator> updateCoordinator;
    std::shared_ptr<UpdateNotifier> updateNotifier;
    std::unique_ptr<SilentUpdater> silentUpdater; ///< only for unattended updates
    std::unique_ptr<EnterpriseConnector> connector;
    std::unique_ptr<CorvexAtriumAPI> cvxAtriumAPI;
    std::unique_ptr<CVXTaskManager> cvxTaskManager;
    std::unique_ptr<TesselRestAPI> tesselRestAPI;
    std::unique_ptr<SoftwareCheckHandler> softwareCheckHandler;
};

std::atomic<Role> runtimeMode = Role::None;

/// Held for the whole of a start and of the shut-down, so that there is one at a time.
std::mutex startStopMutex;
/// Guards the services, and is the only lock that the accessors take. `startOnce` holds it for the whole
/// start. No service is ended under it, because an ending service may wait for a thread that is in an
/// accessor.
std::mutex m_initMutex;

/// The services are never destroyed at exit, so that a host that skips the shut-down can still end.
Services& services() {
    static Services& made = *new Services;
    return made;
}

// --- Start -------------------------------------------------------------------------------------------------

void startDeviceManager(Services& made) {
    IDeviceManager* manager = nullptr;
    if (getDeviceManager(&manager) != DM_RESULT_SUCCESS || !manager) {
        LOG_ERROR("Unable to get DeviceManager");
        return;
    }
    made.deviceManager.reset(manager);
    if (auto* const own = dynamic_cast<DeviceManager*>(manager)) SetupDeviceBehaviour(*own);
    made.updateRequester.reset(&UpdateRequesterImp::instance());
    SetupDfuBehaviour(*manager, *made.updateRequester);
}

std::unique_ptr<DeviceSettingsCoordinator> makeSettingsCoordinator(ConfigurationManager* configuration) {
    return std::make_unique<DeviceSettingsCoordinator>(
        [configuration] { return configuration && configuration->GetClientMode() == CLIENT_MODE_DFU; });
}

std::unique_ptr<DeviceCache> makeDeviceCache(IDeviceManager* deviceManager) {
    return deviceManager ? std::make_unique<DeviceCache>(deviceManager) : nullptr;
}

std::unique_ptr<UpdateCoordinator> makeUpdateCoordinator(const Services& made) {
    return std::make_unique<UpdateCoordinator>(made.devSettCoordinator.get(), made.notificationManager.get(),
                                               made.deviceManager.get());
}

void startUpdateNotifier(Services& made) {
    made.updateNotifier = std::make_shared<UpdateNotifier>(made.updateCoordinator.get());
    made.updateNotifier->Init();
}

/// Reads the files afresh: a change may be stored already, but not in force yet.
bool mayPluginRun(int32_t pluginId) {
    ConfigurationManager stored;
    stored.LoadConfiguration();
    if (stored.GetServerInfo().defaultTenantId == SYSTEM_TENANT_ID) return false;
    return pluginId == PluginId::Citrix ? stored.GetGeneralPreferences().enableCitrix
                                        : stored.GetUserPreferences().enableSoundscaping.value;
}

void startSessionManager(Services& made) {
    if (runtimeMode != Role::None) {
        made.notificationManager = std::make_unique<NotificationManager>();
        made.configurationManager = std::make_unique<ConfigurationManager>();
        made.configurationManager->LoadConfiguration();
        if (made.configurationManager->GetClientMode() == CLIENT_MODE_DFU) return;
    }
    made.sessionManager = std::make_unique<SessionManager>(made.deviceManager.get(),
                                                           made.notificationManager.get(), mayPluginRun);
}

void logClientInfo(const Services& made) {
    std::wstring clientId;
    if (made.configurationManager) {
        const std::string tenant = made.configurationManager->GetServerInfo().defaultTenantId;
        const std::string systemId = CloudCommon::getSystemIdFromCfg(made.configurationManager.get());
        Corvex::SystemInfo::getClientId(clientId, wide(tenant), wide(systemId), false);
    }
    std::string version;
    Corvex::SystemInfo::getTesselVersion(version, "3.4");
    const std::string line = "Client ID: " + utf8(clientId) + ", version: " + version;
    LogWriter_info(line.c_str(), "void logClientInfo()", "<>");
}

/// Makes a service of `InitTesselSupportModules` visible to the accessors.
template <typename Service>
void publish(std::unique_ptr<Service>& place, std::unique_ptr<Service> service) {
    const std::lock_guard lock(m_initMutex);
    place = std::move(service);
}

void publishConnector(Services& running, Cloud::CloudConnectorMode mode) {
    publish(running.connector,
            Cloud::makeConnector({running.deviceManager.get(), running.sessionManager.get(),
                                  running.sessionManager.get(), running.configurationManager.get(),
                                  running.updateCoordinator.get(), running.notificationManager.get()},
                                 mode));
}

void startDesktopServices(Services& running) {
    running.cvxTaskManager = std::make_unique<CVXTaskManager>();
    running.cvxTaskManager->AddTask(std::make_unique<Task<0>>(
        "TempFolderCleanup", std::vector{TaskType::StartUp}, Corvex::PathUtils::deleteCorvexTemporaryFolder));
    running.cvxTaskManager->ExecuteTasks({TaskType::StartUp});
    publish(running.deviceCache, makeDeviceCache(running.deviceManager.get()));
    // Downloads go into the temporary folder, so none may begin while that is being deleted.
    running.cvxTaskManager->WaitForTasks();
    if (running.deviceManager)
        running.settingsWatch =
            std::make_unique<SettingsWatch>(*running.deviceManager, *running.updateRequester);

    publish(running.updateCoordinator, makeUpdateCoordinator(running));
    startUpdateNotifier(running);
    publishConnector(running, Cloud::CloudConnectorMode::Full);
    running.updateCoordinator->SetUpdateStatusReported(running.connector->GetUpdateStatusHandler());
    IConnectionInfoManager* const connectionInfo = running.connector->GetConnectionInfoManager();
    publish(running.cvxAtriumAPI,
            std::make_unique<CorvexAtriumAPI>(running.deviceManager.get(), running.updateNotifier,
                                              running.notificationManager.get(), running.sessionManager.get(),
                                              running.configurationManager.get()));
    running.cvxAtriumAPI->Init();

    auto restAPI = std::make_unique<TesselRestAPI>(
        running.sessionManager.get(), running.sessionManager.get(), running.deviceManager.get(),
        running.configurationManager.get(), running.updateRequester.get(), running.updateCoordinator.get(),
        running.devSettCoordinator.get(), running.updateNotifier.get(), connectionInfo,
        running.connector.get(), running.notificationManager.get());
    restAPI->Init(false);
    publish(running.tesselRestAPI, std::move(restAPI));

    running.softwareCheckHandler = std::make_unique<SoftwareCheckHandler>(connectionInfo);
    running.updateCoordinator->StartScheduledUpdateTrigger();
}

/// Stops the services. When it returns, `ending` destroys them in the reverse order of their declaration.
void end(Services ending) {
    if (ending.updateCoordinator) ending.updateCoordinator->Stop();
    // The page's API waits for a running cloud validation, and only the connector's `Exit` cuts that short.
    if (ending.connector) ending.connector->Exit();
    if (ending.updateNotifier) ending.updateNotifier->Exit();
    // Stop a running update now, because its observers belong to services that are destroyed before the
    // requester.
    if (ending.updateRequester) ending.updateRequester->stop();
    hidal_hurry(); // Nothing that ends may wait for a device that is silent.
    if (ending.cvxTaskManager) ending.cvxTaskManager->ExecuteTasks({TaskType::ShutDown});
    if (!ending.configurationManager) return;
    // Plug-ins may ask the configuration manager for settings until they have ended, but it must not call
    // them any more.
    ending.configurationManager->Exit();
    ending.configurationManager->Activate(nullptr, nullptr);
}

/// Runs `start` unless the runtime is running already, and returns 0. When it throws, what it has made is
/// ended again and -1 is returned.
int startOnce(const char* origin, void (*start)(Services& made)) {
    const std::lock_guard oneAtATime(startStopMutex);
    Services made;
    {
        const std::lock_guard lock(m_initMutex);
        if (services().logger) return 0;
        std::string error = "Exception in Tessel Runtime initialization.";
        try {
            start(made);
            services() = std::move(made);
            return 0;
        } catch (const std::exception& exception) {
            error = std::string("Exception in Tessel Runtime initialization: ") + exception.what();
        } catch (...) {
        }
        LogWriter_error(error.c_str(), origin, "<>");
    }
    end(std::move(made));
    return -1;
}

// --- Accessors ---------------------------------------------------------------------------------------------

/// Returns whether there is such a service. `*out` stays untouched when there is none.
template <typename Service, typename Interface>
bool handOut(std::unique_ptr<Service> Services::*member, Interface** out) {
    const std::lock_guard lock(m_initMutex);
    Service* const service = (services().*member).get();
    if (service) *out = service;
    return service;
}

} // namespace

void SetAtriumRunningMode() {
    FUNCLOG;
    runtimeMode = Role::Desktop;
}

void SetMetricsRunningMode() {
    FUNCLOG;
    runtimeMode = Role::Metrics;
}

int InitTesselRuntime() {
    FUNCLOG;
    return startOnce(__PRETTY_FUNCTION__, [](Services& made) {
        made.logger = std::make_unique<RunningLogger>(true);
        startDeviceManager(made);
        startSessionManager(made);
        logClientInfo(made);
    });
}

void InitTesselUpdateModules() {
    FUNCLOG;
    startOnce(__PRETTY_FUNCTION__, [](Services& made) {
        made.logger = std::make_unique<RunningLogger>(false);
        startDeviceManager(made);
        hidal_set_patient(true); // Such a host does nothing but update firmware.
        made.devSettCoordinator = makeSettingsCoordinator(made.configurationManager.get());
        made.deviceCache = makeDeviceCache(made.deviceManager.get());
        made.updateCoordinator = makeUpdateCoordinator(made);
        startUpdateNotifier(made);
        made.silentUpdater = std::make_unique<SilentUpdater>(made.updateCoordinator.get());
        if (made.deviceCache) made.deviceCache->waitForAttached(); // the update log names them
    });
}

void InitTesselSupportModules() {
    FUNCLOG;
    const std::lock_guard oneAtATime(startStopMutex);
    // Only a start or the shut-down changes the services, so they may be read here without the other lock.
    Services& running = services();
    if (!running.configurationManager || running.hasSupportModules) {
        LOG_ERROR("The support modules start once, after the runtime and in a role with a configuration");
        return;
    }
    running.hasSupportModules = true;
    running.devSettCoordinator = makeSettingsCoordinator(running.configurationManager.get());
    if (runtimeMode == Role::Desktop) startDesktopServices(running);
    if (runtimeMode == Role::Metrics) publishConnector(running, Cloud::CloudConnectorMode::Metrics);
    running.configurationManager->Activate(running.sessionManager.get(), running.sessionManager.get());
}

void ShutDownTesselRuntime() {
    FUNCLOG;
    const std::lock_guard oneAtATime(startStopMutex);
    // Stop the update jobs first: a job that finds no session manager would assume that there is no call.
    if (services().updateCoordinator) services().updateCoordinator->Stop();
    Services ending;
    {
        const std::lock_guard lock(m_initMutex);
        std::swap(ending, services());
    }
    end(std::move(ending));
}

SMResult getSessionManager(ISessionManager** out) {
    FUNCLOG;
    if (!out) return SM_RESULT_INVALID_ARGUMENT;
    *out = nullptr;
    return handOut(&Services::sessionManager, out) ? SM_RESULT_SUCCESS : SM_RESULT_NO_SESSION_MANAGER;
}

SMResult getSessionManagerInt(ISessionManagerInt** out) {
    FUNCLOG;
    if (!out) return SM_RESULT_INVALID_ARGUMENT;
    return handOut(&Services::sessionManager, out) ? SM_RESULT_SUCCESS : SM_RESULT_NO_SESSION_MANAGER;
}

int getConfigManager(IConfigurationManager** out) {
    FUNCLOG;
    return out && handOut(&Services::configurationManager, out) ? 0 : -1;
}

int getNotificationManager(INotificationManagerInt** out) {
    FUNCLOG;
    return out && handOut(&Services::notificationManager, out) ? 0 : -1;
}

int getDeviceCache(IDeviceCache** out) {
    FUNCLOG;
    return out && handOut(&Services::deviceCache, out) ? 0 : -1;
}

int getUpdateCoordinator(IUpdateHandler** out) {
    FUNCLOG;
    return out && handOut(&Services::updateCoordinator, out) ? 0 : -1;
}

int getSilentUpdater(ISilentUpdater** out) {
    FUNCLOG;
    return out && handOut(&Services::silentUpdater, out) ? 0 : -1;
}

ITesselRestAPI* getTesselRestAPI() {
    ITesselRestAPI* api = nullptr;
    handOut(&Services::tesselRestAPI, &api);
    return api;
}

ICorvexAtriumAPI* getCorvexAtriumAPI() {
    ICorvexAtriumAPI* api = nullptr;
    handOut(&Services::cvxAtriumAPI, &api);
    return api;
}

int getEnterpriseConnector(EnterpriseConnector** out) {
    FUNCLOG;
    return out && handOut(&Services::connector, out) ? 0 : -1;
}
