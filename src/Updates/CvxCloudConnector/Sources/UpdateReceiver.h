#pragma once

#include "Portico/Clock.h"
#include "Updates/CvxCloudConnector/IUpdateEventListener.h"
#include "Updates/CvxCloudConnector/Notificator.h"
#include "Updates/CvxCloudConnector/TenantConfig.h"

#include <json/value.h>

#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

class AbstractLDAPProviderFactory;
class IConfigurationManager;
class IDeviceManager;
class IUpdateHandler;

namespace Cloud {

class UpdatesDataPersistance;

/// What an update source works with. Nothing is owned. Only the device manager and the update handler may be
/// null, and the latter only in a source that is never started.
struct SourceServices {
    IConfigurationManager* configuration;
    IDeviceManager* deviceManager;
    IUpdateHandler* updateHandler;
    UpdatesDataPersistance* updatesData;
    AbstractLDAPProviderFactory* ldapProviderFactory;
    Notifier<IUpdateEventListener> notifier;
};

/// An attached device, or a child behind one.
struct UpdateTarget {
    int32_t productId = 0;
    std::wstring serialNumber;
    std::string version; ///< its set id
    /// That of the headset behind a base; "0" while it is away.
    std::string headsetVersion = {};

    bool operator==(const UpdateTarget&) const = default;
};

/// What the directory knows of the user, as far as a tenant configuration asks for it.
struct DirectoryFacts {
    std::vector<std::string> groups;
    std::map<std::string, std::vector<std::string>> attributes;
};

/// Turns the answers of the cloud and the descriptors of a share into updates for the coordinator. It takes
/// each id once for each device, so that a silent update which fails is not tried at every poll. Only one
/// thread may use it at a time. It asks devices and the directory, and waits for them.
class UpdateReceiver {
public:
    explicit UpdateReceiver(const SourceServices& services) : m_services(services) {}

    /// Returns the directory's facts when the configuration is new and asks for any. A directory that does
    /// not answer is asked again after an hour.
    std::optional<DirectoryFacts> receiveTenantConfig(const Json::Value& answer);
    /// Hands over only what the device needs.
    void receiveFirmware(const Json::Value& answer, const UpdateTarget& device);
    void receiveSoftware(const Json::Value& answer);
    void receiveDeviceSettings(const Json::Value& answer, const UpdateTarget& device);
    void receiveSoftwareSettings(const Json::Value& answer);
    void receiveThemes(const Json::Value& answer);

    /// Withdraws the product's offer if it came from here. An archive that the user has chosen stays listed.
    /// The offer may be taken again.
    void withdrawFirmware(int32_t productId);
    /// The id of the offer that is listed for each product.
    std::map<int32_t, std::string> listedFirmware() const { return m_listedFirmware; }

    /// `forgetAll` and `forgetFirmware` allow updates that were taken before to be taken again.
    void forgetAll();
    void forgetFirmware(int32_t productId);

    /// How many updates it has handed over so far.
    int32_t handedOver() const { return m_handedOver; }

private:
    enum class Kind { TenantConfig, Firmware, Software, DeviceSettings, SoftwareSettings };
    struct Taken {
        Kind kind;
        std::string id;
        int32_t productId = 0;
        std::wstring serialNumber = {};

        auto operator<=>(const Taken&) const = default;
    };

    /// Notes the update as taken. Returns false for one that has been taken before or has no id.
    bool take(const Taken& update);
    void announce(const std::string& id);
    void applySettings(const TennantConfigSettingsResponsePayload& settings);
    std::optional<DirectoryFacts> askDirectory(const LdapConfigUpdateResponsePayload& ldap);

    const SourceServices m_services;
    std::set<Taken> m_taken;
    /// Firmware that the device did not need as it was then. It is compared again when the device has
    /// changed, since the headset of a base may have been away.
    std::map<Taken, UpdateTarget> m_unneeded;
    std::map<int32_t, std::string> m_listedFirmware;
    /// When a directory that has not answered is asked again.
    Platform::TimePoint m_nextQuery = Platform::TimePoint::max();
    int32_t m_handedOver = 0;
};

/// Returns false for plain http to another host than this one, where anybody on the way could exchange the
/// package.
bool isSafeForSoftware(const std::string& address);

} // namespace Cloud
