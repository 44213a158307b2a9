#include "Updates/SilentUpdater/SilentUpdater.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Devices/SNPayload.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Firmware/Manager/DFUDevice.h"
#include "Firmware/Manager/RecoveryStore.h"
#include "Firmware/Manager/UpdateRequesterImp.h"
#include "Platform/Processes.h"
#include "Portico/Clock.h"
#include "Updates/Common/UpdatesStatus.h"
#include "Updates/UpdateCoordinator/ScheduledUpdateJob.h"
#include "Updates/UpdateCoordinator/UpdateCoordinator.h"
#include "Utility/Computer/SystemInfo.h"
#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Installation/PathUtils.h"

#include <boost/algorithm/string/case_conv.hpp>

#include <strings.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

using Corvex::PathUtils;
using UnattendedUpdate::ArchiveFacts;
using UnattendedUpdate::examine;

namespace {

constexpr char kFolderUpdateId[] = "quorvanUpdate";
constexpr char kNone[] = "N/A";
constexpr uint32_t kMostRecoveries = 10;
constexpr auto kReturnTime = std::chrono::seconds(30);

bool isSameId(const std::string& one, const std::string& other) {
    return strcasecmp(one.c_str(), other.c_str()) == 0;
}

std::string GetComputerNameForLogger() {
    std::wstring name;
    Corvex::SystemInfo::getComputerName(name);
    return utf8(name);
}

void logWithoutArchive(const char* headline, const char* state, const std::string& error = {}) {
    CustomLogWriter_info(headline, kNone, kNone, state, error.empty() ? kNone : error.c_str(),
                         error.empty() ? kNone : "1");
}

const char* GetStatus(IUpdateStatus::Phase phase) {
    return phase >= IUpdateStatus::Phase::NotStarted && phase <= IUpdateStatus::Phase::Failed
               ? GetPhaseName(phase)
               : "";
}

/// The record borrows `archive`.
IUpdateHandler::FWUpdate silentUpdate(const char* archive, uint16_t pid) {
    IUpdateHandler::FWUpdate update;
    update.deployMode = IUpdateHandler::dmSilent;
    update.url = archive;
    update.pid = pid;
    update.isUpdateValid = true;
    return update;
}

/// Returns when the product is attached again after its update, when that takes too long, or when the program
/// is to end.
void awaitReturn(uint16_t pid) {
    using namespace DFUHelper;
    const Platform::TimePoint deadline = Platform::deadlineAfter(kReturnTime);
    const auto isBack = [pid] {
        return !DFUDevice::GetDevPath(pid).empty() && DFUDevice::GetNonopDevPath(pid).empty();
    };
    while (!isBack() && !Platform::isAskedToEnd() && Platform::now() < deadline)
        Platform::sleepFor(std::chrono::milliseconds(200));
}

/// Asks the one attached device of this product or, without any, the first child of that product. The result
/// is empty when there is neither.
template <typename Result>
Result askDevice(uint16_t pid, Result (*askAttached)(const DeviceDecorator&),
                 Result (*askChild)(IConnectedDevice*)) {
    IDeviceManager* manager = nullptr;
    if (getDeviceManager(&manager) != DM_RESULT_SUCCESS) return {};
    const std::vector<OwnedDevice> devices = UnattendedUpdate::devicesOf(*manager, pid);
    if (devices.size() == 1) return askAttached(DeviceDecorator(devices.front().get()));
    if (devices.size() > 1) {
        LOG_ERROR("Number of devices is not 1");
        return {};
    }
    Result result;
    UnattendedUpdate::forEachChild(*manager, [&](IConnectedDevice& child) {
        if (child.getProductID() != pid) return true;
        result = askChild(&child);
        return false;
    });
    return result;
}

std::string GetSerialNumber(uint16_t pid) {
    return askDevice<std::string>(
        pid, [](const DeviceDecorator& device) { return getQuellSN(device).first; },
        [](IConnectedDevice* child) { return GetSRDIDConnectedDevice(child).headsetQuellSN; });
}

FirmwareVersionPayload GetFWVersion(uint16_t pid) {
    return askDevice<FirmwareVersionPayload>(pid, FirmwareVersionPayload::Create,
                                             FirmwareVersionPayload::Create);
}

uint16_t pidOf(const ScheduledUpdatePayload& entry) {
    return ConvertTo<uint16_t>::From(entry.pid, base::hex);
}

ScheduledUpdateStatusPayload statusRecord(const ScheduledUpdatePayload& entry, IUpdateStatus::Phase phase) {
    ScheduledUpdateStatusPayload record = UnattendedUpdate::statusOf(entry, phase);
    if (const std::string attached = GetSerialNumber(pidOf(entry)); !attached.empty())
        record.deviceId = attached;
    return record;
}

} // namespace

SilentUpdater::SilentUpdater(UpdateCoordinator* coordinator)
    : m_coordinator(coordinator), m_loggedId(kFolderUpdateId) {
    if (m_coordinator) m_coordinator->SetUpdateStatusReported(this);
}

void SilentUpdater::Init(const char* logPath) {
    FUNCLOG;
    if (!logPath) {
        LOG_INFO("Initializing silent updater for scheduled updates");
        auto entries =
            ScheduledUpdateJob::getScheduledUpdateInfo(PathUtils::getScheduledUpdatesJsonFilePath());
        const std::lock_guard lock(m_mutex);
        m_scheduledUpdates = std::move(entries);
    } else if (*logPath) {
        LOG_INFO("Initializing silent updater for quorvan");
        InitCustomLogger(nullptr, logPath, GetComputerNameForLogger().c_str(), nullptr);
    }
}

void SilentUpdater::Exit() {
    FUNCLOG;
    if (m_coordinator) m_coordinator->FinishAllJobsAndExit();
    StopCustomLogger();
}

void SilentUpdater::Execute(const char* archiveFolder) {
    FUNCLOG;
    if (!m_coordinator) return;
    logWithoutArchive("STARTING DEVICE FIRMWARE UPDATE PROCESS", "initialized");
    IUpdateRequester* requester = nullptr;
    if (getUpdateRequester(&requester) != 0) return;
    uint32_t count = kMostRecoveries;
    std::vector<IUpdateRequester::DeviceRecoveryData> recoveries(count);
    const auto result = requester->GetRecoveriesFromLocalStore(&count, recoveries.data());
    if (result == IUpdateRequester::RecoveryFound) {
        logWithoutArchive("BRICKED DEVICE DETECTED!", "brickedDetected");
        UpdateRequesterImp::instance().writeBackSettings(); // it also notes which devices wait for no repair
        const auto recovery = RecoveryStore::unattendedRecovery();
        if (!recovery) return;
        LOG_INFO("Bricked device found, performing unbrick");
        if (archiveFolder) m_loggedId.set(utf8(recovery->updateId));
        DoUnbrick(*recovery);
    } else if (result == IUpdateRequester::NoNonOperableDevice) {
        archiveFolder ? DoQuorvanDFU(archiveFolder) : DoScheduledDFU();
    }
}

void SilentUpdater::DoUnbrick(const IUpdateRequester::DeviceRecoveryData& recovery) {
    const ArchiveFacts archive = examine(recovery.filePath);
    if (archive.pid == 0) {
        LOG_INFO("Unbrick archive not found");
        return logWithoutArchive("DEVICE FIRMWARE RECOVERY ARCHIVE NOT FOUND!", "noRecoveryArchive",
                                 "Device firmware recovery archive not found");
    }
    m_archive.set(archive);
    logArchive("DEVICE RECOVERY ARCHIVE FOUND!", "recoveryArchiveFound");
    const std::string id = utf8(recovery.updateId);
    noteDevice(id, archive.pid, utf8(recovery.serialNumber));

    IUpdateHandler::FWUpdate update = silentUpdate(recovery.filePath, archive.pid);
    update.recovery = true;
    update.nextComponent = recovery.nextComponent;
    // Only a listed update can be given parameters. A recovery that needs a language is therefore marked as
    // not valid, which makes the coordinator list it and not run it.
    update.isUpdateValid = recovery.langId == 0;
    LOG_INFO("Starting unbrick, updateId = " + id);
    m_coordinator->ReceiveFWUpdate(id.c_str(), update);
    if (update.isUpdateValid) return;
    IUpdateCoordinator::UpdateParamMap parameters;
    parameters[DFUParam::kLanguageId] = std::to_wstring(recovery.langId);
    m_coordinator->StartUpdate(id.c_str(), parameters);
}

void SilentUpdater::DoQuorvanDFU(const std::string& folder) {
    for (const std::string& file : Corvex::ArchiveUtils::getFilesInDirectory(folder)) {
        if (strcasecmp(std::filesystem::path(file).extension().c_str(), ".zip") != 0) continue;
        const ArchiveFacts archive = examine(file);
        if (archive.pid == 0) continue;
        m_archive.set(archive);
        LOG_INFO("Firmware update archive found");
        logArchive("DEVICE FIRMWARE UPDATE ARCHIVE FOUND!", "updateFound");
        return m_coordinator->ReceiveFWUpdate(kFolderUpdateId, silentUpdate(file.c_str(), archive.pid));
    }
    LOG_INFO("Firmware update archive not found");
    logWithoutArchive("DEVICE FIRMWARE UPDATE ARCHIVE NOT FOUND!", "noArchive",
                      "Device firmware update archive not found at provided path: " + folder);
}

void SilentUpdater::DoScheduledDFU() {
    std::unique_lock lock(m_mutex);
    std::vector<Entry> entries = m_scheduledUpdates;
    lock.unlock();

    // All devices are asked before the first update starts, since that may take one of them away.
    std::vector<const Entry*> due;
    for (Entry& entry : entries) {
        if (!ShouldPerformUpdate(entry)) {
            LOG_INFO("Current time not in interval for update,  updateId = " + entry.updateID);
            continue;
        }
        LOG_INFO("Trying to extract info for update,  updateId = " + entry.updateID);
        const uint16_t pid = examine(entry.archivePath).pid;
        if (pid == 0) {
            UnattendedUpdate::dropDamaged(entry);
            continue;
        }
        entry.pid = ConvertTo<std::string>::From(pid, base::hex);
        entry.serialNumber = GetSerialNumber(pid);
        due.push_back(&entry);
    }
    lock.lock();
    m_scheduledUpdates = entries;
    lock.unlock();

    for (const Entry* entry : due) {
        LOG_INFO("Starting updateId = " + entry->updateID);
        m_coordinator->ReceiveFWUpdate(entry->updateID.c_str(),
                                       silentUpdate(entry->archivePath.c_str(), pidOf(*entry)));
    }
}

void SilentUpdater::SetProgress(UpdateStatusInfo status) {
    if (isSameId(status.updateId, m_loggedId.get()))
        logArchive("DEVICE FIRMWARE UPDATE IN PROGRESS...", GetStatus(status.phase));
}

void SilentUpdater::SetError(UpdateStatusInfo status) {
    FUNCLOG;
    if (isSameId(status.updateId, m_loggedId.get()))
        return logArchive("ERROR OCCURED!", GetStatus(status.phase), GetErrorLongName(status.errorId), "1");
    const std::optional<Entry> entry = findEntry(status.updateId);
    if (!entry) return;
    ScheduledUpdateStatusPayload record = statusRecord(*entry, status.phase);
    record.reason = GetErrorShortName(status.errorId);
    UpdatesStatusFile::append(record);
    if (status.errorId == ErrorID::InvalidRules) // Its archive has been damaged.
        finish(*entry);
    else
        ScheduledUpdates::change(PathUtils::getScheduledUpdatesJsonFilePath(),
                                 ScheduledUpdates::Change::Existing, [this](ScheduledUpdates& stored) {
                                     SaveUpdates(stored);
                                     stored.serviceExited = false;
                                 });
    if (status.errorId == ErrorID::DeviceBricked || Platform::isAskedToEnd())
        m_coordinator->ClearPendingJobs();
}

void SilentUpdater::SetDone(UpdateStatusInfo status) {
    FUNCLOG;
    if (isSameId(status.updateId, m_loggedId.get()))
        return logArchive("DEVICE FIRMWARE UPDATE FINISHED!", "completed", kNone, "0");
    const std::optional<Entry> entry = findEntry(status.updateId);
    if (!entry) return;
    awaitReturn(pidOf(*entry));
    ScheduledUpdateStatusPayload record = statusRecord(*entry, Phase::Completed);
    record.fwVersion = GetFWVersion(pidOf(*entry));
    UpdatesStatusFile::append(record);
    if (examine(entry->archivePath).shouldReplug) {
        const std::string flagFile = PathUtils::getReconnectRequiredFilePath();
        if (flagFile.empty()) return;
        const std::ofstream flag(flagFile);
    }
    finish(*entry);
    if (Platform::isAskedToEnd()) m_coordinator->ClearPendingJobs();
}

void SilentUpdater::finish(const Entry& entry) {
    if (std::error_code error; !std::filesystem::remove(entry.archivePath, error))
        LOG_WARN("Archive file is not removed. Error code: %d", error.value());
    const auto isFinished = [&](const Entry& other) { return other.updateID == entry.updateID; };
    {
        const std::lock_guard lock(m_mutex);
        std::erase_if(m_scheduledUpdates, isFinished);
    }
    bool wasLast = false;
    const auto remove = [&](ScheduledUpdates& stored) {
        SaveUpdates(stored);
        std::erase_if(stored.updates, isFinished);
        wasLast = stored.updates.empty();
    };
    const bool isSaved = ScheduledUpdates::change(PathUtils::getScheduledUpdatesJsonFilePath(),
                                                  ScheduledUpdates::Change::RemoveWhenEmpty, remove);
    if (const int error = errno; !isSaved && wasLast)
        LOG_WARN("ScheduledUpdates.json file is not removed. Error code: %d", error);
}

/// Adds what this run has learned of the devices. Entries that others have stored meanwhile stay.
void SilentUpdater::SaveUpdates(ScheduledUpdates& stored) const {
    const std::lock_guard lock(m_mutex);
    for (Entry& entry : stored.updates) {
        const auto own = std::ranges::find(m_scheduledUpdates, entry.updateID, &Entry::updateID);
        if (own == m_scheduledUpdates.end()) continue;
        entry.pid = own->pid;
        entry.serialNumber = own->serialNumber;
    }
}

/// A device in its bootloader cannot be asked for its report.
void SilentUpdater::noteDevice(const std::string& updateId, uint16_t pid, const std::string& serialNumber) {
    const std::lock_guard lock(m_mutex);
    for (Entry& entry : m_scheduledUpdates) {
        if (!isSameId(entry.updateID, updateId)) continue;
        entry.pid = ConvertTo<std::string>::From(pid, base::hex);
        if (entry.serialNumber.empty()) entry.serialNumber = boost::to_upper_copy(serialNumber);
    }
}

std::optional<ScheduledUpdatePayload> SilentUpdater::findEntry(const std::string& updateId) const {
    const std::lock_guard lock(m_mutex);
    for (const Entry& entry : m_scheduledUpdates) {
        if (!isSameId(entry.updateID, updateId)) continue;
        LOG_INFO("Found metadata for update,  updateId = " + updateId);
        return entry;
    }
    LOG_INFO("Couldn't find metadata for update,  updateId = " + updateId);
    return {};
}

void SilentUpdater::logArchive(const char* headline, const char* state, const char* error,
                               const char* errorFlag) const {
    const ArchiveFacts archive = m_archive.get();
    CustomLogWriter_info(headline, ConvertTo<std::string>::From(archive.pid, base::hex).c_str(),
                         archive.version.c_str(), state, error, errorFlag);
}
