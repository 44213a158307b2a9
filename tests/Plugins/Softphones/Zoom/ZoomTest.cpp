// labels: threads
// The module between the real framework and the stand-ins for Zoom and its SDK.
#include "Api/Calls/CallID.h"
#include "Api/Sessions/ICallCommand.h"
#include "Api/Sessions/ISession.h"
#include "Portico/Clock.h"
#include "Portico/StoppedClock.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/Namespaces.h"
#include "tests/Support/PluginHost.h"
#include "tests/Support/StandIn.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <functional>
#include <string>

using namespace std::chrono_literals;
namespace fs = std::filesystem;

namespace {

constexpr char kNoSdk[] = "Error loading Zoom SDK Framework";

class ZoomCalls : public ::testing::Test {
protected:
    void installSdk() const {
        const fs::path folder = host.framework() / "Versions/A/Frameworks/ZoomClientSdk.framework";
        fs::create_directories(folder);
        fs::create_symlink(ZOOM_CLIENT_SDK, folder / "ZoomClientSdk");
    }
    /// Only the plug-in's waits are shortened.
    bool soon(const std::function<bool()>& condition) const {
        const Platform::FasterClock faster(10);
        return eventually(condition);
    }
    bool statesComeTo(const std::string& states) const {
        return soon([&] { return host.states() == states; });
    }

    const bool isApart = continueAmongOwnProcesses(); // from a Zoom that really runs
    PluginHost host{ZOOM, L"any name", 0xAB01};
};

TEST_F(ZoomCalls, WaitForTheSdkUntilZoomEnds) {
    EXPECT_EQ(host.pluginCount(), 1);
    EXPECT_EQ(host.properties(3).id, 4300);
    const Platform::FasterClock faster(20);
    const Platform::TimePoint start = Platform::now();
    StandIn zoom(VIRTUAL_ZOOM);
    ASSERT_TRUE(eventually([&] { return host.logged(kNoSdk) >= 3; }));
    EXPECT_GE(Platform::now() - start, 10s);
    EXPECT_EQ(host.states(), "1");

    zoom.kill();
    ASSERT_TRUE(host.statesComeTo("15"));
    const int attempts = host.logged(kNoSdk);
    Platform::sleepFor(11s);
    EXPECT_EQ(host.logged(kNoSdk), attempts);
    EXPECT_EQ(host.states(), "15");
}

TEST_F(ZoomCalls, FollowTheHeadsetAndTheOtherWayRound) {
    installSdk();
    StandIn zoom(VIRTUAL_ZOOM);
    ASSERT_TRUE(statesComeTo("12")) << host.states();
    EXPECT_TRUE(zoom.says("registers Virtual headset: index 0, vendor 047f, product AB01")) << zoom.output();

    zoom.type("ring Ann 1");
    ASSERT_TRUE(host.headsetComesTo(CallHeadset::Ring));
    const LogCapture log(LogLevelInfo); // the headset has no microphone that would show it
    zoom.type("answer\nmute");
    ASSERT_TRUE(eventually([&] { return log.count("MuteCall  mute:true") == 1; }));
    zoom.type("unmute\nend");
    ASSERT_TRUE(host.calls.waitFor(CALL_ENDED));
    EXPECT_EQ(log.count("MuteCall  mute:false"), 1);
    EXPECT_EQ(option(host.calls.last(CALL_ENDED), Corvex::Options::DIRECTION), Corvex::Direction::INBOUND);

    zoom.type("ring Ann 1\nend\ndial 2\nend"); // a missed call, then one of our own
    ASSERT_TRUE(host.calls.waitFor(CALL_ENDED, 3));
    EXPECT_EQ(option(host.calls.last(CALL_ENDED), Corvex::Options::DIRECTION), Corvex::Direction::OUTBOUND);
}

TEST_F(ZoomCalls, AreAnsweredRejectedAndHeld) {
    installSdk();
    StandIn zoom(VIRTUAL_ZOOM);
    ASSERT_TRUE(statesComeTo("12"));
    zoom.type("ring Ann 1");
    ASSERT_TRUE(host.headsetComesTo(CallHeadset::Ring));
    host.command({.callState = ACCEPT_CALL, .callId = 1});
    host.command({.callState = REJECT_CALL, .callId = 1});
    ASSERT_TRUE(zoom.says("goes on hook [Virtual headset, 047f:ab01]"));
    EXPECT_EQ(zoom.count("goes off hook"), 0);
    ASSERT_TRUE(host.headsetComesTo(CallHeadset::Ring, false));

    zoom.type("ring Ann 1");
    ASSERT_TRUE(host.headsetComesTo(CallHeadset::Ring));
    host.headset.talk();
    EXPECT_TRUE(zoom.says("goes off hook"));
    for (const auto& [state, asked] : {std::pair{HOLD_CALL, "holds"},
                                       {RESUME_CALL, "resumes"},
                                       {MUTEON, " mutes"},
                                       {MUTEOFF, "unmutes"}}) {
        host.command({.callState = state, .callId = 1});
        EXPECT_TRUE(zoom.says(asked));
    }
}

TEST_F(ZoomCalls, AreHeldAndResumedInZoom) {
    installSdk();
    StandIn zoom(VIRTUAL_ZOOM);
    ASSERT_TRUE(statesComeTo("12"));
    zoom.type("dial 1");
    ASSERT_TRUE(host.calls.waitFor(CALL_IN_PROGRESS));
    {
        const Platform::StoppedClock quick;
        const LogCapture log(LogLevelInfo);
        host.command({.callState = HOLD_CALL, .callId = 1});
        host.command({.callState = RESUME_CALL, .callId = 1});
        ASSERT_TRUE(zoom.says("resumes"));
        zoom.type("mute");
        ASSERT_TRUE(eventually([&] { return log.count("MuteCall  mute:true") == 1; }));
    }
    EXPECT_EQ(host.calls.count(HOLD_CALL), 0) << "Zoom has only done what it was asked for";

    zoom.type("hold"); // a click, since that is answered
    ASSERT_TRUE(host.calls.waitFor(HOLD_CALL));
    zoom.type("resume");
    EXPECT_TRUE(host.calls.waitFor(RESUME_CALL));
}

TEST_F(ZoomCalls, BeginAlsoWhenZoomHasNotEndedTheOneBefore) {
    installSdk();
    StandIn zoom(VIRTUAL_ZOOM);
    ASSERT_TRUE(statesComeTo("12"));
    zoom.type("dial 1");
    ASSERT_TRUE(host.calls.waitFor(CALL_IN_PROGRESS));
    ICallCommand* commands = nullptr;
    host.session.load()->getCallCommand(&commands);
    Corvex::CallID call(1);
    commands->terminateCall(&call); // Zoom does not report it.
    commands->Release();
    ASSERT_TRUE(host.calls.waitFor(CALL_ENDED));
    zoom.type("answer"); // Zoom goes off hook once more, and nothing rings.
    EXPECT_TRUE(host.calls.waitFor(CALL_IN_PROGRESS, 2));
}

TEST_F(ZoomCalls, AreMutedInZoomWhileTheHeadsetStillIs) {
    installSdk();
    StandIn zoom(VIRTUAL_ZOOM);
    ASSERT_TRUE(statesComeTo("12"));
    zoom.type("dial 1\nmute\nend");
    ASSERT_TRUE(host.calls.waitFor(CALL_ENDED));
    EXPECT_EQ(zoom.count(" mutes"), 0);
    zoom.type("dial 2");
    EXPECT_TRUE(zoom.says(" mutes"));
    EXPECT_TRUE(host.headset.isMuted());
}

TEST_F(ZoomCalls, BeginAnewAfterZoomCrashedWhileRinging) {
    installSdk();
    {
        StandIn zoom(VIRTUAL_ZOOM);
        ASSERT_TRUE(statesComeTo("12"));
        zoom.type("ring Ann 1");
        ASSERT_TRUE(host.headsetComesTo(CallHeadset::Ring));
    }
    ASSERT_TRUE(statesComeTo("125"));
    EXPECT_TRUE(host.headsetComesTo(CallHeadset::Ring, false));
    StandIn zoom(VIRTUAL_ZOOM);
    ASSERT_TRUE(statesComeTo("12512"));
    zoom.type("dial 2");
    EXPECT_TRUE(eventually([&] { return host.sessionsInt->numOfCallsActive() == 1; }));
}

} // namespace
