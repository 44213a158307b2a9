// labels: threads
#include "Utility/Processes/SystemUtils.h"

#include "Platform/ChildProcess.h"
#include "Portico/Clock.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/Namespaces.h"
#include "tests/Support/TemporaryHome.h"
#include "tests/Support/Threads.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <fstream>
#include <sys/stat.h>
#include <sys/wait.h>

using namespace Corvex::SystemUtils;
namespace fs = std::filesystem;

namespace {

constexpr char kFifo[] = "/tmp/fifoDaemonAtrium";

Owned<NamedEvent> named(const char* name) {
    return Owned<NamedEvent>(NamedEvent::CreateNamedSystemEvent(name));
}

/// The FIFO's path is fixed, so each case has its own /tmp where the system allows it.
class NamedEventTest : public testing::Test {
protected:
    static void SetUpTestSuite() {
        if (enterOwnNamespace(CLONE_NEWNS)) mountOwnTmp();
    }
    void TearDown() override { fs::remove(kFifo); }

    /// Sets the event until the waiter has returned: one that is set before the waiter listens is lost.
    static bool waitWhileSetting(const char* awaited, const char* set) {
        std::atomic<bool> returned{false};
        bool received = false;
        std::thread waiter([&] {
            received = named(awaited)->Wait();
            returned = true;
        });
        const auto event = named(set);
        EXPECT_TRUE(eventually([&] {
            if (returned) return true;
            event->Set();
            return false;
        }));
        waiter.join();
        return received;
    }
};

TEST(UnnamedEvent, CountsItsSignalsAndAnswersTrueOnTimeOut) {
    const Owned<UnnamedEvent> event(UnnamedEvent::CreateSystemEvent());
    EXPECT_TRUE(event->Wait(20));
    event->Set();
    event->Set();
    EXPECT_FALSE(event->Wait(0));
    EXPECT_FALSE(event->Wait(20));
    EXPECT_TRUE(event->Wait(20));
    std::thread setter([&] { event->Set(); });
    EXPECT_FALSE(event->Wait(0));
    setter.join();
}

TEST(UnnamedEvent, MayBeReleasedRightAfterItsLastSet) {
    for (int round = 0; round < 50; ++round) {
        UnnamedEvent* const event = UnnamedEvent::CreateSystemEvent();
        std::atomic<pid_t> waiterId{0};
        std::thread waiter([&] {
            waiterId = gettid();
            EXPECT_FALSE(event->Wait(0));
        });
        EXPECT_TRUE(eventually([&] { return isAsleep(waiterId); }));
        event->Set();
        event->Release();
        waiter.join();
    }
}

TEST_F(NamedEventTest, WakesOnlyTheWaiterOfItsName) {
    std::ofstream(kFifo) << "left over";
    EXPECT_TRUE(waitWhileSetting("Tessel_Scheduled_Event", "Tessel_Scheduled_Event"));
    EXPECT_FALSE(fs::exists(kFifo));
    EXPECT_FALSE(waitWhileSetting("Tessel_Scheduled_Event", "Tessel_Other_Event"));
}

TEST_F(NamedEventTest, ACancellationNeedsNoFifoAndStays) {
    const auto event = named("Tessel_Scheduled_Event");
    std::thread waiter([&] { EXPECT_FALSE(event->Wait()); });
    EXPECT_TRUE(eventually([] { return fs::remove(kFifo); }));
    event->Cancel();
    waiter.join();
    EXPECT_FALSE(event->Wait());
    EXPECT_FALSE(fs::exists(kFifo));
}

TEST_F(NamedEventTest, WritesTheNameAndItsTerminatorIntoNothingButAFifo) {
    const LogCapture log;
    const auto event = named("Tessel_Scheduled_Event");
    event->Set();
    EXPECT_FALSE(fs::exists(kFifo));

    // What another user may have put there.
    const std::string victim = "/tmp/victim-" + std::to_string(getpid());
    std::ofstream(victim) << "victim";
    fs::create_symlink(victim, kFifo);
    event->Set();
    fs::remove(kFifo);
    fs::rename(victim, kFifo);
    event->Set();
    EXPECT_EQ(fs::file_size(kFifo), 6u);
    fs::remove(kFifo);

    ASSERT_EQ(mkfifo(kFifo, 0600), 0);
    const int reader = open(kFifo, O_RDONLY | O_NONBLOCK);
    event->Set();
    char message[64] = "";
    EXPECT_EQ(read(reader, message, sizeof message), 23);
    EXPECT_STREQ(message, "Tessel_Scheduled_Event");
    EXPECT_TRUE(log.messages().empty());

    // A reader that is too slow makes the write fail, which is logged.
    fcntl(reader, F_SETPIPE_SZ, 4096);
    for (int i = 0; i < 4096 / 23 + 1; ++i)
        event->Set();
    EXPECT_GE(log.count("Failed to write to FIFO. ERRNO: " + std::to_string(EAGAIN)), 1);
    close(reader);
}

TEST_F(NamedEventTest, SurvivesReadersThatLeave) {
    const LogCapture log(LogLevelError);
    ASSERT_EQ(mkfifo(kFifo, 0600), 0);
    std::atomic<bool> done{false};
    std::thread readers([&] {
        while (!done)
            close(open(kFifo, O_RDONLY | O_NONBLOCK));
    });
    const auto event = named("Tessel_Scheduled_Event");
    const std::string broken = "Failed to write to FIFO. ERRNO: " + std::to_string(EPIPE);
    for (int i = 0; i < 100000 && log.count(broken) == 0; ++i)
        event->Set();
    done = true;
    readers.join();
    sigset_t pending;
    sigpending(&pending);
    EXPECT_FALSE(sigismember(&pending, SIGPIPE));
    EXPECT_EQ(log.count(broken), 1);
}

/// In a process list of its own, so that it ends nobody else's program.
TEST(NamedEventClose, AsksTheRunningProgramToQuit) {
    const TemporaryHome home;
    const fs::path program = home.path() / "Corvex Atrium";
    fs::copy_file("/bin/sleep", program);
    enum Result { kQuit, kStillRuns, kNotAllowed };

    const pid_t child = fork();
    if (child == 0) {
        if (!enterOwnNamespace(CLONE_NEWNS | CLONE_NEWPID)) _exit(kNotAllowed);
        const pid_t firstProcess = fork();
        if (firstProcess == 0) {
            if (mount("proc", "/proc", "proc", 0, nullptr) != 0) _exit(kNotAllowed);
            const auto atrium = Platform::ChildProcess::start(program, {"30"});
            named("Tessel_Close_Event")->Set();
            _exit(atrium->wait(std::chrono::seconds(10)) && atrium->exitCode() == SIGTERM ? kQuit
                                                                                          : kStillRuns);
        }
        int status = 0;
        waitpid(firstProcess, &status, 0);
        _exit(WIFEXITED(status) ? WEXITSTATUS(status) : kStillRuns);
    }
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    ASSERT_TRUE(WIFEXITED(status));
    if (WEXITSTATUS(status) == kNotAllowed) GTEST_SKIP() << "needs the right to make a process namespace";
    EXPECT_EQ(WEXITSTATUS(status), kQuit);
}

TEST(Process, KeepsTheExitCode) {
    const Owned<Process> process(
        Process::StartNewProcess("/bin/sh", {"-c", "exit $#", "sh", "a b", "$HOME"}));
    ASSERT_TRUE(process);
    ASSERT_TRUE(eventually([&] { return !process->IsRunning(); }));
    EXPECT_EQ(process->GetExitCode(), 2);
    EXPECT_FALSE(process->IsRunning());
    EXPECT_EQ(process->GetExitCode(), 2);
    EXPECT_EQ(Process::StartNewProcess("/no/such/program", {}), nullptr);
}

TEST(Process, InheritsOnlyTheFirstThreeDescriptors) {
    const int inheritable = open("/dev/null", O_RDONLY);
    for (const auto& [descriptor, exitCode] : {std::pair(STDERR_FILENO, 0), std::pair(inheritable, 1)}) {
        const auto child =
            Platform::ChildProcess::start("test", {"-e", "/proc/self/fd/" + std::to_string(descriptor)});
        ASSERT_TRUE(child && child->wait());
        EXPECT_EQ(child->exitCode(), exitCode) << descriptor;
    }
    close(inheritable);
}

TEST(Waits, TellWhatCompleted) {
    const Platform::FasterClock fast(50);
    const Owned<UnnamedEvent> event(UnnamedEvent::CreateSystemEvent()),
        other(UnnamedEvent::CreateSystemEvent());
    const auto never = named("never");
    const Owned<Process> ended(Process::StartNewProcess("/bin/true", {}));
    ASSERT_TRUE(eventually([&] { return !ended->IsRunning(); }));

    EXPECT_EQ(WaitForFirstOrSecond(event.get(), nullptr, 0), -1);
    EXPECT_EQ(WaitForFirstOrSecond(never.get(), ended.get(), 0), 1);
    EXPECT_EQ(WaitForFirstOrSecond(event.get(), never.get(), 2000), 0);
    std::thread setter([&] {
        Platform::sleepFor(std::chrono::seconds(3));
        event->Set();
    });
    EXPECT_EQ(WaitForFirstOrSecond(never.get(), event.get(), 60000), 2);
    setter.join();

    SystemObject* const objects[] = {event.get(), ended.get(), other.get()};
    SystemObject* const nothing = nullptr;
    EXPECT_EQ(WaitForAll(nullptr, 0, 0), -1);
    EXPECT_EQ(WaitForAll(&nothing, 1, 0), -1);
    EXPECT_EQ(WaitForAll(objects, 0, 0), 1);
    event->Set();
    EXPECT_EQ(WaitForAll(objects, 3, 0), 0);
    event->Set();
    other->Set();
    EXPECT_EQ(WaitForAll(objects, 3, 4294967295), 1);
    EXPECT_TRUE(event->Wait(1)) << "a completed event's signal is consumed";
}

TEST(SystemUtils, RefusesWhatThisPlatformLacks) {
    const LogCapture log;
    EXPECT_EQ(Process::OpenProcess(1), nullptr);
    EXPECT_EQ(SystemObject::CreateFromStdThread(std::thread([] {})), nullptr);
    EXPECT_THAT(log.messages(),
                testing::ElementsAre("Process::OpenProcess NOT IMPLEMENTED FOR MAC",
                                     "SystemObject::CreateFromNativeHandle NOT IMPLEMENTED FOR MAC"));
}

TEST(SystemUtils, CreatesATemporaryDirectoryWithItsParents) {
    const TemporaryHome home;
    setenv("TMPDIR", (home.path() / "deep/tmp").c_str(), true);
    std::error_code error;
    const fs::path directory = createUniqueTemporaryDirectory(&error);
    EXPECT_FALSE(error);
    EXPECT_EQ(directory.parent_path(), home.path() / "deep/tmp");
    EXPECT_TRUE(fs::is_directory(directory));
    setenv("TMPDIR", "/dev/null", true);
    EXPECT_FALSE(createUniqueTemporaryDirectory(&error).empty());
    EXPECT_TRUE(error);
}

TEST(SystemUtils, KeepsValuesForTheUserAndProgram) {
    const TemporaryHome home;
    std::wstring value = L"before";
    EXPECT_FALSE(GetRegValueForKey(RegTypeUser, L"Größe", value));
    EXPECT_TRUE(SetRegValueForKey(RegTypeMachine, L"Größe", L"ü"));
    EXPECT_TRUE(GetRegValueForKey(RegTypeUser, L"Größe", value));
    EXPECT_EQ(value, L"ü");
    EXPECT_TRUE(RemoveRegValueForKey(RegTypeUser, L"Größe"));
    EXPECT_FALSE(GetRegValueForKey(RegTypeMachine, L"Größe", value));
    for (const auto& [type, key] : {std::pair(RegTypeUser, L""), std::pair(RegType(2), L"x")}) {
        EXPECT_FALSE(SetRegValueForKey(type, key, L"x"));
        EXPECT_FALSE(GetRegValueForKey(type, key, value));
        EXPECT_FALSE(RemoveRegValueForKey(type, key));
    }
    EXPECT_TRUE(fs::exists(home.path() / ".config/Corvex/Utility.Tests.json"));
}

} // namespace
