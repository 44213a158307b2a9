// The scheduled-update service. One runs in each user's session; see docs/updates.md.
#include "Platform/Processes.h"
#include "Programs/Vigilo/ScheduleWatcher.h"
#include "Utility/Log/Logger.h"
#include "Utility/Processes/MacGlobalMutex.h"

#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <filesystem>

int main() {
    Corvex::MacGlobalMutex onlyCopy;
    if (!onlyCopy.InitWithName("CorvexVigilo")) {
        std::fprintf(stderr, "Vigilo is already running\n");
        return 0;
    }
    const sigset_t endSignals = Platform::blockEndSignals();
    const auto pause = [&](Platform::Duration duration) {
        const auto time = std::chrono::nanoseconds(Platform::realDuration(duration)).count();
        const timespec limit{time / std::nano::den, time % std::nano::den};
        return sigtimedwait(&endSignals, nullptr, &limit) < 0;
    };
    InitLogger(nullptr, nullptr, "Vigilo", nullptr, true);
    const std::filesystem::path self = Platform::programOfProcess(getpid());
    Vigilo::ScheduleWatcher(self.parent_path() / "Corvex Atrium", pause).run();
    StopLogger();
    return 0;
}
