#include "Updates/UpdateCoordinator/NotificationsSchedule.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Utility/Computer/SystemInfo.h"
#include "Utility/Files/FileReplacement.h"
#include "Utility/Files/StoredFile.h"
#include "Utility/Installation/PathUtils.h"

#include <algorithm>
#include <filesystem>
#include <json/reader.h>
#include <json/writer.h>
#include <optional>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

namespace {

constexpr char kFileName[] = "NotificationsSchedule.json";
constexpr char J_NOTIFY_INTERVAL[] = "notificationInterval";
constexpr char J_NOTIFY_TIMESTAMP[] = "notificationTimestamp";
constexpr char J_OFFERED_INTERVAL[] = "offeredInterval";

/// A time that is too far away stays there, and does not wrap around into the past.
uint64_t later(uint64_t timestamp, uint64_t minutes) {
    return minutes > (UINT64_MAX - timestamp) / 60 ? UINT64_MAX : timestamp + minutes * 60;
}

} // namespace

uint64_t StandardClock::GetCurrentTimestamp() {
    const uint64_t seconds = static_cast<uint64_t>(Corvex::SystemInfo::getCurrentTimestamp() / 1000);
    LOG_DEBUG("Unix time stamp: " + std::to_string(seconds));
    return seconds;
}

NotificationsSchedule::NotificationsSchedule(StandardClock* clock)
    : m_clock(clock), m_filePath(utf8(Corvex::PathUtils::getNotificationsScheduleFilePath())) {
    if (!LoadClientData()) LOG_WARN("Could not load data.");
}

NotificationsSchedule::~NotificationsSchedule() {
    if (!SaveClientData()) LOG_ERROR("Could not save data.");
}

/// Replaces `data` once the file has been parsed.
bool NotificationsSchedule::read(ClientData& data) const {
    const std::optional<std::string> text = Corvex::readStoredFile(m_filePath);
    if (!text) {
        LOG_WARN("Could not open configuration file: %s. It might be that it does not exist yet.", kFileName);
        return false;
    }
    try {
        Json::Value root;
        if (!Json::Reader().parse(*text, root, false)) {
            LOG_ERROR("Parsing configuration file failed. File: %s", kFileName);
            return false;
        }
        data.clear();
        for (const std::string& id : root.getMemberNames())
            if (const Json::Value& entry = std::as_const(root)[id]; entry.isObject()) {
                data[id] = {entry[J_NOTIFY_INTERVAL].asUInt64(), entry[J_NOTIFY_TIMESTAMP].asUInt64(), {}};
                if (entry.isMember(J_OFFERED_INTERVAL))
                    data[id].offeredInterval = entry[J_OFFERED_INTERVAL].asUInt64();
            }
        return true;
    } catch (const Json::Exception&) {
        LOG_ERROR("Extraction of JSON data failed.");
        return false;
    }
}

bool NotificationsSchedule::LoadClientData() {
    FUNCLOG;
    LOG_INFO("Loading Notifications Schedule data.");
    const std::lock_guard lock(m_mutex);
    if (!read(m_clientData)) return false;
    LOG_DEBUG("Loaded %zu client data.", m_clientData.size());
    return true;
}

bool NotificationsSchedule::SaveClientData() {
    FUNCLOG;
    return save(true);
}

void NotificationsSchedule::ClearClientData() {
    FUNCLOG;
    {
        const std::lock_guard lock(m_mutex);
        m_clientData.clear();
        m_touchedIds.clear();
    }
    save(false);
}

bool NotificationsSchedule::save(bool keepStored) try {
    LOG_INFO("Saving Notifications Schedule data.");
    std::error_code ignored;
    std::filesystem::create_directories(std::filesystem::path(m_filePath).parent_path(), ignored);
    std::optional<Corvex::FileReplacement> file;
    if (m_filePath.empty() || !file.emplace(m_filePath).isOpen()) {
        LOG_ERROR("Could not open configuration file: %s", kFileName);
        return false;
    }
    ClientData merged;
    if (keepStored && std::filesystem::exists(m_filePath, ignored)) read(merged);
    {
        const std::lock_guard lock(m_mutex);
        for (const auto& [id, data] : m_clientData)
            if (m_touchedIds.contains(id) || !merged.contains(id)) merged[id] = data;
    }
    Json::Value root;
    for (const auto& [id, data] : merged) {
        root[id][J_NOTIFY_INTERVAL] = Json::UInt64(data.notificationInterval);
        root[id][J_NOTIFY_TIMESTAMP] = Json::UInt64(data.notificationTimestamp);
        if (data.offeredInterval) root[id][J_OFFERED_INTERVAL] = Json::UInt64(*data.offeredInterval);
    }
    std::ostringstream text;
    Json::StyledStreamWriter("\t").write(text, root);
    if (file->commit(text.str())) return true;
    LOG_ERROR("Failed to save configuration to file: %s", kFileName);
    return false;
} catch (const std::exception&) {
    LOG_ERROR("Save JSON data failed.");
    return false;
}

bool NotificationsSchedule::empty() const {
    const std::lock_guard lock(m_mutex);
    return m_updates.empty();
}

std::vector<NotificationsSchedule::Info> NotificationsSchedule::GetUpdates() const {
    const std::lock_guard lock(m_mutex);
    return m_updates;
}

void NotificationsSchedule::SetUpdates(const std::vector<Info>& updates) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    m_updates = updates;
    for (Info& update : m_updates) {
        m_touchedIds.insert(update.updateId);
        const auto [entry, isNew] = m_clientData.try_emplace(update.updateId);
        clientData_t& data = entry->second;
        const uint64_t offered = update.notificationInterval;
        if (isNew || data.offeredInterval.value_or(offered) != offered) {
            LOG_DEBUG("Change notification interval for updateID = " + update.updateId);
            data.notificationInterval = offered;
        }
        data.offeredInterval = offered;
        update.notificationInterval = data.notificationInterval;
    }
}

void NotificationsSchedule::SetNotifyInterval(const std::string& updateId, uint64_t minutes) {
    FUNCLOG;
    if (updateId.empty()) return;
    const uint64_t next = minutes == 0 ? 0 : later(m_clock->GetCurrentTimestamp(), minutes);
    const std::lock_guard lock(m_mutex);
    m_touchedIds.insert(updateId);
    clientData_t& data = m_clientData[updateId];
    data.notificationInterval = minutes;
    data.notificationTimestamp = next;
    if (const auto update = std::ranges::find(m_updates, updateId, &Info::updateId);
        update != m_updates.end())
        update->notificationInterval = minutes;
    else
        LOG_ERROR("Trying to set notify interval for non existing update! UpdateID = " + updateId);
}

std::vector<NotificationsSchedule::Info> NotificationsSchedule::GetPastNotifications() const {
    FUNCLOG;
    const uint64_t now = m_clock->GetCurrentTimestamp();
    const std::lock_guard lock(m_mutex);
    std::vector<Info> due;
    for (const Info& update : m_updates) {
        const auto entry = m_clientData.find(update.updateId);
        if (entry == m_clientData.end())
            LOG_ERROR("Update not found in client data! UpdateID=" + update.updateId);
        else if (entry->second.notificationInterval != 0 && now >= entry->second.notificationTimestamp)
            due.push_back(update);
    }
    LOG_DEBUG("Found %zu past notifications.", due.size());
    return due;
}

void NotificationsSchedule::Reschedule(const std::vector<Info>& reminded) {
    FUNCLOG;
    const uint64_t now = m_clock->GetCurrentTimestamp();
    const std::lock_guard lock(m_mutex);
    if (m_updates.empty()) LOG_WARN("Reschedule called on empty list.");
    for (const Info& update : m_updates) {
        if (std::ranges::count(reminded, update.updateId, &Info::updateId) == 0) continue;
        const auto entry = m_clientData.find(update.updateId);
        if (entry == m_clientData.end()) {
            LOG_ERROR("No client data for updateID = " + update.updateId);
            continue;
        }
        uint64_t& next = entry->second.notificationTimestamp;
        if (now < next) continue;
        next = later(next, update.notificationInterval);
        if (now >= next) next = later(now, update.notificationInterval);
    }
}
