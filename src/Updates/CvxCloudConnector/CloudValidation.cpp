#include "Updates/CvxCloudConnector/CloudValidation.h"

#include "Api/Configuration/IConfigurationManager.h"
#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IDeviceManager.h"
#include "Base/JsonDeSerializer.h"
#include "Base/TypeConverter.h"
#include "Base/UriTools.h"
#include "Portico/Clock.h"
#include "Updates/Common/CloudCommon.h"
#include "Updates/Common/FileTransferUtils.h"
#include "Updates/CvxCloudConnector/SignIn/Authentication.h"
#include "Updates/CvxCloudConnector/Stores.h"
#include "Updates/CvxCloudConnector/Transport/Secrets.h"
#include "Updates/CvxCloudConnector/ValidationRows.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Network/NetworkAccess.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace Cloud {
namespace {

using namespace std::chrono_literals;
using Corvex::FileTransferStatus;
using Results = TestEnvironmentResults;
using ValidationRows::quotes;
using ValidationRows::row;

constexpr auto kLongestAuthentication = 60s;
/// This is longer than a transfer may stall. It ends the wait for a request that an authentication error
/// holds back.
constexpr auto kLongestRequest = 90s;
constexpr auto kLongestPoll = 20s;
constexpr auto kRequestCheck = 100ms;

constexpr char NOT_AUTHENTICATED[] = "Not Authenticated";
constexpr char kNoInternet[] = "No internet connection";

std::string withUrl(const char* element, const std::string& url) {
    return element + (" (" + Corvex::UriTools::HideUserInfo(hideSecrets(url), "***@") + ")");
}

std::string failure(const char* beginning, int64_t curlCode, int64_t httpCode, const std::string& message) {
    return quotes(beginning + std::to_string(curlCode) + ", HTTP code: " + std::to_string(httpCode) + "; " +
                  message + ")");
}

std::string failure(const char* beginning, const ServerResponse& response) {
    return failure(beginning, response.curlCode, response.httpCode,
                   ServerErrorResponse::deserialize(response.body).error.message);
}

const char* reasonOf(FileTransferStatus status) {
    switch (status) {
    case FileTransferStatus::AlreadyDownloaded:
        return "File was already downloaded";
    case FileTransferStatus::FileNotFound:
        return "File could not be found";
    case FileTransferStatus::Unreachable:
        return "Could not connect to server or could not resolve proxy or could not resolve host or file is "
               "Forbidden or file is not found";
    default:
        return "There was a problem while donwloading a file";
    }
}

TestEnvironmentEntry tryDownload(const std::string& url, int64_t size, const std::function<bool()>& giveUp) {
    const std::string element = "File Download (" + Corvex::UriTools::HideUserInfoAndQuery(url) + ")";
    long httpCode = 0, curlCode = 0;
    FileTransferStatus status = FileTransferStatus::Failed;
    if (std::string folder; Corvex::PathUtils::getUniqueTemporaryFolder(folder)) {
        status = Corvex::FileTransferUtils::Download::DownloadFile(url, folder + "/DownloadedFile.zip",
                                                                   httpCode, curlCode, giveUp, size);
        std::error_code ignored;
        std::filesystem::remove_all(folder, ignored);
    }
    if (status == FileTransferStatus::Done) return row(element, "OK");
    return row(element,
               "FAILED (curl code: " + std::to_string(curlCode) + ", http code: " + std::to_string(httpCode) +
                   ", " + reasonOf(status) + ")",
               true);
}

std::optional<UrlQueryParams> firmwareQueryOfActiveDevice(ISessionManager* sessionManager) {
    const OwnedDevice device(CloudCommon::GetActiveDevice(sessionManager));
    if (!device) return {};
    const int productId = device->getProductID();
    const DeviceDecorator decorator(device.get());
    IHostCommand* const command = xcptnet(nullptr, [&] { return decorator.getHostCommand(); });
    return UrlQueryParams{
        {"productId", Converter::ConvertToHexFormattedStr(productId)},
        {"version", Corvex::UriTools::UriEncode(CloudCommon::MakeSetId(command, productId))}};
}

} // namespace

CloudValidation::CloudValidation(IWebRequester* webRequester, IConfigurationManager* configManager,
                                 ISessionManager* sessionManager,
                                 AbstractLDAPProviderFactory* ldapProviderFactory,
                                 UpdatesDataPersistance* updatesData, Authentication* authentication,
                                 Registrator<IAuthEventListener> registrator,
                                 IConnectionInfoManager* connectionInfoManager)
    : m_webRequester(webRequester), m_configManager(configManager), m_sessionManager(sessionManager),
      m_ldapProviderFactory(ldapProviderFactory), m_updatesData(updatesData),
      m_authentication(authentication), m_registrator(registrator),
      m_connectionInfoManager(connectionInfoManager) {}

CloudValidation::~CloudValidation() {
    cutShort();
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [this] { return !m_running; });
}

void CloudValidation::Init() {
    FUNCLOG;
    {
        const std::lock_guard lock(m_mutex);
        m_exiting = false;
    }
    m_observers.fire_to_all(&ICloudValidationCallbacks::onCloudValidationStateChanged,
                            CLOUD_VALIDATION_INITIALIZED);
}

void CloudValidation::Exit() {
    FUNCLOG;
    m_observers.fire_to_all(&ICloudValidationCallbacks::onCloudValidationStateChanged,
                            CLOUD_VALIDATION_EXITED);
    cutShort();
}

void CloudValidation::cutShort() {
    const std::lock_guard lock(m_mutex);
    m_exiting = m_cutShort = true;
    m_changed.notify_all();
}

TestEnvironmentResults CloudValidation::getResults() {
    const std::lock_guard lock(m_mutex);
    return m_results;
}

int CloudValidation::registerObserver(ICloudValidationCallbacks* observer) {
    return m_observers.subscribe(observer);
}

int CloudValidation::unregisterObserver(ICloudValidationCallbacks* observer) {
    return m_observers.cancel_subscription(observer);
}

// --- A run

void CloudValidation::validate() {
    FUNCLOG;
    if (!beginRun()) return;
    m_connectionInfoManager->subscribeListener(this);
    bool finished = true;
    try {
        finished = runChecks();
    } catch (const std::exception& error) {
        LOG_ERROR("The test of the environment has failed: %s", error.what());
    }
    m_connectionInfoManager->unsubscribeListener(this);
    if (finished) m_observers.fire_to_all(&ICloudValidationCallbacks::onCloudValidationFinished);
    endRun();
}

bool CloudValidation::beginRun() {
    const std::lock_guard lock(m_mutex);
    if (std::exchange(m_running, true)) return false;
    m_results = {};
    m_cutShort = m_exiting;
    m_authOutcome.reset();
    m_updateStatusReceived = false;
    return true;
}

void CloudValidation::endRun() {
    const std::lock_guard lock(m_mutex);
    m_running = false;
    m_changed.notify_all();
}

/// Returns false when `Exit` came before the outcome of the authentication.
bool CloudValidation::runChecks() {
    bool accessible = false;
    Corvex::isInternetAccessible(accessible);
    LOG_INFO("Network accessible: %s", accessible ? "true" : "false");
    {
        const std::lock_guard lock(m_mutex);
        m_results.networkAccessible = accessible;
    }
    const SignIn signIn = accessible ? validateAuth() : SignIn::Failed;
    if (signIn == SignIn::CutShort) {
        LOG_DEBUG("Exiting test environment");
        return false;
    }
    const auto check = [&](const std::function<void()>& step) {
        if (signIn == SignIn::Succeeded && !m_cutShort) step();
    };
    if (!accessible)
        addConnectivity(row(kNoInternet, "", true));
    else if (signIn == SignIn::Failed)
        add(&Results::connectivity,
            {row("Web API", NOT_AUTHENTICATED, true), row("File Download", NOT_AUTHENTICATED, true)});
    check([this] { validateWebApi(); });
    check([this] { validateFileDownload(); });
    check([this] { collectLDAPInformation(); });
    add(&Results::general, ValidationRows::general(*m_configManager));
    check([this] { add(&Results::policies, ValidationRows::policies(*m_configManager)); });
    check([this] { collectPollingCycle(); });
    return true;
}

CloudValidation::SignIn CloudValidation::validateAuth() {
    m_registrator.RegisterListener(this);
    m_authentication->Authenticate(true);
    std::unique_lock lock(m_mutex);
    Platform::waitFor(m_changed, lock, kLongestAuthentication,
                      [this] { return m_authOutcome || m_cutShort; });
    const AuthOutcome outcome = m_authOutcome.value_or(AuthError{.message = "No answer in time.", .url = {}});
    lock.unlock();
    m_registrator.UnregisterListener(this);
    if (m_cutShort) return SignIn::CutShort;

    if (const auto* const args = std::get_if<AuthArgs>(&outcome)) {
        addConnectivity(row(withUrl("Authentication", args->sourceUrl), "OK"), args->sourceUrl);
        return SignIn::Succeeded;
    }
    const auto& error = std::get<AuthError>(outcome);
    const std::string result =
        error.status == RESPONSE_NO_INTERNET
            ? quotes(kNoInternet)
            : failure("FAILED (curl code: ", error.curlCode, error.httpCode, error.message);
    addConnectivity(row(withUrl("Authentication", error.url), result, true), error.url);
    return SignIn::Failed;
}

void CloudValidation::validateWebApi() {
    const ServerResponse response = ask(CLIENT_POLICY, {});
    const bool failed = response.status != RESPONSE_OK;
    addConnectivity(row(withUrl("Web API", response.url),
                        failed ? failure("FAILED (curl code:  ", response) : quotes("OK"), failed),
                    response.url);
}

void CloudValidation::validateFileDownload() {
    const auto query = firmwareQueryOfActiveDevice(m_sessionManager);
    if (!query) return addConnectivity(row("File Download", "No active device found"));
    const ServerResponse response = ask(FIRMWARE_UPDATES, *query);
    if (response.status != RESPONSE_OK)
        return addConnectivity(
            row(withUrl("File Download", response.url), failure("FAILED (curl code: ", response), true),
            response.url);
    if (response.httpCode == kHttpNoContent)
        return addConnectivity(row("File Download", "No archive found for primary device"));
    const JsonDeSerializer offer(response.body);
    std::string url;
    offer.getValue("url", url);
    long long size = 0;
    offer.tryGetValue("size", size);
    addConnectivity(tryDownload(url, size, [this] { return m_cutShort.load(); }), url);
}

void CloudValidation::collectLDAPInformation() {
    if (m_configManager->GetServerInfo().tenantType == TENANT_TYPE_CONSUMER) return;
    const std::unique_ptr<ILDAPProvider> provider(CloudCommon::GetLDAPProvider(
        m_ldapProviderFactory, m_configManager, [this] { return m_cutShort.load(); }));
    if (!provider) {
        LOG_ERROR("Could not retrieve LDAPProvider");
        return;
    }
    const AdminConfigUpdateData wanted = m_updatesData->GetAdminConfigUpdateData();
    std::vector<std::wstring> names;
    std::ranges::transform(wanted.attributes, std::back_inserter(names), &wide);
    LDAPAttributes values;
    LDAPServersInformation servers;
    provider->getUserAttributes(values, names, &servers);
    add(&Results::ldapServers, ValidationRows::ldapServers(servers));
    if (!servers.configuredServer.succeeded && !servers.defaultServer.succeeded) return;

    add(&Results::ldapUserAttributes, ValidationRows::ldapAttributes(names, values));
    for (const LdapGroupUpdateResponsePayload& group : wanted.ldapGroups)
        if (!m_cutShort) add(&Results::ldapQueryGroups, {ValidationRows::ldapGroup(*provider, group)});
}

void CloudValidation::collectPollingCycle() {
    const int64_t minutes = CloudCommon::GetPollDelay(m_configManager);
    const auto timeRow = [](const char* element, int64_t milliseconds) {
        const int64_t seconds = milliseconds / 1000;
        return row(element, ValidationRows::getDateAndTime(seconds), seconds == 0);
    };
    std::unique_lock lock(m_mutex);
    Platform::waitFor(m_changed, lock, kLongestPoll, [this] { return m_updateStatusReceived || m_cutShort; });
    if (m_cutShort) return;
    m_results.pollingCycle = row("Polling Cycle", "Every " + std::to_string(minutes) + " minute(s)");
    m_results.lastPoll = timeRow("Last Poll", m_updateStatus.lastSuccessTime);
    m_results.nextPoll = timeRow("Next Poll", m_updateStatus.nextPollTime);
}

/// A request that is dropped, held back or cut short counts as failed.
ServerResponse CloudValidation::ask(SERVER_REQUEST_TYPE type, const UrlQueryParams& parameters) {
    const ServerResponse unanswered{.status = RESPONSE_FAILED};
    const auto answer = std::make_shared<ServerResponse>(unanswered);
    const std::future<void> done = m_webRequester->SendRequest(
        type, parameters, [answer](const ServerResponse& response) { *answer = response; }, {});
    const Platform::TimePoint deadline = Platform::now() + kLongestRequest;
    while (done.valid() && !m_cutShort && Platform::now() < deadline)
        if (done.wait_for(kRequestCheck) == std::future_status::ready) return *answer;
    return unanswered;
}

void CloudValidation::add(Rows Results::*category, const Rows& rows) {
    const std::lock_guard lock(m_mutex);
    std::ranges::copy(rows, std::back_inserter(m_results.*category));
}

void CloudValidation::addConnectivity(const TestEnvironmentEntry& entry, const std::string& url) {
    add(&Results::connectivity, {entry});
    if (!url.empty()) add(&Results::proxies, ValidationRows::proxies(url));
}

// --- Events

void CloudValidation::OnClientAuthenticated(const AuthArgs& args) {
    deliver(args);
}

void CloudValidation::OnAuthenticationError(const AuthError& error) {
    deliver(error);
}

void CloudValidation::deliver(AuthOutcome outcome) {
    const std::lock_guard lock(m_mutex);
    if (!m_authOutcome) m_authOutcome = std::move(outcome);
    m_changed.notify_all();
}

void CloudValidation::OnUpdateConnectionStatusChanged(const UpdatesConnectionStatus& status) {
    const std::lock_guard lock(m_mutex);
    m_updateStatus = status;
    m_updateStatusReceived = true;
    m_changed.notify_all();
}

} // namespace Cloud
