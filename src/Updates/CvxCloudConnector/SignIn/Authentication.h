#pragma once

#include "Portico/Clock.h"
#include "Updates/CvxCloudConnector/IAuthEventListener.h"
#include "Updates/CvxCloudConnector/Notificator.h"
#include "Updates/CvxCloudConnector/SignIn/AuthPayloads.h"
#include "Updates/CvxCloudConnector/SignIn/StepTimer.h"
#include "Updates/CvxCloudConnector/Transport/ErrorHandler.h"

#include <atomic>
#include <chrono>
#include <functional>
#include <optional>
#include <string>

struct AuthInfo;

namespace Cloud {

class RetryPeriodPersistance;

/// The OAuth client of the cloud. A full authentication is a chain of four requests: client token, tenant
/// configuration, registration and the user's token. The tokens are stored in the configuration and refreshed
/// before they expire, or when the server refuses them. From the third refusal in a row, the refresh waits a
/// minute.
///
/// A failure that may pass by itself is tried again after 3 minutes: a missing network, a server that cannot
/// be reached, fails or gives an unreadable answer. A wait that the server names comes first, and refused
/// credentials are tried again after the configured `reauthRetryPeriod`, if there is one. A refused refresh
/// token leads to a full authentication without such a period too, after a minute. Other refusals are final.
///
/// May be used from any thread. The requester must have exited before this object is destroyed.
class Authentication final : public ErrorHandlerListener, public ISessionManagerIntVDIEvents {
public:
    /// Nothing is owned. `sessionManagerInt` may be null.
    Authentication(IWebRequester* webRequester, ISystemProfileProvider* profileProvider,
                   Notifier<IAuthEventListener> notifier, ErrorHandler& errorHandler,
                   IConfigurationManager* configManager, ISessionManagerInt* sessionManagerInt,
                   RetryPeriodPersistance& retryStore);
    ~Authentication() override; ///< waits for a step that a timer has started

    void Init();
    void Exit();
    /// Returns once the first request is queued; the listeners get the outcome. Without `force` it prefers
    /// the stored tokens, and tells the listeners before it returns when those are still good. Does nothing
    /// before `Init` and after `Exit`.
    void Authenticate(bool force);
    /// For a user who does not want to wait, and for a network that has changed: ends the wait after a
    /// failure that may have passed, and tries again even after a final refusal. It does not shorten the
    /// other waits. Returns whether the listeners are going to be told an outcome soon.
    bool tryAtOnce();

    static std::string GetClientId(IConfigurationManager* configManager, const std::wstring& userId,
                                   bool retBothBitLengthClId);
    /// Returns a serialized `AuthenticationRequestPayload`. The configuration manager must not be null.
    std::string GetSystemProfile() const;

    void OnServerError(const ServerResponse& response) override;
    void onVDIInfoChanged(const VDIInfo& info) override;

private:
    using Step = std::function<void()>;
    /// What the next attempt does when there is no internet. `Initial` waits briefly, `RegularFirstTime`
    /// tells the listeners and waits the regular time, and `Regular` only waits.
    enum class Delay { Initial, RegularFirstTime, Regular };

    void useStoredTokens();
    void waitForInternet(bool force);

    void GetClientToken();
    void onClientToken(const ServerResponse& response);
    // The client's own token only serves for these two requests. Others go on with the user's last one.
    void GetTenantConfig(const std::string& clientToken);
    void RegisterClientInstance(const std::string& clientToken);
    void GetResourceOwnerToken();
    void GetRefreshedClientToken();
    bool takeUserToken(const ServerResponse& response); ///< returns false for a failure

    bool passesRetryGate(SERVER_REQUEST_TYPE type);
    void requestToken(const UrlQueryParams& parameters, ResponseCallback callback);
    /// Returns nothing unless the response holds a token and all endpoints.
    std::optional<AuthInfo> readTokens(const ServerResponse& response);
    /// Makes the next start sign in anew if this one does not get the user's token.
    void expireStoredTokens();
    std::optional<VDIInfo> virtualDesktop() const;
    UrlQueryParams GetPasswordTokenRequestParams() const;
    std::string GetClientInstanceRequestBody();

    void HandleSuccessfulAuthentication(const AuthInfo& info, const std::string& sourceUrl);
    void HandleAuthFailed(const ServerResponse& response);
    /// Returns how many refusals there have been in a row, with this one.
    int countRefusal();
    void notifyError(const AuthError& error) const;
    /// Ends an exchange that has failed. `again` is the step that follows a failure that may pass; without
    /// one it is a full authentication.
    void fail(SERVER_REQUEST_TYPE type, const ServerResponse& response, Step again = {});
    void scheduleRetry(SERVER_REQUEST_TYPE type, const ServerResponse& response, Step again);
    void stopStayingSignedIn();
    void stopRetries();
    void SetRefreshTokenTimer();
    void SetReAuthTimer(std::chrono::milliseconds wait); ///< starts a full authentication
    void setHiccupTimer(std::chrono::milliseconds wait, Step step);

    IWebRequester* const m_webRequester;
    ISystemProfileProvider* const m_profileProvider;
    ErrorHandler& m_errorHandler;
    IConfigurationManager* const m_configManager;
    ISessionManagerInt* const m_sessionManagerInt;
    RetryPeriodPersistance& m_retryStore;
    const Notifier<IAuthEventListener> m_notifier;

    std::atomic<bool> m_running = false;
    std::atomic<Delay> m_delay = Delay::Initial;
    std::atomic<bool> m_signedIn = false; ///< of several workers with a refused token, only one finds it set
    std::atomic<int> m_refusalsInARow = 0;
    std::atomic<Platform::TimePoint> m_lastRefusal{};
    std::atomic<bool> m_vdiChangedDuringAuth = false;
    std::atomic<bool> m_authInProgress = false;
    std::atomic<bool> m_vdiRegistered = false;
    std::atomic<bool> m_vdiReauthPending = true; ///< stored tokens may be those of another desktop's user

    Platform::SerialQueue m_authTasks{"Authentication"};
    /// Runs while the server or the configuration wants no request.
    StepTimer m_reAuthTimer{"Timer_Authentication_ReAuthentication", m_authTasks};
    StepTimer m_hiccupTimer{"Timer_Authentication_Hiccup", m_authTasks}; ///< follows a failure that may pass
    StepTimer m_refreshTokenTimer{"Timer_Authentication_RefreshToken", m_authTasks};
};

} // namespace Cloud
