#include "Updates/CvxCloudConnector/Stores.h"

#include "Base/JsonDeSerializer.h"
#include "Base/JsonSerializer.h"
#include "Base/Trace.h"
#include "Utility/Files/FileReplacement.h"
#include "Utility/Files/StoredFile.h"
#include "Utility/Installation/PathUtils.h"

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

/// Returns an empty path when the user has no data folder.
fs::path pathOf(const char* name) {
    std::string userData;
    if (Corvex::PathUtils::getUserAppDataDirectory(userData) != 0) return {};
    return fs::path(userData) / "Corvex" / name;
}

JsonDeSerializer read(const char* name) {
    return JsonDeSerializer(Corvex::readStoredFile(pathOf(name)).value_or("{}"));
}

void write(const char* name, const JsonSerializer& document) {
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

RetryPeriodPersistance::RetryPeriodPersistance() {
    const JsonDeSerializer file = read(kRetriesFile);
    for (const std::string& type : file.getMemberNames())
        if (long long time = 0; file.tryGetValue(type.c_str(), time) && time > 0)
            m_times[std::atoi(type.c_str())] = WallTime(WallTime::duration(time));
}

WallTime RetryPeriodPersistance::getRetryTime(SERVER_REQUEST_TYPE type) const {
    const std::lock_guard lock(m_mutex);
    const auto stored = m_times.find(type);
    return stored != m_times.end() ? stored->second : WallTime();
}

void RetryPeriodPersistance::setRetryTime(SERVER_REQUEST_TYPE type, WallTime time) {
    const std::lock_guard lock(m_mutex);
    m_times[type] = time;
    save();
}

void RetryPeriodPersistance::clearRetryTime(SERVER_REQUEST_TYPE type) {
    const std::lock_guard lock(m_mutex);
    if (m_times.erase(type) != 0) save();
}

void RetryPeriodPersistance::save() const {
    JsonSerializer document;
    for (const auto& [type, time] : m_times)
        document.setValue<long long>(std::to_string(type), time.time_since_epoch().count());
    write(kRetriesFile, document);
}

UpdatesDataPersistance::UpdatesDataPersistance() {
    const JsonDeSerializer file = read(kUpdateDataFile);
    file.getValue("lastUpdateId", m_adminConfig.lastUpdateId);
    file.getArray("ldapGroups", m_adminConfig.ldapGroups);
    file.getArray("attributes", m_adminConfig.attributes);
    file.getValue("softwareSettingsUpdateId", m_softwareSettingsId);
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
    const std::lock_guard lock(m_mutex);
    return m_softwareSettingsId;
}

void UpdatesDataPersistance::SetSoftwareSettingsUpdateId(const std::string& id) {
    const std::lock_guard lock(m_mutex);
    if (std::exchange(m_softwareSettingsId, id) != id) save();
}

void UpdatesDataPersistance::save() const {
    JsonSerializer document;
    document.setValue("lastUpdateId", m_adminConfig.lastUpdateId);
    document.setArray("ldapGroups", m_adminConfig.ldapGroups);
    document.setArray("attributes", m_adminConfig.attributes);
    document.setValue("softwareSettingsUpdateId", m_softwareSettingsId);
    write(kUpdateDataFile, document);
}

} // namespace Cloud
