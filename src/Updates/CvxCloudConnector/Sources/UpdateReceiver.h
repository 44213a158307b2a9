#pragma once

#include "Api/Updates/IUpdateHandler.h"
#include "Portico/Clock.h"
#include "Updates/CvxCloudConnector/IUpdateEventListener.h"
#include "Updates/CvxCloudConnector/Notificator.h"
#include "Updates/CvxCloudConnector/Sources/TakenUpdates.h"
#include "Updates/CvxCloudConnector/TenantConfig.h"

#include <json/value.h>

#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

class AbstractLDAPProviderFactory;
class IConfigurationManager;
class IDeviceManager;
struct FWUResponsePayload;
struct LDAPServersInformation;

namespace Cloud {

class UpdatesDataPersistance;
struct AdminConfigUpdateData;

/// What an update source works with. Nothing is owned. Only the device manager and the update handler may be
/// null, and the latter only in a source that is never started.
struct SourceServices {
    IConfigurationManager* configuration;
    IDeviceManager* deviceManager;
    IUpdateHandler* updateHandler;
    UpdatesDataPersistance* updatesData;
    TakenUpdates* taken;
    AbstractLDAPProviderFactory* ldapProviderFactory;
    Notifier<IUpdateEventListener> notifier;
};

/// An attached device, or a child behind one.
struct UpdateTarget {
    /// The version of a device whose last update was cut, whatever it shows. Any offer suits it.
    static constexpr const char* kUnfinished = "0";

    int32_t productId = 0;
    std::wstring serialNumber;
    std::string version; ///< its set id
    /// That of the headset behind a base; "0" while it is away.
    std::string headsetVersion = {};

    bool lacksHeadset() const { return headsetVersion == "0"; }
    bool operator==(const UpdateTarget&) const = default;
};

/// What a policy and its offer are for.
struct PolicyTarget {
    UpdateType type = utUnknown;
    int32_t productId = 0; ///< 0 where no device is meant

    auto operator<=>(const PolicyTarget&) const = default;
};

/// What the directory knows of the user, as far as a tenant configuration asks for it.
struct DirectoryFacts {
    std::vector<std::string> groups;
    std::map<std::string, std::vector<std::string>> attributes;
};

/// Turns the answers of the cloud and the descriptors of a share into updates for the coordinator. It takes
/// each id once for each device, unless `TakenUpdates` gives a reason to do so again. Only one thread may use
/// it at a time. It asks devices and the directory, and waits for them.
class UpdateReceiver {
public:
    /// `isEnding` ends the questions to the directory.
    UpdateReceiver(const SourceServices& services, std::function<bool()> isEnding)
        : m_services(services), m_isEnding(std::move(isEnding)) {}

    void receiveTenantConfig(const Json::Value& answer);
    /// Hands over only what the device needs.
    void receiveFirmware(const Json::Value& answer, const UpdateTarget& device);
    void receiveSoftware(const Json::Value& answer);
    void receiveDeviceSettings(const Json::Value& answer, const UpdateTarget& device);
    void receiveSoftwareSettings(const Json::Value& answer);
    void receiveThemes(const Json::Value& answer);

    /// Asks the directory what a new tenant configuration wants to know, and hands that to `tell`. When the
    /// directory has not answered every question, or `tell` returns false, it does so again after an hour.
    void askDirectory(const std::function<bool(const DirectoryFacts&)>& tell);

    /// Says which ids the source has for the target now. An offer that came from here and is not among them
    /// is withdrawn, and may be taken again later. So may settings that others have replaced. Without any id,
    /// the target's policy is no longer in force.
    void keepOnly(const PolicyTarget& target, const std::set<std::string>& ids);
    /// Returns the targets for which the source has had something.
    std::vector<PolicyTarget> targetsWithPolicy() const;

    /// `forgetAll` and `forgetFirmware` allow updates that were taken before to be taken again.
    void forgetAll();
    void forgetFirmware(int32_t productId);

    /// How many updates it has handed over so far.
    int32_t handedOver() const { return m_handedOver; }

private:
    TakenUpdates::News take(const TakenUpdates::Update& update, const Json::Value& answer,
                            bool lacksHeadset = false);
    bool needs(const UpdateTarget& device, const FWUResponsePayload& offer);
    void notePolicy(const PolicyTarget& target, const std::string& name);
    void list(const PolicyTarget& target, const std::string& id, IUpdateHandler::DeployMode mode);
    void withdraw(const PolicyTarget& target);
    void announce(const std::string& id);
    void applySettings(const TennantConfigSettingsResponsePayload& settings);
    std::optional<DirectoryFacts> readDirectory(const AdminConfigUpdateData& wanted) const;

    const SourceServices m_services;
    const std::function<bool()> m_isEnding;
    /// The ids of firmware, each with a device that did not need it as it was then. It is compared again when
    /// the device has changed, since the headset of a base may have been away.
    std::vector<std::pair<std::string, UpdateTarget>> m_unneeded;
    /// The id of the offer that is listed for the target; empty where none is.
    std::map<PolicyTarget, std::string> m_policies;
    Platform::TimePoint m_nextQuery = Platform::TimePoint::max(); ///< to the directory
    int32_t m_handedOver = 0;
};

/// Whether the directory has answered a query. The query's result cannot tell this: it is a failure also for
/// a user who is in no group.
bool hasReached(const LDAPServersInformation& servers);

/// Returns false for plain http to another host than this one, where anybody on the way could exchange the
/// software or the firmware.
bool isSafeForSoftware(const std::string& address);

} // namespace Cloud
