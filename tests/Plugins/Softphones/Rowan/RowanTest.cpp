// labels: threads
// The plug-in and the stand-in for one-X, on a bus of their own.
#include "Api/Calls/ICall.h"
#include "Api/Calls/IContact.h"
#include "Api/Sessions/ISession.h"
#include "Base/TypeConverter.h"
#include "Plugins/Softphones/Rowan/CvxOneXPlugin.h"
#include "tests/Support/PluginHost.h"
#include "tests/Support/SessionBus.h"
#include "tests/Support/StandIn.h"
#include "tests/Support/Transcript.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <optional>
#include <string>
#include <thread>
#include <vector>

using namespace std::chrono_literals;

namespace {

/// Writes down what the plug-in reports, and counts what it has not released.
class Framework : public FakeSessionManager {
public:
    SMResult setPluginStatus(int32_t, PluginState state) override {
        reports.add("state " + std::to_string(state));
        return SM_RESULT_SUCCESS;
    }
    SMResult registerSession(const wchar_t*, int32_t, ISession** session) override {
        ++held;
        *session = &m_session;
        return SM_RESULT_SUCCESS;
    }
    LogFunction GetLoggerProxy() override {
        return [](LogLevel, const char*, const char*, const char*) { ++logLines; };
    }

    static inline std::atomic<int> logLines = 0;
    Transcript reports;
    std::atomic<int> held = 0;

private:
    // clang-format off
    struct Commands : ICallCommand {
        explicit Commands(Framework& owner) : framework(owner) {}
        void Release() override                                                       { EXPECT_EQ(--framework.held, 1); }
        CMResult incomingCall(ICall* c, IContact* who, RingTone, eAudioRoute) override { return note("incoming", c, who); }
        CMResult outgoingCall(ICall* c, IContact* who, eAudioRoute) override          { return note("outgoing", c, who); }
        CMResult insertCall(ICall* c, IContact* who) override                         { return note("insert", c, who); }
        CMResult terminateCall(ICall* c) override                                     { return note("terminate", c); }
        CMResult answeredCall(ICall* c) override                                      { return note("answered", c); }
        CMResult holdCall(ICall* c) override                                          { return note("hold", c); }
        CMResult resumeCall(ICall* c) override                                        { return note("resume", c); }
        CMResult muteCall(bool mute) override                                         { return note(mute ? "mute" : "unmute"); }
        CMResult setAudioRoute(ICall*, eAudioRoute) override                          { return note("route"); }
        CMResult makeCall(IContact*) override                                         { return note("make"); }
        CMResult setConferenceId(ICall*) override                                     { return note("conference"); }
        CMResult note(std::string text, ICall* call = nullptr, IContact* who = nullptr) {
            if (call) text += " " + std::to_string(call->getID());
            if (who) text += Converter::ConvertToUTF8String(std::wstring(L" ") + who->getName() + L"/" + who->getFriendlyName());
            framework.reports.add(text);
            return {};
        }
        Framework& framework;
    };
    struct OneSession : ISession {
        explicit OneSession(Framework& owner) : commands(owner) {}
        void Release() override                                  { --commands.framework.held; }
        SMResult getCallCommand(ICallCommand** out) override     { ++commands.framework.held; *out = &commands; return {}; }
        SMResult getSessionId(wchar_t*, uint32_t) override       { return {}; }
        SMResult getPluginId(int32_t*) override                  { return {}; }
        SMResult getPluginName(wchar_t*, uint32_t) override      { return {}; }
        SMResult registerCallback(ICallEvents*) override         { return {}; }
        SMResult unregisterCallback(ICallEvents*) override       { return {}; }
        SMResult getCallEvents(ICallEvents**) override           { return {}; }
        SMResult getActiveDevice(IDevice**) override             { return {}; }
        SMResult getActiveDeviceName(wchar_t*, int32_t) override { return {}; }
        SMResult enableAudio(bool) override                      { return {}; }
        Commands commands;
    };
    // clang-format on

    OneSession m_session{*this};
};

class OneXCalls : public ::testing::Test {
protected:
    ~OneXCalls() override {
        plugin.exit();
        EXPECT_EQ(framework.held, 0);
    }
    void start() { ASSERT_EQ(plugin.init(&framework, &framework), 0); }
    void startInCall() {
        start();
        oneX.emplace(VIRTUAL_ONE_X, std::vector<std::string>{"--in-call", "5"});
        ASSERT_TRUE(reports.goesOn("state 1, state 2, insert 5 /Ann, resume 5"));
    }
    void command(eCallState state, int32_t id = 5) {
        EXPECT_TRUE(plugin.OnCallStateChanged({.callState = state, .callId = id}));
    }

    const TemporaryHome home;
    std::optional<SessionBus> bus{home.path() / "bus"};
    Framework framework;
    Transcript& reports = framework.reports;
    OneX::CvxOneXPlugin plugin;
    std::optional<StandIn> oneX;
};

/// A mute is reported only when it changes. An older one, repeated with the call, would undo what the user
/// has done on the headset since.
TEST_F(OneXCalls, AreReportedAsOneXTellsThem) {
    ASSERT_NO_FATAL_FAILURE(startInCall());
    // clang-format off
    const std::pair<const char*, const char*> steps[] = {
        {"mute\nmute",                                          "mute"},
        {"ring Änne 1\nsignal kASCIncomingCallSession 6\nhold", "incoming 6 Änne/Änne, hold 5"},
        {"answer",                                              "resume 6"},
        {"end\nresume",                                         "terminate 6, resume 5"},
        {"end",                                                 "terminate 5"},
        {"signal kASCCallEnded\nsignal kASCCallUpdated 9\nsignal kASCOther 9\ndial 42", "outgoing 7 42/42"},
        {"signal kASCCallHeldEvent 8",                          "insert 8 /Avaya Call, hold 8"},
        {"signal kASCDidUnRegister\nend",                       "state 5"},
        {"signal kASCDidRegister",                              "state 2"},
    };
    // clang-format on
    for (const auto& [typed, reported] : steps) {
        oneX->type(typed);
        ASSERT_TRUE(reports.goesOn(reported)) << typed;
    }
    EXPECT_TRUE(oneX->says("sends deRegisterConnection"));
    EXPECT_TRUE(oneX->says("sends registerConnection", 2));
    EXPECT_EQ(oneX->count("unMuteCallWithId 5"), 1);
}

TEST_F(OneXCalls, ObeyTheFramework) {
    ASSERT_NO_FATAL_FAILURE(startInCall());
    command(ACCEPT_CALL); // it is active already
    command(RESUME_CALL);
    command(TERMINATE_CALL, 99);
    const Platform::TimePoint asked = Platform::now();
    command(HOLD_CALL);
    ASSERT_TRUE(reports.goesOn("hold 5"));
    EXPECT_GE(Platform::now() - asked, 500ms);
    EXPECT_EQ(oneX->count("answerCall") + oneX->count("resumeCall") + oneX->count("endCall"), 0);
    command(RESUME_CALL);
    ASSERT_TRUE(reports.goesOn("resume 5"));

    for (const auto& [key, code] : {std::pair{"7", "7"}, {"*", "10"}, {"#", "11"}}) {
        CallStateEventArgs args{.callState = DTMF_KEY, .optionCount = 1, .callId = 5};
        setEventArgsOption(args, 0, "dtmfkey", key);
        plugin.OnCallStateChanged(args);
        EXPECT_TRUE(oneX->says(std::string("sendDTMFforCallWithId ") + code + " 5"));
    }
    command(MUTEON);
    EXPECT_TRUE(oneX->says("sends muteCallWithId 5"));
    command(MUTEON);
    ASSERT_TRUE(reports.goesOn("mute")) << "it is muted already, so one-X has nothing to answer";
    EXPECT_EQ(oneX->count("sends muteCallWithId 5"), 1);
    command(MUTEOFF);
    EXPECT_TRUE(oneX->says("sends unMuteCallWithId 5"));
    EXPECT_TRUE(plugin.OnCallRequest({{.phone = L"555"}}));
    EXPECT_TRUE(oneX->says("makeAudioCall 555"));
    ASSERT_TRUE(reports.goesOn("outgoing 6 555/555"));
    command(HOLD_CALL, 6);
    EXPECT_TRUE(oneX->says("holdCallWithId 6")) << "the user has another call";
    command(TERMINATE_CALL);
    EXPECT_TRUE(oneX->says("endCallWithId 5"));
}

TEST_F(OneXCalls, KeepTheMuteUntilTheLastHasEnded) {
    start();
    oneX.emplace(VIRTUAL_ONE_X);
    ASSERT_TRUE(reports.goesOn("state 1, state 2"));
    oneX->type("signal kASCEstablishedCallSession 8\nmute");
    ASSERT_TRUE(reports.goesOn("insert 8 /Avaya Call, resume 8, mute"));
    command(TERMINATE_CALL, 8); // It ends only after the next one has begun to ring.
    ASSERT_TRUE(oneX->says("endCallWithId 8"));
    oneX->type("ring Ann 1\nsignal kASCCallEnded 8\nunmute");
    EXPECT_TRUE(reports.goesOn("incoming 1 Ann/Ann, terminate 8, unmute"));
}

TEST_F(OneXCalls, ComeOnlyFromOneXAndOutliveItsCrash) {
    ASSERT_NO_FATAL_FAILURE(startInCall());
    StandIn stranger(VIRTUAL_ONE_X, {"--stranger"});
    stranger.type("signal kASCCallEnded 5");
    ASSERT_EQ(stranger.quit(), 0);
    oneX->type("hold");
    ASSERT_TRUE(reports.goesOn("hold 5"));

    oneX->kill();
    ASSERT_TRUE(reports.goesOn("state 5"));
    EXPECT_EQ(framework.held, 0);
    oneX.emplace(VIRTUAL_ONE_X);
    ASSERT_TRUE(reports.goesOn("state 1, state 2"));
    bus.reset();
    EXPECT_TRUE(reports.goesOn("state 5"));
}

TEST_F(OneXCalls, LeaveNoSessionWhenThePluginEndsAsOneXIsFound) {
    ASSERT_NO_FATAL_FAILURE(startInCall());
    plugin.exit();
    for (int round = 0; round < 200; ++round) {
        start();
        std::this_thread::sleep_for(round * 20us); // so that the end meets every stage of the find
        plugin.exit();
        ASSERT_EQ(framework.held, 0);
        ASSERT_TRUE(reports.text().ends_with("state 5"));
    }
    EXPECT_FALSE(plugin.OnCallStateChanged({.callState = HOLD_CALL}));
}

TEST_F(OneXCalls, NeedNoSessionBus) {
    bus.reset();
    Portico_activeLevel = LogLevelWarn;
    const Platform::FasterClock faster(100);
    start();
    ASSERT_TRUE(eventually([&] { return framework.logLines > 0; }));
    Platform::sleepFor(20s);
    EXPECT_EQ(framework.logLines, 1);
    EXPECT_EQ(reports.text(), "");
    plugin.exit();
}

TEST(RowanModule, LetsTheHeadsetAnswerAndEndACall) {
    // The host gets a /tmp of its own, which would hide a socket there.
    const SessionBus bus("/dev/shm/one-x-bus-" + std::to_string(getpid()));
    PluginHost host(ROWAN, L"any name");
    EXPECT_EQ(host.pluginCount(), 1);
    EXPECT_EQ(host.properties(3).id, 1000);
    StandIn oneX(VIRTUAL_ONE_X);
    ASSERT_TRUE(host.statesComeTo("12"));

    oneX.type("ring Ann 1");
    ASSERT_TRUE(host.headsetComesTo(CallHeadset::Ring));
    host.headset.talk();
    ASSERT_TRUE(oneX.says("answerCallWithAudio 1"));
    ASSERT_TRUE(host.headsetComesTo(CallHeadset::InCall));
    host.headset.talk();
    EXPECT_TRUE(oneX.says("endCallWithId 1"));
    EXPECT_TRUE(host.calls.waitFor(CALL_ENDED));
}

} // namespace
