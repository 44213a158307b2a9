// labels: threads
// Docking, mute, smart hold, the mobile phone and the dial pad.
#include "tests/CallManager/CallDevicesFixture.h"

#include <gmock/gmock.h>

#include <chrono>
#include <functional>
#include <string>
#include <tuple>
#include <vector>

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

namespace {

class CallDeviceStates : public CallDevicesTest {
protected:
    void dial(std::initializer_list<uint32_t> keys) {
        for (const uint32_t key : keys)
            v->press(BASE_BUTTON_DIAL_PAD, key);
        settle();
    }
    const std::wstring& dialled() { return manager->GetDeviceFromPath(L"V")->m_dialBuffer; }
};

TEST_F(CallDeviceStates, DockingEndsTheCallOnTheHeadset) {
    phone.outgoing(1);
    Corvex::CallID id(1);
    manager->setAudioRoute(&phone.session, &id, ToSpeaker);
    change(*v, HS_STATE_CHANGE_DOCKED);
    EXPECT_EQ(calls(), std::pair(1, 1)) << "the audio is on the speaker";

    manager->setAudioRoute(&phone.session, &id, ToHeadset);
    forget();
    change(*v, HS_STATE_CHANGE_DOCKED);
    EXPECT_EQ(listener.states().front(), DOCKED);
    EXPECT_EQ(phone.last(TERMINATE_CALL).actionSource, ACTION_SOURCE_DOCKED);

    // A held call is resumed first, as softphones end only calls in progress.
    phone.outgoing(2);
    phone.report(&ICallManager::holdCall, 2);
    forget();
    change(*v, HS_STATE_CHANGE_DOCKED);
    EXPECT_THAT(phone.states(),
                ElementsAre(RESUME_CALL, CALL_IN_PROGRESS, TERMINATE_CALL, CALL_ENDED, CALL_IDLE));

    const auto adapter = plug(L"A", 0x0C1B, {FEATURE_TYPE_HID2});
    manager->setActiveDevice(L"A");
    phone.outgoing(3);
    phone.report(&ICallManager::holdCall, 3);
    adapter->forget();
    change(*adapter, HS_STATE_CHANGE_DOCKED);
    EXPECT_EQ(calls().second, 0);
    EXPECT_EQ(adapter->count("link1 1"), 0) << "nobody wants to hear or to be heard";
    EXPECT_FALSE(adapter->lineHeld[LINE_TYPE_VOIP]);
}

TEST_F(CallDeviceStates, DockingLeavesOtherHeldCallsAlone) {
    manager->setActiveDevice(L"W");
    phone.outgoing(1);
    phone.report(&ICallManager::holdCall, 1);
    manager->setActiveDevice(L"V");
    const Corvex::ptCall held = manager->PeekHeldCall();
    rest();
    held->m_device = manager->GetDeviceFromPath(L"W");
    phone.outgoing(2);
    phone.report(&ICallManager::holdCall, 2);
    forget();
    change(*v, HS_STATE_CHANGE_DOCKED);
    EXPECT_THAT(phone.states(), IsEmpty());
    EXPECT_EQ(manager->HoldQueueCount(), 2);
}

TEST_F(CallDeviceStates, UndockingAnswers) {
    phone.outgoing(1);
    ring(2);
    v->deskrest = false;
    change(*v, HS_STATE_CHANGE_UNDOCKED);
    EXPECT_EQ(phone.count(ACCEPT_CALL), 0) << "the user switched that off";
    v->deskrest = true;
    forget();
    change(*v, HS_STATE_CHANGE_UNDOCKED);
    EXPECT_EQ(phone.last(HOLD_CALL).callId, 1);
    EXPECT_EQ(phone.last(ACCEPT_CALL).callId, 2);
    EXPECT_EQ(calls(), std::pair(1, 2));
}

TEST_F(CallDeviceStates, MuteReachesTheCallAndItsConference) {
    phone.outgoing(1);
    phone.outgoing(2);
    const Corvex::ptCall held = manager->PeekHeldCall();
    manager->ConferenceIn(held, activeCall(), manager->GetDeviceFromPath(L"V"));
    forget();
    v->muted = true;
    change(*v, HS_STATE_CHANGE_MUTE_ON);
    EXPECT_GE(phone.count(MUTEON), 2);
    manager->muteCall(&phone.session, true); // its answer
    change(*w, HS_STATE_CHANGE_MUTE_OFF);
    EXPECT_EQ(phone.count(MUTEOFF), 0) << "no call is on that headset";

    // The computer clears the headset's mute behind the softphone's back.
    v->muted = false;
    change(*v, HS_STATE_CHANGE_MOC_MUTE_OFF);
    EXPECT_TRUE(v->muted);
}

TEST_F(CallDeviceStates, SmartHold) {
    forget();
    change(*v, BASE_STATE_CHANGE_HEADSET_CONNECTED);
    EXPECT_THAT(told(), ElementsAre(FLASH));
    phone.outgoing(1);
    forget();
    change(*v, BASE_STATE_CHANGE_HEADSET_DISCONNECTED);
    EXPECT_THAT(phone.states(), ElementsAre(HOLD_CALL));
    forget();
    change(*v, BASE_STATE_CHANGE_HEADSET_CONNECTED);
    EXPECT_THAT(phone.states(), ElementsAre(RESUME_CALL, CALL_IN_PROGRESS));
    phone.outgoing(2);
    forget();
    change(*v, BASE_STATE_CHANGE_HEADSET_CONNECTED);
    EXPECT_THAT(phone.states(), IsEmpty()) << "the held call must not come up beside the active one";
    change(*v, BASE_STATE_CHANGE_HEADSET_DISCONNECTED);
    change(*v, BASE_STATE_CHANGE_HEADSET_CONNECTED);
    EXPECT_EQ(phone.last(RESUME_CALL).callId, 2) << "the cord held this one";
    Platform::sleepFor(1500ms); // before that it would be the answer to the cord
    phone.report(&ICallManager::holdCall, 2);
    change(*v, BASE_STATE_CHANGE_HEADSET_CONNECTED);
    EXPECT_EQ(phone.last(RESUME_CALL).callId, 1) << "it held none: the oldest";
    manager->getUserPreference()->setSmartHold(false);
    forget();
    change(*v, BASE_STATE_CHANGE_HEADSET_DISCONNECTED);
    EXPECT_THAT(phone.states(), IsEmpty());
}

/// What is told without a call, and what during one.
TEST_F(CallDeviceStates, NoticesWithoutACall) {
    // clang-format off
    const std::vector<std::tuple<std::function<void()>, std::vector<eCallState>, bool>> cases = {
        {[&] { v->change(HS_STATE_CHANGE_DON); },                     {DON},                     false},
        {[&] { v->change(HS_STATE_CHANGE_DOFF); },                    {DOFF},                    false},
        {[&] { v->press(HEADSET_BUTTON_PLAY); },                      {PLAY},                    false},
        {[&] { v->press(HEADSET_BUTTON_PAUSE); },                     {PAUSE},                   false},
        {[&] { v->press(HEADSET_BUTTON_STOP); },                      {STOP},                    false},
        {[&] { v->change(BASE_STATE_CHANGE_PSTN_LINK_ESTABLISHED); }, {CALL_IN_PROGRESS},        true},
        {[&] { v->change(BASE_STATE_CHANGE_PSTN_LINK_DOWN); },        {CALL_ENDED, CALL_IDLE},   true},
        {[&] { v->change(ATD_STATE_CHANGE_MOBILE_OUTGOING); },        {MOBILE_CALL_IN_PROGRESS}, true},
        {[&] { v->change(ATD_STATE_CHANGE_MOBILE_CALL_ENDED); },      {MOBILE_CALL_ENDED},       true},
    };
    // clang-format on
    for (const bool inCall : {false, true}) {
        if (inCall) phone.outgoing(1);
        for (const auto& [report, expected, alsoInCall] : cases) {
            forget();
            report();
            settle();
            std::vector<eCallState> states = expected;
            if (inCall && !alsoInCall) states.clear();
            if (inCall) std::erase(states, CALL_IDLE);
            EXPECT_EQ(told(), states) << inCall;
        }
    }
}

TEST_F(CallDeviceStates, DialPad) {
    dial({1, 0, 11, 10});
    EXPECT_EQ(dialled(), L"10*#");
    dial({25, 12});
    EXPECT_EQ(dialled(), L"+");

    phone.outgoing(1);
    forget();
    dial({11});
    EXPECT_EQ(option(phone.last(DTMF_KEY), Corvex::Options::DTMF_KEY), "*");
    EXPECT_EQ(dialled(), L"");
}

} // namespace
