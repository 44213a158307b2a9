#include "Updates/CvxCloudConnector/CloudConnector.h"

#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Devices/INotificationManager.h"
#include "Base/Guarded.h"
#include "Portico/LogWriter.h"
#include "Updates/CvxCloudConnector/CloudValidation.h"
#include "Updates/CvxCloudConnector/ConnectionInfoManager.h"
#include "Updates/CvxCloudConnector/SignIn/Authentication.h"
#include "Updates/CvxCloudConnector/SignIn/SystemProfileManager.h"
#include "Updates/CvxCloudConnector/Sources/CloudUpdateDispatcher.h"
#include "Updates/CvxCloudConnector/Sources/NetworkShareScanner.h"
#include "Updates/CvxCloudConnector/Sources/TakenUpdates.h"
#include "Updates/CvxCloudConnector/Stores.h"
#include "Updates/CvxCloudConnector/Transport/CurlHTTPAdapter.h"
#include "Updates/CvxCloudConnector/Transport/RequestRepeater.h"
#include "Updates/CvxCloudConnector/Transport/WebRequester.h"
#include "Utility/Network/ILDAPProvider.h"

#include <algorithm>
#include <functional>
#include <mutex>
#include <vector>

namespace Cloud {
namespace {

constexpr char kFailure[] = "A module of the cloud connector has thrown: ";

/// The modules that both kinds of connector have.
struct CommonModules {
    explicit CommonModules(IConfigurationManager& configuration) : updatesData(configuration) {}

    SourceServices sourceServices(const ConnectorServices& services) {
        return {services.configuration, services.deviceManager, services.updateHandler,    &updatesData,
                &takenUpdates,          &ldapProviderFactory,   updateEvents.GetNotifier()};
    }

    LDAPProviderFactory ldapProviderFactory;
    Notificator<IAuthEventListener> authEvents;
    Notificator<IUpdateEventListener> updateEvents;
    UpdatesDataPersistance updatesData;
    TakenUpdates takenUpdates{updatesData};
};

/// The modules of a client of the cloud.
class CvxCloudConnectorImpl : private CommonModules {
public:
    CvxCloudConnectorImpl(const ConnectorServices& services, CloudConnectorMode mode)
        : CommonModules(*services.configuration), m_services(services), m_mode(mode) {}

    /// Runs on the caller's thread before `start`, so that the requester already accepts the report that
    /// follows a firmware update.
    void open() { m_requester.Init(); }

    void start() {
        log("Initializing Cloud connector");
        for (const Module& module : modules())
            module.init();
    }

    void stop() {
        log("Exiting Cloud Connector");
        m_requester.SetIsTerminating(true);
        std::vector<Module> ending = modules();
        std::ranges::sort(ending, {}, &Module::stopsAs);
        for (const Module& module : ending)
            guarded(kFailure, module.exit);
    }

    static void log(const char* line) { LogWriter_info(line, __PRETTY_FUNCTION__, "CVXCloudConnector"); }
    static void noteNeedlessCall(const char* line) { log(line); }
    ICloudValidation* validation() { return &m_validation; }
    UpdateSource& source() { return m_dispatcher; }
    UpdateStatusHandler& statusHandler() { return m_statusHandler; }
    IConnectionInfoManager& connectionInfo() { return m_connectionInfo; }

private:
    enum Runs { Always, InFullMode };
    struct Module {
        Runs runs;
        int stopsAs; ///< its place in the order of stopping
        std::function<void()> init;
        std::function<void()> exit;
    };

    template <typename Object>
    static Module row(Runs runs, int stopsAs, Object& object) {
        return {runs, stopsAs, [&object] { object.Init(); }, [&object] { object.Exit(); }};
    }

    /// Returns the modules of this mode, in the order in which they start.
    std::vector<Module> modules() {
        // clang-format off
        std::vector<Module> all{
            {   Always,     2, [] {}, [this] { m_requester.Exit(); }},
            row(Always,     3, m_authentication),
            row(InFullMode, 8, m_connectionInfo),
            row(InFullMode, 6, m_profileManager),
            row(InFullMode, 7, m_dispatcher),
            row(Always,     4, m_statusReporter),
            row(Always,     5, m_repeater),
            {   Always,     0, [this] { m_authentication.Authenticate(false); }, [] {}},
            row(Always,     1, m_validation),
        };
        // clang-format on
        if (m_mode != CloudConnectorMode::Full)
            std::erase_if(all, [](const Module& module) { return module.runs == InFullMode; });
        return all;
    }

    const ConnectorServices m_services;
    const CloudConnectorMode m_mode;
    ErrorHandler m_errorHandler;
    RetryPeriodPersistance m_retryStore{*m_services.configuration};
    CurlHTTPAdapterFactory m_adapterFactory;
    WebRequester m_requester{&m_adapterFactory, m_services.configuration, m_errorHandler,
                             authEvents.GetRegistrator()};
    RequestRepeater m_repeater{authEvents.GetRegistrator()};
    SystemProfileProviderImpl m_profileProvider;
    SystemProfileManager m_profileManager{&m_profileProvider, &m_requester, authEvents.GetRegistrator(),
                                          m_services.configuration};
    Authentication m_authentication{&m_requester,   &m_profileProvider,       authEvents.GetNotifier(),
                                    m_errorHandler, m_services.configuration, m_services.sessionManagerInt,
                                    m_retryStore};
    CloudUpdateStatusHandler m_statusHandler{&updatesData, &takenUpdates, &m_requester, &m_repeater,
                                             m_services.configuration};
    UpdateStatusReporter m_statusReporter{&m_requester, authEvents.GetRegistrator()};
    CloudUpdateDispatcher m_dispatcher{sourceServices(m_services), &m_requester, authEvents.GetRegistrator(),
                                       &m_authentication, [this] {
                                           m_repeater.RepeatOldest();
                                           m_statusReporter.postStoredStatuses();
                                       }};
    ConnectionInfoManager m_connectionInfo{authEvents.GetRegistrator(), updateEvents.GetRegistrator(),
                                           m_services.configuration};
    CloudValidation m_validation{
        &m_requester, m_services.configuration, m_services.sessionManager,   &ldapProviderFactory,
        &updatesData, &m_authentication,        authEvents.GetRegistrator(), &m_connectionInfo};
};

/// The modules of a client that gets its updates from a network share.
class OfflineCloudConnectorImpl : private CommonModules {
public:
    OfflineCloudConnectorImpl(const ConnectorServices& services, CloudConnectorMode)
        : CommonModules(*services.configuration), m_scanner(sourceServices(services)),
          m_connectionInfo(authEvents.GetRegistrator(), updateEvents.GetRegistrator(),
                           services.configuration) {}

    void open() { LOG_INFO("Client in lite mode. Initializing Offline cloud connector module"); }

    void start() {
        m_connectionInfo.Init();
        m_scanner.Init();
    }

    void stop() {
        m_scanner.Exit();
        m_connectionInfo.Exit();
    }

    static void noteNeedlessCall(const char*) {}
    ICloudValidation* validation() { return nullptr; }
    UpdateSource& source() { return m_scanner; }
    UpdateStatusHandler& statusHandler() { return m_scanner.GetUpdateStatusHandler(); }
    IConnectionInfoManager& connectionInfo() { return m_connectionInfo; }

private:
    NetworkShareScanner m_scanner;
    ConnectionInfoManager m_connectionInfo;
};

/// Starts and stops the modules of `Impl`.
template <typename Impl>
class CloudConnector final : public EnterpriseConnector,
                             private INotificationManagerIntEvents,
                             private IDeviceManagerCallback {
public:
    CloudConnector(const ConnectorServices& services, CloudConnectorMode mode)
        : m_services(services), m_impl(services, mode) {
        if (services.notificationManager) services.notificationManager->registerForNotificationEvents(this);
        if (services.deviceManager) services.deviceManager->registerCallback(this);
    }

    ~CloudConnector() override {
        if (m_services.notificationManager)
            m_services.notificationManager->unregisterForNotificationEvents(this);
        if (m_services.deviceManager) m_services.deviceManager->unregisterCallback(this);
        Exit();
    }

    void Init() override {
        FUNCLOG;
        const std::lock_guard lock(m_mutex);
        start();
    }

    void Exit() override {
        FUNCLOG;
        const std::lock_guard lock(m_mutex);
        stop();
    }

    ICloudValidation* getCloudValidator() override { return m_impl.validation(); }
    IUpdateStatus* GetUpdateStatusHandler() override { return &m_impl.statusHandler(); }
    IConnectionInfoManager* GetConnectionInfoManager() override { return &m_impl.connectionInfo(); }
    void CheckForUpdates() override { m_impl.source().CheckForUpdates(); }
    void CheckForFWUpdate(const FWUpdReqArgs& args) override {
        m_impl.source().CheckForFWUpdate(textOrEmpty(args.pid));
    }
    void SetConnectedDeviceProvider(IConnectedDeviceProvider* provider) override {
        m_impl.source().SetConnectedDeviceProvider(provider);
    }
    void SetUpdateNotificationStatus(const UpdateNtfArgs& args) override {
        m_impl.statusHandler().SetUpdateNotificationStatus(args);
    }

private:
    void onFirmwareUpdateStarting() override {
        const std::lock_guard lock(m_mutex);
        m_firmwareUpdateRuns = true;
        stop();
    }

    void onFirmwareUpdateEnded() override {
        const std::lock_guard lock(m_mutex);
        m_firmwareUpdateRuns = false;
        start();
    }

    void onSystemSuspending() override { Exit(); }

    void onSystemResuming() override {
        const std::lock_guard lock(m_mutex);
        // A poll would sign on to the device that is being written.
        if (!m_firmwareUpdateRuns) start();
    }

    void onDeviceAdded(IDevice* device, const wchar_t*) override {
        if (device) device->Release();
    }
    void onDeviceRemoved(const wchar_t*) override {}

    void start() {
        if (m_startTask.valid()) return Impl::noteNeedlessCall("Init() called, but already initialized.");
        m_impl.open();
        m_startTask =
            std::async(std::launch::async, [this] { guarded(kFailure, [this] { m_impl.start(); }); });
    }

    void stop() {
        if (!m_startTask.valid()) return Impl::noteNeedlessCall("Exit() called, but not initialized.");
        m_startTask.get();
        m_impl.stop();
    }

    const ConnectorServices m_services;
    Impl m_impl;
    /// Held for the whole of a stop, and while a start is begun. Neither the start task nor a module takes
    /// it.
    std::mutex m_mutex;
    bool m_firmwareUpdateRuns = false;
    std::future<void> m_startTask; ///< has a state while the connector is started
};

} // namespace

std::unique_ptr<EnterpriseConnector> makeConnector(const ConnectorServices& services,
                                                   CloudConnectorMode mode) {
    if (services.configuration->GetClientMode() == CLIENT_MODE_XQPRO)
        return std::make_unique<CloudConnector<CvxCloudConnectorImpl>>(services, mode);
    if (mode == CloudConnectorMode::Metrics) return nullptr;
    return std::make_unique<CloudConnector<OfflineCloudConnectorImpl>>(services, mode);
}

} // namespace Cloud
