// labels: threads
// Mute, audio, dialling and the end of sessions.
#include "tests/CallManager/CallDevicesFixture.h"

#include <gmock/gmock.h>

#include <chrono>

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

namespace {

class CallAudio : public CallDevicesTest {
protected:
    /// For what holds only while a softphone may still answer late. A busy computer can need longer.
    static void expectSoonAfter(Platform::TimePoint begin, bool holds) {
        EXPECT_TRUE(holds || Platform::now() >= begin + 1500ms);
    }
};

TEST_F(CallAudio, MuteGoesToTheSoftphonesOwnCall) {
    Softphone other(L"Other", 9300, manager);
    EXPECT_EQ(manager->muteCall(&phone.session, true), CM_RESULT_SUCCESS);
    EXPECT_TRUE(v->muted) << "without a call the headset is muted all the same";
    manager->muteCall(&phone.session, false);
    settle(); // The headset's reports would count as the user's presses in the next call.

    phone.outgoing(1);
    EXPECT_EQ(manager->muteCall(&other.session, true), CM_RESULT_SUCCESS);
    EXPECT_FALSE(v->muted);
    other.outgoing(7);
    const Corvex::ptCall held = manager->PeekHeldCall();
    const Corvex::ptCall active = activeCall();
    manager->ConferenceIn(held, active, manager->GetDeviceFromPath(L"V"));
    manager->muteCall(&phone.session, true);
    manager->muteCall(&other.session, true);
    EXPECT_TRUE(v->muted);
}

/// Only the user opens a muted headset, and every softphone knows that it is muted.
TEST_F(CallAudio, MuteStaysThroughCallsAndMovesAlong) {
    Softphone web(L"Web client", 9300, manager);
    v->mute(true);
    settle();
    phone.outgoing(1);
    EXPECT_EQ(phone.count(MUTEON), 1);
    web.incoming(2);
    ASSERT_TRUE(eventuallyRings());
    EXPECT_EQ(web.count(MUTEON), 0);
    web.report(&ICallManager::answeredCall, 2);
    EXPECT_EQ(web.count(MUTEON), 1);
    phone.report(&ICallManager::resumeCall, 1);
    EXPECT_EQ(phone.count(MUTEON), 2);
    EXPECT_TRUE(v->muted);

    manager->setActiveDevice(L"W");
    EXPECT_TRUE(w->muted);
    EXPECT_FALSE(v->muted) << "the calls have left it";
    phone.report(&ICallManager::terminateCall, 1);
    web.report(&ICallManager::terminateCall, 2);
    v->mute(true);
    ring(3);
    press(*w, HEADSET_BUTTON_TALK);
    phone.report(&ICallManager::terminateCall, 3);
    EXPECT_TRUE(v->muted && w->muted);

    w->mute(false);
    settle();
    phone.forget();
    phone.outgoing(4);
    EXPECT_EQ(phone.count(MUTEON), 0);
    EXPECT_EQ(phone.count(MUTEOFF), 1) << "it was told of the mute last";
}

/// Some softphones report a connected call with every change, also when their user opens the microphone.
TEST_F(CallAudio, MutedCallThatHasMovedCanBeOpenedInItsSoftphone) {
    phone.outgoing(1);
    phone.report(&ICallManager::answeredCall, 1);
    manager->muteCall(&phone.session, true);
    manager->setActiveDevice(L"W");
    ASSERT_TRUE(w->muted);
    Platform::sleepFor(2s); // the softphone is muted already, so it answers nothing
    phone.forget();
    phone.report(&ICallManager::answeredCall, 1);
    manager->muteCall(&phone.session, false);
    EXPECT_FALSE(w->muted);
    EXPECT_EQ(phone.count(MUTEON), 0);
}

/// Its user may open it just now.
TEST_F(CallAudio, SoftphoneIsNotMutedAgainWhenItsMutedCallIsResumed) {
    phone.outgoing(1);
    phone.report(&ICallManager::answeredCall, 1);
    manager->muteCall(&phone.session, true);
    phone.report(&ICallManager::holdCall, 1);
    press(*v, HEADSET_BUTTON_TALK);
    phone.report(&ICallManager::resumeCall, 1);
    EXPECT_EQ(phone.count(RESUME_CALL), 1);
    EXPECT_EQ(phone.count(MUTEON), 0);
}

TEST_F(CallAudio, OnlyTheSoftphoneIsMutedWhereTheHeadsetCannotBe) {
    v->canBeMuted = w->canBeMuted = false;
    ring(1);
    manager->muteCall(&phone.session, true);
    press(*v, HEADSET_BUTTON_TALK);
    phone.report(&ICallManager::holdCall, 1);
    phone.report(&ICallManager::resumeCall, 1);
    manager->setActiveDevice(L"W");
    devices.unplug(w);
    plugAgain(w);
    EXPECT_EQ(activeCall()->m_devicePath, L"W");
    EXPECT_EQ(phone.count(MUTEOFF), 0);
}

/// Some headsets open their microphone when their link closes.
TEST_F(CallAudio, HeadsetThatLosesItsMuteIsMutedAgainWithinACall) {
    const auto lose = [&] {
        v->hasLostMute = true;
        v->mute(false);
        settle();
        v->hasLostMute = false;
    };
    phone.outgoing(1);
    v->mute(true);
    settle();
    lose(); // out of range
    EXPECT_TRUE(v->muted);
    phone.report(&ICallManager::holdCall, 1);
    lose();
    EXPECT_FALSE(v->muted);
    phone.report(&ICallManager::resumeCall, 1);
    EXPECT_TRUE(v->muted);
    EXPECT_EQ(phone.count(MUTEOFF), 0);

    phone.report(&ICallManager::terminateCall, 1);
    lose();
    phone.outgoing(2);
    EXPECT_FALSE(v->muted) << "the next call begins open";
    EXPECT_EQ(phone.count(MUTEOFF), 1);

    manager->muteCall(&phone.session, true);
    phone.report(&ICallManager::terminateCall, 2);
    lose();
    phone.outgoing(3);
    EXPECT_EQ(phone.count(MUTEOFF), 1) << "the user has muted the softphone itself";
}

TEST_F(CallAudio, HeadsetThatCameBackMutedIsOpenedByTheFirstPress) {
    phone.outgoing(1);
    v->mute(true);
    settle();
    devices.unplug(v);
    plugAgain(v);
    settle();
    ASSERT_EQ(activeCall()->m_devicePath, L"V");
    v->muted = false; // The first report after a sleep tells of the links too, and they are handled first.
    change(*v, HS_STATE_CHANGE_MONO_ON);
    EXPECT_FALSE(v->muted);
}

TEST_F(CallAudio, HeadsetCanBeOpenedWhileItsLinkOpens) {
    const auto base = std::make_shared<FakeHeadset>(L"B", 0xAC20);
    std::atomic<bool> isPressed = false;
    base->onLinkAsked = [&] {
        if (isPressed) base->mute(false);
    };
    devices.plug(base);
    manager->setActiveDevice(L"B");
    phone.outgoing(1);
    base->mute(true);
    settle();
    phone.report(&ICallManager::holdCall, 1);
    isPressed = true;
    phone.report(&ICallManager::resumeCall, 1);
    isPressed = false;
    settle();
    EXPECT_FALSE(base->muted);
    EXPECT_EQ(phone.count(MUTEON), 1);
    EXPECT_EQ(phone.count(MUTEOFF), 1);
}

TEST_F(CallAudio, EachSoftphoneKeepsWhatItsUserHasMuted) {
    Softphone web(L"Web client", 9300, manager);
    phone.outgoing(1);
    manager->muteCall(&phone.session, true);
    web.outgoing(2);
    EXPECT_EQ(web.count(MUTEON), 1);
    v->mute(false);
    EXPECT_TRUE(web.waitFor(MUTEOFF));
    phone.report(&ICallManager::resumeCall, 1);
    EXPECT_TRUE(v->muted);
    EXPECT_EQ(phone.count(MUTEOFF), 0);
    EXPECT_TRUE(web.waitFor(MUTEON, 2)) << "its call is on the same headset";
}

TEST_F(CallAudio, SecondCallOfAMutedSoftphoneIsMutedOnItsHeadset) {
    Softphone jabber(PluginName::CiscoJabber, 3100, manager);
    jabber.outgoing(1);
    press(*w, HEADSET_BUTTON_TALK);
    w->mute(true);
    settle();
    jabber.outgoing(2);
    ASSERT_EQ(activeCall()->m_devicePath, L"V");
    EXPECT_TRUE(v->muted && w->muted);
}

/// The user has muted, opened and muted the headset while the softphone was still busy with the first press.
TEST_F(CallAudio, LateAnswerOfASoftphoneOpensNoHeadset) {
    fast.reset(); // an answer counts as late for a second only
    struct Late : Softphone {
        using Softphone::Softphone;
        Corvex::CallManager* manager = nullptr;
        bool OnCallStateChanged(const CallStateEventArgs& args) override {
            const bool goOn = Softphone::OnCallStateChanged(args);
            if (args.callState == MUTEON && count(MUTEON) == 1) manager->muteCall(&session, false);
            return goOn;
        }
    } late(PluginName::Zoom, 4300, manager);
    late.manager = manager;
    late.outgoing(1);
    const Platform::TimePoint begin = Platform::now();
    v->mute(true);
    settle();
    expectSoonAfter(begin, v->muted);
    EXPECT_TRUE(eventually([&] { return late.count(MUTEON) == 2; })) << "it is told again";
    manager->muteCall(&late.session, false);
    EXPECT_FALSE(v->muted);
}

TEST_F(CallAudio, HeadsetThatIgnoresAMuteOpensNoSoftphone) {
    phone.outgoing(1);
    manager->muteCall(&phone.session, true);
    settle();
    v->ignoresMute = true;
    v->mute(false); // its true state
    settle();
    EXPECT_EQ(phone.count(MUTEOFF), 0);
    v->ignoresMute = false;
    v->mute(true);
    v->mute(false);
    EXPECT_TRUE(eventually([&] { return phone.count(MUTEOFF) == 1; }));
}

/// The second press is known to the headset, but has not reached the softphone when that answers to the
/// first.
TEST_F(CallAudio, AnswerToAnEarlierPressOpensNoHeadset) {
    fast.reset(); // an answer counts as late for a second only
    phone.outgoing(1);
    const Platform::TimePoint begin = Platform::now();
    for (const bool muted : {true, false}) {
        v->mute(muted);
        settle();
    }
    phone.forget();
    v->mute(true);
    manager->muteCall(&phone.session, false);
    settle();
    expectSoonAfter(begin, v->muted && phone.count(MUTEON) == 1);
}

/// The user has opened the headset and muted it at once. It gets that a second after the last command.
TEST_F(CallAudio, LateAnswerCancelsNoMute) {
    fast.reset(); // an answer counts as late for a second only
    phone.outgoing(1);
    for (const bool muted : {true, false}) {
        v->mute(muted);
        settle();
    }
    manager->muteCall(&phone.session, false);
    EXPECT_EQ(v->count("mute 0"), 0);
}

/// The softphone repeats what it was told, when its call on another headset is over already.
TEST_F(CallAudio, LateAnswerAfterTheCallOpensNoIdleHeadset) {
    Softphone jabber(PluginName::CiscoJabber, 3100, manager);
    jabber.outgoing(1);
    press(*w, HEADSET_BUTTON_TALK);
    ASSERT_EQ(activeCall()->m_devicePath, L"W");
    Platform::sleepFor(5s); // the end of a short call waits until the headset's audio may be switched again
    fast.reset();           // an answer counts as late for a second only
    const Platform::TimePoint begin = Platform::now();
    for (const bool muted : {true, false}) {
        w->mute(muted);
        settle();
    }
    v->mute(true);
    settle();
    jabber.report(&ICallManager::terminateCall, 1);
    manager->muteCall(&jabber.session, false);
    expectSoonAfter(begin, v->muted);
    Platform::sleepFor(1500ms);
    manager->muteCall(&jabber.session, false);
    EXPECT_FALSE(v->muted) << "now it is a wish";
}

/// The softphone whose call is held repeats that the headset is muted.
TEST_F(CallAudio, LateAnswerIsNoWishForTheNextCall) {
    fast.reset(); // an answer counts as late for a second only
    Softphone web(L"Web client", 9300, manager);
    web.outgoing(1);
    phone.outgoing(2);
    v->mute(true);
    settle();
    manager->muteCall(&web.session, true);
    web.report(&ICallManager::terminateCall, 1);
    v->mute(false);
    settle();
    web.outgoing(3);
    EXPECT_FALSE(v->muted);
}

TEST_F(CallAudio, RouteAndAudioOutsideACall) {
    Corvex::CallID id(1);
    EXPECT_EQ(manager->setAudioRoute(&phone.session, nullptr, ToHeadset), CM_RESULT_INVALID_ARGUMENT);
    phone.outgoing(1);
    EXPECT_EQ(manager->setAudioRoute(&phone.session, &id, ToSpeaker), CM_RESULT_SUCCESS);
    EXPECT_FALSE(v->audioOn);
    EXPECT_EQ(manager->setAudioRoute(&phone.session, &id, ToHeadset), CM_RESULT_SUCCESS);
    EXPECT_TRUE(v->audioOn);
    rest();
    activeCall()->m_lineType = LINE_TYPE_PSTN;
    EXPECT_EQ(manager->setAudioRoute(&phone.session, &id, ToSpeaker), CM_RESULT_NOT_VOIP);
    EXPECT_EQ(manager->enableAudio(&phone.session, false), CM_RESULT_SUCCESS);
    EXPECT_TRUE(v->audioOn) << "a call needs it";
    rest();
    activeCall()->m_lineType = LINE_TYPE_VOIP;
    phone.report(&ICallManager::terminateCall, 1);

    EXPECT_EQ(manager->enableAudio(nullptr, true), CM_RESULT_SUCCESS);
    EXPECT_TRUE(v->audioOn);
    EXPECT_EQ(manager->enableAudio(nullptr, false), CM_RESULT_SUCCESS);
    EXPECT_FALSE(v->audioOn);
    headset = plug(L"A2DP", 0x0414).get();
    manager->setActiveDevice(L"A2DP");
    EXPECT_EQ(manager->enableAudio(nullptr, true), CM_RESULT_DEVICE_OWNS_LINK);
    manager->setCallControl(false);
    EXPECT_EQ(manager->enableAudio(nullptr, true), CM_RESULT_NO_ACTIVE_DEVICE);
}

TEST_F(CallAudio, OnlyCallsInProgressSwitchTheAudio) {
    Corvex::CallID id(1);
    ring(1);
    manager->setAudioRoute(&phone.session, &id, ToHeadset);
    EXPECT_FALSE(v->audioOn) << "nobody would close it after a missed call";
    phone.outgoing(2);
    manager->setAudioRoute(&phone.session, &id, ToSpeaker);
    EXPECT_TRUE(v->audioOn);
}

TEST_F(CallAudio, DialsOnTheDefaultSoftphone) {
    Corvex::Contact contact;
    contact.setName(L"5551234");
    EXPECT_EQ(manager->makeCall(nullptr, nullptr), CM_RESULT_INVALID_ARGUMENT);
    EXPECT_EQ(manager->makeCall(nullptr, &contact), CM_RESULT_FAIL) << "no default softphone";
    manager->getUserPreference()->setDefaultSoftphone(3600);
    EXPECT_EQ(manager->makeCall(nullptr, &contact), CM_RESULT_FAIL) << "it does not run";
    sessions.add(3600, phone.session);
    EXPECT_EQ(manager->makeCall(nullptr, &contact), CM_RESULT_SUCCESS);
    EXPECT_EQ(phone.dialled, L"5551234");
    phone.outgoing(1);
    EXPECT_EQ(manager->makeCall(nullptr, &contact), CM_RESULT_CALL_ACTIVE);
}

/// Every end is told once, and the session itself hears nothing.
TEST_F(CallAudio, RemovedSessionLeavesNothingBehind) {
    phone.outgoing(1);
    phone.outgoing(2);
    Platform::sleepFor(3s);
    ring(3);
    phone.incoming(4);
    Softphone other(L"Other", 9300, manager);
    other.incoming(5);
    forget();

    manager->sessionRemoved(&phone.session);
    EXPECT_THAT(phone.states(), IsEmpty());
    ASSERT_TRUE(other.waitFor(CALL_RINGING)) << "the next one may ring";
    manager->IsIdle();
    EXPECT_EQ(listener.count(CALL_ENDED), 4);
    EXPECT_EQ(listener.count(CALL_IDLE), 0);
    EXPECT_GE(listener.events().front().duration, 3);
    EXPECT_EQ(calls(), std::pair(0, 1));
    EXPECT_EQ(manager->HoldQueueCount(), 0);
    EXPECT_EQ(v->count("inCall 0"), 2);

    forget();
    manager->sessionRemoved(&other.session);
    EXPECT_THAT(told(), ElementsAre(CALL_ENDED, CALL_IDLE));
    EXPECT_EQ(v->count("ring 0"), 1);
    manager->sessionRemoved(&other.session);
    EXPECT_EQ(told().size(), 2u);
}

TEST_F(CallAudio, RemovedSessionClosesTheHeadset) {
    phone.outgoing(1);
    EXPECT_TRUE(v->audioOn);
    manager->sessionRemoved(&phone.session);
    EXPECT_FALSE(v->audioOn);
    EXPECT_EQ(v->count("inCall 0"), 1);

    phone.outgoing(1);
    ring(2);
    press(*v, HEADSET_BUTTON_TALK); // ends the first and leaves the audio to the second
    manager->sessionRemoved(&phone.session);
    EXPECT_FALSE(v->audioOn);
}

/// The ringing thread has taken the call already, and waits for a headset with it.
TEST_F(CallAudio, RemovedSessionIsNotRungByTheNextHeadset) {
    devices.unplug(v);
    devices.unplug(w);
    phone.incoming(1);
    Platform::sleepFor(2s);
    manager->sessionRemoved(&phone.session);
    EXPECT_EQ(listener.count(CALL_ENDED), 1);
    plugAgain(v);
    settle();
    EXPECT_EQ(v->count("ring 1"), 0);

    Softphone next(L"Next", 9300, manager);
    next.incoming(1);
    EXPECT_TRUE(v->waitFor("ring 1"));
}

} // namespace
