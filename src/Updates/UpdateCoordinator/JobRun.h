#pragma once

#include "Api/Updates/IUpdateStatus.h"
#include "Updates/UpdateCoordinator/UpdateJob.h"

#include <atomic>
#include <string>

class INotificationManagerInt;

/// Whether such an update runs without being offered or shown.
bool isUnattended(IUpdateHandler::DeployMode mode);

/// A report on the job for the status sink, without progress or error.
IUpdateStatus::UpdateStatusInfo statusOf(const UpdateJob& job, IUpdateStatus::Phase phase);
IUpdateStatus::ErrorID ToCumUpErr(UpdFailReason reason);
IUpdateStatus::Phase ToCumUpStatus(UpdateState state);

/// Takes one job through its prerequisites, its download, its wait and its execution, on the calling thread.
class JobRun {
public:
    struct Surroundings {
        const std::atomic<IUpdateStatus*>& sink; ///< never null, and read anew for each report
        UpdateJob::Progress tellListeners;
        INotificationManagerInt* notifications; ///< may be null
        const std::atomic<bool>& stopping;      ///< fails a job that does not execute yet
    };

    JobRun(UpdateJob& job, Surroundings surroundings) : m_job(job), m_around(std::move(surroundings)) {}

    /// Ends with one `SetDone` or `SetError` to the sink, and then with one end for the listeners, whatever
    /// the job throws.
    void run();

private:
    void runSteps();
    bool checkPrerequisites();
    bool download(const std::string& path);
    bool waitForTurn();
    bool inspect(const std::string& path);
    bool execute(const std::string& path);
    void reportSuccess();
    void reportFailure();
    void reportError(UpdFailReason reason, int32_t progress);
    void DoTheNotifier(UpdateExecutionInfo record);
    UpdateJob::Progress progressOfJob();
    IUpdateStatus& sink() const { return *m_around.sink; }

    UpdateJob& m_job;
    const Surroundings m_around;
};
