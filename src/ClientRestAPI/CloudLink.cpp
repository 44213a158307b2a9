#include "ClientRestAPI/CloudLink.h"

#include "Api/Configuration/IConfigurationManager.h"
#include "Api/Updates/EnterpriseConnector.h"

#include <chrono>
#include <mutex>
#include <optional>
#include <utility>

namespace LocalApi {
namespace {

constexpr auto kLongestCheck = std::chrono::seconds(60);

} // namespace

CloudLink::CloudLink(IConfigurationManager* configuration, IConnectionInfoManager* connectionInfo,
                     IEnterpriseConnectorRequester* connector, ChangeQueue& changes)
    : m_configuration(configuration), m_connectionInfo(connectionInfo), m_connector(connector),
      m_changes(changes) {
    if (m_connectionInfo) m_connectionInfo->subscribeListener(this);
}

CloudLink::~CloudLink() {
    if (m_connectionInfo) m_connectionInfo->unsubscribeListener(this);
}

bool CloudLink::usesCloud() const {
    return m_connector && m_configuration && m_connector->getCloudValidator() &&
           !m_configuration->GetServerInfo().authUrl.empty();
}

bool CloudLink::isManaged() const {
    return usesCloud() ||
           (m_connector && m_configuration && !m_configuration->GetServerInfo().networkShare.empty());
}

Json::Value CloudLink::describe() const {
    const bool cloud = usesCloud();
    const std::lock_guard lock(m_mutex);
    // clang-format off
    return object({
        {"cloud",             cloud},
        {"authenticated",     m_known.authStatus.authenticated},
        {"lastPollTime",      m_known.updatesStatus.lastPollTime},
        {"nextPollTime",      m_known.updatesStatus.nextPollTime},
        {"lastPollSucceeded", m_known.updatesStatus.lastPollSucceeded},
    });
    // clang-format on
}

void CloudLink::expectCheck() {
    const std::lock_guard lock(m_mutex);
    m_checkDeadline = Platform::now() + kLongestCheck;
}

bool CloudLink::isChecking() {
    const std::lock_guard lock(m_mutex);
    if (m_checkDeadline && Platform::now() > *m_checkDeadline) endCheck(false);
    return m_checkDeadline.has_value();
}

void CloudLink::endCheck(bool succeeded) {
    if (!std::exchange(m_checkDeadline, std::nullopt)) return;
    m_changes.add("checked", object({{"succeeded", succeeded}}));
    m_changes.add("updates");
}

void CloudLink::OnAuthenticationStatusChanged(const AuthConnectionStatus& status) {
    const std::lock_guard lock(m_mutex);
    m_known.authStatus = status;
    m_changes.add("connection");
}

void CloudLink::OnUpdateConnectionStatusChanged(const UpdatesConnectionStatus& status) {
    const std::lock_guard lock(m_mutex);
    if (status.lastPollTime != m_known.updatesStatus.lastPollTime) endCheck(status.lastPollSucceeded);
    m_known.updatesStatus = status;
    m_changes.add("connection");
}

} // namespace LocalApi
