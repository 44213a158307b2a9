#pragma once

#include "Updates/CvxCloudConnector/TenantConfig.h"
#include "Updates/CvxCloudConnector/Transport/IWebRequester.h"

#include <chrono>
#include <map>
#include <mutex>
#include <string>
#include <vector>

/// What the connector remembers between runs of the program, in the user's folder "Corvex". Each store reads
/// its file when it is made and saves it at every change; a change holds even when the file cannot be
/// written. They may be used from any thread.
namespace Cloud {

using WallTime = std::chrono::sys_time<std::chrono::microseconds>;
WallTime wallTime();

/// "retries.json": for each type of request, the time before which the server wants none.
class RetryPeriodPersistance {
public:
    RetryPeriodPersistance();

    /// Returns the epoch when no time is stored.
    WallTime getRetryTime(SERVER_REQUEST_TYPE type) const;
    void setRetryTime(SERVER_REQUEST_TYPE type, WallTime time);
    void clearRetryTime(SERVER_REQUEST_TYPE type);

private:
    void save() const;

    mutable std::mutex m_mutex;
    std::map<int32_t, WallTime> m_times;
};

/// Holds what is kept of the last tenant configuration.
struct AdminConfigUpdateData {
    std::string lastUpdateId;
    std::vector<LdapGroupUpdateResponsePayload> ldapGroups;
    std::vector<std::string> attributes;

    bool operator==(const AdminConfigUpdateData&) const = default;
};

/// Keeps the last tenant configuration and the id of the last software-settings update in "updateData.json".
class UpdatesDataPersistance {
public:
    UpdatesDataPersistance();

    AdminConfigUpdateData GetAdminConfigUpdateData() const;
    void SetAdminConfigUpdateData(const AdminConfigUpdateData& data);
    /// The id of the last software-settings update that completed.
    std::string GetSoftwareSettingsUpdateId() const;
    void SetSoftwareSettingsUpdateId(const std::string& id);

private:
    void save() const;

    mutable std::mutex m_mutex;
    AdminConfigUpdateData m_adminConfig;
    std::string m_softwareSettingsId;
};

} // namespace Cloud
