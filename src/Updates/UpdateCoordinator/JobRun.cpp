#include "Updates/UpdateCoordinator/JobRun.h"

#include "Api/Devices/INotificationManager.h"
#include "Base/Guarded.h"
#include "Base/Trace.h"
#include "Base/UriTools.h"
#include "Platform/Processes.h"
#include "Updates/Common/FileTransferUtils.h"
#include "Utility/Files/WorkFolder.h"

#include <algorithm>
#include <optional>
#include <string>

using ErrorID = IUpdateStatus::ErrorID;
using Phase = IUpdateStatus::Phase;

namespace {

// clang-format off
constexpr std::pair<UpdFailReason, ErrorID> kErrors[] = {
    {UpdFailReason::TooManyDevices,    ErrorID::MultipleDevices},
    {UpdFailReason::UnexpectedDevice,  ErrorID::Peripheral},
    {UpdFailReason::NoDevice,          ErrorID::NoDevice},
    {UpdFailReason::FileSystem,        ErrorID::InvalidArchive},
    {UpdFailReason::LowBattery,        ErrorID::LowBattery},
    {UpdFailReason::BadMetadata,       ErrorID::InvalidRules},
    {UpdFailReason::ResourceBusy,      ErrorID::Busy},
    {UpdFailReason::DownloadFailed,    ErrorID::DownloadError},
    {UpdFailReason::TransferFailed,    ErrorID::DeviceBricked},
    {UpdFailReason::SilentNotPossible, ErrorID::SilentUnsupported},
    {UpdFailReason::ConnectError,      ErrorID::DownloadError},
    {UpdFailReason::UpToDate,          ErrorID::UpToDate},
};

/// What the user is told about a transfer. All else is a trouble with the network.
constexpr std::pair<Corvex::FileTransferStatus, UpdFailReason> kTransferFailures[] = {
    {Corvex::FileTransferStatus::FileNotFound, UpdFailReason::FileNotFound},
    {Corvex::FileTransferStatus::NotStored,    UpdFailReason::FileSystem},
};

constexpr std::pair<UpdateState, Phase> kPhases[] = {
    {UpdateState::Available,   Phase::Checking},
    {UpdateState::Downloading, Phase::Downloading},
    {UpdateState::Preparing,   Phase::Checking},
    {UpdateState::Executing,   Phase::Started},
    {UpdateState::Done,        Phase::Completed},
    {UpdateState::Partial,     Phase::Partial},
};
// clang-format on

template <typename From, typename To, size_t Size>
To translate(const std::pair<From, To> (&table)[Size], From value, To otherwise) {
    const auto* const row = std::ranges::find(table, value, &std::pair<From, To>::first);
    return row != std::end(table) ? row->second : otherwise;
}

/// While it lives, the other services leave the devices alone. It does nothing for a job that is no firmware
/// update.
class UpdateTypeNotifier {
public:
    UpdateTypeNotifier(INotificationManagerInt* manager, UpdateType type)
        : m_manager(type == utFirmware ? manager : nullptr) {
        if (!m_manager) return;
        m_mark.emplace();
        m_manager->firmwareUpdateStarting();
    }
    ~UpdateTypeNotifier() {
        if (m_manager) m_manager->firmwareUpdateEnded();
    }
    UpdateTypeNotifier(const UpdateTypeNotifier&) = delete;
    UpdateTypeNotifier& operator=(const UpdateTypeNotifier&) = delete;

private:
    INotificationManagerInt* const m_manager;
    /// The desktop's session may have ended already. Then the program only waits for this job.
    std::optional<Platform::FirmwareUpdateMark> m_mark;
};

} // namespace

bool isUnattended(IUpdateHandler::DeployMode mode) {
    return mode == IUpdateHandler::dmSilent || mode == IUpdateHandler::dmScheduled;
}

IUpdateStatus::UpdateStatusInfo statusOf(const UpdateJob& job, Phase phase) {
    return {.updateId = job.reportedId,
            .updateType = job.updateType,
            .objId = job.objId,
            .deployMode = job.getDeployMode(),
            .phase = phase,
            .hasWritten = job.hasWritten,
            .serialNumber = job.serialNumber};
}

ErrorID ToCumUpErr(UpdFailReason reason) {
    return translate(kErrors, reason, ErrorID::Unknown);
}

Phase ToCumUpStatus(UpdateState state) {
    return translate(kPhases, state, Phase::Failed);
}

void JobRun::run() {
    FUNCLOG;
    if (!guarded("The update job has thrown: ", [this] { runSteps(); })) reportFailure();
}

void JobRun::runSteps() {
    if (!checkPrerequisites()) return;
    LOG_INFO("Notifying that update is about to start executing");
    sink().SetProgress(statusOf(m_job, Phase::Started));

    const Corvex::WorkFolder work;
    const std::string& folder = work.path;
    if (folder.empty()) {
        m_job.executionInfo.set(UpdateExecutionInfo::failure(UpdFailReason::FileSystem));
        return reportFailure();
    }
    const std::string path = folder + "/" + Corvex::UriTools::UriEncode(m_job.updateId) + ".zip";
    if (!download(path)) return;
    // A call may begin while the package is inspected.
    if (waitForTurn() && inspect(path) && waitForTurn() && execute(path))
        reportSuccess();
    else
        reportFailure();
}

/// Reports its own failure, as `download` does.
bool JobRun::checkPrerequisites() {
    LOG_INFO("Checking update job prerequisites. Job id: " + m_job.updateId);
    UpdFailReason reason = UpdFailReason::None;
    if (m_job.checkPrereq(reason) == 0) return true;
    LOG_INFO("Job execution failed - prerequisites not satisfied. Update id: " + m_job.updateId);
    reportError(reason, 0);
    DoTheNotifier(m_job.executionInfo.get());
    return false;
}

bool JobRun::download(const std::string& path) {
    if (m_job.url.empty()) {
        LOG_WARN("Update job url is empty");
        LOG_DEBUG("Update ID: " + m_job.updateId);
        LOG_DEBUG("Update type: %s", GetUpdateTypeName(m_job.updateType));
        return true;
    }
    const auto progress = [this, maxDuration = m_job.executionInfo.get().maxDuration](double percent) {
        DoTheNotifier({.state = UpdateState::Downloading,
                       .progress = static_cast<int32_t>(percent),
                       .maxDuration = maxDuration});
        return 0;
    };
    progress(0);
    LOG_INFO("Update download started. Update id: " + m_job.updateId);
    long responseCode = 0;
    long transferResult = 0;
    const Corvex::FileTransferStatus status = Corvex::FileTransferUtils::Download::DownloadFile(
        m_job.url, path, progress, "", responseCode, transferResult,
        [this] { return m_around.stopping.load(); }, m_job.packageSize);
    if (status == Corvex::FileTransferStatus::Done) {
        LOG_INFO("Update download succeeded");
        return true;
    }
    LOG_INFO("Update download failed. Update id: " + m_job.updateId);
    reportError(UpdFailReason::DownloadFailed, m_job.executionInfo.get().progress);
    DoTheNotifier(
        UpdateExecutionInfo::failure(translate(kTransferFailures, status, UpdFailReason::TransferFailed)));
    return false;
}

bool JobRun::waitForTurn() {
    const auto isRefused = [this] { return m_around.stopping || m_job.isCancelled; };
    if (isRefused()) return false;
    LOG_INFO("Calling UpdateJob::wait()");
    const WaitResult result = m_job.wait();
    if (result == WaitResult::Abandoned) LOG_WARN("Job abandoned");
    return result == WaitResult::Run && !isRefused();
}

bool JobRun::inspect(const std::string& path) {
    return m_job.inspect(path, progressOfJob()) != -1;
}

bool JobRun::execute(const std::string& path) {
    const UpdateTypeNotifier notifier(m_around.notifications, m_job.updateType);
    LOG_INFO("Starting job execution. Update id: " + m_job.updateId);
    return m_job.execute(path, progressOfJob()) != -1;
}

void JobRun::reportSuccess() {
    LOG_INFO("Job execution succeeded. Update id: " + m_job.updateId);
    const UpdateExecutionInfo record = m_job.executionInfo.get();
    IUpdateStatus::UpdateStatusInfo status = statusOf(m_job, ToCumUpStatus(record.state));
    status.details = record.details;
    sink().SetDone(std::move(status));
    DoTheNotifier({UpdateState::Done});
}

void JobRun::reportFailure() {
    LOG_INFO("Job execution failed. Update id: " + m_job.updateId);
    UpdateExecutionInfo record = m_job.executionInfo.get();
    record.state = UpdateState::Failed;
    reportError(record.failReason, record.progress);
    DoTheNotifier(record);
}

void JobRun::reportError(UpdFailReason reason, int32_t progress) {
    IUpdateStatus::UpdateStatusInfo status = statusOf(m_job, Phase::Failed);
    status.progress = progress;
    status.errorId = ToCumUpErr(reason);
    status.wasPrevented = m_job.hasDeviceLeft || m_around.stopping;
    sink().SetError(std::move(status));
}

void JobRun::DoTheNotifier(UpdateExecutionInfo record) {
    if (isUnattended(m_job.getDeployMode())) return;
    record.updateType = m_job.updateType;
    m_job.report(m_around.tellListeners, record);
}

/// The job also reports how it ends. The user may start the next run as soon as the listeners hear of that,
/// so they hear it only once this run has nothing more to tell.
UpdateJob::Progress JobRun::progressOfJob() {
    return [this](const UpdateExecutionInfo& record) {
        record.isEnd() ? m_job.executionInfo.set(record) : DoTheNotifier(record);
    };
}
