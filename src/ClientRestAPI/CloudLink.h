#pragma once

#include "Api/Updates/IConnectionInfoManager.h"
#include "ClientRestAPI/ChangeQueue.h"
#include "Portico/Clock.h"

#include <mutex>
#include <optional>
#include <string>
#include <vector>

class IConfigurationManager;
class IEnterpriseConnectorRequester;

namespace LocalApi {

/// What the services know of the source of updates, be it the cloud or a network share. All operations may be
/// called from any thread.
class CloudLink : private IConnectionInfoListener {
public:
    /// The pointers may be null. All four outlive this object.
    CloudLink(IConfigurationManager* configuration, IConnectionInfoManager* connectionInfo,
              IEnterpriseConnectorRequester* connector, ChangeQueue& changes);
    ~CloudLink();

    IEnterpriseConnectorRequester* connector() const { return m_connector; }
    bool usesCloud() const;
    /// Whether an administrator has set up any source.
    bool isManaged() const;
    Json::Value describe() const;

    /// Notes that the user has asked for a check, whose end then becomes the change "checked".
    void expectCheck();
    /// Whether the user's check is still running. One that takes too long, for example because it waits for a
    /// sign-in, is ended here as failed.
    bool isChecking();

private:
    void OnAuthenticationStatusChanged(const AuthConnectionStatus& status) override;
    void OnUpdateConnectionStatusChanged(const UpdatesConnectionStatus& status) override;
    void OnLdapGroupsChanged(const std::vector<std::wstring>&) override {}
    void endCheck(bool succeeded);

    IConfigurationManager* const m_configuration;
    IConnectionInfoManager* const m_connectionInfo;
    IEnterpriseConnectorRequester* const m_connector;
    ChangeQueue& m_changes;

    mutable std::mutex m_mutex; ///< guards the rest
    ConnectionInfo m_known;
    std::optional<Platform::TimePoint> m_checkDeadline;
};

} // namespace LocalApi
