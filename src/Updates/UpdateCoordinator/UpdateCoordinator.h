#pragma once

#include "Api/Updates/IUpdateCoordinator.h"
#include "Api/Updates/IUpdateStatus.h"
#include "Base/Observable.h"
#include "Updates/UpdateCoordinator/UpdateJob.h"

#include <atomic>
#include <condition_variable>
#include <deque>
#include <future>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

class DeviceSettingsCoordinator;
class IDeviceManager;
class INotificationManagerInt;
class ScheduledUpdateTrigger;

/// Where updates of every kind meet. It turns each into a job, lists the job or queues it, and runs the
/// queued jobs one at a time on a thread of its own. The runtime owns it. All operations may be called from
/// any thread, except that a listener or the status sink must not call those that wait for the end of the job
/// thread.
///
/// A listed job stays listed after its run, until its state `Done` has been read, an offer of the same kind
/// for the same product replaces it, or its source withdraws it. An offer that is repeated replaces its job
/// too, unless that is queued or runs; such a job is listed again if it had been withdrawn. The only callback
/// that is made under the lock is the report of `Phase::NotStarted` to the status sink.
class UpdateCoordinator final : public IUpdateCoordinator, public IUpdateHandler {
public:
    /// Each service may be null; they outlive this object. Calls none of the runtime's accessors.
    UpdateCoordinator(DeviceSettingsCoordinator* deviceSettingsCoordinator,
                      INotificationManagerInt* notificationManager, IDeviceManager* deviceManager);
    ~UpdateCoordinator() override; ///< stops it first

    // IUpdateCoordinator
    std::vector<Info> GetUpdates() override;
    int StartUpdate(UpdateID id, UpdateParamMap& params) override;
    void Stop() override;
    int RegisterUpdateListener(std::shared_ptr<UpdateCoordinatorListener> listener) override;
    int UnRegisterUpdateListener(std::shared_ptr<UpdateCoordinatorListener> listener) override;

    // IUpdateHandler
    void ReceiveFWUpdate(UpdateID id, const FWUpdate& update) override;
    void ReceiveFWUDownload(UpdateID sourceId, UpdateID newId, const FWDownload& download) override;
    void ReceiveDevSettUpdate(UpdateID id, const DevSettUpdate& update) override;
    void ReceiveSwSettUpdate(UpdateID id, const SwSettUpdate& update) override;
    void ReceiveSoftware(UpdateID id, const SWUpdate& update) override;
    void ReceiveSWcheck(UpdateID id) override;
    void ReceiveVerdantThemeDownload(UpdateID sourceId, UpdateID newId,
                                     const VerdantThemeDownload& download) override;
    void RemoveFWUpdate(int pid) override;
    void RemoveUpdate(UpdateID id) override;
    void RefreshUpdateList(UpdateID* ids, int count) override;

    /// Queues or lists a job under its own id, as `mode` says. Does nothing for null.
    void PreprocessUpdate(DeployMode mode, const std::shared_ptr<UpdateJob>& job);

    int StartUpdate(UpdateID id);
    /// Lets an update of the user's fail that is queued or waits for the end of a call.
    void CancelUpdate(UpdateID id);
    /// Returns a listed update in any state, valid or not. Both overloads return an empty `Info` when there
    /// is none.
    Info GetInfo(UpdateID id);
    Info GetInfo(int pid); ///< finds only an update whose mode is dmAdvertise
    /// Returns the progress of a listed update. Reading the state `Done` takes the update off the list.
    std::optional<UpdateExecutionInfo> GetUpdateStatus(UpdateID id);
    /// Whether a job is queued or runs.
    bool HasPendingJobs() const;

    /// Replaces the status sink, which must live until the coordinator has stopped. Null discards the
    /// reports.
    void SetUpdateStatusReported(IUpdateStatus* sink);
    /// Lets a due scheduled update end the program, until the coordinator stops. Use it only in the desktop
    /// role, because an unattended run would end itself. Call it once, before another thread can stop the
    /// coordinator.
    void StartScheduledUpdateTrigger();
    /// Like `Stop`, but the queued jobs run first. Only those that would have to wait for the end of a phone
    /// call are abandoned.
    void FinishAllJobsAndExit();
    /// Drops the queued jobs and returns at once. The job thread ends after the job that it runs.
    void ClearPendingJobs();

private:
    using Job = std::shared_ptr<UpdateJob>;
    using Lock = std::unique_lock<std::mutex>;
    using Listeners =
        detail::ObservableBase<UpdateCoordinatorListener, std::shared_ptr<UpdateCoordinatorListener>>;

    // These are called with `m_mutex` held. Those that take the lock release it to tell the listeners.
    Job findJob(const std::string& id) const;
    /// Finds what the user has started, queued or running, also when it is no longer listed.
    Job findPending(const std::string& id) const;
    /// Only the first one for each id, since the page asks every 2 seconds.
    void logQuestion(const std::string& id);
    bool isQueued(const Job& job) const;
    void enqueue(Job job);
    void RemoveEquivalentJob(const UpdateJob& job);
    void withdraw(const std::function<bool(const UpdateJob&)>& matches);
    void AddJobIfNotExists(const Job& job, Lock& lock);
    void EnqueueJobIfNotExists(const Job& job, Lock& lock);
    void announce(const Info& info, Lock& lock);

    Job takeNextJob();
    void ExecThread();
    void endThreads();

    DeviceSettingsCoordinator* const m_deviceSettingsCoordinator;
    IDeviceManager* const m_deviceManager;
    INotificationManagerInt* const m_notificationManager;
    NullUpdateStatus m_nullUpdateStatus;
    std::atomic<IUpdateStatus*> m_updateStatus = &m_nullUpdateStatus;
    Listeners m_listeners;
    std::atomic<bool> m_stopping = false; ///< no job may begin to execute

    mutable std::mutex m_mutex; ///< guards the list, the queue and the current job
    std::condition_variable m_queued;
    std::unordered_map<std::string, Job> m_jobs;
    std::set<std::string> m_loggedIds;
    std::deque<Job> m_inProgressQueue; ///< a null entry ends the job thread
    Job m_currentJob;

    std::shared_future<void> m_execThread;
    std::unique_ptr<ScheduledUpdateTrigger> m_trigger;
};
