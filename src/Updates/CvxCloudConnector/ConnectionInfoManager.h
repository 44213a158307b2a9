#pragma once

#include "Api/Configuration/IConfigurationManager.h"
#include "Api/Updates/IConnectionInfoManager.h"
#include "Updates/CvxCloudConnector/IAuthEventListener.h"
#include "Updates/CvxCloudConnector/IUpdateEventListener.h"
#include "Updates/CvxCloudConnector/Notificator.h"

#include <map>
#include <mutex>
#include <string>
#include <vector>

namespace Cloud {

/// Follows the polls of an update source. What it knows stays across `Exit` and `Init`. Its listeners run
/// under its mutex, so that they get the changes in their order.
class OfflineConnectionInfoManager : public IConnectionInfoManager, public IUpdateEventListener {
public:
    explicit OfflineConnectionInfoManager(Registrator<IUpdateEventListener> updateEvents)
        : m_updateEvents(updateEvents) {}

    void Init() override { m_updateEvents.RegisterListener(this); }
    void Exit() override { m_updateEvents.UnregisterListener(this); }
    void subscribeListener(IConnectionInfoListener* listener) override;
    void unsubscribeListener(IConnectionInfoListener* listener) override;
    /// Never call it from a listener.
    ConnectionInfo getConnectionInfo() const;

    void OnUpdatePoll(const UpdatePollArgs& args) override;
    void OnClientUpdateReceived(const UpdateReceivedArgs&) override {}
    void OnLdapGroupsChanged(const std::vector<std::wstring>& groups) override;

protected:
    void setAuthenticated(bool authenticated);
    void setPollDelay(int64_t minutes);

private:
    const Registrator<IUpdateEventListener> m_updateEvents;
    mutable std::mutex m_mutex;
    ConnectionInfo m_info;
    Observable<IConnectionInfoListener> m_listeners;
};

/// Also follows the authentication and, for its whole life, the preference `pollDelay`.
class ConnectionInfoManager final : public OfflineConnectionInfoManager,
                                    public IAuthEventListener,
                                    public IConfigurationChangedListener {
public:
    /// `configManager` is not owned and may be null.
    ConnectionInfoManager(Registrator<IAuthEventListener> authEvents,
                          Registrator<IUpdateEventListener> updateEvents,
                          IConfigurationManager* configManager);
    ~ConnectionInfoManager() override;

    void Init() override;
    void Exit() override;

    void OnClientAuthenticated(const AuthArgs&) override { setAuthenticated(true); }
    void OnAuthenticationError(const AuthError&) override { setAuthenticated(false); }
    void OnGeneralPreferencesChanged(const GeneralPreferences&) override {}
    void OnUserPreferencesChanged(const UserPreferenceConfig& preferences) override;
    void OnPluginConfigChanged(const std::map<int32_t, PluginInfo>&) override {}

private:
    const Registrator<IAuthEventListener> m_authEvents;
    IConfigurationManager* const m_configManager;
};

} // namespace Cloud
