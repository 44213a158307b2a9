// labels: threads
// Talk, flash and reject on one and two headsets.
#include "Portico/StoppedClock.h"
#include "tests/CallManager/CallDevicesFixture.h"
#include "tests/Support/LogCapture.h"

#include <gmock/gmock.h>

#include <chrono>
#include <functional>
#include <future>
#include <string>
#include <thread>
#include <utility>

using namespace std::chrono_literals;
using Corvex::ptCall;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

namespace {

class CallButtons : public CallDevicesTest {};

TEST_F(CallButtons, OtherHeadsetCountsOnlyForSomeSoftphones) {
    struct Case {
        const wchar_t* softphone;
        bool counts;
    };
    constexpr Case cases[] = {
        {PluginName::Larkspur, false},
        {PluginName::MicrosoftTeams, true},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(testing::Message() << test.softphone);
        Softphone own(test.softphone, 1, manager);
        own.outgoing(1);
        forget();
        own.forget();
        const LogCapture log(LogLevelInfo);
        press(*w, HEADSET_BUTTON_TALK);
        EXPECT_EQ(log.count("Corvex::CallManager::onHeadsetButtonPressed: event was ignored because was "
                            "recieved from non-primary device"),
                  test.counts ? 0 : 1);
        EXPECT_EQ(log.count("TalkPressed"), test.counts ? 1 : 0);
        EXPECT_EQ(calls(), std::pair(1, 1)) << "moved, not ended";
        EXPECT_EQ(activeCall()->m_devicePath, test.counts ? L"W" : L"V");
        EXPECT_EQ(w->count("inCall 1"), test.counts ? 1 : 0);
        EXPECT_EQ(v->count("inCall 0"), test.counts ? 1 : 0);
        EXPECT_EQ(own.count(DEVICE_CHANGED), test.counts ? 1 : 0);
        own.report(&ICallManager::terminateCall, 1);
    }
    // The rule also looks at the path: a held Teams call lets its own headset in, beside an Avaya call.
    Softphone teams(PluginName::MicrosoftTeams, 2, manager);
    teams.outgoing(1);
    phone.outgoing(2);
    EXPECT_TRUE(manager->IsMultiDeviceAllowed(L"V"));
    EXPECT_FALSE(manager->IsMultiDeviceAllowed(L"W"));
}

TEST_F(CallButtons, TalkEndsResumesAndBringsTheAudio) {
    phone.outgoing(1);
    phone.report(&ICallManager::holdCall, 1);
    forget();
    press(*v, HEADSET_BUTTON_TALK);
    EXPECT_THAT(phone.states(), ElementsAre(RESUME_CALL, CALL_IN_PROGRESS));

    Corvex::CallID id(1);
    EXPECT_EQ(manager->setAudioRoute(&phone.session, &id, ToSpeaker), CM_RESULT_SUCCESS);
    EXPECT_FALSE(v->audioOn);
    forget();
    press(*v, HEADSET_BUTTON_TALK);
    EXPECT_THAT(phone.states(), ElementsAre(TRANSFER_TO_HEADSET));
    EXPECT_TRUE(v->audioOn);

    forget();
    press(*v, HEADSET_BUTTON_TALK);
    EXPECT_THAT(phone.states(), ElementsAre(TERMINATE_CALL, CALL_ENDED, CALL_IDLE));
    EXPECT_EQ(phone.last(TERMINATE_CALL).actionSource, ACTION_SOURCE_TALK_BUTTON);
}

TEST_F(CallButtons, TalkEndsTheCallOnWhichTheUserTalks) {
    Softphone other(PluginName::CiscoJabber, 3100, manager);
    // The calls are sorted by random ids of their softphones, so each has a turn.
    for (const auto& [talking, starting] : {std::pair(&phone, &other), std::pair(&other, &phone)}) {
        talking->outgoing(1);
        Corvex::CallID olderThanTheProgram(2);
        manager->insertCall(&starting->session, &olderThanTheProgram, nullptr);
        forget();
        other.forget();
        press(*v, HEADSET_BUTTON_TALK);
        EXPECT_EQ(talking->count(TERMINATE_CALL), 1);
        EXPECT_EQ(starting->count(TERMINATE_CALL), 0);
        starting->report(&ICallManager::terminateCall, 2);
    }
}

TEST_F(CallButtons, TheHeadsetAnswersOnItself) {
    // clang-format off
    const std::pair<std::string, std::function<void()>> ways[] = {
        {"talk",      [&] { press(*v, HEADSET_BUTTON_TALK); }},
        {"undocking", [&] { change(*v, HS_STATE_CHANGE_UNDOCKED); }},
        {"flash",     [&] { press(*v, HEADSET_BUTTON_VOLUME_UP_HELD); }},
    };
    // clang-format on
    for (const auto& [way, answer] : ways) {
        Corvex::CallID first(1), second(2);
        if (way == "flash") manager->outgoingCall(&phone.session, &first, nullptr, ToSpeaker);
        manager->incomingCall(&phone.session, &second, nullptr, RING_TONE_UNKNOWN, ToSpeaker);
        ASSERT_TRUE(eventuallyRings());
        forget();
        answer();
        EXPECT_EQ(phone.count(ACCEPT_CALL), 1) << way;
        EXPECT_TRUE(v->audioOn) << way;
        manager->terminateCall(&phone.session, &second);
    }
}

/// While its last call ends, the next one comes, and then the user presses talk. Nothing else runs before the
/// press is handled.
class QuicklyAnswered : public Softphone {
public:
    QuicklyAnswered(ICallManager* manager, FakeHeadset& headset)
        : Softphone(PluginName::Larkspur, 1, manager), m_headset(headset) {}

    bool OnCallStateChanged(const CallStateEventArgs& args) override {
        if (args.callState == CALL_IDLE && count(CALL_IDLE) == 0) {
            m_next = std::async(std::launch::async, [&] {
                m_comes.set_value();
                incoming(2);
            });
            m_comes.get_future().wait();
            std::this_thread::sleep_for(100ms); // until the call waits for the main lock,
            m_headset.press(HEADSET_BUTTON_TALK);
            std::this_thread::sleep_for(50ms); // and the press, too
        }
        return Softphone::OnCallStateChanged(args);
    }

private:
    FakeHeadset& m_headset;
    std::promise<void> m_comes;
    std::future<void> m_next;
};

TEST_F(CallButtons, TalkAnswersACallThatIsAboutToRing) {
    QuicklyAnswered quick(manager, *v);
    quick.outgoing(1);
    quick.report(&ICallManager::terminateCall, 1);
    EXPECT_TRUE(quick.waitFor(ACCEPT_CALL));
    settle();
}

TEST_F(CallButtons, DigitsTypedBeforeDoNotKeepACallFromBeingAnsweredOrResumed) {
    const auto display = plug(L"D", 0x0C10, {FEATURE_TYPE_DISPLAY_DEVICE});
    manager->setActiveDevice(L"D");
    display->press(BASE_BUTTON_DIAL_PAD, 5);
    ring(1);
    press(*display, HEADSET_BUTTON_TALK);
    EXPECT_EQ(phone.count(ACCEPT_CALL), 1);
    phone.report(&ICallManager::holdCall, 1);
    press(*display, HEADSET_BUTTON_TALK);
    EXPECT_EQ(phone.count(RESUME_CALL), 1);
}

TEST_F(CallButtons, TalkWithoutACallSwitchesTheAudio) {
    press(*v, HEADSET_BUTTON_TALK);
    EXPECT_THAT(told(), ElementsAre(DEVICE_ADDED, DEVICE_ADDED, DEVICE_CHANGED, IDLE_AUDIO_ON));
    EXPECT_TRUE(v->audioOn);

    change(*v, HS_STATE_CHANGE_MONO_ON);
    forget();
    press(*v, HEADSET_BUTTON_TALK);
    EXPECT_THAT(told(), ElementsAre(DEVICE_CHANGED));
    EXPECT_FALSE(v->audioOn);
    EXPECT_EQ(v->count("inCall 0"), 1);

    manager->getUserPreference()->setKeepLinkUp(true);
    forget();
    press(*v, HEADSET_BUTTON_TALK);
    EXPECT_THAT(told(), ElementsAre(DEVICE_CHANGED, IDLE_AUDIO_ON));
}

/// They were meant for the call. Otherwise the microphone would stay open without one.
TEST_F(CallButtons, ThatComeJustAfterACallOpenNothing) {
    const auto orrin = plug(L"O", 0xAB01), base = plug(L"B", 0xAC20);
    // clang-format off
    const std::pair<const std::shared_ptr<FakeHeadset>&, std::function<void()>> presses[] = {
        {v,     [&] { v->press(HEADSET_BUTTON_TALK); }},
        {orrin, [&] {
            orrin->change(HS_STATE_CHANGE_MONO_ON); // it has opened late
            orrin->press(HEADSET_BUTTON_TALK);
        }},
        {base,  [&] { base->press(HEADSET_BUTTON_TALK); }},
        {base,  [&] { base->press(BASE_BUTTON_VOIP_TALK); }},
    };
    // clang-format on
    for (const auto& [device, act] : presses) {
        SCOPED_TRACE(device->path);
        manager->setActiveDevice(device->path.c_str());
        for (bool isBusy = true; isBusy;) { // A busy computer may be late with the press.
            phone.outgoing(1);
            Platform::sleepFor(2s); // Then the audio is closed at once.
            fast.reset();
            const Platform::TimePoint end = Platform::now();
            phone.report(&ICallManager::terminateCall, 1);
            act();
            isBusy = Platform::now() >= end + 1s;
            settle();
            EXPECT_TRUE(isBusy || !device->isOpen());
            fast.emplace(50);
        }
    }
    Platform::sleepFor(2s);
    press(*base, HEADSET_BUTTON_TALK);
    EXPECT_TRUE(base->isOpen());
}

TEST_F(CallButtons, FlashSwapsCalls) {
    forget();
    press(*v, HEADSET_BUTTON_VOLUME_UP_HELD);
    EXPECT_THAT(told(), ElementsAre(FLASH));

    phone.outgoing(1);
    phone.outgoing(2);
    forget();
    press(*v, HEADSET_BUTTON_VOLUME_UP_HELD);
    EXPECT_EQ(phone.last(HOLD_CALL).callId, 2);
    EXPECT_EQ(phone.last(RESUME_CALL).callId, 1);
    EXPECT_EQ(phone.last(CALL_IN_PROGRESS).callId, 1);
    EXPECT_EQ(manager->HoldQueueCount(), 1);

    // A ringing call comes up in exchange for the active one.
    phone.report(&ICallManager::terminateCall, 2);
    ring(3);
    forget();
    press(*v, HEADSET_BUTTON_VOLUME_UP_HELD);
    EXPECT_EQ(phone.last(HOLD_CALL).callId, 1);
    EXPECT_EQ(phone.last(ACCEPT_CALL).callId, 3);
    EXPECT_EQ(calls(), std::pair(1, 2));

    // A softphone that refuses the swap keeps its held call within the headset's reach.
    phone.refused = {RESUME_CALL};
    press(*v, HEADSET_BUTTON_VOLUME_UP_HELD);
    phone.refused = {};
    EXPECT_EQ(manager->HoldQueueCount(), 2);
}

/// Otherwise two calls would be live, or none.
TEST_F(CallButtons, SoftphonesThatFollowLateAreAskedAgain) {
    Softphone web(L"Web client", 9300, manager);
    ring(1);
    fast.reset();
    {
        const Platform::StoppedClock withinASecond;
        press(*v, HEADSET_BUTTON_TALK);
        web.outgoing(2);
        EXPECT_EQ(phone.count(HOLD_CALL), 1);
        phone.report(&ICallManager::answeredCall, 1);
        EXPECT_EQ(phone.count(HOLD_CALL), 2) << "it could not hold the call that it was connecting";

        forget();
        web.forget();
        for (int flash = 0; flash < 2; ++flash)
            press(*v, HEADSET_BUTTON_VOLUME_UP_HELD);
        phone.report(&ICallManager::resumeCall, 1);
        web.report(&ICallManager::holdCall, 2);
    }
    EXPECT_THAT(phone.states(), ElementsAre(RESUME_CALL, CALL_IN_PROGRESS, HOLD_CALL, HOLD_CALL));
    EXPECT_THAT(web.states(), ElementsAre(HOLD_CALL, RESUME_CALL, CALL_IN_PROGRESS, RESUME_CALL));

    Platform::sleepFor(1500ms);
    phone.report(&ICallManager::resumeCall, 1);
    web.report(&ICallManager::holdCall, 2);
    EXPECT_EQ(activeCall()->m_session->getGuid(), phone.session.getGuid()) << "now its user has clicked";

    for (int flash = 0; flash < 2; ++flash)
        press(*v, HEADSET_BUTTON_VOLUME_UP_HELD);
    EXPECT_EQ(web.last(HOLD_CALL).callId, 2);
    web.forget();
    Platform::sleepFor(1500ms);
    web.report(&ICallManager::answeredCall, 2);
    EXPECT_THAT(web.states(), IsEmpty()) << "that is no answer any more";
}

TEST_F(CallButtons, FlashLetsTeamsSwapItsCalls) {
    Softphone teams(PluginName::MicrosoftTeams, 4400, manager);
    teams.outgoing(1);
    teams.outgoing(2);
    forget();
    teams.forget();
    press(*v, HEADSET_BUTTON_VOLUME_UP_HELD);
    EXPECT_EQ(told().front(), FLASH);
    EXPECT_EQ(teams.count(HOLD_CALL) + teams.count(RESUME_CALL), 0) << "it heard of the flash";
    EXPECT_EQ(teams.last(CALL_IN_PROGRESS).callId, 1);
    EXPECT_EQ(manager->HoldQueueCount(), 1);
}

TEST_F(CallButtons, RejectLeavesTheCallToTheSoftphone) {
    press(*v, HEADSET_BUTTON_REJECT);
    EXPECT_THAT(phone.states(), IsEmpty());
    ring(1);
    press(*v, HEADSET_BUTTON_REJECT);
    EXPECT_STREQ(phone.last(REJECT_CALL).devicePath, L"V");
    EXPECT_TRUE(manager->incomingCall());
    phone.report(&ICallManager::terminateCall, 1);
    EXPECT_FALSE(manager->incomingCall());
}

TEST_F(CallButtons, CallAnsweredAfterARejectStaysOnItsHeadset) {
    ring(1);
    press(*v, HEADSET_BUTTON_REJECT);
    press(*v, HEADSET_BUTTON_TALK);
    const auto x = plug(L"X");
    EXPECT_EQ(activeCall()->m_devicePath, L"V");
    EXPECT_TRUE(v->audioOn);
}

TEST_F(CallButtons, HeadsetThatHasTheCallCountsThoughAnotherIsActive) {
    phone.outgoing(1);
    devices.unplug(v);
    plugAgain(v);
    settle();
    ASSERT_TRUE(manager->isActiveDevice(L"W"));
    ASSERT_EQ(activeCall()->m_devicePath, L"V");
    phone.report(&ICallManager::holdCall, 1);
    press(*v, HEADSET_BUTTON_TALK);
    EXPECT_EQ(phone.count(RESUME_CALL), 1);

    phone.outgoing(2);
    ASSERT_EQ(activeCall()->m_devicePath, L"W");
    press(*v, HEADSET_BUTTON_TALK);
    EXPECT_EQ(phone.count(RESUME_CALL), 1) << "the user talks on the other headset";
    phone.report(&ICallManager::terminateCall, 2);

    phone.report(&ICallManager::resumeCall, 1);
    press(*v, HEADSET_BUTTON_TALK);
    EXPECT_EQ(phone.count(TERMINATE_CALL), 1);
}

TEST_F(CallButtons, UnusedButtonsAreOnlyLogged) {
    forget();
    const LogCapture log(LogLevelInfo);
    press(*v, HEADSET_BUTTON_MUTE);
    EXPECT_EQ(log.count("other HeadsetButton"), 1);
    EXPECT_THAT(told(), IsEmpty());
}

} // namespace
