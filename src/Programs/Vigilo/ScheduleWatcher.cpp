#include "Programs/Vigilo/ScheduleWatcher.h"

#include "Base/Guarded.h"
#include "Base/Trace.h"
#include "Platform/ChildProcess.h"
#include "Platform/Processes.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Processes/SystemUtils.h"

#include <algorithm>
#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace Vigilo {
namespace {

using namespace std::chrono_literals;

constexpr auto kLookInterval = 1min;
constexpr auto kRunPollInterval = 1s;
/// Without this interval, an update that fails would be flashed every minute.
constexpr auto kRetryInterval = 1h;

void tellProgram() {
    using namespace Corvex::SystemUtils;
    LOG_INFO("An update is due: telling the desktop program");
    if (const Owned<NamedEvent> event{NamedEvent::CreateNamedSystemEvent(kScheduledEvent)}) event->Set();
}

std::unique_ptr<Platform::ChildProcess> start(const std::string& program,
                                              const std::vector<std::string>& arguments) {
    LOG_INFO("Starting " + program + " " + arguments.front());
    auto process = Platform::ChildProcess::start(program, arguments);
    if (!process) LOG_ERROR("Cannot start " + program);
    return process;
}

} // namespace

void ScheduleWatcher::run() {
    while (pause(kLookInterval))
        guarded("The schedule could not be examined: ", [this] { look(); });
}

bool ScheduleWatcher::pause(Platform::Duration duration) {
    m_isEnding = m_isEnding || !m_pause(duration);
    return !m_isEnding;
}

void ScheduleWatcher::look() {
    const std::string path = Corvex::PathUtils::getScheduledUpdatesJsonFilePath();
    const std::optional<ScheduledUpdates> schedule = ScheduledUpdates::read(path);
    if (!schedule) return;
    std::erase_if(m_lastRuns, [](const auto& run) { return Platform::now() - run.second >= kRetryInterval; });
    const bool isAnyDue =
        std::ranges::any_of(schedule->updates, [this](const auto& entry) { return isDue(entry); });
    if (!isAnyDue && !schedule->serviceExited) return;
    if (!isProgramRunning())
        runUpdates(path, *schedule);
    else if (isAnyDue)
        tellProgram();
}

bool ScheduleWatcher::isDue(const ScheduledUpdatePayload& entry) const {
    return ShouldPerformUpdate(entry) && !m_lastRuns.contains(entry.updateID);
}

bool ScheduleWatcher::isProgramRunning() const {
    return std::ranges::any_of(Platform::runningPrograms(), [this](const auto& process) {
        return process.second == m_program.filename();
    });
}

void ScheduleWatcher::runUpdates(const std::string& path, const ScheduledUpdates& schedule) {
    const auto clearFlag = [](ScheduledUpdates& stored) { stored.serviceExited = false; };
    if (!ScheduledUpdates::change(path, ScheduledUpdates::Change::Existing, clearFlag))
        LOG_ERROR("Error opening ScheduledUpdates.json for write");
    for (const ScheduledUpdatePayload& entry : schedule.updates)
        if (ShouldPerformUpdate(entry)) m_lastRuns[entry.updateID] = Platform::now();

    const auto updater = start(m_program, {"-scheduled", "-installevent"});
    while (updater && updater->isRunning())
        if (!pause(kRunPollInterval)) return;
    // The program ended itself for the update. Its user did not quit it, and expects it back.
    if (schedule.serviceExited) start(m_program, {"-min"});
}

} // namespace Vigilo
