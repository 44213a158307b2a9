#include "Updates/CvxCloudConnector/Transport/WebRequester.h"

#include "Api/Configuration/IConfigurationManager.h"
#include "Updates/Common/CloudCommon.h"
#include "Updates/CvxCloudConnector/Transport/ErrorHandler.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace Cloud {
namespace {

/// A silent server must not hold up a firmware update, sleep or the end of the program for longer.
constexpr std::chrono::seconds kTimeToTerminate{10};

enum Base { AuthUrl, EndUser, Api };
enum Trait { SignsIn = 1, SecretAnswer = 2 };

struct Resource {
    SERVER_REQUEST_TYPE type;
    Base base;
    const char* path;
    int traits = 0;
};

// clang-format off
/// The address of a package or a share may hold a password or a signature, so an answer with one is secret.
constexpr Resource kResources[] = {
    {ACOUSTIC_EVENTS,                 Api,     "/events/acousticLimiting"},
    {AUTH_TOKEN,                      AuthUrl, "/oauth/token?",             SignsIn | SecretAnswer},
    {CALL_EVENTS,                     Api,     "/events/call"},
    {CLIENT_EVENTS,                   Api,     "/events/client"},
    {CLIENT_INSTANCES,                Api,     "/clientInstances",          SignsIn},
    {CLIENT_PROFILE_PLUGINS,          Api,     "/clientProfiles/me/plugins"},
    {CLIENT_PROFILE,                  Api,     "/clientProfiles/me"},
    {CONVERSATION_EVENTS,             Api,     "/events/cdReport"},
    {DEVICES,                         Api,     "/devices"},
    {DEVICE_EVENTS,                   Api,     "/events/device"},
    {DEVICE_SETTINGS,                 Api,     "/devices"},
    {HOST_PROFILE,                    Api,     "/hostProfiles/me"},
    {LINK_QUALITY_EVENTS,             Api,     "/events/linkQuality"},
    {CLIENT_POLICY,                   Api,     "/policy/client"},
    {DEVICE_POLICY,                   Api,     "/policy/device"},
    {FIRMWARE_UPDATES,                Api,     "/updates/firmware?",        SecretAnswer},
    {ALL_UPDATES,                     EndUser, "/updates/getAll?",          SecretAnswer},
    {DEVICE_SETTINGS_UPDATES,         Api,     "/updates/deviceSettings?",  SecretAnswer},
    {UPDATE_EVENTS,                   Api,     "/events/update"},
    {CLIENT_PROFILE_PREFERENCES,      Api,     "/clientProfiles/me/preferences"},
    {NON_CVX_DEVICES,                 Api,     "/nonCvxDevices"},
    {NON_CVX_DEVICE_EVENTS,           Api,     "/events/nonCvxDevice"},
    {TENANT_STREAMS,                  Api,     "/realtime/streams/tenant"},
    {CLIENT_PROFILE_THIRD_PARTY_APPS, Api,     "/clientProfiles/me/thirdPartyApps"},
    {TENANT_CONFIG_UPDATES,           Api,     "/updates/tenantConfig",     SecretAnswer},
    {TENANT_CONFIG,                   Api,     "/updates/tenantConfig",     SignsIn | SecretAnswer},
    {CLIENT_PROFILE_LDAP,             Api,     "/clientProfiles/me/ldap"},
    {SOFTWARE_SETTINGS_UPDATES,       Api,     "/updates/softwareSettings"},
    {SOFTWARE_UPDATES,                Api,     "/updates/software?",        SecretAnswer},
    {SOUNDSCAPE_THEME_UPDATES,        Api,     "/updates/soundscapeThemes", SecretAnswer},
};
// clang-format on

bool has(SERVER_REQUEST_TYPE type, Trait trait) {
    const auto resource = std::ranges::find(kResources, type, &Resource::type);
    return resource != std::end(kResources) && (resource->traits & trait) != 0;
}

void setBase(std::map<SERVER_REQUEST_TYPE, std::string>& urls, Base base, const std::string& address) {
    for (const Resource& resource : kResources)
        if (resource.base == base) urls[resource.type] = address + resource.path;
}

} // namespace

WebRequester::WebRequester(IHTTPAdapterFactory* factory, IConfigurationManager* configManager,
                           ErrorHandler& errorHandler, Registrator<IAuthEventListener> registrator)
    : m_registrator(registrator), m_errorHandler(errorHandler), m_adapterFactory(factory),
      m_configManager(configManager) {}

WebRequester::~WebRequester() {
    Exit();
}

void WebRequester::Init() {
    FUNCLOG;
    m_registrator.RegisterListener(this);
    m_requestExecutor.Start();
    m_authExecutor.Start();
    while (m_adapterFactory && m_adapterPool.getCount() < kRequestWorkers + 1)
        m_adapterPool.Enqueue(std::shared_ptr<IHTTPAdapter>(m_adapterFactory->CreateHTTPAdapter()));
    const std::string authUrl = m_configManager ? m_configManager->GetServerInfo().authUrl : "";

    const std::lock_guard lock(m_mutex);
    if (m_configManager) setBase(m_requestUrls, AuthUrl, authUrl);
    m_initialized = m_adapterFactory != nullptr;
    m_terminating = false;
}

void WebRequester::Exit() {
    FUNCLOG;
    {
        const std::lock_guard lock(m_mutex);
        m_initialized = false;
    }
    SetIsTerminating(true);
    m_registrator.UnregisterListener(this);
    m_requestExecutor.Stop();
    m_authExecutor.Stop();
}

void WebRequester::SetIsTerminating(bool terminating) {
    const std::lock_guard lock(m_mutex);
    if (!std::exchange(m_terminating, terminating)) m_giveUpTime = Platform::now() + kTimeToTerminate;
    m_requestExecutor.Continue();
}

bool WebRequester::GetIsTerminating() const {
    const std::lock_guard lock(m_mutex);
    return m_terminating;
}

bool WebRequester::isOverdue() const {
    const std::lock_guard lock(m_mutex);
    return m_terminating && Platform::now() >= m_giveUpTime;
}

void WebRequester::SetEndpoints(const std::string& endUserEndpoint, const std::string&,
                                const std::string& apiEndpoint) {
    const std::lock_guard lock(m_mutex);
    setBase(m_requestUrls, EndUser, endUserEndpoint);
    setBase(m_requestUrls, Api, apiEndpoint);
}

void WebRequester::OnClientAuthenticated(const AuthArgs&) {
    m_requestExecutor.Continue();
}

void WebRequester::OnAuthenticationError(const AuthError&) {
    // Not under the mutex, since dropping a request destroys what its callback holds.
    if (!GetIsTerminating()) m_requestExecutor.Pause();
}

std::string WebRequester::CreateRequestUrl(SERVER_REQUEST_TYPE type, const UrlQueryParams& parameters,
                                           const std::string& suffix) const {
    const std::lock_guard lock(m_mutex);
    const auto known = m_requestUrls.find(type);
    std::string url = (known != m_requestUrls.end() ? known->second : "") + suffix;
    for (const auto& [name, value] : parameters)
        url += name + "=" + value + "&";
    return url;
}

std::future<void> WebRequester::SendRequest(SERVER_REQUEST_TYPE type, const UrlQueryParams& parameters,
                                            ResponseCallback callback, WebRequesterOptions options) {
    return SendRequest(type, parameters, "", GET, std::move(callback), std::move(options));
}

std::future<void> WebRequester::SendRequest(SERVER_REQUEST_TYPE type, const UrlQueryParams& parameters,
                                            const std::string& body, HTTP_METHOD method,
                                            ResponseCallback callback, WebRequesterOptions options) {
    return SendRequest(type, parameters, body, CloudCommon::GetRequestHeaders(m_configManager), method,
                       std::move(callback), std::move(options));
}

std::future<void> WebRequester::SendRequest(SERVER_REQUEST_TYPE type, const UrlQueryParams& parameters,
                                            const std::string& body, const std::vector<std::string>& headers,
                                            HTTP_METHOD method, ResponseCallback callback,
                                            WebRequesterOptions options) {
    FUNCLOG;
    ServerRequest request{.url = CreateRequestUrl(type, parameters, options.urlSuffix),
                          .body = body,
                          .headers = headers,
                          .method = method,
                          .contentEncoding = options.contentEncoding,
                          .logResponseBody = options.logResponseBody && !has(type, SecretAnswer),
                          .giveUp = [this] { return isOverdue(); }};
    return SendRequest({type, std::move(request), std::move(callback)});
}

std::future<void> WebRequester::SendRequest(RequestData data) {
    const std::lock_guard lock(m_mutex);
    if (!m_initialized || data.type == NO_REQUEST) return {};
    const auto done = std::make_shared<std::promise<void>>();
    std::future<void> future = done->get_future();
    Executor& executor = has(data.type, SignsIn) ? m_authExecutor : m_requestExecutor;
    executor.AddTask([this, data = std::move(data), terminating = m_terminating, done] {
        try {
            run(data, terminating);
        } catch (...) {
            done->set_value();
            throw; // The executor logs it.
        }
        done->set_value();
    });
    return future;
}

void WebRequester::run(const RequestData& data, bool terminating) {
    std::shared_ptr<IHTTPAdapter> adapter;
    m_adapterPool.Dequeue(adapter);
    ServerResponse response;
    try {
        response = adapter->SendRequest(data.request, !terminating);
    } catch (...) {
        m_adapterPool.Enqueue(adapter);
        throw;
    }
    m_adapterPool.Enqueue(adapter);
    if (terminating) return;
    m_errorHandler.Handle(response);
    if (data.callback) data.callback(response);
}

} // namespace Cloud
