#pragma once

#include "Api/Updates/ScheduledUpdates.h"
#include "Portico/Clock.h"

#include <filesystem>
#include <functional>
#include <map>
#include <string>

namespace Vigilo {

/// Sees to it that the user's scheduled updates run in their windows. A running desktop program is only told
/// that one is due, and ends itself when it can be spared. Without one, the watcher starts the unattended
/// run. Only one thread may use it.
class ScheduleWatcher {
public:
    /// Waits for the given time. Returns false when the watcher is to end, which leaves a running update
    /// alone.
    using Pause = std::function<bool(Platform::Duration)>;

    ScheduleWatcher(std::filesystem::path desktopProgram, Pause pause)
        : m_program(std::move(desktopProgram)), m_pause(std::move(pause)) {}

    /// Looks at the schedule after each minute, until a pause returns false.
    void run();

private:
    void look();
    bool isDue(const ScheduledUpdatePayload& entry) const;
    bool isProgramRunning() const;
    void runUpdates(const std::string& path, const ScheduledUpdates& schedule);
    bool pause(Platform::Duration duration);

    const std::filesystem::path m_program;
    const Pause m_pause;
    bool m_isEnding = false;
    std::map<std::string, Platform::TimePoint> m_lastRuns; ///< the runs of the last hour, by update id
};

} // namespace Vigilo
