#pragma once

#include "Api/Updates/UpdateTypes.h"
#include "Updates/CvxCloudConnector/TenantConfig.h"
#include "Updates/CvxCloudConnector/Transport/IWebRequester.h"

#include <chrono>
#include <map>
#include <mutex>
#include <string>
#include <vector>

class IConfigurationManager;
class JsonDeSerializer;
class JsonSerializer;

/// What the connector remembers between runs of the program, in the user's folder "Corvex". Each store reads
/// its file when it is made and saves it at every change; a change holds even when the file cannot be
/// written. A file names the tenant and the server that its content is from, and counts only for them. The
/// stores may be used from any thread. They do not own the configuration manager.
namespace Cloud {

using WallTime = std::chrono::sys_time<std::chrono::microseconds>;
WallTime wallTime();

/// A time in which something is not tried again, also after a restart. When the clock shows less than the
/// wait's begin, it was wrong then, and the wait does not count. So a clock that is put right never makes one
/// longer.
struct Wait {
    WallTime begin;
    WallTime end;

    static Wait fromNow(WallTime::duration length);
    WallTime::duration length() const { return end - begin; }
    WallTime::duration remaining() const; ///< 0 when it is over or does not count

    bool operator==(const Wait&) const = default;
    static void serialize(JsonSerializer& writer, const Wait& wait);
    static Wait deserialize(const JsonDeSerializer& reader);
};

/// "retries.json": for each type of request, the time in which the server wants none.
class RetryPeriodPersistance {
public:
    explicit RetryPeriodPersistance(IConfigurationManager& configuration);

    WallTime::duration remaining(SERVER_REQUEST_TYPE type) const; ///< 0 when no wait is stored
    void startWait(SERVER_REQUEST_TYPE type, WallTime::duration length);
    void clear(SERVER_REQUEST_TYPE type);

private:
    void save() const;

    IConfigurationManager& m_configuration;
    mutable std::mutex m_mutex;
    std::map<int32_t, Wait> m_waits;
};

/// Tells the updates apart that a source has. Two devices may get the same one.
struct UpdateKey {
    UpdateType type = utUnknown;
    std::string id;
    int32_t productId = 0; ///< only for firmware and device settings
    std::wstring serialNumber = {};

    bool operator==(const UpdateKey&) const = default;
};

/// An update that has failed before it changed anything, and waits for its next try.
struct WaitingUpdate {
    UpdateKey key;
    bool lackedHeadset = false; ///< at the last try
    Wait wait;

    bool operator==(const WaitingUpdate&) const = default;
    static void serialize(JsonSerializer& writer, const WaitingUpdate& update);
    static WaitingUpdate deserialize(const JsonDeSerializer& reader);
};

/// Holds what is kept of the last tenant configuration.
struct AdminConfigUpdateData {
    std::string lastUpdateId;
    std::vector<LdapGroupUpdateResponsePayload> ldapGroups;
    std::vector<std::string> attributes;

    bool operator==(const AdminConfigUpdateData&) const = default;
};

/// Keeps the last tenant configuration, the waiting updates and the user's groups in "updateData.json".
class UpdatesDataPersistance {
public:
    explicit UpdatesDataPersistance(IConfigurationManager& configuration);

    AdminConfigUpdateData GetAdminConfigUpdateData() const;
    void SetAdminConfigUpdateData(const AdminConfigUpdateData& data);
    /// The id of the last software-settings update that completed. The configuration manager stores it beside
    /// these settings. An empty id means that any update is to be applied.
    std::string GetSoftwareSettingsUpdateId() const;
    void SetSoftwareSettingsUpdateId(const std::string& id);
    std::vector<WaitingUpdate> GetWaitingUpdates() const;
    void SetWaitingUpdates(const std::vector<WaitingUpdate>& updates);
    /// Whether the user is in the group that the query names, as the directory has told last.
    bool IsInGroup(const std::string& query) const;
    void SetInGroup(const std::string& query, bool isMember);

private:
    void save() const;

    IConfigurationManager& m_configuration;
    mutable std::mutex m_mutex;
    AdminConfigUpdateData m_adminConfig;
    std::vector<WaitingUpdate> m_waitingUpdates;
    std::vector<std::string> m_groupsOfUser; ///< their queries
};

} // namespace Cloud
