#pragma once

#include "Updates/CvxCloudConnector/Sources/StatusReports.h"
#include "Updates/CvxCloudConnector/Sources/UpdateSource.h"

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class ILDAPProvider;

namespace Cloud {

/// Takes updates from the packages "cvxpem*" of the configured share or folder. The first poll comes right
/// after `Init`. It does nothing while no share is configured. A broken package is logged and stops no other.
class NetworkShareScanner final : public UpdateSource {
public:
    explicit NetworkShareScanner(const SourceServices& services)
        : UpdateSource(services), m_statusHandler(services.updatesData, services.taken) {}
    ~NetworkShareScanner() override { Exit(); }

    void Init();
    void Exit() { stopPolling(); }
    /// This handler sends no reports; it writes them to the log.
    UpdateStatusHandler& GetUpdateStatusHandler() { return m_statusHandler; }

private:
    struct Package;
    using Packages = std::vector<Package>;
    struct Membership {
        bool isMember = false;
        Platform::TimePoint validUntil;
    };

    Outcome poll(bool userAsked) override;
    void afterPoll() override;
    /// Returns nothing when the share cannot be read.
    std::optional<Packages> readShare(const std::string& share) const;
    void withdrawMissing(const Packages& packages);
    void receiveForDevices(const Packages& packages);
    /// Returns the descriptor with the highest version among those that are meant for this user, or null.
    const Json::Value* choose(const Packages& packages, std::string_view type, int32_t productId = 0);
    /// The directory tells each provider the user's groups once.
    std::shared_ptr<ILDAPProvider> directoryOfPoll();
    bool isMember(const LdapGroupUpdateResponsePayload& group);

    UpdateStatusHandler m_statusHandler;
    std::map<std::string, Membership> m_memberships; ///< by query; for the polling thread
    std::shared_ptr<ILDAPProvider> m_directory;      ///< null until the running poll needs it
};

} // namespace Cloud
