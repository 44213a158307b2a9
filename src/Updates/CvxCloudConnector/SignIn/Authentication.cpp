#include "Updates/CvxCloudConnector/SignIn/Authentication.h"

#include "Api/Configuration/IConfigurationManager.h"
#include "Base/Crypto.h"
#include "Base/JsonDeSerializer.h"
#include "Base/TypeConverter.h"
#include "Base/UriTools.h"
#include "Updates/Common/CloudCommon.h"
#include "Updates/CvxCloudConnector/Stores.h"
#include "Updates/CvxCloudConnector/Transport/Secrets.h"
#include "Utility/Computer/SystemInfo.h"
#include "Utility/Network/NetworkAccess.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cstdio>
#include <optional>
#include <string>

namespace Cloud {
namespace {

using namespace std::chrono;

constexpr seconds kFirstRetryWithoutInternet{15};
constexpr minutes kRetryAfterHiccup{3};

/// A server may refuse every token that it grants, and each new token repeats the refused requests. The
/// second refusal may still be a late answer to a request with the old token.
constexpr int kRefusalsWithoutPause = 2;
constexpr minutes kPauseAfterRefusals{1};
constexpr minutes kLongestGapInARow{5};

/// Clamps a number from a server or a file, so that no calculation with it overflows.
seconds boundedSeconds(int64_t count) {
    return seconds(std::clamp<int64_t>(count, 0, std::numeric_limits<int32_t>::max()));
}

WallTime expiryOf(const AuthInfo& info) {
    return WallTime(microseconds(info.accessTokenExpiration));
}

/// Whether a sign-in by https leads to endpoints where the tokens could be read on the way.
bool leavesTls(const std::string& signInUrl, const AuthInfo& info) {
    constexpr std::string_view kTls = "https://";
    return signInUrl.starts_with(kTls) &&
           !(info.endUserEndpoint.starts_with(kTls) && info.apiEndpoint.starts_with(kTls));
}

/// Returns whether the same request may succeed a little later.
bool mayPass(const ServerResponse& response) {
    return response.status == RESPONSE_NO_INTERNET || response.returnType == RETURN_NONE ||
           response.returnType == RETURN_SERVER_ERROR;
}

/// The wait that the server asks for. A text that is no number above 0 counts as none.
std::optional<minutes> retryPeriodOf(const ServerResponse& response) {
    const std::string text = ServerErrorResponse::deserialize(response.body).error.retryAfterMinutes;
    int32_t count = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), count);
    if (error != std::errc() || end != text.data() + text.size() || count <= 0) return {};
    return minutes(count);
}

AuthError prepareAuthErrorArg(const ServerResponse& response) {
    return {.curlCode = response.curlCode,
            .httpCode = static_cast<int32_t>(response.httpCode),
            .status = response.status,
            .message = response.httpCode != 0 ? ServerErrorResponse::deserialize(response.body).error.message
                                              : "No server response code has been received.",
            .url = response.url};
}

/// Returns all that may be logged of a sign-in's answer, since the rest may hold tokens. Only the answer to a
/// failed request has been cleaned.
std::string explanationOf(const ServerResponse& response) {
    if (response.status == RESPONSE_OK) return "";
    const ServerError error = ServerErrorResponse::deserialize(response.body).error;
    return error.errorId + " " + error.message;
}

void logFailure(const std::string& text, const ServerResponse& response) {
    if (response.status == RESPONSE_NO_INTERNET) return;
    LOG_ERROR(text + "Response body = " + explanationOf(response));
}

std::string describe(const UrlQueryParams& parameters) {
    std::string text = "Params = ";
    for (const auto& [name, value] : parameters)
        text += name + "=" + value + ",";
    return hideSecrets(text);
}

} // namespace

Authentication::Authentication(IWebRequester* webRequester, ISystemProfileProvider* profileProvider,
                               Notifier<IAuthEventListener> notifier, ErrorHandler& errorHandler,
                               IConfigurationManager* configManager, ISessionManagerInt* sessionManagerInt,
                               RetryPeriodPersistance& retryStore)
    : m_webRequester(webRequester), m_profileProvider(profileProvider), m_errorHandler(errorHandler),
      m_configManager(configManager), m_sessionManagerInt(sessionManagerInt), m_retryStore(retryStore),
      m_notifier(notifier) {}

Authentication::~Authentication() {
    if (m_running) Exit();
    m_authTasks.stop();
    stopStayingSignedIn(); // A step that ran beside `Exit` may have subscribed again.
}

void Authentication::Init() {
    FUNCLOG;
    m_delay = Delay::Initial;
    m_authInProgress = false; // The last `Exit` may have cut a chain.
    m_vdiChangedDuringAuth = false;
    m_reAuthTimer.open();
    m_hiccupTimer.open();
    m_refreshTokenTimer.open();
    m_running = true;
    if (m_sessionManagerInt) m_sessionManagerInt->regVDIEvents(this);
}

void Authentication::Exit() {
    LOG_INFO("Exiting Auth module");
    m_running = false;
    if (m_sessionManagerInt) m_sessionManagerInt->unregVDIEvents(this);
    m_reAuthTimer.close();
    m_hiccupTimer.close();
    m_refreshTokenTimer.close();
    stopStayingSignedIn();
}

std::string Authentication::GetClientId(IConfigurationManager* configManager, const std::wstring& userId,
                                        bool retBothBitLengthClId) {
    return CloudCommon::GetClientId(configManager, userId, retBothBitLengthClId);
}

std::string Authentication::GetSystemProfile() const {
    return AuthenticationRequestPayload::serialize(
        {m_profileProvider->GetSystemProfile(HostNamePolicy::of(*m_configManager))});
}

// --- Where to begin

void Authentication::Authenticate(bool force) {
    FUNCLOG;
    if (!m_running || !m_configManager) return;
    LOG_INFO("Authenticating...");
    bool accessible = true;
    Corvex::isInternetAccessible(accessible);
    if (!accessible) return waitForInternet(force);
    m_delay = Delay::RegularFirstTime;
    if (force) return GetClientToken();
    useStoredTokens();
}

bool Authentication::tryAtOnce() {
    FUNCLOG;
    bool accessible = true;
    Corvex::isInternetAccessible(accessible);
    if (!m_running || !accessible) return false;
    if (m_authInProgress) return true;
    if (m_reAuthTimer.isWaiting()) return false;
    if (!m_hiccupTimer.skipWait()) Authenticate(true);
    return true;
}

void Authentication::useStoredTokens() {
    const ServerInfo server = m_configManager->GetServerInfo();
    const AuthInfo& stored = server.authInfo;
    const bool ofVirtualDesktop = m_vdiReauthPending.exchange(false) && stored.vdiAuth;
    if (!server.isOfConfiguredTenant() || stored.apiVersion != CURRENT_API_VERSION || ofVirtualDesktop ||
        stored.refreshToken.empty()) {
        LOG_INFO("Tenant id or api version change. Reauthenticating..");
        return GetClientToken();
    }
    if (stored.accessTokenExpiration == 0) return GetClientToken();
    if (wallTime() >
        expiryOf(stored) - boundedSeconds(m_configManager->GetGeneralPreferences().refreshPeriod)) {
        LOG_INFO("Auth token expired.");
        return GetRefreshedClientToken();
    }
    if (stored.authToken.empty() || stored.apiEndpoint.empty() || stored.endUserEndpoint.empty() ||
        leavesTls(server.authUrl, stored))
        return GetClientToken();
    LOG_INFO("Auth info present. No need to really authenticate.");
    HandleSuccessfulAuthentication(stored, "");
    SetRefreshTokenTimer();
}

void Authentication::waitForInternet(bool force) {
    const auto again = [this, force] { Authenticate(force); };
    if (Delay expected = Delay::Initial; m_delay.compare_exchange_strong(expected, Delay::RegularFirstTime)) {
        LOG_INFO("Internet is not available while trying to authenticating. Setting 15-seconds retry.");
        return setHiccupTimer(kFirstRetryWithoutInternet, again);
    }
    if (m_delay.exchange(Delay::Regular) == Delay::RegularFirstTime) notifyError({});
    LOG_INFO("Internet is not available while trying to authenticating. Setting 3-minutes retry.");
    setHiccupTimer(kRetryAfterHiccup, again);
}

// --- The steps

void Authentication::GetClientToken() {
    LOG_INFO("Authenticating with the server..");
    if (!passesRetryGate(AUTH_TOKEN)) return;
    stopRetries();
    m_refreshTokenTimer.stop();
    m_authInProgress = true;
    m_vdiChangedDuringAuth = false;
    requestToken(AuthCommon::GetClientTokenRequestParams(),
                 [this](const ServerResponse& response) { onClientToken(response); });
}

void Authentication::onClientToken(const ServerResponse& response) {
    const std::optional<AuthInfo> info = readTokens(response);
    if (!info) {
        logFailure("Authentication error. Failed to get client token. ", response);
        return fail(AUTH_TOKEN, response);
    }
    LOG_INFO("Successfully received client token");
    m_webRequester->SetEndpoints(info->endUserEndpoint, info->loggingEndpoint, info->apiEndpoint);
    if (m_configManager->GetClientMode() == CLIENT_MODE_XQ) {
        m_configManager->SetAuthInfo(*info);
        return HandleSuccessfulAuthentication(*info, response.url);
    }
    expireStoredTokens();
    GetTenantConfig(info->authToken);
}

void Authentication::GetTenantConfig(const std::string& clientToken) {
    LOG_INFO("Authenticating with the server... getting tenant config");
    if (!passesRetryGate(AUTH_TOKEN)) return;
    const auto onAnswer = [this, clientToken](const ServerResponse& response) {
        // Read as a configuration, a proxy's page or an error object would turn the anonymity of the names
        // off.
        if (response.status == RESPONSE_OK && response.returnType == RETURN_NONE &&
            JsonDeSerializer(response.body).isObject()) {
            LOG_INFO("Recieved tenant config update response from server");
            const auto settings = TenantConfigResponsePayload::deserialize(response.body).settings;
            GeneralPreferences preferences = m_configManager->GetGeneralPreferences();
            preferences.enableCitrix = settings.enableCitrix;
            preferences.anonymizeDisplayName = settings.anonymizeDisplayName;
            preferences.anonymizeHostName = settings.anonymizeHostName;
            m_configManager->SetGeneralPreferences(preferences);
            LOG_INFO("enableCitrix = %d", settings.enableCitrix);
        } else {
            logFailure("Failed to get tenant config. ", response);
        }
        RegisterClientInstance(clientToken);
    };
    m_webRequester->SendRequest(TENANT_CONFIG, {}, "", CloudCommon::GetRequestHeaders(clientToken), GET,
                                onAnswer, {});
}

void Authentication::RegisterClientInstance(const std::string& clientToken) {
    LOG_INFO("Registering client instance");
    if (!passesRetryGate(CLIENT_INSTANCES)) return;
    const auto onAnswer = [this](const ServerResponse& response) {
        const bool isPage = response.body.starts_with('<'); // It comes from something before the server.
        if (response.status == RESPONSE_OK && !isPage) {
            m_retryStore.clear(CLIENT_INSTANCES);
            return GetResourceOwnerToken();
        }
        if (response.status != RESPONSE_NO_INTERNET) {
            LOG_INFO("Failed to register client instance - it may be already created");
            LOG_INFO("Failed to register client instance. Response body = " + explanationOf(response));
        }
        if (!m_vdiChangedDuringAuth) return fail(CLIENT_INSTANCES, response);
        notifyError(prepareAuthErrorArg(response));
        GetClientToken();
    };
    m_webRequester->SendRequest(CLIENT_INSTANCES, {}, GetClientInstanceRequestBody(),
                                CloudCommon::GetRequestHeaders(clientToken), POST, onAnswer, {});
}

void Authentication::GetResourceOwnerToken() {
    LOG_INFO("Getting resource owner token");
    if (!passesRetryGate(AUTH_TOKEN)) return;
    const UrlQueryParams parameters = GetPasswordTokenRequestParams();
    requestToken(parameters, [this, parameters](const ServerResponse& response) {
        if (takeUserToken(response)) return;
        logFailure("Authentication error while getting resource owner token. " + describe(parameters),
                   response);
        fail(AUTH_TOKEN, response);
    });
}

void Authentication::GetRefreshedClientToken() {
    const std::string token = m_configManager->GetAuthInfo().refreshToken;
    if (token.empty()) return GetClientToken(); // A server need not give refresh tokens.
    LOG_INFO("Getting refreshed client token");
    if (!passesRetryGate(AUTH_TOKEN)) return;
    stopRetries();
    m_authInProgress = true;
    const UrlQueryParams parameters = AuthCommon::GetRefreshTokenRequestParams(token);
    requestToken(parameters, [this, parameters](const ServerResponse& response) {
        if (takeUserToken(response)) return;
        logFailure("Authentication error while getting refreshed client token. " + describe(parameters) +
                       ". ",
                   response);
        fail(AUTH_TOKEN, response, [this] { GetRefreshedClientToken(); });
        // The server will refuse this refresh token again, also after a restart. Only a full authentication
        // replaces it. This has no effect when another retry waits already.
        if (response.returnType == RETURN_AUTH_ERROR && !mayPass(response))
            SetReAuthTimer(kPauseAfterRefusals);
    });
}

bool Authentication::takeUserToken(const ServerResponse& response) {
    const std::optional<AuthInfo> info = readTokens(response);
    if (!info) return false;
    m_configManager->SetAuthInfo(*info);
    LOG_INFO("Successfully authenticated");
    const bool hasLifetime = AuthenticationResponsePayload::deserialize(response.body).expires_in > 0;
    HandleSuccessfulAuthentication(*info, response.url);
    // A token without a lifetime would be refreshed without end.
    if (hasLifetime) SetRefreshTokenTimer();
    return true;
}

// --- What the steps share

bool Authentication::passesRetryGate(SERVER_REQUEST_TYPE type) {
    const microseconds remaining = m_retryStore.remaining(type);
    if (remaining == 0us) return true;
    LOG_INFO("Authenticate retry timer not achived, skipping authentication...");
    SetReAuthTimer(floor<milliseconds>(remaining) + 1ms);
    if (m_authInProgress.exchange(false)) notifyError({}); // An authentication has stopped half-way.
    return false;
}

void Authentication::requestToken(const UrlQueryParams& parameters, ResponseCallback callback) {
    const ServerInfo server = m_configManager->GetServerInfo();
    m_webRequester->SendRequest(
        AUTH_TOKEN, parameters, "",
        AuthCommon::GetCorvexAuthorisationHeaders(server.defaultTenantId, server.tenantToken), POST,
        std::move(callback), {.logResponseBody = false});
}

std::optional<AuthInfo> Authentication::readTokens(const ServerResponse& response) {
    if (response.status != RESPONSE_OK) return {};
    m_retryStore.clear(AUTH_TOKEN);
    const auto payload = AuthenticationResponsePayload::deserialize(response.body);
    if (!CheckAuthResponse(payload)) return {};
    const WallTime expiry = wallTime() + boundedSeconds(payload.expires_in);
    const AuthInfo info{.authToken = payload.access_token,
                        .accessTokenExpiration = expiry.time_since_epoch().count(),
                        .refreshToken = payload.refresh_token,
                        .endUserEndpoint = payload.endpoints.endUser,
                        .loggingEndpoint = payload.endpoints.logging,
                        .apiEndpoint = payload.endpoints.api,
                        .apiVersion = CURRENT_API_VERSION,
                        .vdiAuth = m_vdiRegistered,
                        .region = payload.server_info.region,
                        .domain = payload.server_info.domain};
    if (!leavesTls(response.url, info)) return info;
    LOG_ERROR("The sign-in is refused: it leads from https to plain http");
    return {};
}

void Authentication::expireStoredTokens() {
    const ServerInfo server = m_configManager->GetServerInfo();
    AuthInfo info = server.isOfConfiguredTenant() ? server.authInfo : AuthInfo();
    info.accessTokenExpiration = 0;
    info.refreshToken.clear();
    m_configManager->SetAuthInfo(info);
}

std::optional<VDIInfo> Authentication::virtualDesktop() const {
    VDIInfo info{};
    if (!m_sessionManagerInt || m_sessionManagerInt->GetVDIInfo(info) != SM_RESULT_SUCCESS) return {};
    return info;
}

UrlQueryParams Authentication::GetPasswordTokenRequestParams() const {
    std::optional<std::string> username;
    if (!m_vdiRegistered)
        username = GetClientId(m_configManager, L"", false);
    else if (const auto desktop = virtualDesktop())
        username = GetClientId(m_configManager, wide(desktop->user), false);
    return AuthCommon::GetPasswordTokenRequestParams(username);
}

std::string Authentication::GetClientInstanceRequestBody() {
    std::wstring login;
    Corvex::SystemInfo::getCurrentUserId(login);
    ClientInstance instance;
    instance.clientInstanceId = GetClientId(m_configManager, login, true);
    instance.anonymizedDisplayName = m_configManager->GetGeneralPreferences().anonymizeDisplayName;
    instance.displayName = CloudCommon::GetOSDisplayName();
    if (instance.anonymizedDisplayName)
        instance.displayName =
            Corvex::anonymize(instance.displayName, m_configManager->GetServerInfo().tenantToken);
    instance.domain = CloudCommon::GetUserDomain();
    instance.systemId = CloudCommon::getSystemIdFromCfg(m_configManager);
    instance.hostProfile = m_profileProvider->GetSystemProfile(HostNamePolicy::of(*m_configManager));
    instance.clientProfile = m_profileProvider->GetClientProfile();

    if (auto desktop = virtualDesktop(); desktop && *desktop->user && *desktop->domain) {
        const std::string id = GetClientId(m_configManager, wide(desktop->user), true);
        std::snprintf(desktop->clientInstanceId, sizeof desktop->clientInstanceId, "%s", id.c_str());
        instance.vdiInfo = desktop;
    }
    m_vdiRegistered = instance.vdiInfo.has_value();
    return ClientInstance::serialize(instance);
}

// --- Outcomes

void Authentication::HandleSuccessfulAuthentication(const AuthInfo& info, const std::string& sourceUrl) {
    if (m_vdiChangedDuringAuth) return GetClientToken();
    stopRetries();
    m_signedIn = true;
    m_errorHandler.Subscribe(RETURN_AUTH_ERROR, this);
    m_webRequester->SetEndpoints(info.endUserEndpoint, info.loggingEndpoint, info.apiEndpoint);
    // The flag is cleared before the listeners run. Otherwise a change of the virtual desktop during their
    // calls would be left to a chain of requests that has already ended.
    m_authInProgress = false;
    m_notifier.NotifyListeners(&IAuthEventListener::OnClientAuthenticated,
                               AuthArgs{info.authToken, info.refreshToken, info.endUserEndpoint,
                                        info.loggingEndpoint, info.apiEndpoint, sourceUrl});
}

void Authentication::notifyError(const AuthError& error) const {
    m_notifier.NotifyListeners(&IAuthEventListener::OnAuthenticationError, error);
}

void Authentication::fail(SERVER_REQUEST_TYPE type, const ServerResponse& response, Step again) {
    m_authInProgress = false;
    scheduleRetry(type, response, std::move(again));
    notifyError(prepareAuthErrorArg(response));
}

void Authentication::scheduleRetry(SERVER_REQUEST_TYPE type, const ServerResponse& response, Step again) {
    if (const std::optional<milliseconds> wait = retryPeriodOf(response)) {
        m_retryStore.startWait(type, *wait);
        LOG_INFO("Server send delay of " + std::to_string(wait->count()) + "ms");
        SetReAuthTimer(*wait);
    } else if (mayPass(response)) {
        LOG_INFO("Setting retry to 3 minutes.");
        setHiccupTimer(kRetryAfterHiccup, std::move(again));
    } else if (response.returnType == RETURN_AUTH_ERROR) {
        const milliseconds period =
            boundedSeconds(m_configManager->GetGeneralPreferences().reauthRetryPeriod);
        LOG_INFO("Server did not send delay. Using delay from config:" + std::to_string(period.count()) +
                 "ms");
        if (period > 0ms) SetReAuthTimer(period);
    }
}

void Authentication::OnServerError(const ServerResponse& response) {
    if (response.returnType == RETURN_AUTH_ERROR && m_signedIn.exchange(false)) HandleAuthFailed(response);
}

void Authentication::HandleAuthFailed(const ServerResponse& response) {
    stopStayingSignedIn();
    notifyError({});
    if (response.status == RESPONSE_NO_INTERNET) {
        LOG_ERROR("Handling authentication failure due to internet unavailibility.");
        m_delay = Delay::Regular;
        return setHiccupTimer(kRetryAfterHiccup, [this] { Authenticate(false); });
    }
    LOG_ERROR("Received auth error from server. Getting new access token.");
    if (countRefusal() <= kRefusalsWithoutPause) return GetRefreshedClientToken();
    LOG_INFO("The server keeps refusing its tokens. Setting retry to 1 minute.");
    SetReAuthTimer(kPauseAfterRefusals); // Refreshed tokens are no better than the old ones.
}

int Authentication::countRefusal() {
    const Platform::TimePoint now = Platform::now();
    if (now - m_lastRefusal.exchange(now) > kLongestGapInARow) m_refusalsInARow = 0;
    return ++m_refusalsInARow;
}

void Authentication::onVDIInfoChanged(const VDIInfo&) {
    LOG_ERROR("VDI info changed. Reauthenticating.");
    if (!m_configManager) return;
    stopStayingSignedIn();
    notifyError({});
    if (m_authInProgress)
        m_vdiChangedDuringAuth = true;
    else
        GetClientToken();
}

void Authentication::stopStayingSignedIn() {
    m_signedIn = false;
    m_errorHandler.CancelSubscription(RETURN_AUTH_ERROR, this);
    stopRetries();
    m_refreshTokenTimer.stop();
}

void Authentication::stopRetries() {
    m_reAuthTimer.stop();
    m_hiccupTimer.stop();
}

void Authentication::SetRefreshTokenTimer() {
    const auto remaining = floor<milliseconds>(expiryOf(m_configManager->GetAuthInfo()) - wallTime());
    const milliseconds margin = boundedSeconds(m_configManager->GetGeneralPreferences().refreshPeriod);
    m_refreshTokenTimer.arm(remaining > margin ? remaining - margin : remaining,
                            [this] { GetRefreshedClientToken(); });
}

void Authentication::SetReAuthTimer(milliseconds wait) {
    LOG_DEBUG("Starting re-auth timer");
    m_reAuthTimer.arm(wait, [this] { GetClientToken(); });
}

void Authentication::setHiccupTimer(milliseconds wait, Step step) {
    LOG_DEBUG("Starting re-auth timer");
    if (!step) step = [this] { GetClientToken(); };
    m_hiccupTimer.arm(wait, std::move(step));
}

} // namespace Cloud
