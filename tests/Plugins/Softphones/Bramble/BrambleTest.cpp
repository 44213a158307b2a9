// labels: threads
// The plug-in inside Jabber. The stand-in loads it, and the test is the host.
#include "Platform/Users.h"
#include "Plugins/Softphones/Bramble/AccessoryAPI.h"
#include "tests/Plugins/Softphones/JabberEnd.h"
#include "tests/Support/StandIn.h"
#include "tests/Support/TemporaryHome.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <thread>
#include <utility>
#include <vector>

using namespace Jabber;
using enum JabberCallState;
namespace fs = std::filesystem;

namespace {

class Bramble : public ::testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(jabber.says("is loaded")); }
    void TearDown() override { EXPECT_EQ(jabber.quit(), 0); }

    void ask(JabberCallState state, int32_t callId, const char* keys = "") {
        host.pipe.Send({.callState = state, .callId = callId, .devicePath = L"dev", .optionValue = keys});
    }
    void expectReports(const std::vector<std::pair<JabberCallState, int32_t>>& reports) {
        for (const auto& [state, callId] : reports) {
            const Message message = host.next();
            EXPECT_EQ(static_cast<int>(message.callState), static_cast<int>(state));
            EXPECT_EQ(message.callId, callId);
        }
    }
    /// What Jabber was asked since the last time, once the plug-in has handled all that was sent.
    std::string requests() {
        const std::string mark = "Fake device";
        host.pipe.Send({.callState = Hook, .callId = kNoCall});
        EXPECT_TRUE(jabber.says(mark, ++m_marks));
        const std::string all = jabber.output();
        std::istringstream lines(all.substr(std::exchange(m_read, all.size())));
        std::string asked;
        for (std::string line; std::getline(lines, line);)
            if (line.starts_with("the product ")) asked += line.substr(12) + ";";
        return asked;
    }

    const TemporaryHome home;
    JabberEnd host{MacCommonPipe::kHostEnd};
    StandIn jabber{VIRTUAL_JABBER, {"--log"}};

private:
    int m_marks = 0;
    size_t m_read = 0;
};

TEST_F(Bramble, ReportsJabbersCalls) {
    jabber.type("ring Änne " + std::string(40, '5'));
    EXPECT_EQ(host.next(), (Message{.callState = IncomingCall,
                                    .callId = 1,
                                    .contactName = L"Änne",
                                    .phoneNumber = std::wstring(33, '5')}));
    // clang-format off
    const struct {
        const char* typed;
        std::vector<std::pair<JabberCallState, int32_t>> reports;
    } steps[] = {
        {"answer",             {{AnsweredCall, 1}}},
        {"mute\nmute\nunmute", {{MuteOn, 0}, {MuteOff, 0}}},
        {"hold",               {{HoldCall, 1}}},
        {"dial 42\nanswer",    {{OutgoingCall, 2}}},
        {"end",                {{TerminateCall, 2}}},
        {"resume",             {{ResumeCall, 1}}},
        {"hold\nring Bo 7",    {{HoldCall, 1}, {IncomingCall, 3}}},
    };
    // clang-format on
    for (const auto& [typed, reports] : steps) {
        SCOPED_TRACE(typed);
        jabber.type(typed);
        expectReports(reports);
    }
    // A new device hears of the held call at once, and again when the worker has taken it.
    host.pipe.Send({.messageType = MessageType::DeviceMessage, .devicePath = L"dev"});
    for (int times = 0; times < 2; ++times)
        expectReports({{InsertCall, 1}, {HoldCall, 1}, {MuteOff, 0}});
    jabber.type("quit");
    expectReports({{TerminateCall, 1}, {TerminateCall, 3}});
}

TEST_F(Bramble, CarriesOutTheHostsRequests) {
    ask(Hook, kNoCall);
    EXPECT_EQ(requests(), "brings Jabber to the foreground [];");
    ask(DeviceChanged, kNoCall);
    host.pipe.Send({.messageType = MessageType::DialMessage, .phoneNumber = L"555"});
    expectReports({{OutgoingCall, 1}});
    EXPECT_EQ(requests(), "dials 555 [dev];");
    // clang-format off
    const struct {
        JabberCallState state;
        int32_t callId;
        const char* asked;
        const char* keys = "";
    } steps[] = {
        {AcceptCall,    8,       ""},
        {AcceptCall,    1,       "answers the call [dev];"},
        {Hook,          kNoCall, ""},
        {HookUndocked,  kNoCall, "brings Jabber to the foreground [dev];"},
        {DTMFKey,       1,       "", "255"},
        {DTMFKey,       1,       "sends the key 1 [dev];sends the key # [dev];", "1#"},
        {HoldCall,      1,       "holds the call [dev];"},
        {ResumeCall,    1,       "resumes the call [dev];"},
        {RejectCall,    1,       "rejects the call [dev];"},
        {MuteOff,       1,       "unmutes [dev];"},
        {MuteOn,        1,       "mutes [dev];"},
        {TerminateCall, kNoCall, ""},
    };
    // clang-format on
    for (const auto& [state, callId, asked, keys] : steps) {
        ask(state, callId, keys);
        EXPECT_EQ(requests(), asked) << static_cast<int>(state);
    }
    jabber.type("ring Bo 7");
    expectReports({{HoldCall, 1}, {ResumeCall, 1}, {MuteOn, 0}, {IncomingCall, 2}});
    ask(HoldCall, 1);
    ask(TerminateCall, 1);
    EXPECT_EQ(requests(), "ends the call [dev];") << "the other call stays muted";
    expectReports({{TerminateCall, 1}});
    ask(TerminateCall, 2);
    EXPECT_EQ(requests(), "unmutes [dev];ends the call [dev];");
    expectReports({{TerminateCall, 2}}); // the headset stays muted
}

TEST_F(Bramble, ReportsAMuteOnlyForTheCallThatHasIt) {
    jabber.type("ring Ann 1\nanswer\nmute\nend");
    expectReports({{IncomingCall, 1}, {AnsweredCall, 1}, {MuteOn, 0}, {TerminateCall, 1}});
    jabber.type("ring Bo 2");
    expectReports({{IncomingCall, 2}});
    ask(DeviceChanged, kNoCall); // as when the headset's button answers the call
    requests();
    jabber.type("answer\nmute");
    expectReports({{AnsweredCall, 2}, {MuteOn, 0}});
}

/// Otherwise the host would take the user's next click for the answer.
TEST_F(Bramble, AnswersTheHostThoughItIsMutedAlready) {
    jabber.type("ring Ann 1\nanswer\nmute");
    expectReports({{IncomingCall, 1}, {AnsweredCall, 1}, {MuteOn, 0}});
    ask(MuteOn, 1);
    expectReports({{MuteOn, 0}});
    jabber.type("mute\nunmute");
    expectReports({{MuteOff, 0}});
}

TEST_F(Bramble, EndsOneCallForEachHangUpAndShowsOneThatGoesOn) {
    jabber.type("ring Ann 1\nanswer\nring Bo 2");
    expectReports({{IncomingCall, 1}, {AnsweredCall, 1}, {IncomingCall, 2}});
    // The stand-in ends the connected call. The host meant the other one, which it took for answered.
    ask(TerminateCall, 2);
    ask(CallEnded, 2);
    expectReports({{TerminateCall, 1}});
    jabber.type("answer\nhold");
    expectReports({{InsertCall, 2}, {HoldCall, 2}});
    EXPECT_EQ(requests(), "ends the call [dev];");
    ask(TerminateCall, 2);
    expectReports({{TerminateCall, 2}});
}

TEST_F(Bramble, FollowsTheDeviceThatJabberChooses) {
    jabber.type(R"(device USB\VID_047F&PID_C01E&MI_03\7)");
    EXPECT_EQ(host.next(), (Message{.messageType = MessageType::DeviceMessage,
                                    .deviceState = DeviceState::ActiveDeviceSet,
                                    .deviceIndex = 0xC01E}));
    EXPECT_EQ(host.next().deviceState, DeviceState::ActiveDeviceQuery);
    jabber.type("ring Bo 7\nanswer");
    expectReports({{IncomingCall, 1}, {AnsweredCall, 1}});
    requests();

    jabber.type(R"(device USB\VID_1234&PID_0001)");
    expectReports({{TerminateCall, 1}});
    host.pipe.Send({.messageType = MessageType::DeviceMessage, .devicePath = L"dev"});
    ask(TerminateCall, 1);
    EXPECT_EQ(requests(), "") << "Jabber keeps its device";
    jabber.type("id 1\nring Bo 7\nanswer\nhold"); // tells once more that the call is connected
    expectReports({{TerminateCall, 1}, {HoldCall, 1}});
    ask(HookUndocked, kNoCall);
    EXPECT_THAT(requests(),
                ::testing::StartsWith(R"(leaves a device [USB\VID_1234&PID_0001];chooses a device [dev];)"));
}

TEST_F(Bramble, IsUnloadedAndLoadedAgainWhileRecordsKeepComing) {
    {
        const std::jthread sender([this](std::stop_token stop) {
            while (!stop.stop_requested()) {
                host.pipe.Send({.messageType = MessageType::DeviceMessage, .devicePath = L"dev"});
                std::this_thread::sleep_for(std::chrono::microseconds(200));
            }
        });
        jabber.type("reload\nreload\nreload");
        ASSERT_TRUE(jabber.says("is loaded", 4));
    }
    EXPECT_EQ(jabber.count("is unloaded"), 3);
    requests();
    jabber.type("ring Bo 7");
    expectReports({{IncomingCall, 1}});
    ask(AcceptCall, 1);
    expectReports({{AnsweredCall, 1}});
}

int s_stepsLeft = 0;

short step() {
    return s_stepsLeft-- > 0 ? 0 : ACCESSORY_FAILURE;
}

short failingEntryPoint(Accessory_APIVersion_t version, void* table) {
    if (version == ACCESSORY_CALL_CONTROL_API)
        static_cast<Accessory_CallControlAPI_v1_0_t*>(table)->registerCallbacks = [](auto*) {
            return step();
        };
    else
        *static_cast<Accessory_LoggerAPI_v1_0_t*>(table) = {[](auto*, auto*) { return step(); },
                                                            [](auto*, auto, auto*) {}};
    return step();
}

TEST(BrambleStart, LeavesNothingButALogLineWhenJabberRefuses) {
    const TemporaryHome home;
    void* const module = dlopen(BRAMBLE, RTLD_NOW | RTLD_LOCAL);
    ASSERT_NE(module, nullptr) << dlerror();
    EXPECT_EQ(dlopen("Tesselkit", RTLD_NOW | RTLD_NOLOAD), nullptr) << "it needs the framework";
    const auto initialize = reinterpret_cast<int (*)(accessoryAPIEntryPoint_t)>(dlsym(module, "initialize"));
    const auto log = [&] {
        std::stringstream text;
        for (const fs::path& file : fs::recursive_directory_iterator(home.path()))
            if (file.filename() == "Tessel_Jabber.log") text << std::ifstream(file).rdbuf();
        return text.str();
    };
    int steps = 0;
    for (const char* error : {"Failed to get call control AM API.", "Fail to get the logger API.",
                              "Fail to get the logger.", "Failed to register the callbacks."}) {
        s_stepsLeft = steps++;
        EXPECT_EQ(initialize(failingEntryPoint), -1);
        EXPECT_TRUE(eventually([&] { return log().find(error) != std::string::npos; })) << error;
        EXPECT_FALSE(fs::exists(Platform::meetingFolder() / MacCommonPipe::kJabberEnd.local));
    }
    EXPECT_EQ(reinterpret_cast<int (*)()>(dlsym(module, "uninitialize"))(), 0);
    dlclose(module);
}

} // namespace
