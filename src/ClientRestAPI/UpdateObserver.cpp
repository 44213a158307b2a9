#include "ClientRestAPI/UpdateObserver.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

namespace LocalApi {
namespace {

/// Indexed by `UpdateState`. A partly applied update counts as done.
constexpr const char* kStateNames[] = {"unknown", "available", "downloading", "preparing", "executing",
                                       "failed",  "done",      "retry",       "done"};

bool hasEnded(const UpdateExecutionInfo& progress) {
    return progress.state == UpdateState::Failed || progress.state == UpdateState::Done ||
           progress.state == UpdateState::Partial;
}

/// Returns the reason of a failure for the user. The firmware handlers give none, so the coordinator's
/// general text is replaced with advice.
std::string reasonOf(const UpdateExecutionInfo& progress) {
    if (progress.state != UpdateState::Failed) return {};
    const std::wstring reason = GetUpdateFailReason(progress);
    if (reason != GetUpdateFailReason({})) return utf8(reason);
    return progress.updateType == utFirmware
               ? "The device stopped answering. Plug it in again, and then try again."
               : "The log says why.";
}

} // namespace

void UpdateObserver::beginRun(const IUpdateCoordinator::Info& update) {
    const std::lock_guard lock(m_mutex);
    if (m_run && !hasEnded(m_progress)) throw Refusal("Another update is running.");
    m_run = update;
    m_progress = {.state = UpdateState::Available};
    m_changes.add("updateStatus");
}

std::optional<UpdateObserver::EndedRun> UpdateObserver::dismissRun() {
    const std::lock_guard lock(m_mutex);
    if (!m_run) return {};
    if (!hasEnded(m_progress)) throw Refusal("The update is still running.");
    m_changes.add("updateStatus");
    return EndedRun{std::exchange(m_run, std::nullopt)->updateId, m_progress.state == UpdateState::Failed};
}

Json::Value UpdateObserver::describeRun() const {
    const std::lock_guard lock(m_mutex);
    if (!m_run) return object({{"state", "none"}});
    // clang-format off
    return object({
        {"id",              m_run->updateId},
        {"productName",     utf8(m_run->description)},
        {"updateType",      GetUpdateTypeName(m_run->updateType)},
        {"state",           kStateNames[static_cast<size_t>(m_progress.state)]},
        {"progress",        m_progress.progress},
        {"reason",          reasonOf(m_progress)},
        {"replugRequested", m_receiver != nullptr},
    });
    // clang-format on
}

bool UpdateObserver::beginDownload(const std::string& themeName) {
    const std::lock_guard lock(m_mutex);
    if (std::ranges::count(m_downloads, themeName) > 0) return false;
    m_downloads.push_back(themeName);
    return true;
}

bool UpdateObserver::isDownloading(const std::string& themeName) const {
    const std::lock_guard lock(m_mutex);
    return std::ranges::count(m_downloads, themeName) > 0;
}

IDFU_UI_EventReceiver* UpdateObserver::takeQuestion() {
    const std::lock_guard lock(m_mutex);
    m_changes.add("updateStatus");
    return std::exchange(m_receiver, nullptr);
}

void UpdateObserver::UpdateStatusChange(const UpdateExecutionInfo& info) {
    const std::lock_guard lock(m_mutex);
    if (info.updateType == utVerdantTheme) {
        if (!hasEnded(info) || m_downloads.empty()) return;
        m_downloads.pop_front();
        m_changes.add("themes");
        if (info.state == UpdateState::Failed) m_changes.add("themeFailed");
        return;
    }
    if (hasEnded(info)) m_changes.add("updates");
    // The check of an earlier upgrade, which nobody has started here, reports too.
    if (!m_run || info.updateType != m_run->updateType) return;
    m_progress = info;
    // Once the archive is downloaded, the job may wait for a call to end, and reports nothing meanwhile.
    if (info.state == UpdateState::Downloading && info.progress == 100)
        m_progress.state = UpdateState::Available;
    if (hasEnded(info)) m_receiver = nullptr;
    m_changes.add("updateStatus");
}

void UpdateObserver::AskToRePlug(IDFU_UI_EventReceiver* receiver) {
    const std::lock_guard lock(m_mutex);
    m_receiver = receiver;
    m_changes.add("updateStatus");
}

} // namespace LocalApi
