#include "Updates/CvxCloudConnector/ConnectionInfoManager.h"

#include <mutex>
#include <string>
#include <vector>

namespace Cloud {
namespace {

constexpr int64_t kMillisecondsPerMinute = 60'000;

} // namespace

void OfflineConnectionInfoManager::subscribeListener(IConnectionInfoListener* listener) {
    m_listeners.subscribe(listener);
}

void OfflineConnectionInfoManager::unsubscribeListener(IConnectionInfoListener* listener) {
    m_listeners.cancel_subscription(listener);
}

ConnectionInfo OfflineConnectionInfoManager::getConnectionInfo() const {
    const std::lock_guard lock(m_mutex);
    return m_info;
}

void OfflineConnectionInfoManager::OnUpdatePoll(const UpdatePollArgs& args) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    UpdatesConnectionStatus& status = m_info.updatesStatus;
    status.lastPollTime = args.pollTime;
    if (status.pollInterval == 0) status.pollInterval = args.pollDelay * kMillisecondsPerMinute;
    status.nextPollTime = status.lastPollTime + status.pollInterval;
    status.lastPollSucceeded = args.succeeded;
    if (args.succeeded) {
        status.lastSuccessTime = args.pollTime;
        status.updatesFound = args.updatesFound;
    }
    m_listeners.fire_to_all(&IConnectionInfoListener::OnUpdateConnectionStatusChanged, status);
}

void OfflineConnectionInfoManager::OnLdapGroupsChanged(const std::vector<std::wstring>& groups) {
    const std::lock_guard lock(m_mutex);
    m_info.ldapGroups = groups;
    m_listeners.fire_to_all(&IConnectionInfoListener::OnLdapGroupsChanged, groups);
}

void OfflineConnectionInfoManager::setAuthenticated(bool authenticated) {
    const std::lock_guard lock(m_mutex);
    m_info.authStatus.authenticated = authenticated;
    m_listeners.fire_to_all(&IConnectionInfoListener::OnAuthenticationStatusChanged, m_info.authStatus);
}

void OfflineConnectionInfoManager::setPollDelay(int64_t minutes) {
    const std::lock_guard lock(m_mutex);
    UpdatesConnectionStatus& status = m_info.updatesStatus;
    status.pollInterval = minutes * kMillisecondsPerMinute;
    status.nextPollTime = status.lastPollTime + status.pollInterval;
    if (status.lastPollTime != 0)
        m_listeners.fire_to_all(&IConnectionInfoListener::OnUpdateConnectionStatusChanged, status);
}

ConnectionInfoManager::ConnectionInfoManager(Registrator<IAuthEventListener> authEvents,
                                             Registrator<IUpdateEventListener> updateEvents,
                                             IConfigurationManager* configManager)
    : OfflineConnectionInfoManager(updateEvents), m_authEvents(authEvents), m_configManager(configManager) {
    if (m_configManager) m_configManager->RegisterListener(this);
}

ConnectionInfoManager::~ConnectionInfoManager() {
    if (m_configManager) m_configManager->UnregisterListener(this);
}

void ConnectionInfoManager::Init() {
    OfflineConnectionInfoManager::Init();
    m_authEvents.RegisterListener(this);
}

void ConnectionInfoManager::Exit() {
    OfflineConnectionInfoManager::Exit();
    m_authEvents.UnregisterListener(this);
}

void ConnectionInfoManager::OnUserPreferencesChanged(const UserPreferenceConfig& preferences) {
    setPollDelay(preferences.pollDelay.value);
}

} // namespace Cloud
