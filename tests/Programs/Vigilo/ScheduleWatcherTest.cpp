#include "Programs/Vigilo/ScheduleWatcher.h"

#include "Platform/ChildProcess.h"
#include "Platform/Processes.h"
#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Processes/SystemUtils.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <future>

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

class ScheduleWatcherTest : public testing::Test {
protected:
    void installScript(const std::string& work = {}) const {
        std::ofstream(program) << "#!/bin/sh\n" << work << "\necho \"$@\" >>~/starts\n";
        fs::permissions(program, fs::perms::owner_all);
    }
    std::string starts() const { return Corvex::ArchiveUtils::getFileContents(home.path() / "starts"); }
    /// The one entry's window is the whole day.
    void store(const char* startDate, bool serviceExited) const {
        ScheduledUpdates::change(path, ScheduledUpdates::Change::Create, [&](ScheduledUpdates& schedule) {
            schedule = {{{"", "id", "", startDate, "99:00:00", "98:00:00", ""}}, serviceExited};
        });
    }
    /// Runs the watcher for as long as `goesOn` says, which is asked before each pause.
    void watch(const std::function<bool(Platform::Duration)>& goesOn) const {
        Vigilo::ScheduleWatcher(program, [&](Platform::Duration duration) {
            return goesOn(duration) && (Platform::sleepFor(duration), true);
        }).run();
    }
    void lookOnce() const {
        int looks = 0;
        watch([&](Platform::Duration pause) { return pause < 1min || ++looks == 1; });
    }

    const TemporaryHome home{TemporaryHome::Tmp::Own};
    const Platform::FasterClock fast{3600};
    const fs::path program = home.path() / ("Atrium " + home.path().filename().string());
    const std::string path = Corvex::PathUtils::getScheduledUpdatesJsonFilePath();
};

TEST_F(ScheduleWatcherTest, BringsBackAProgramThatHasEndedItself) {
    installScript();
    lookOnce();
    EXPECT_FALSE(fs::exists(path));
    store("2999-01-01", false);
    lookOnce();
    EXPECT_EQ(starts(), "");

    store("2999-01-01", true);
    lookOnce();
    EXPECT_TRUE(eventually([&] { return starts() == "-scheduled -installevent\n-min\n"; })) << starts();
    EXPECT_FALSE(ScheduledUpdates::read(path)->serviceExited);
}

TEST_F(ScheduleWatcherTest, TriesAFailedUpdateAgainOnlyAfterAnHour) {
    installScript();
    store("2019-05-17", false);
    const Platform::TimePoint start = Platform::now();
    watch([&](Platform::Duration) { return std::ranges::count(starts(), '\n') < 2; });
    EXPECT_GE(Platform::now() - start, 1h);
    EXPECT_EQ(starts(), "-scheduled -installevent\n-scheduled -installevent\n");
}

TEST_F(ScheduleWatcherTest, ItsEndLeavesARunningUpdateAlone) {
    installScript("until [ -e ~/go ]; do sleep 0.02; done");
    store("2019-05-17", true);
    watch([](Platform::Duration pause) { return pause == 1min; });
    std::ofstream(home.path() / "go");
    EXPECT_TRUE(eventually([&] { return starts() == "-scheduled -installevent\n"; }));
}

TEST_F(ScheduleWatcherTest, OnlyTellsAProgramThatRuns) {
    using namespace Corvex::SystemUtils;
    fs::copy_file("/bin/sleep", program);
    const auto running = Platform::ChildProcess::start(program, {"60"});
    ASSERT_TRUE(eventually([&] { return Platform::programOfProcess(running->pid()) == program; }));
    store("2019-05-17", true);
    const Owned<NamedEvent> event(NamedEvent::CreateNamedSystemEvent(kScheduledEvent));
    std::future<bool> heard = std::async(std::launch::async, [&] { return event->Wait(); });
    EXPECT_TRUE(eventually([&] { return lookOnce(), heard.wait_for(0s) == std::future_status::ready; }));
    event->Cancel();
    EXPECT_TRUE(heard.get());
    EXPECT_TRUE(ScheduledUpdates::read(path)->serviceExited) << "no run was started";
    kill(running->pid(), SIGKILL);
}

} // namespace
