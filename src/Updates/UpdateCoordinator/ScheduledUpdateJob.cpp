#include "Updates/UpdateCoordinator/ScheduledUpdateJob.h"

#include "Api/TesselRuntime.h"
#include "Base/Trace.h"
#include "Base/UriTools.h"
#include "Firmware/Manager/DFURulesFile.h"
#include "Updates/Common/CloudCommon.h"
#include "Updates/UpdateCoordinator/UnattendedUpdate.h"
#include "Utility/Files/WorkFolder.h"
#include "Utility/Installation/PathUtils.h"

#include <algorithm>
#include <filesystem>
#include <string>
#include <vector>

namespace fs = std::filesystem;

ScheduledUpdateJob::ScheduledUpdateJob(UpdateID id, const IUpdateHandler::ScheduledUpdate& update)
    : UpdateJob(id, 1, update.url, nullptr, utScheduled, 0, false, nullptr),
      CommonJobExecution(static_cast<UpdateJob&>(*this)) {
    isUpdateValid = false;
    packageSize = update.size;
    m_payload.updateID = updateId;
    m_payload.startDate = textOrEmpty(update.scheduleStartDate);
    m_payload.startTime = textOrEmpty(update.scheduleStartTime);
    m_payload.endTime = textOrEmpty(update.scheduleEndTime);
    if (IConfigurationManager* configuration = nullptr; getConfigManager(&configuration) == 0)
        m_payload.clientInstanceId = CloudCommon::GetClientId(configuration, L"", false);
}

/// The run in the update's window refuses the same archives, but has ended the desktop program by then.
int ScheduledUpdateJob::inspect(const std::string& archivePath, const Progress& progress) {
    FUNCLOG;
    const UpdateExecutionInfo before = executionInfo.get();
    if (CommonJobExecution::execute(archivePath, ValidPrereq(), progress).result != 0) return -1;
    const Corvex::WorkFolder work;
    DFURulesFile rules;
    if (UnattendedUpdate::examine(archivePath).pid != 0 &&
        decodeRulesFile(archivePath, unpackRulesFile(archivePath, work.path), work.path, rules)) {
        executionInfo.set(before); // nothing is installed yet, and the state is reported
        return 0;
    }
    executionInfo.set(UpdateExecutionInfo::failure(UpdFailReason::BadMetadata));
    return -1;
}

int ScheduledUpdateJob::execute(const std::string& archivePath, Progress) {
    FUNCLOG;
    if (!SaveArchive(archivePath)) return -1;
    LOG_INFO("Loading previous updates from ScheduledUpdates.json");
    if (ScheduledUpdates::change(Corvex::PathUtils::getScheduledUpdatesJsonFilePath(),
                                 ScheduledUpdates::Change::Create,
                                 [this](ScheduledUpdates& schedule) { enterInto(schedule); }))
        return 0;
    LOG_ERROR("Error opening ScheduledUpdates.json for write");
    return -1;
}

void ScheduledUpdateJob::enterInto(ScheduledUpdates& schedule) const {
    schedule.serviceExited = false;
    const auto known =
        std::ranges::find(schedule.updates, m_payload.updateID, &ScheduledUpdatePayload::updateID);
    if (known != schedule.updates.end()) {
        LOG_INFO("Update found, updating metadata");
        *known = m_payload;
    } else {
        LOG_INFO("Update not found, adding to file");
        schedule.updates.push_back(m_payload);
    }
}

bool ScheduledUpdateJob::SaveArchive(const std::string& archivePath) {
    std::string parent;
    if (!Corvex::PathUtils::getArchivePathforScheduledUpdate(parent)) return false;
    const fs::path folder = fs::path(parent) / "CVXScheduledUpdates";
    std::error_code error;
    fs::create_directories(folder, error);
    if (error) {
        LOG_ERROR("Error while creating directory. Error code: %d", error.value());
        return false;
    }
    const fs::path copy = folder / (Corvex::UriTools::UriEncode(m_payload.updateID) + ".zip");
    // An older copy may be examined meanwhile.
    const fs::path unfinished = copy.string() + ".new";
    fs::copy_file(archivePath, unfinished, fs::copy_options::overwrite_existing, error);
    if (!error) fs::rename(unfinished, copy, error);
    if (error) {
        LOG_ERROR("Error while copying file. Error code: %d", error.value());
        fs::remove(unfinished, error);
        return false;
    }
    m_payload.archivePath = copy;
    return true;
}

std::vector<ScheduledUpdatePayload> ScheduledUpdateJob::getScheduledUpdateInfo(const std::string& path) {
    return ScheduledUpdates::read(path).value_or(ScheduledUpdates()).updates;
}
