#pragma once

#include "Api/Updates/ICloudValidation.h"
#include "Api/Updates/IConnectionInfoManager.h"
#include "Updates/CvxCloudConnector/IAuthEventListener.h"
#include "Updates/CvxCloudConnector/Notificator.h"
#include "Updates/CvxCloudConnector/Transport/IWebRequester.h"

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <string>
#include <variant>
#include <vector>

class AbstractLDAPProviderFactory;
class IConfigurationManager;
class ISessionManager;

namespace Cloud {

class Authentication;
class UpdatesDataPersistance;

/// Tests the network, the authentication, the web API, a download and the directory, and lists the policies
/// and the polling cycle. A `validate` during a run returns at once. May be used from any thread.
class CloudValidation final : public ICloudValidation,
                              public IAuthEventListener,
                              public IConnectionInfoListener {
public:
    /// Nothing is owned. `sessionManager` may be null.
    CloudValidation(IWebRequester* webRequester, IConfigurationManager* configManager,
                    ISessionManager* sessionManager, AbstractLDAPProviderFactory* ldapProviderFactory,
                    UpdatesDataPersistance* updatesData, Authentication* authentication,
                    Registrator<IAuthEventListener> registrator,
                    IConnectionInfoManager* connectionInfoManager);
    ~CloudValidation() override; ///< cuts a run short and waits until it has returned

    void Init();
    /// Cuts a run short, without waiting for it. One that still waits for its authentication ends without
    /// `onCloudValidationFinished`.
    void Exit();

    void validate() override;
    TestEnvironmentResults getResults() override;
    int registerObserver(ICloudValidationCallbacks* observer) override;
    int unregisterObserver(ICloudValidationCallbacks* observer) override;

    void OnClientAuthenticated(const AuthArgs& args) override;
    void OnAuthenticationError(const AuthError& error) override;
    void OnAuthenticationStatusChanged(const AuthConnectionStatus&) override {}
    void OnUpdateConnectionStatusChanged(const UpdatesConnectionStatus& status) override;
    void OnLdapGroupsChanged(const std::vector<std::wstring>&) override {}

private:
    using Rows = std::vector<TestEnvironmentEntry>;
    using AuthOutcome = std::variant<AuthArgs, AuthError>;
    enum class SignIn { Succeeded, Failed, CutShort };

    bool beginRun();
    void endRun();
    void cutShort();
    bool runChecks();
    SignIn validateAuth();
    void validateWebApi();
    void validateFileDownload();
    void collectLDAPInformation();
    void collectPollingCycle();

    void deliver(AuthOutcome outcome);
    ServerResponse ask(SERVER_REQUEST_TYPE type, const UrlQueryParams& parameters);
    void add(Rows TestEnvironmentResults::*category, const Rows& rows);
    void addConnectivity(const TestEnvironmentEntry& row, const std::string& url = {});

    IWebRequester* const m_webRequester;
    IConfigurationManager* const m_configManager;
    ISessionManager* const m_sessionManager;
    AbstractLDAPProviderFactory* const m_ldapProviderFactory;
    UpdatesDataPersistance* const m_updatesData;
    Authentication* const m_authentication;
    const Registrator<IAuthEventListener> m_registrator;
    IConnectionInfoManager* const m_connectionInfoManager;
    Observable<ICloudValidationCallbacks> m_observers;

    std::mutex m_mutex; ///< guards all below
    std::condition_variable m_changed;
    TestEnvironmentResults m_results;
    bool m_exiting = false;
    bool m_running = false;
    std::atomic<bool> m_cutShort = false; ///< stays set for the run, also when `Init` follows `Exit`
    std::optional<AuthOutcome> m_authOutcome;
    bool m_updateStatusReceived = false;
    UpdatesConnectionStatus m_updateStatus;
};

} // namespace Cloud
