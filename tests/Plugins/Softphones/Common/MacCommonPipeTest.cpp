// labels: threads
// The record of the Jabber link and the pipe that carries it.
#include "Platform/Users.h"
#include "tests/Plugins/Softphones/JabberEnd.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <future>
#include <string>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <thread>

using namespace Jabber;
using namespace std::chrono_literals;
namespace fs = std::filesystem;

namespace {

class JabberPipe : public ::testing::Test {
protected:
    static bool sendBytes(const std::string& bytes, Platform::Duration timeout = 5s) {
        return Platform::MessagePort::send(MacCommonPipe::kHostEnd.local, bytes, timeout);
    }
    static auto entries(const char* folder) { return std::distance(fs::directory_iterator(folder), {}); }

    const TemporaryHome home;
    const fs::path socketFile = Platform::meetingFolder() / MacCommonPipe::kHostEnd.local;
    MacCommonPipe jabber{MacCommonPipe::kJabberEnd, [](const Message&) {}};
};

TEST_F(JabberPipe, TakesOnlyWholeRecordsAndReadsTextsWithinTheirFields) {
    JabberEnd host(MacCommonPipe::kHostEnd);
    std::string bytes(2196, '\0');
    bytes[4] = 15;
    for (size_t at = 16; at < 2064; at += 4)
        bytes[at] = at < 528 ? 'D' : at < 1552 ? 'A' : '5';
    bytes.replace(2064, 132, 132, 'o');
    for (const size_t wrongSize : {0, 2195, 2197, 20000})
        sendBytes(std::string(wrongSize, '\0'));
    sendBytes(bytes);

    EXPECT_EQ(host.next(), (Message{.callState = JabberCallState::IncomingCall,
                                    .devicePath = std::wstring(128, 'D'),
                                    .contactName = std::wstring(256, 'A'),
                                    .phoneNumber = std::wstring(128, '5'),
                                    .optionName = std::string(64, 'o'),
                                    .optionValue = std::string(64, 'o'),
                                    .deviceIndex = 0x6F6F6F6F}));
}

TEST_F(JabberPipe, DropsWhatNobodyListensToAndCutsLongTexts) {
    jabber.Send({.callId = 1});
    JabberEnd host(MacCommonPipe::kHostEnd);
    jabber.Send({.callId = 2, .devicePath = std::wstring(255, 'p'), .optionValue = std::string(65, 'v')});
    EXPECT_EQ(
        host.next(),
        (Message{.callId = 2, .devicePath = std::wstring(127, 'p'), .optionValue = std::string(64, 'v')}));
}

/// The two halves may be of different versions until Jabber is restarted.
TEST(JabberRecord, HoldsAByteOfUtf8InEachCharacter) {
    const JabberCallArgs record = MakePipeArgs({.contactName = L"Änne"});
    EXPECT_EQ(record.contactName, (std::wstring{wchar_t(-61), wchar_t(-124), 'n', 'n', 'e'}));
    EXPECT_EQ(readPipeArgs(record).contactName, L"Änne");
}

TEST_F(JabberPipe, LeavesNoThreadFileOrSocket) {
    MacCommonPipe host(MacCommonPipe::kHostEnd, [](const Message&) {});
    std::thread([] {}).join(); // a sanitizer starts a thread of its own with the first one
    const auto threads = entries("/proc/self/task");
    const auto files = entries("/proc/self/fd");
    for (int round = 0; round < 30; ++round) {
        host.StopPipe();
        host.StartPipe();
        host.StartPipe();
        ASSERT_TRUE(fs::is_socket(socketFile));
        host.StopPipe();
    }
    EXPECT_FALSE(fs::exists(socketFile));
    EXPECT_EQ(entries("/proc/self/fd"), files);
    EXPECT_TRUE(eventually([&] { return entries("/proc/self/task") <= threads; }));
}

TEST_F(JabberPipe, ReplacesAStaleSocketButNotOneInUse) {
    fs::create_directory(socketFile.parent_path());
    fs::permissions(socketFile.parent_path(), fs::perms::owner_all);
    std::ofstream{socketFile};
    JabberEnd host(MacCommonPipe::kHostEnd);
    JabberEnd(MacCommonPipe::kHostEnd).pipe.StopPipe();
    jabber.Send({.callId = 3});
    EXPECT_EQ(host.next().callId, 3);
}

TEST_F(JabberPipe, FindsAnEndWithAnotherEnvironment) {
    JabberEnd host(MacCommonPipe::kHostEnd);
    setenv("XDG_RUNTIME_DIR", home.path().c_str(), true);
    jabber.Send({.callId = 1});
    EXPECT_EQ(host.next().callId, 1);
    unsetenv("XDG_RUNTIME_DIR");
    jabber.Send({.callId = 2});
    EXPECT_EQ(host.next().callId, 2);
}

TEST_F(JabberPipe, GivesUpOnAFullQueue) {
    std::promise<void> goOn;
    const auto port = Platform::MessagePort::create(
        MacCommonPipe::kHostEnd.local, [until = goOn.get_future().share()](auto) { until.wait(); });
    EXPECT_TRUE(eventually([] { return !sendBytes("more", 20ms); }));
    goOn.set_value();
    EXPECT_TRUE(sendBytes("again"));
}

TEST_F(JabberPipe, AnEndThatHangsHoldsUpNobody) {
    constexpr int kMessages = 30; // more than the system keeps for it
    std::promise<void> goOn;
    std::atomic<bool> hangs = false;
    std::atomic<int> arrived = 0;
    MacCommonPipe host(MacCommonPipe::kHostEnd, [](const Message&) {});
    MacCommonPipe hung(MacCommonPipe::kJabberEnd,
                       [&, until = goOn.get_future().share()](const Message& message) {
                           hangs = true;
                           until.wait();
                           EXPECT_EQ(message.callId, arrived++) << "in their order";
                       });
    host.StartPipe();
    hung.StartPipe();
    const auto sendAll = [&] {
        const Platform::TimePoint start = Platform::now();
        for (int callId = 0; callId < kMessages; ++callId)
            host.Send({.callId = callId});
        return Platform::now() - start;
    };
    EXPECT_LT(sendAll(), 5s) << "the time-out of one message";
    // Were the first message taken while the host stops, the room for one more would go to any of the rest.
    EXPECT_TRUE(eventually([&] { return hangs.load(); }));
    const Platform::TimePoint end = Platform::now();
    host.StopPipe();
    EXPECT_LT(Platform::now() - end, 5s);
    goOn.set_value();
    EXPECT_TRUE(eventually([&] { return arrived > 0; }));
    hung.StopPipe();
    EXPECT_LT(arrived, kMessages) << "the waiting ones are dropped at the end";

    arrived = 0;
    host.StartPipe();
    hung.StartPipe();
    sendAll();
    EXPECT_TRUE(eventually([&] { return arrived == kMessages; }));
}

TEST_F(JabberPipe, IgnoresOtherUsers) {
    if (getuid() != 0) GTEST_SKIP() << "needs the right to become another user";
    JabberEnd host(MacCommonPipe::kHostEnd);
    const Platform::File stranger(socket(AF_UNIX, SOCK_DGRAM, 0));
    sockaddr_un address{AF_UNIX, {}};
    socketFile.native().copy(address.sun_path, sizeof address.sun_path);
    ASSERT_EQ(connect(stranger.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    const JabberCallArgs record = MakePipeArgs({.callId = 666});
    const pid_t child = fork();
    if (child == 0) _exit(setuid(65534) != 0 ? 2 : write(stranger.get(), &record, sizeof record) < 0);
    int status = -1;
    waitpid(child, &status, 0);
    if (WEXITSTATUS(status) == 2) GTEST_SKIP() << "there is no other user";
    ASSERT_EQ(status, 0);
    jabber.Send({.callId = 4});
    EXPECT_EQ(host.next().callId, 4);
}

} // namespace
