#include "Updates/UpdateCoordinator/UpdateCoordinator.h"

#include "Base/Guarded.h"
#include "Base/SerialQueue.h"
#include "Base/TypeConverter.h"
#include "Portico/Clock.h"
#include "Updates/UpdateCoordinator/FWUpdateJob.h"
#include "Updates/UpdateCoordinator/JobFactory.h"
#include "Updates/UpdateCoordinator/JobRun.h"
#include "Updates/UpdateCoordinator/MajorUpdateJob.h"
#include "Updates/UpdateCoordinator/ScheduledUpdateTrigger.h"

#include <algorithm>
#include <chrono>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace {

/// A cancellation reaches only a wait that has begun, so it is repeated.
constexpr std::chrono::milliseconds kCancelInterval{50};

/// The programs that an upgrade looks out for.
constexpr const wchar_t* BlackProcessList_SWUpdate[] = {L"wmplayer", L"swyxit!", L"ciscojabber", L"clmgr"};

IUpdateCoordinator::Info infoOf(const UpdateJob& job) {
    return {.allowDecline = job.allowDecline,
            .notificationInterval = job.notificationInterval,
            .updateId = job.updateId,
            .description = job.describe(),
            .currentVersion = job.currentVersion(),
            .updateVersion = job.updateVersion(),
            .notesPath = job.notesPath,
            .updateType = job.updateType,
            .instructions = job.instructions,
            .objId = job.objId,
            .deployMode = job.getDeployMode(),
            .isUpdateValid = job.isUpdateValid,
            .maxDuration = job.executionInfo.get().maxDuration,
            .languageIds = job.languageIds};
}

UpdateState stateOf(const UpdateJob& job) {
    return job.executionInfo.get().state;
}

template <typename Jobs, typename Predicate>
auto firstJob(Jobs& jobs, Predicate matches) {
    return std::ranges::find_if(jobs, [&](const auto& entry) { return matches(*entry.second); });
}

/// A language counts for one run. Only a device in its bootloader, which cannot tell its own, goes on with
/// that of the last one.
void applyParameters(UpdateJob& job, IUpdateCoordinator::UpdateParamMap params) {
    auto* const firmware = dynamic_cast<FWUpdateJob*>(&job);
    if (!firmware) return;
    const std::wstring language = params[DFUParam::kLanguageId];
    const bool isRecovery = params[DFUParam::kRecovery] == L"true";
    if (!isRecovery || !language.empty()) firmware->setLanguage(language);
    if (isRecovery) firmware->setRecovery(true);
}

} // namespace

UpdateCoordinator::UpdateCoordinator(DeviceSettingsCoordinator* deviceSettingsCoordinator,
                                     INotificationManagerInt* notificationManager,
                                     IDeviceManager* deviceManager)
    : m_deviceSettingsCoordinator(deviceSettingsCoordinator), m_deviceManager(deviceManager),
      m_notificationManager(notificationManager) {
    m_execThread = std::async(std::launch::async, [this] { ExecThread(); });
    LOG_INFO("UpdateCoordinator Thread started");
}

UpdateCoordinator::~UpdateCoordinator() {
    Stop();
    LOG_INFO("UpdateCoordinator Thread stopped");
}

int UpdateCoordinator::RegisterUpdateListener(std::shared_ptr<UpdateCoordinatorListener> listener) {
    return m_listeners.subscribe(std::move(listener)) == Listeners::RESULT_DONE ? 0 : -1;
}

int UpdateCoordinator::UnRegisterUpdateListener(std::shared_ptr<UpdateCoordinatorListener> listener) {
    return m_listeners.cancel_subscription(std::move(listener)) == Listeners::RESULT_DONE ? 0 : -1;
}

void UpdateCoordinator::SetUpdateStatusReported(IUpdateStatus* sink) {
    m_updateStatus = sink ? sink : &m_nullUpdateStatus;
}

void UpdateCoordinator::StartScheduledUpdateTrigger() {
    m_trigger =
        std::make_unique<ScheduledUpdateTrigger>(m_deviceManager, [this] { return HasPendingJobs(); });
}

// --- Intake ------------------------------------------------------------------------------------------------

void UpdateCoordinator::ReceiveFWUpdate(UpdateID id, const FWUpdate& update) {
    FUNCLOG;
    LOG_INFO("Receive firmware update id: " + textOrEmpty(id));
    if (update.deployMode == dmScheduled) {
        LOG_INFO("Scheduled firmware update received");
        const Job job = JobFactory::CreateScheduledUpdateJob(id, update);
        job->serialNumber = update.serialNumber;
        return PreprocessUpdate(dmScheduled, job);
    }
    PreprocessUpdate(
        update.isUpdateValid ? update.deployMode : dmAdvertise,
        JobFactory::CreateFWUpdateJobPersistSett(id, update, m_deviceSettingsCoordinator, m_deviceManager));
}

void UpdateCoordinator::ReceiveFWUDownload(UpdateID sourceId, UpdateID newId, const FWDownload& download) {
    FUNCLOG;
    LOG_INFO("Receive FW download id: " + textOrEmpty(sourceId));
    Lock lock(m_mutex);
    const Job source = findJob(textOrEmpty(sourceId));
    if (!source) {
        LOG_WARN("There is no such update to download");
        return;
    }
    const std::string url = source->url;
    const int64_t size = source->packageSize;
    lock.unlock();
    const Job job = JobFactory::CreateFWDownloadJob(newId, download, url.c_str());
    job->packageSize = size;
    PreprocessUpdate(dmAdvertise, job);
}

void UpdateCoordinator::ReceiveDevSettUpdate(UpdateID id, const DevSettUpdate& update) {
    FUNCLOG;
    LOG_INFO("Receive device settings update id: " + textOrEmpty(id));
    PreprocessUpdate(update.deployMode,
                     JobFactory::CreateDevSettUpdateJob(id, update, m_deviceSettingsCoordinator));
}

void UpdateCoordinator::ReceiveSwSettUpdate(UpdateID id, const SwSettUpdate& update) {
    FUNCLOG;
    PreprocessUpdate(update.deployMode, JobFactory::CreateSwSettUpdateJob(id, update));
}

void UpdateCoordinator::ReceiveSoftware(UpdateID id, const SWUpdate& update) {
    FUNCLOG;
    LOG_INFO("Receive software update id: " + textOrEmpty(id));
    if (update.kind != SWUpdate::kDesktopSoftware || !SWVersionAcceptable(textOrEmpty(update.version)))
        return;
    if (update.deployMode == dmScheduled) {
        LOG_ERROR("Only firmware can be scheduled. Update id: " + textOrEmpty(id));
        return m_updateStatus.load()->SetError({.updateId = textOrEmpty(id),
                                                .updateType = utSoftware,
                                                .deployMode = dmScheduled,
                                                .phase = IUpdateStatus::Phase::Failed,
                                                .errorId = IUpdateStatus::ErrorID::Unsupported});
    }
    const std::vector<std::wstring> processNames(std::begin(BlackProcessList_SWUpdate),
                                                 std::end(BlackProcessList_SWUpdate));
    PreprocessUpdate(update.deployMode, JobFactory::CreateMajorUpdateJob(id, update, processNames));
}

void UpdateCoordinator::ReceiveSWcheck(UpdateID) {
    FUNCLOG;
    LOG_INFO("Receive initial software check update");
    const Job job = JobFactory::CreateSWcheckJob();
    Lock lock(m_mutex);
    if (job) EnqueueJobIfNotExists(job, lock);
}

void UpdateCoordinator::ReceiveVerdantThemeDownload(UpdateID sourceId, UpdateID newId,
                                                    const VerdantThemeDownload& download) {
    FUNCLOG;
    LOG_INFO("Receive Verdant theme download id: " + textOrEmpty(sourceId));
    PreprocessUpdate(dmAdvertise, JobFactory::CreateVerdantThemeDownloadJob(newId, download, download.url));
}

void UpdateCoordinator::RemoveFWUpdate(int pid) {
    FUNCLOG;
    LOG_INFO("Remove firmware update for pid: %d", pid);
    withdraw([=](const UpdateJob& job) { return job.updateType == utFirmware && job.objId == pid; });
}

void UpdateCoordinator::RemoveUpdate(UpdateID id) {
    FUNCLOG;
    LOG_INFO("Remove update id: " + textOrEmpty(id));
    withdraw([id = textOrEmpty(id)](const UpdateJob& job) { return job.updateId == id; });
}

/// Only the first job that matches.
void UpdateCoordinator::withdraw(const std::function<bool(const UpdateJob&)>& matches) {
    Lock lock(m_mutex);
    const auto listed = firstJob(m_jobs, matches);
    if (listed == m_jobs.end()) return;
    m_jobs.erase(listed);
    announce({}, lock);
}

void UpdateCoordinator::RefreshUpdateList(UpdateID* ids, int count) {
    FUNCLOG;
    Lock lock(m_mutex);
    std::erase_if(m_jobs, [=](const auto& entry) {
        return std::none_of(ids, ids + std::max(count, 0),
                            [&](UpdateID id) { return entry.first == textOrEmpty(id); });
    });
    announce({}, lock);
}

// --- The list ----------------------------------------------------------------------------------------------

void UpdateCoordinator::PreprocessUpdate(DeployMode mode, const Job& job) {
    FUNCLOG;
    if (!job) return;
    Lock lock(m_mutex);
    if (const Job listed = findJob(job->updateId); listed && (listed == m_currentJob || isQueued(listed))) {
        LOG_INFO("job exists");
        return;
    }
    RemoveEquivalentJob(*job);
    const Job withdrawn = findPending(job->updateId);
    if (withdrawn && withdrawn->getDeployMode() == job->getDeployMode()) {
        LOG_INFO("job exists");
        m_jobs[job->updateId] = withdrawn;
        return;
    }
    if (job->isUpdateValid)
        m_updateStatus.load()->SetProgress(statusOf(*job, IUpdateStatus::Phase::NotStarted));
    if (isUnattended(mode)) {
        LOG_INFO("Preprocessing silent update id: " + job->updateId);
        EnqueueJobIfNotExists(job, lock);
    } else {
        LOG_INFO("Preprocessing advertise update id: " + job->updateId);
        AddJobIfNotExists(job, lock);
    }
}

void UpdateCoordinator::RemoveEquivalentJob(const UpdateJob& job) {
    const auto older = firstJob(m_jobs, [&](const UpdateJob& listed) {
        return listed.updateId != job.updateId && listed.updateType == job.updateType &&
               listed.objId == job.objId;
    });
    if (older != m_jobs.end()) m_jobs.erase(older);
}

void UpdateCoordinator::AddJobIfNotExists(const Job& job, Lock& lock) {
    const Job listed = std::exchange(m_jobs[job->updateId], job);
    if (listed && listed->isUpdateValid == job->isUpdateValid)
        LOG_INFO("job exists");
    else if (job->isUpdateValid)
        announce(infoOf(*job), lock);
}

void UpdateCoordinator::EnqueueJobIfNotExists(const Job& job, Lock& lock) {
    if (findJob(job->updateId)) return;
    announce({}, lock);
    enqueue(job);
}

void UpdateCoordinator::announce(const Info& info, Lock& lock) {
    lock.unlock();
    m_listeners.fire_to_all(&UpdateCoordinatorListener::UpdateReceived, info);
    lock.lock();
}

UpdateCoordinator::Job UpdateCoordinator::findJob(const std::string& id) const {
    const auto listed = m_jobs.find(id);
    return listed != m_jobs.end() ? listed->second : nullptr;
}

UpdateCoordinator::Job UpdateCoordinator::findPending(const std::string& id) const {
    const auto isMeant = [&](const Job& job) {
        return job && job->updateId == id && !isUnattended(job->getDeployMode());
    };
    const auto queued = std::ranges::find_if(m_inProgressQueue, isMeant);
    if (queued != m_inProgressQueue.end()) return *queued;
    return isMeant(m_currentJob) ? m_currentJob : nullptr;
}

std::vector<IUpdateCoordinator::Info> UpdateCoordinator::GetUpdates() {
    FUNCLOG;
    const Lock lock(m_mutex);
    std::vector<Info> updates;
    for (const auto& [id, job] : m_jobs)
        if (job->isUpdateValid && stateOf(*job) == UpdateState::Available) {
            logQuestion(id);
            updates.push_back(infoOf(*job));
        }
    return updates;
}

IUpdateCoordinator::Info UpdateCoordinator::GetInfo(UpdateID id) {
    FUNCLOG;
    const Lock lock(m_mutex);
    logQuestion(textOrEmpty(id));
    const Job job = findJob(textOrEmpty(id));
    return job ? infoOf(*job) : Info();
}

void UpdateCoordinator::logQuestion(const std::string& id) {
    if (m_loggedIds.insert(id).second) LOG_INFO("GetInfo update id: " + id);
}

IUpdateCoordinator::Info UpdateCoordinator::GetInfo(int pid) {
    FUNCLOG;
    LOG_INFO("GetInfo update for pid: %d", pid);
    const Lock lock(m_mutex);
    const auto listed = firstJob(
        m_jobs, [=](const UpdateJob& job) { return job.objId == pid && job.getDeployMode() == dmAdvertise; });
    return listed != m_jobs.end() ? infoOf(*listed->second) : Info();
}

std::optional<UpdateExecutionInfo> UpdateCoordinator::GetUpdateStatus(UpdateID id) {
    FUNCLOG;
    LOG_INFO("GetUpdateStatus update id: " + textOrEmpty(id));
    const Lock lock(m_mutex);
    const Job job = findJob(textOrEmpty(id));
    if (!job) return {};
    const UpdateExecutionInfo record = job->executionInfo.get();
    if (record.state == UpdateState::Done) m_jobs.erase(job->updateId);
    return record;
}

// --- The queue ---------------------------------------------------------------------------------------------

int UpdateCoordinator::StartUpdate(UpdateID id) {
    UpdateParamMap none;
    return StartUpdate(id, none);
}

int UpdateCoordinator::StartUpdate(UpdateID id, UpdateParamMap& params) {
    FUNCLOG;
    LOG_INFO("StartUpdate update id: " + textOrEmpty(id));
    const Lock lock(m_mutex);
    const Job job = findJob(textOrEmpty(id));
    if (!job) return -1;
    const UpdateState state = stateOf(*job);
    if (state == UpdateState::Done) return -1;
    if (state != UpdateState::Available && state != UpdateState::Failed) {
        LOG_INFO("StartUpdate failed. It's neither available nor failed. Update id: " + job->updateId);
        return -1;
    }
    // A current job that has failed is only finishing its reports, and may be queued for another run.
    if (isQueued(job) || (job == m_currentJob && state == UpdateState::Available)) return 0;
    applyParameters(*job, params);
    job->isCancelled = false;
    enqueue(job);
    return 0;
}

void UpdateCoordinator::CancelUpdate(UpdateID id) {
    FUNCLOG;
    Lock lock(m_mutex);
    const Job job = findPending(textOrEmpty(id));
    if (!job) return;
    job->isCancelled = true;
    const bool wasQueued = std::erase(m_inProgressQueue, job) != 0;
    lock.unlock();
    job->cancel_wait();
    if (wasQueued)
        m_listeners.fire_to_all(
            &UpdateCoordinatorListener::UpdateStatusChange,
            UpdateExecutionInfo{.state = UpdateState::Failed, .updateType = job->updateType});
}

bool UpdateCoordinator::HasPendingJobs() const {
    const Lock lock(m_mutex);
    return m_currentJob || std::ranges::any_of(m_inProgressQueue, [](const Job& job) { return !!job; });
}

bool UpdateCoordinator::isQueued(const Job& job) const {
    return std::ranges::count(m_inProgressQueue, job) != 0;
}

void UpdateCoordinator::enqueue(Job job) {
    m_inProgressQueue.push_back(std::move(job));
    m_queued.notify_one();
}

UpdateCoordinator::Job UpdateCoordinator::takeNextJob() {
    Lock lock(m_mutex);
    m_currentJob = nullptr;
    m_queued.wait(lock, [this] { return !m_inProgressQueue.empty(); });
    m_currentJob = std::move(m_inProgressQueue.front());
    m_inProgressQueue.pop_front();
    // The failure of the last run must not pass for that of this one.
    if (m_currentJob && stateOf(*m_currentJob) == UpdateState::Failed)
        m_currentJob->executionInfo.set({UpdateState::Available});
    return m_currentJob;
}

void UpdateCoordinator::ExecThread() {
    Platform::setThreadName("update jobs");
    const auto tellListeners = [this](const UpdateExecutionInfo& record) {
        m_listeners.fire_to_all(&UpdateCoordinatorListener::UpdateStatusChange, record);
    };
    while (const Job job = takeNextJob()) {
        guarded(("The failure of the update " + job->updateId + " could not be reported: ").c_str(), [&] {
            JobRun(*job, {m_updateStatus, tellListeners, m_notificationManager, m_stopping}).run();
        });
    }
    LOG_INFO("Dequeued nullptr from the InProgress queue. Exiting UpdateCoordinator thread...");
}

// --- The end -----------------------------------------------------------------------------------------------

void UpdateCoordinator::ClearPendingJobs() {
    FUNCLOG;
    const Lock lock(m_mutex);
    m_inProgressQueue.clear();
    enqueue(nullptr);
}

void UpdateCoordinator::Stop() {
    FUNCLOG;
    m_stopping = true;
    ClearPendingJobs();
    endThreads();
}

void UpdateCoordinator::FinishAllJobsAndExit() {
    FUNCLOG;
    Lock lock(m_mutex);
    enqueue(nullptr);
    lock.unlock();
    endThreads();
}

void UpdateCoordinator::endThreads() {
    if (m_trigger) m_trigger->stop();
    const std::shared_future<void> thread = m_execThread;
    do {
        Lock lock(m_mutex);
        const Job current = m_currentJob;
        lock.unlock();
        if (current) current->cancel_wait();
    } while (thread.wait_for(Platform::realDuration(kCancelInterval)) != std::future_status::ready);
    thread.wait();
}
