#pragma once

#include "Api/Firmware/IUpdateRequester.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "Api/Updates/IUpdateCoordinator.h"
#include "ClientRestAPI/ChangeQueue.h"

#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <string>

namespace LocalApi {

/// Follows the updates that the user has started: one run, and beside it the downloads of soundscape themes.
/// It only stores what it hears, queues changes and tells the soundscape of its themes, so all operations may
/// be called from any thread.
class UpdateObserver final : public UpdateCoordinatorListener, public IDFU_UI_Handler {
public:
    explicit UpdateObserver(ChangeQueue& changes, ISessionManagerInt* sessions = nullptr)
        : m_changes(changes), m_sessions(sessions) {}

    /// Throws Refusal while another run has not ended.
    void beginRun(const IUpdateCoordinator::Info& update);
    /// Forgets the run and returns the id of its update, or an empty text when there is none. Throws Refusal
    /// when it has not ended.
    std::string dismissRun();
    /// Lets the run be forgotten as soon as it ends, and returns the id of its update. Throws Refusal when it
    /// does not wait to begin.
    std::string giveUpRun();
    Json::Value describeRun() const;
    /// Returns the ids of the updates whose last run has failed, dismissed or not.
    std::set<std::string> failedUpdates() const;

    /// Returns false when that theme is being downloaded already.
    bool beginDownload(const std::string& themeName);
    bool isDownloading(const std::string& themeName) const;

    /// Closes the open request to plug the device in again, which cancels the run or lets it go on. Returns
    /// the receiver that waits for the answer, or null when no request is open.
    IDFU_UI_EventReceiver* takeQuestion(bool isCancelled);
    /// Sets what shows such a request to the user. It is called under the lock, so it must only queue.
    void setPageOpener(std::function<void()> openPage);

    void UpdateStatusChange(const UpdateExecutionInfo& info) override;
    void UpdateReceived(const IUpdateCoordinator::Info&) override { m_changes.add("updates"); }
    void AskToPlugIn(PID_T, IDFU_UI_EventReceiver* receiver) override { AskToRePlug(receiver); }
    void AskToRePlug(IDFU_UI_EventReceiver* receiver) override;

private:
    /// Says what has happened and what to do, when the run has failed.
    std::string reason() const;
    void themeDownloadChanged(const UpdateExecutionInfo& info);
    void tellSoundscape(int32_t downloadState) const;

    ChangeQueue& m_changes;
    ISessionManagerInt* const m_sessions;

    mutable std::mutex m_mutex; ///< guards the rest
    std::optional<IUpdateCoordinator::Info> m_run;
    UpdateExecutionInfo m_progress;
    std::set<std::string> m_failedUpdates;
    IDFU_UI_EventReceiver* m_receiver = nullptr;
    std::function<void()> m_openPage;
    bool m_isCancelled = false;
    bool m_isGivenUp = false;
    std::deque<std::string> m_downloads; ///< in the order in which the coordinator runs them
};

} // namespace LocalApi
