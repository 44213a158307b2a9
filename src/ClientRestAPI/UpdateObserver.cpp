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

struct Advice {
    UpdFailReason reason;
    const char* text;
};

// clang-format off
/// What the user reads about a failure: what has happened, and what to do.
constexpr Advice kAdvice[] = {
    {UpdFailReason::TooManyDevices,    "Several devices of this kind are plugged in. Unplug all but the one to update, and then try again."},
    {UpdFailReason::UnexpectedDevice,  "The device is not connected directly. Plug it into this computer with its cable, and then try again."},
    {UpdFailReason::NoDevice,          "The device was not found. Plug it in, switch it on, and then try again."},
    {UpdFailReason::FileSystem,        "The update could not be stored on this computer. Free some disk space, and then try again."},
    {UpdFailReason::FileNotFound,      "The file of the update is not there any more. Plug in the drive that holds it, and then try again."},
    {UpdFailReason::LowBattery,        "The battery is too low for an update. Charge the device, and then try again."},
    {UpdFailReason::BadMetadata,       "The file of the update is damaged or incomplete. Get a new copy, and then install that one."},
    {UpdFailReason::ResourceBusy,      "Another update is running. Wait until it has ended, and then try again."},
    {UpdFailReason::DownloadFailed,    "The update could not be downloaded. Check the network connection, and then try again."},
    {UpdFailReason::ConnectError,      "The update could not be downloaded. Check the network connection, and then try again."},
    {UpdFailReason::UpToDate,          "The device has this version already. There is nothing to do."},
    {UpdFailReason::FirmwareFatal,     "The update does not fit this device. Get the one that was made for it, and then install that one."},
};
// clang-format on

/// Explains a failure of which the framework says no more than that it happened.
const char* generalAdvice(UpdateType type) {
    return type == utFirmware ? "The device did not take the update. Plug it in again, and then try again."
                              : "The update could not be installed. Try again. If it fails again, save the "
                                "support archive and send it to support.";
}

} // namespace

void UpdateObserver::beginRun(const IUpdateCoordinator::Info& update) {
    const std::lock_guard lock(m_mutex);
    if (m_run && !m_progress.isEnd()) throw Refusal("Another update is running.");
    m_run = update;
    m_progress = {.state = UpdateState::Available};
    m_failedUpdates.erase(update.updateId);
    m_isCancelled = false;
    m_isGivenUp = false;
    m_changes.add("updateStatus");
}

std::string UpdateObserver::dismissRun() {
    const std::lock_guard lock(m_mutex);
    if (!m_run) return {};
    if (!m_progress.isEnd()) throw Refusal("The update is still running.");
    m_changes.add("updateStatus");
    return std::exchange(m_run, std::nullopt)->updateId;
}

std::string UpdateObserver::giveUpRun() {
    const std::lock_guard lock(m_mutex);
    if (!m_run || m_progress.state != UpdateState::Available) throw Refusal("No update waits to begin.");
    m_isGivenUp = true;
    return m_run->updateId;
}

std::set<std::string> UpdateObserver::failedUpdates() const {
    const std::lock_guard lock(m_mutex);
    return m_failedUpdates;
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
        {"reason",          reason()},
        {"replugRequested", m_receiver != nullptr},
    });
    // clang-format on
}

std::string UpdateObserver::reason() const {
    if (m_progress.state != UpdateState::Failed) return {};
    if (m_isCancelled)
        return "You have cancelled it. The device needs this update to work again: plug it in, and then try "
               "again.";
    const auto* const advice = std::ranges::find(kAdvice, m_progress.failReason, &Advice::reason);
    return advice == std::end(kAdvice) ? generalAdvice(m_run->updateType) : advice->text;
}

bool UpdateObserver::beginDownload(const std::string& themeName) {
    {
        const std::lock_guard lock(m_mutex);
        if (std::ranges::count(m_downloads, themeName) > 0) return false;
        m_downloads.push_back(themeName);
    }
    tellSoundscape(SoundScaping::DownloadState::Started);
    return true;
}

void UpdateObserver::tellSoundscape(int32_t downloadState) const {
    if (m_sessions) m_sessions->setSoundscapeThemeDownloadStatus({downloadState});
}

bool UpdateObserver::isDownloading(const std::string& themeName) const {
    const std::lock_guard lock(m_mutex);
    return std::ranges::count(m_downloads, themeName) > 0;
}

IDFU_UI_EventReceiver* UpdateObserver::takeQuestion(bool isCancelled) {
    const std::lock_guard lock(m_mutex);
    m_isCancelled = m_receiver && isCancelled;
    m_changes.add("updateStatus");
    return std::exchange(m_receiver, nullptr);
}

void UpdateObserver::UpdateStatusChange(const UpdateExecutionInfo& info) {
    if (info.updateType == utVerdantTheme) return themeDownloadChanged(info);
    const std::lock_guard lock(m_mutex);
    if (info.isEnd()) m_changes.add("updates");
    // The check of an earlier upgrade, which nobody has started here, reports too.
    if (!m_run || info.updateType != m_run->updateType) return;
    const bool wasDownloading = m_progress.state == UpdateState::Downloading;
    m_progress = info;
    // A download that fails is reported as a failed transfer, as is a device that stops answering.
    if (wasDownloading && info.failReason == UpdFailReason::TransferFailed)
        m_progress.failReason = UpdFailReason::DownloadFailed;
    // Once the archive is downloaded, the job may wait for a call to end, and reports nothing meanwhile.
    if (info.state == UpdateState::Downloading && info.progress == 100)
        m_progress.state = UpdateState::Available;
    if (info.isEnd()) m_receiver = nullptr;
    if (info.state == UpdateState::Failed) m_failedUpdates.insert(m_run->updateId);
    if (info.state == UpdateState::Failed && m_isGivenUp) m_run.reset();
    m_changes.add("updateStatus");
}

void UpdateObserver::themeDownloadChanged(const UpdateExecutionInfo& info) {
    const bool hasFailed = info.state == UpdateState::Failed;
    {
        const std::lock_guard lock(m_mutex);
        if (!info.isEnd() || m_downloads.empty()) return;
        m_downloads.pop_front();
        m_changes.add("themes");
        if (hasFailed) m_changes.add("themeFailed");
    }
    using SoundScaping::DownloadState;
    tellSoundscape(hasFailed ? DownloadState::Failed : DownloadState::Finished);
}

void UpdateObserver::AskToRePlug(IDFU_UI_EventReceiver* receiver) {
    const std::lock_guard lock(m_mutex);
    m_receiver = receiver;
    m_changes.add("updateStatus");
    if (m_openPage) m_openPage();
}

void UpdateObserver::setPageOpener(std::function<void()> openPage) {
    const std::lock_guard lock(m_mutex);
    m_openPage = std::move(openPage);
}

} // namespace LocalApi
