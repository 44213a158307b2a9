#include "Updates/CvxCloudConnector/Stores.h"

#include "Api/Configuration/IConfigurationManager.h"
#include "Base/JsonDeSerializer.h"
#include "Base/JsonSerializer.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Utility/Files/FileReplacement.h"
#include "Utility/Files/StoredFile.h"
#include "Utility/Installation/PathUtils.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <sstream>
#include <string>
#include <utility>

namespace Cloud {
namespace {

namespace fs = std::filesystem;

constexpr char kRetriesFile[] = "retries.json";
constexpr char kUpdateDataFile[] = "updateData.json";
constexpr char kTenantKey[] = "tenantId";
constexpr char kServerKey[] = "authUrl";

/// Returns an empty path when the user has no data folder.
fs::path pathOf(const char* name) {
    std::string userData;
    if (Corvex::PathUtils::getUserAppDataDirectory(userData) != 0) return {};
    return fs::path(userData) / "Corvex" / name;
}

/// Returns an empty document when the file is from another tenant or server. Earlier versions did not name
/// these in it.
JsonDeSerializer read(const char* name, const ServerInfo& server) {
    const JsonDeSerializer file(Corvex::readStoredFile(pathOf(name)).value_or("{}"));
    std::string tenantId = server.defaultTenantId, authUrl = server.authUrl;
    file.tryGetValue(kTenantKey, tenantId);
    file.tryGetValue(kServerKey, authUrl);
    return tenantId == server.defaultTenantId && authUrl == server.authUrl ? file : JsonDeSerializer("{}");
}

void write(const char* name, JsonSerializer& document, const ServerInfo& server) {
    document.setValue(kTenantKey, server.defaultTenantId);
    document.setValue(kServerKey, server.authUrl);
    const fs::path path = pathOf(name);
    std::error_code ignored;
    fs::create_directories(path.parent_path(), ignored);
    std::ostringstream text;
    document.serializeToFile(text);
    Corvex::FileReplacement file(path);
    if (!file.isOpen() || !file.commit(text.str()))
        LOG_ERROR("%s could not be saved: %s", name, std::strerror(errno));
}

} // namespace

WallTime wallTime() {
    return std::chrono::floor<WallTime::duration>(std::chrono::system_clock::now());
}

Wait Wait::fromNow(WallTime::duration length) {
    const WallTime now = wallTime();
    return {now, now + length};
}

WallTime::duration Wait::remaining() const {
    const WallTime now = wallTime();
    return now >= begin && now < end ? end - now : WallTime::duration::zero();
}

void Wait::serialize(JsonSerializer& writer, const Wait& wait) {
    writer.setValue<long long>("begin", wait.begin.time_since_epoch().count());
    writer.setValue<long long>("end", wait.end.time_since_epoch().count());
}

Wait Wait::deserialize(const JsonDeSerializer& reader) {
    long long begin = 0, end = 0;
    reader.getValue("begin", begin);
    reader.getValue("end", end);
    if (begin < 0 || end < begin) return {};
    return {WallTime(WallTime::duration(begin)), WallTime(WallTime::duration(end))};
}

RetryPeriodPersistance::RetryPeriodPersistance(IConfigurationManager& configuration)
    : m_configuration(configuration) {
    const JsonDeSerializer file = read(kRetriesFile, configuration.GetServerInfo());
    for (const std::string& key : file.getMemberNames())
        if (const int type = std::atoi(key.c_str()); type != NO_REQUEST)
            file.getValue(key.c_str(), m_waits[type]);
}

WallTime::duration RetryPeriodPersistance::remaining(SERVER_REQUEST_TYPE type) const {
    const std::lock_guard lock(m_mutex);
    const auto stored = m_waits.find(type);
    return stored != m_waits.end() ? stored->second.remaining() : WallTime::duration::zero();
}

void RetryPeriodPersistance::startWait(SERVER_REQUEST_TYPE type, WallTime::duration length) {
    const std::lock_guard lock(m_mutex);
    m_waits[type] = Wait::fromNow(length);
    save();
}

void RetryPeriodPersistance::clear(SERVER_REQUEST_TYPE type) {
    const std::lock_guard lock(m_mutex);
    if (m_waits.erase(type) != 0) save();
}

void RetryPeriodPersistance::save() const {
    JsonSerializer document;
    for (const auto& [type, wait] : m_waits)
        document.setValue(std::to_string(type), wait);
    write(kRetriesFile, document, m_configuration.GetServerInfo());
}

void WaitingUpdate::serialize(JsonSerializer& writer, const WaitingUpdate& update) {
    writer.setValue<int>("type", update.key.type);
    writer.setValue("id", update.key.id);
    writer.setValue("productId", update.key.productId);
    writer.setValue("serialNumber", utf8(update.key.serialNumber));
    writer.setValue("lackedHeadset", update.lackedHeadset);
    writer.setValue("wait", update.wait);
}

WaitingUpdate WaitingUpdate::deserialize(const JsonDeSerializer& reader) {
    WaitingUpdate update;
    int type = 0;
    std::string serialNumber;
    reader.getValue("type", type);
    reader.getValue("id", update.key.id);
    reader.getValue("productId", update.key.productId);
    reader.getValue("serialNumber", serialNumber);
    reader.getValue("lackedHeadset", update.lackedHeadset);
    reader.getValue("wait", update.wait);
    update.key.type = static_cast<UpdateType>(type);
    update.key.serialNumber = wide(serialNumber);
    return update;
}

UpdatesDataPersistance::UpdatesDataPersistance(IConfigurationManager& configuration)
    : m_configuration(configuration) {
    const JsonDeSerializer file = read(kUpdateDataFile, configuration.GetServerInfo());
    file.getValue("lastUpdateId", m_adminConfig.lastUpdateId);
    file.getArray("ldapGroups", m_adminConfig.ldapGroups);
    file.getArray("attributes", m_adminConfig.attributes);
    file.getArray("waitingUpdates", m_waitingUpdates);
    file.getArray("groupsOfUser", m_groupsOfUser);
    // Earlier versions kept the id here, where it outlived the settings.
    if (std::string id; file.tryGetValue("softwareSettingsUpdateId", id)) {
        SetSoftwareSettingsUpdateId(id);
        save();
    }
}

AdminConfigUpdateData UpdatesDataPersistance::GetAdminConfigUpdateData() const {
    const std::lock_guard lock(m_mutex);
    return m_adminConfig;
}

void UpdatesDataPersistance::SetAdminConfigUpdateData(const AdminConfigUpdateData& data) {
    const std::lock_guard lock(m_mutex);
    if (std::exchange(m_adminConfig, data) != data) save();
}

std::string UpdatesDataPersistance::GetSoftwareSettingsUpdateId() const {
    const ServerInfo server = m_configuration.GetServerInfo();
    return server.isOfConfiguredTenant() ? server.softwareSettingsId : "";
}

void UpdatesDataPersistance::SetSoftwareSettingsUpdateId(const std::string& id) {
    if (id != GetSoftwareSettingsUpdateId()) m_configuration.SetSoftwareSettingsId(id);
}

std::vector<WaitingUpdate> UpdatesDataPersistance::GetWaitingUpdates() const {
    const std::lock_guard lock(m_mutex);
    return m_waitingUpdates;
}

void UpdatesDataPersistance::SetWaitingUpdates(const std::vector<WaitingUpdate>& updates) {
    const std::lock_guard lock(m_mutex);
    if (std::exchange(m_waitingUpdates, updates) != updates) save();
}

bool UpdatesDataPersistance::IsInGroup(const std::string& query) const {
    const std::lock_guard lock(m_mutex);
    return std::ranges::count(m_groupsOfUser, query) != 0;
}

void UpdatesDataPersistance::SetInGroup(const std::string& query, bool isMember) {
    const std::lock_guard lock(m_mutex);
    const auto known = std::ranges::find(m_groupsOfUser, query);
    if ((known != m_groupsOfUser.end()) == isMember) return;
    if (isMember)
        m_groupsOfUser.push_back(query);
    else
        m_groupsOfUser.erase(known);
    save();
}

void UpdatesDataPersistance::save() const {
    JsonSerializer document;
    document.setValue("lastUpdateId", m_adminConfig.lastUpdateId);
    document.setArray("ldapGroups", m_adminConfig.ldapGroups);
    document.setArray("attributes", m_adminConfig.attributes);
    document.setArray("waitingUpdates", m_waitingUpdates);
    document.setArray("groupsOfUser", m_groupsOfUser);
    write(kUpdateDataFile, document, m_configuration.GetServerInfo());
}

} // namespace Cloud
