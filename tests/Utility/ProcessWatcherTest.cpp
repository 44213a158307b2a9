// labels: threads
#include "Utility/Processes/ProcessWatcher.h"

#include "Platform/ChildProcess.h"
#include "Portico/Clock.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <chrono>
#include <condition_variable>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

namespace fs = std::filesystem;

namespace {

struct Notice {
    ProcWatch_Ntf kind;
    std::wstring name;
    uint32_t pid;
    std::wstring version;

    bool operator==(const Notice&) const = default;
};

/// Callbacks are plain functions, so what they receive is kept here.
template <int>
class Notices {
public:
    static void callback(ProcWatch_Args arguments) {
        const std::lock_guard lock(s_mutex);
        s_notices.push_back({arguments.ntf, arguments.name, arguments.pid, arguments.version});
        s_changed.notify_all();
    }
    static std::vector<Notice> take(size_t atLeast) {
        std::unique_lock lock(s_mutex);
        s_changed.wait_for(lock, kWaitLimit, [&] { return s_notices.size() >= atLeast; });
        return std::exchange(s_notices, {});
    }

private:
    static inline std::mutex s_mutex;
    static inline std::condition_variable s_changed;
    static inline std::vector<Notice> s_notices;
};
using First = Notices<1>;
using Second = Notices<2>;
using All = Notices<3>;

bool watcherThreadRuns() {
    for (const fs::directory_entry& thread : fs::directory_iterator("/proc/self/task")) {
        std::string name;
        std::ifstream(thread.path() / "comm") >> name;
        if (name == "procwatcher") return true;
    }
    return false;
}

class ProcessWatcherTest : public testing::Test {
protected:
    ProcessWatcherTest() { fs::copy_file("/bin/sleep", program); }
    ~ProcessWatcherTest() override { end(); }

    uint32_t start() {
        softphone = Platform::ChildProcess::start(program, {"60"});
        return static_cast<uint32_t>(softphone->pid());
    }
    void end() {
        if (!softphone) return;
        kill(softphone->pid(), SIGKILL);
        softphone->wait();
        softphone.reset();
    }
    static void waitForScan() {
        Platform::sleepFor(std::chrono::milliseconds(2 * ProcWatchLL_GetScanPeriod()));
    }

    const TemporaryHome home;
    /// Longer than the names that the kernel keeps, and used by no other test.
    const std::string shortName = "Avaya one-X Communicator " + std::to_string(getpid());
    const std::wstring name{shortName.begin(), shortName.end()};
    const fs::path program = home.path() / shortName;
    std::unique_ptr<Platform::ChildProcess> softphone;
    const Platform::FasterClock fast{10};
};

TEST_F(ProcessWatcherTest, TellsOfStartStopAndRestart) {
    const uint32_t pid = start();
    EXPECT_TRUE(ProcWatch_IsRunning(name.c_str()));
    EXPECT_FALSE(ProcWatch_IsWatchedRunning(name.c_str()));
    ASSERT_EQ(ProcWatch_Add_AllProc(&All::callback), 0);
    ASSERT_EQ(ProcWatch_Add(name.c_str(), &First::callback), 0);
    EXPECT_EQ(ProcWatch_Add(name.c_str(), &First::callback), -1);
    EXPECT_EQ(First::take(1), (std::vector<Notice>{{ProcWatch_Started, name, pid, L""}}));

    // A later callback learns of it at once, on this thread.
    ASSERT_EQ(ProcWatch_Add(name.c_str(), &Second::callback), 0);
    EXPECT_EQ(Second::take(0), (std::vector<Notice>{{ProcWatch_Started, name, pid, L""}}));
    uint32_t lastPid = 0;
    EXPECT_EQ(ProcWatch_LastPid(name.c_str(), &lastPid), 0);
    EXPECT_EQ(lastPid, pid);
    EXPECT_TRUE(ProcWatch_IsWatchedRunning(name.c_str()));

    end();
    const uint32_t newPid = start();
    const std::vector<Notice> restart{{ProcWatch_Stopped, name, pid, L""},
                                      {ProcWatch_Started, name, newPid, L""}};
    EXPECT_EQ(First::take(2), restart);
    EXPECT_EQ(Second::take(2), restart);
    EXPECT_EQ(All::take(3).size(), 3u);

    // Removing a name is no stop of its program; watching it again tells of it anew.
    EXPECT_EQ(ProcWatch_Remove(name.c_str(), &First::callback), 0);
    EXPECT_EQ(ProcWatch_Remove(name.c_str(), &First::callback), -1);
    EXPECT_TRUE(watcherThreadRuns());
    EXPECT_EQ(ProcWatch_Remove(name.c_str(), &Second::callback), 0);
    EXPECT_FALSE(watcherThreadRuns());
    EXPECT_EQ(ProcWatch_LastPid(name.c_str(), &lastPid), -1);
    ASSERT_EQ(ProcWatch_Add(name.c_str(), &First::callback), 0);
    EXPECT_EQ(First::take(1), (std::vector<Notice>{{ProcWatch_Started, name, newPid, L""}}));
    EXPECT_EQ(ProcWatch_Remove(name.c_str(), &First::callback), 0);
    EXPECT_EQ(ProcWatch_Remove_AllProc(&First::callback), 0) << "any callback clears the one";
    EXPECT_TRUE(Second::take(0).empty());
}

TEST_F(ProcessWatcherTest, CountsAProgramOnceAndComparesNamesExactly) {
    // The shell of that name starts a helper of the same name, which ends after it.
    fs::remove(program);
    fs::create_symlink("/bin/bash", program);
    softphone = Platform::ChildProcess::start(
        program,
        {"-c", "\"$0\" -c 'while kill -0 $PPID; do sleep 0.2; done' >/dev/null 2>&1; true", program});
    ASSERT_EQ(ProcWatch_Add(name.c_str(), &First::callback), 0);
    const std::wstring path = std::wstring(L"/tmp/") + name;
    ASSERT_EQ(ProcWatch_Add(path.c_str(), &Second::callback), 0);
    EXPECT_EQ(First::take(1).size(), 1u);
    waitForScan();
    EXPECT_TRUE(First::take(0).empty());
    EXPECT_TRUE(Second::take(0).empty());
    EXPECT_EQ(ProcWatch_Remove(name.c_str(), &First::callback), 0);
    EXPECT_EQ(ProcWatch_Remove(path.c_str(), &Second::callback), 0);
}

/// The last watch ends while the next one begins.
TEST_F(ProcessWatcherTest, NeverLeavesAWatchWithoutItsThread) {
    for (int round = 0; round < 200; ++round) {
        ProcWatch_Add(L"other", &Second::callback);
        std::thread remover([] { ProcWatch_Remove(L"other", &Second::callback); });
        ProcWatch_Add(name.c_str(), &First::callback);
        remover.join();
        // A new thread takes a moment to name itself.
        ASSERT_TRUE(eventually([&] { return watcherThreadRuns(); }));
        ProcWatch_Remove(name.c_str(), &First::callback);
    }
    EXPECT_FALSE(watcherThreadRuns());
}

TEST(ProcessWatcher, RefusesNull) {
    uint32_t pid = 0;
    EXPECT_EQ(ProcWatch_Add(nullptr, &First::callback), -1);
    EXPECT_EQ(ProcWatch_Add(L"x", nullptr), -1);
    EXPECT_EQ(ProcWatch_Remove(nullptr, &First::callback), -1);
    EXPECT_EQ(ProcWatch_Add_AllProc(nullptr), -1);
    EXPECT_EQ(ProcWatch_Remove_AllProc(nullptr), -1);
    EXPECT_EQ(ProcWatch_LastPid(nullptr, &pid), -1);
    EXPECT_EQ(ProcWatch_LastPid(L"x", nullptr), -1);
    EXPECT_FALSE(ProcWatch_IsRunning(nullptr));
    EXPECT_FALSE(ProcWatch_IsWatchedRunning(nullptr));
}

} // namespace
