// labels: threads
// A base that joins a desk phone, this computer and a mobile phone.
#include "tests/CallManager/CallDevicesFixture.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/SoundRecorder.h"
#include "tests/Support/SoundServer.h"
#include "tests/Support/TemporaryHome.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <thread>
#include <vector>

using namespace std::chrono_literals;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::IsSupersetOf;
using ::testing::Not;

namespace {

/// The base B is the active device; V and W are plugged in, too.
class MultiInterfaceCalls : public CallDevicesTest {
protected:
    MultiInterfaceCalls() {
        manager->setActiveDevice(L"B");
        forget();
    }

    /// What goes on after the event: a letter for the line (desk phone, computer, mobile phone) and one for
    /// the state (waiting, ringing, connected, held) of each call.
    template <typename Event>
    std::string after(Event event) {
        if constexpr (std::is_same_v<Event, BaseButton> || std::is_same_v<Event, HeadsetButton>) {
            if (manager->IsIdle()) Platform::sleepFor(1s); // just after a call, a press opens nothing
            b->press(event);
        } else {
            b->change(event);
        }
        settle();
        return calls();
    }
    std::string calls() {
        std::vector<std::string> texts;
        for (const LineType line : {LINE_TYPE_PSTN, LINE_TYPE_VOIP, LINE_TYPE_MOBILE})
            for (const Corvex::ptCall& call : manager->GetCallsFromSource(line, nullptr))
                texts.push_back({"DCM"[line], "-wrch"[call->m_state]});
        std::ranges::sort(texts);
        std::string all;
        for (const std::string& text : texts)
            all += (all.empty() ? "" : " ") + text;
        return all;
    }
    void forget() {
        CallDevicesTest::forget();
        b->forget();
    }
    /// The ringing thread takes its time.
    bool callsBecome(const std::string& expected) {
        return eventually([&] { return calls() == expected; });
    }

    const std::shared_ptr<FakeHeadset> b = plug(L"B", 0xAC20);
};

TEST_F(MultiInterfaceCalls, SecondDeskPhoneCallEndsToo) {
    after(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON);
    ASSERT_TRUE(callsBecome("Dr"));
    EXPECT_EQ(option(listener.last(CALL_RINGING), "LineType"), "LINE_TYPE_PSTN");
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK), "Dc");
    EXPECT_EQ(b->count("link0 1"), 1);
    after(BASE_STATE_CHANGE_PSTN_LINK_ESTABLISHED);
    EXPECT_EQ(after(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_OFF), "Dc");

    after(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON);
    ASSERT_TRUE(callsBecome("Dc Dr"));
    EXPECT_EQ(after(BASE_STATE_CHANGE_PSTN_LINK_DOWN), "Dr");
    forget();
    EXPECT_EQ(after(BASE_STATE_CHANGE_PSTN_LINK_DOWN), "Dr");
    EXPECT_THAT(told(), Not(Contains(CALL_ENDED))) << "it still rings";
    EXPECT_EQ(after(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_OFF), "");
    ring(1);
}

TEST_F(MultiInterfaceCalls, CallThatGivesUpWaitingLeavesTheOtherRinging) {
    ring(1);
    forget();
    phone.incoming(2);
    ASSERT_EQ(calls(), "Cr Cw");
    phone.report(&ICallManager::terminateCall, 2);
    EXPECT_EQ(b->count("ring 0"), 0);
    phone.report(&ICallManager::terminateCall, 1);
    EXPECT_GT(b->count("ring 0"), 0);
}

TEST_F(MultiInterfaceCalls, KeysOpenSwitchAndEndTheirLines) {
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK), "Dc");
    phone.outgoing(1);
    EXPECT_EQ(calls(), "Cc Dh");
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK), "Ch Dc");
    EXPECT_EQ(after(BASE_BUTTON_VOIP_TALK), "Cc Dh");
    EXPECT_EQ(after(BASE_BUTTON_MOBILE_TALK), "Ch Dh Mc");
    EXPECT_EQ(after(BASE_BUTTON_MOBILE_TALK_HELD), "Ch Dh");
    EXPECT_EQ(after(BASE_BUTTON_VOIP_TALK), "Cc Dh");
    EXPECT_EQ(after(BASE_BUTTON_VOIP_TALK), "Dh");
    EXPECT_EQ(phone.last(TERMINATE_CALL).actionSource, ACTION_SOURCE_BASE_BUTTON);
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK), "Dc");
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK), "");

    after(BASE_STATE_CHANGE_PSTN_LINK_ESTABLISHED);
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK), "") << "the base uses the line itself";
}

TEST_F(MultiInterfaceCalls, MutedHeadsetKeepsItsCall) {
    phone.outgoing(1);
    b->mute(true);
    EXPECT_EQ(after(BASE_BUTTON_VOIP_TALK), "Cc");
    b->mute(false);
    EXPECT_EQ(after(BASE_BUTTON_VOIP_TALK), "");
}

TEST_F(MultiInterfaceCalls, PlaceholderGivesWayToASoftphonesCall) {
    EXPECT_EQ(after(BASE_BUTTON_VOIP_TALK), "Cc");
    EXPECT_THAT(told(), ElementsAre(IDLE_AUDIO_ON, DEVICE_CHANGED)) << "no call for anybody else";
    EXPECT_EQ(CallDevicesTest::calls(), std::pair(0, 0));
    Corvex::Contact contact;
    EXPECT_NE(manager->makeCall(nullptr, &contact), CM_RESULT_CALL_ACTIVE);
    phone.outgoing(1);
    EXPECT_EQ(calls(), "Cc");
    EXPECT_EQ(CallDevicesTest::calls(), std::pair(1, 1));
    phone.report(&ICallManager::terminateCall, 1);

    EXPECT_EQ(after(BASE_BUTTON_VOIP_TALK), "Cc");
    phone.incoming(2);
    EXPECT_TRUE(callsBecome("Cr"));
    phone.report(&ICallManager::terminateCall, 2);

    EXPECT_EQ(after(BASE_BUTTON_VOIP_TALK), "Cc");
    EXPECT_EQ(after(BASE_STATE_CHANGE_VOIP_LINK_DOWN), "");

    // The user opens the line of a base that is not active, then answers on another headset.
    const auto second = plug(L"C", 0x0C10, {FEATURE_TYPE_HID2, FEATURE_TYPE_MULTIPLE_INTERFACE_SUPPORT});
    change(*second, HS_STATE_CHANGE_UNDOCKED);
    ring(3);
    ASSERT_EQ(calls(), "Cc Cr");
    manager->setActiveDevice(L"V");
    press(*v, HEADSET_BUTTON_TALK);
    EXPECT_FALSE(second->lineActive[LINE_TYPE_VOIP]);
    change(*second, BASE_STATE_CHANGE_VOIP_LINK_DOWN);
    phone.report(&ICallManager::terminateCall, 3);
    EXPECT_EQ(calls(), "");
}

TEST_F(MultiInterfaceCalls, NumbersOfPhoneCallsSkipThePlaceholders) {
    for (int call = 4; call < 1234; call += 2) {
        b->press(BASE_BUTTON_PSTN_TALK);
        b->press(BASE_BUTTON_PSTN_TALK);
    }
    EXPECT_EQ(after(BASE_BUTTON_VOIP_TALK), "Cc");
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK), "Ch Dc");
}

TEST_F(MultiInterfaceCalls, TalkOpensTheDefaultLineAndResumes) {
    b->defaultLine = LINE_TYPE_PSTN;
    EXPECT_EQ(after(HEADSET_BUTTON_TALK), "Dc");
    phone.outgoing(1);
    phone.report(&ICallManager::holdCall, 1);
    ASSERT_EQ(calls(), "Ch Dh");
    EXPECT_EQ(after(HEADSET_BUTTON_TALK), "Cc Dh") << "the computer's call comes first";
    EXPECT_EQ(after(HEADSET_BUTTON_TALK), "Dh");
    EXPECT_EQ(after(HEADSET_BUTTON_TALK), "Dc");
    EXPECT_EQ(after(HEADSET_BUTTON_TALK), "");

    b->defaultLine = static_cast<LineType>(3);
    EXPECT_EQ(after(HEADSET_BUTTON_TALK), "Cc") << "no such line";
    EXPECT_EQ(after(HEADSET_BUTTON_TALK), "");

    b->defaultLine = LINE_TYPE_VOIP;
    manager->setActiveDevice(L"V");
    Softphone teams(PluginName::MicrosoftTeams, 4400, manager);
    teams.outgoing(2);
    ASSERT_EQ(activeCall()->m_devicePath, L"V");
    EXPECT_EQ(after(HEADSET_BUTTON_TALK), "Cc");
    EXPECT_EQ(activeCall()->m_devicePath, L"B") << "the base pulls the call";
    EXPECT_EQ(teams.count(HOLD_CALL), 0);
    EXPECT_FALSE(v->audioOn);
}

TEST_F(MultiInterfaceCalls, DockingEndsWhatIsOnTheHeadset) {
    Softphone lync(PluginName::MicrosoftSkypeForBusiness, 1000, manager);
    Softphone stubborn(PluginName::CiscoIPCommunicator, 1100, manager);
    stubborn.refused = {RESUME_CALL};
    for (Softphone* const softphone : {&lync, &stubborn, &phone}) {
        softphone->outgoing(1);
        softphone->report(&ICallManager::holdCall, 1);
    }
    ASSERT_EQ(calls(), "Ch Ch Ch");
    EXPECT_EQ(after(HS_STATE_CHANGE_DOCKED), "Ch Ch");
    EXPECT_EQ(phone.last(TERMINATE_CALL).actionSource, ACTION_SOURCE_DOCKED);
    EXPECT_EQ(manager->HoldQueueCount(), 2);
    EXPECT_THAT(told(), Contains(DOCKED));
    stubborn.refused.clear();
    EXPECT_EQ(after(HS_STATE_CHANGE_DOCKED), "Ch");
    lync.report(&ICallManager::terminateCall, 1);

    for (const bool anotherRings : {false, true}) {
        phone.outgoing(2);
        phone.report(&ICallManager::holdCall, 2);
        ASSERT_TRUE(b->lineHeld[LINE_TYPE_VOIP]);
        if (anotherRings) ring(3);
        EXPECT_EQ(after(HS_STATE_CHANGE_DOCKED), anotherRings ? "Cr" : "");
        EXPECT_FALSE(b->lineHeld[LINE_TYPE_VOIP]) << anotherRings;
    }
}

TEST_F(MultiInterfaceCalls, DockingLeavesAPhonesHeldCallAndIsToldOnce) {
    const auto second = plug(L"C", 0x0C10, {FEATURE_TYPE_HID2, FEATURE_TYPE_MULTIPLE_INTERFACE_SUPPORT});
    for (const auto& base : {b, second}) {
        SCOPED_TRACE(base->path);
        manager->setActiveDevice(base->path.c_str());
        change(*base, ATD_STATE_CHANGE_MOBILE_ON_CALL);
        phone.outgoing(1);
        phone.report(&ICallManager::terminateCall, 1);
        ASSERT_EQ(calls(), "Mh");
        forget();
        change(*base, HS_STATE_CHANGE_DOCKED);
        EXPECT_EQ(calls(), "Mh");
        EXPECT_THAT(told(), ElementsAre(DOCKED));
        forget();
        change(*base, HS_STATE_CHANGE_UNDOCKED);
        EXPECT_THAT(told(), ElementsAre(UNDOCKED));
        change(*base, ATD_STATE_CHANGE_MOBILE_CALL_ENDED);
    }
}

/// It would have to be resumed first, and the other party would hear the room.
TEST_F(MultiInterfaceCalls, DockingLeavesAHeldCallOnTheSpeakerAlone) {
    for (const auto& own : {b, v}) {
        manager->setActiveDevice(own->path.c_str());
        Corvex::CallID id(1);
        manager->outgoingCall(&phone.session, &id, nullptr, ToSpeaker);
        phone.report(&ICallManager::holdCall, 1);
        change(*own, HS_STATE_CHANGE_DOCKED);
        EXPECT_EQ(calls(), "Ch") << own->path;
        EXPECT_EQ(phone.count(RESUME_CALL), 0) << own->path;
        phone.report(&ICallManager::terminateCall, 1);
    }
}

TEST_F(MultiInterfaceCalls, HeldCallEndsWithItsLine) {
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK), "Dc");
    phone.outgoing(1);
    forget();
    EXPECT_EQ(after(BASE_STATE_CHANGE_PSTN_LINK_DOWN), "Cc Dh") << "the base holds the line";
    EXPECT_THAT(told(), Not(Contains(CALL_ENDED)));
    b->lineActive[LINE_TYPE_PSTN] = b->lineHeld[LINE_TYPE_PSTN] = false;
    EXPECT_EQ(after(BASE_STATE_CHANGE_INTERFACE_STATE_CHANGED), "Cc");
    EXPECT_THAT(told(), Contains(CALL_ENDED));
    phone.report(&ICallManager::terminateCall, 1);

    EXPECT_EQ(after(BASE_BUTTON_VOIP_TALK), "Cc");
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK), "Ch Dc") << "no softphone's call";
    b->lineActive[LINE_TYPE_VOIP] = b->lineHeld[LINE_TYPE_VOIP] = false;
    EXPECT_EQ(after(BASE_STATE_CHANGE_VOIP_LINK_DOWN), "Dc");
}

TEST_F(MultiInterfaceCalls, LineStaysClosedWhileACallOnlyRings) {
    const auto second = plug(L"C", 0x0C10, {FEATURE_TYPE_HID2, FEATURE_TYPE_MULTIPLE_INTERFACE_SUPPORT});
    ring(1);
    manager->setActiveDevice(L"C");
    EXPECT_FALSE(second->isOpen());
    manager->setCallControl(false);
    switchCallControlOn(4);
    settle();
    EXPECT_FALSE(second->isOpen());
    phone.report(&ICallManager::terminateCall, 1);
    EXPECT_FALSE(second->isOpen());
}

TEST_F(MultiInterfaceCalls, LineClosesAfterACallThoughAnotherRings) {
    const auto second = plug(L"C", 0x0C10, {FEATURE_TYPE_HID2, FEATURE_TYPE_MULTIPLE_INTERFACE_SUPPORT});
    for (const auto& base : {b, second}) {
        manager->setActiveDevice(base->path.c_str());
        phone.outgoing(1);
        ring(2);
        press(*base, HEADSET_BUTTON_TALK);
        ASSERT_EQ(calls(), "Cr");
        EXPECT_FALSE(base->isOpen()) << base->path;
        press(*base, HEADSET_BUTTON_TALK);
        ASSERT_EQ(calls(), "Cc");
        EXPECT_TRUE(base->isOpen()) << base->path;
        phone.report(&ICallManager::terminateCall, 2);
    }
}

TEST_F(MultiInterfaceCalls, LineClosesWhenItsLastCallRingsElsewhere) {
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK), "Dc");
    phone.outgoing(1);
    ring(2);
    phone.report(&ICallManager::terminateCall, 1);
    ASSERT_EQ(calls(), "Cr Dh");
    manager->setActiveDevice(L"V");
    settle();
    EXPECT_FALSE(b->lineActive[LINE_TYPE_VOIP]);
}

TEST_F(MultiInterfaceCalls, HeldLineWithoutACallClosesWhenACallRings) {
    for (const wchar_t* const ringsFirstOn : {L"B", L"V"}) {
        SCOPED_TRACE(testing::Message() << ringsFirstOn);
        EXPECT_EQ(after(BASE_BUTTON_VOIP_TALK), "Cc");
        EXPECT_EQ(after(BASE_BUTTON_MOBILE_TALK), "Ch Mc");
        ASSERT_TRUE(b->lineHeld[LINE_TYPE_VOIP]);
        manager->setActiveDevice(ringsFirstOn);
        ring(1);
        manager->setActiveDevice(L"B");
        EXPECT_EQ(calls(), "Cr Mc");
        EXPECT_FALSE(b->lineHeld[LINE_TYPE_VOIP] || b->lineActive[LINE_TYPE_VOIP]);
        phone.report(&ICallManager::terminateCall, 1);
        EXPECT_EQ(after(BASE_BUTTON_MOBILE_TALK_HELD), "");
    }
}

TEST_F(MultiInterfaceCalls, Undocking) {
    b->defaultLine = LINE_TYPE_PSTN;
    EXPECT_EQ(after(HS_STATE_CHANGE_UNDOCKED), "Dc");
    EXPECT_THAT(told(), Contains(UNDOCKED));
    EXPECT_EQ(after(HS_STATE_CHANGE_DOCKED), "");

    phone.incoming(1);
    ASSERT_TRUE(callsBecome("Cr"));
    EXPECT_EQ(after(HS_STATE_CHANGE_UNDOCKED), "Cc");

    Corvex::CallID id(1);
    after(HS_STATE_CHANGE_DOCKED);
    phone.outgoing(1);
    manager->setAudioRoute(&phone.session, &id, ToSpeaker);
    forget();
    EXPECT_EQ(after(HS_STATE_CHANGE_UNDOCKED), "Cc");
    EXPECT_THAT(told(), Not(Contains(UNDOCKED)));
    EXPECT_EQ(phone.count(TRANSFER_TO_HEADSET), 1);
}

TEST_F(MultiInterfaceCalls, BasesAnswerOnTheirHeadset) {
    const auto gorvath = plug(L"G", 0x0411);
    for (const auto& base : {b, gorvath})
        for (const bool byUndocking : {true, false}) {
            SCOPED_TRACE(testing::Message() << base->path << byUndocking);
            manager->setActiveDevice(base->path.c_str());
            Corvex::CallID id(1);
            manager->incomingCall(&phone.session, &id, nullptr, RING_TONE_UNKNOWN, ToSpeaker);
            ASSERT_TRUE(eventuallyRings());
            if (byUndocking)
                base->change(HS_STATE_CHANGE_UNDOCKED);
            else
                base->press(BASE_BUTTON_VOIP_TALK);
            settle();
            ASSERT_TRUE(activeCall());
            EXPECT_EQ(activeCall()->m_audioRoute, ToHeadset);
            EXPECT_TRUE(base->audioOn);
            manager->terminateCall(&phone.session, &id);
        }
}

TEST_F(MultiInterfaceCalls, LineClosesAfterItsLastCall) {
    Softphone teams(PluginName::MicrosoftTeams, 4400, manager);
    teams.outgoing(1);
    teams.outgoing(2);
    press(*w, HEADSET_BUTTON_TALK);
    EXPECT_TRUE(b->lineHeld[LINE_TYPE_VOIP]) << "the other call goes on over there";
    teams.report(&ICallManager::terminateCall, 1);
    EXPECT_FALSE(b->lineHeld[LINE_TYPE_VOIP] || b->lineActive[LINE_TYPE_VOIP]);
}

TEST_F(MultiInterfaceCalls, ConferenceOfTwoLines) {
    phone.outgoing(1);
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK_AND_MOBILE_TALK_HELD), "Ch Dc Mc");
    EXPECT_EQ(b->count("mix02 1"), 1);
    EXPECT_EQ(after(BASE_BUTTON_MOBILE_TALK), "Ch Dc") << "the key ends its leg only";
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK_AND_VOIP_TALK_HELD), "Cc Dc");
    EXPECT_EQ(after(BASE_STATE_CHANGE_PSTN_LINK_DOWN), "Cc") << "the desk phone's partner hung up";
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK_AND_VOIP_TALK_HELD), "Cc Dc");
    EXPECT_EQ(after(HEADSET_BUTTON_TALK), "") << "the talk button ends it all";

    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK_AND_VOIP_TALK_HELD), "Cc Dc");
    EXPECT_EQ(after(BASE_BUTTON_VOIP_TALK_AND_MOBILE_TALK_HELD), "Cc Dc Mc");
    EXPECT_EQ(after(BASE_BUTTON_MOBILE_TALK), "Cc Dc");
    EXPECT_EQ(after(BASE_BUTTON_VOIP_TALK), "Dc");
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK_AND_VOIP_TALK_HELD), "Cc Dc");
    EXPECT_EQ(after(BASE_STATE_CHANGE_PSTN_LINK_DOWN), "") << "nobody was on the computer's line";
}

TEST_F(MultiInterfaceCalls, ConferenceKeysDoNotAnswerACallThatRingsBeside) {
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK_AND_MOBILE_TALK_HELD), "Dc Mc");
    after(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON);
    ASSERT_TRUE(callsBecome("Dc Dr Mc"));
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK_AND_MOBILE_TALK_HELD), "Dc Dr Mc");
    after(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_OFF);
    EXPECT_EQ(after(HEADSET_BUTTON_TALK), "");

    phone.outgoing(1);
    EXPECT_EQ(after(BASE_BUTTON_VOIP_TALK_AND_MOBILE_TALK_HELD), "Cc Mc");
    ring(2);
    EXPECT_EQ(after(BASE_BUTTON_VOIP_TALK_AND_MOBILE_TALK_HELD), "Cc Cr Mc");
}

TEST_F(MultiInterfaceCalls, RefusedConferenceLeavesTwoSeparateCalls) {
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK), "Dc");
    phone.outgoing(1);
    phone.report(&ICallManager::holdCall, 1);
    ASSERT_EQ(calls(), "Ch Dh");
    phone.refused = {RESUME_CALL};
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK_AND_VOIP_TALK_HELD), "Ch Dc");
    EXPECT_EQ(b->count("mix01 1"), 0);
    EXPECT_FALSE(b->lineHeld[LINE_TYPE_PSTN]);
    phone.refused.clear();
    phone.report(&ICallManager::resumeCall, 1);
    EXPECT_EQ(calls(), "Cc Dh");
    phone.report(&ICallManager::terminateCall, 1);

    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK), "Dc");
    ring(2);
    phone.refused = {ACCEPT_CALL};
    after(BASE_BUTTON_PSTN_TALK_AND_VOIP_TALK_HELD);
    EXPECT_TRUE(callsBecome("Cr Dc")) << "it rings again";
    phone.refused.clear();
    phone.report(&ICallManager::answeredCall, 2);
    EXPECT_EQ(calls(), "Cc Dh");
}

TEST_F(MultiInterfaceCalls, AnsweredCallHoldsAWholeConference) {
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK_AND_MOBILE_TALK_HELD), "Dc Mc");
    ring(1);
    EXPECT_EQ(after(BASE_BUTTON_VOIP_TALK), "Cc Dh Mh");
}

TEST_F(MultiInterfaceCalls, OpenLineInAConferenceClosesWhenTheUserAnswersElsewhere) {
    for (int round = 0; round < 8; ++round) { // The order of the calls is random.
        manager->setActiveDevice(L"B");
        ASSERT_EQ(after(BASE_BUTTON_PSTN_TALK_AND_VOIP_TALK_HELD), "Cc Dc");
        manager->setActiveDevice(L"V");
        ring(1);
        press(*v, HEADSET_BUTTON_TALK);
        EXPECT_EQ(calls(), "Cc Dh");
        EXPECT_FALSE(b->lineHeld[LINE_TYPE_VOIP] || b->lineActive[LINE_TYPE_VOIP]);
        phone.report(&ICallManager::terminateCall, 1);
        b->lineActive[LINE_TYPE_PSTN] = b->lineHeld[LINE_TYPE_PSTN] = false;
        ASSERT_EQ(after(BASE_STATE_CHANGE_PSTN_LINK_DOWN), "");
    }
}

TEST_F(MultiInterfaceCalls, UnpluggingLeavesNobodyInAConference) {
    phone.outgoing(1);
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK_AND_VOIP_TALK_HELD), "Cc Dc");
    devices.unplug(b);
    ASSERT_EQ(calls(), "Cc");
    phone.outgoing(2);
    EXPECT_EQ(calls(), "Cc Ch");
    phone.report(&ICallManager::resumeCall, 1);
    EXPECT_EQ(calls(), "Cc Ch");
}

TEST_F(MultiInterfaceCalls, HeldCallIsHeardAsSoonAsItIsResumed) {
    const auto questions = std::make_shared<std::atomic<int>>(0);
    b->onLinkAsked = [questions] { ++*questions; };
    phone.outgoing(1);
    phone.report(&ICallManager::holdCall, 1);
    ASSERT_TRUE(b->lineHeld[LINE_TYPE_VOIP]);
    *questions = 0;
    phone.report(&ICallManager::resumeCall, 1);
    EXPECT_FALSE(b->lineHeld[LINE_TYPE_VOIP]);
    EXPECT_LT(*questions, 5) << "its link opens only after that";
}

TEST_F(MultiInterfaceCalls, MobileCallFollowsItsSound) {
    after(ATD_STATE_CHANGE_MOBILE_INCOMING);
    ASSERT_TRUE(callsBecome("Mr"));
    EXPECT_EQ(after(ATD_STATE_CHANGE_MOBILE_ON_CALL), "Mc");
    b->audioLocation = AUDIO_LOCATION_HANDSET;
    forget();
    EXPECT_EQ(after(BASE_STATE_CHANGE_AUDIO_LOCATION_CHANGED), "");
    EXPECT_THAT(told(), Not(Contains(CALL_ENDED))) << "it goes on in the phone";
    EXPECT_EQ(after(ATD_STATE_CHANGE_MOBILE_OUTGOING), "");

    b->audioLocation = AUDIO_LOCATION_HEADSET;
    EXPECT_EQ(after(BASE_STATE_CHANGE_AUDIO_LOCATION_CHANGED), "Mc");
    EXPECT_EQ(after(ATD_STATE_CHANGE_MOBILE_CALL_ENDED), "");
    EXPECT_THAT(told(), Contains(CALL_ENDED));
}

TEST_F(MultiInterfaceCalls, SecondMobileCallEndsWithTheFirst) {
    after(ATD_STATE_CHANGE_MOBILE_INCOMING);
    ASSERT_TRUE(callsBecome("Mr"));
    EXPECT_EQ(after(ATD_STATE_CHANGE_MOBILE_INCOMING), "Mr") << "the base has repeated itself";
    EXPECT_EQ(after(ATD_STATE_CHANGE_MOBILE_ON_CALL), "Mc");
    after(ATD_STATE_CHANGE_MOBILE_INCOMING);
    ASSERT_TRUE(callsBecome("Mc Mr"));
    EXPECT_EQ(after(ATD_STATE_CHANGE_MOBILE_INCOMING), "Mc Mr");
    EXPECT_EQ(after(ATD_STATE_CHANGE_MOBILE_CALL_ENDED), "");
    ring(1);
}

TEST_F(MultiInterfaceCalls, SoftphoneThatGoesWhileItsCallWaitsLeavesTheBaseQuiet) {
    after(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON);
    ASSERT_TRUE(callsBecome("Dr"));
    phone.incoming(1);
    ASSERT_EQ(b->count("ring 1"), 1);
    manager->sessionRemoved(&phone.session);
    EXPECT_EQ(b->count("ring 0"), 1);
}

TEST_F(MultiInterfaceCalls, BaseThatIsLetGoDoesNotRingOnForAWaitingCall) {
    after(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON);
    ASSERT_TRUE(callsBecome("Dr"));
    phone.incoming(1);
    ASSERT_EQ(b->count("ring 1"), 1);
    manager->setCallControl(false);
    EXPECT_EQ(b->count("ring 0"), 1);
}

TEST_F(MultiInterfaceCalls, KeyLeavesTheCallOfAnotherBaseWaiting) {
    const auto other = plug(L"C", 0xAC20);
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK), "Dc");
    phone.outgoing(1);
    phone.report(&ICallManager::holdCall, 1);
    ring(2);
    other->change(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON);
    settle();
    ASSERT_EQ(calls(), "Ch Cr Dh Dw");
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK), "Ch Cr Dc Dw") << "its own held call is resumed";
    phone.report(&ICallManager::terminateCall, 2);
    EXPECT_TRUE(callsBecome("Ch Dc Dr"));
    other->change(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_OFF);
}

TEST_F(MultiInterfaceCalls, EachBaseAnswersItsOwnPhone) {
    const auto c = plug(L"C", 0xAC20);
    const std::pair<FakeHeadset&, FakeHeadset&> orders[] = {{*b, *c}, {*c, *b}};
    for (const auto& [first, second] : orders) {
        for (const auto& [pressed, other] : orders) {
            for (const bool byKey : {true, false}) {
                SCOPED_TRACE(testing::Message() << (&first == b.get()) << (&pressed == b.get()) << byKey);
                first.change(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON);
                ASSERT_TRUE(callsBecome("Dr"));
                second.change(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON);
                settle();
                if (byKey)
                    pressed.press(BASE_BUTTON_PSTN_TALK);
                else
                    pressed.press(HEADSET_BUTTON_TALK);
                settle();
                EXPECT_TRUE(pressed.lineActive[LINE_TYPE_PSTN]);
                EXPECT_FALSE(other.lineActive[LINE_TYPE_PSTN]);
                other.change(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_OFF);
                pressed.press(BASE_BUTTON_PSTN_TALK);
                settle();
                ASSERT_EQ(calls(), "");
            }
        }
    }
}

TEST_F(MultiInterfaceCalls, OnlySoftphoneCallsLeaveTheBase) {
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK), "Dc");
    phone.outgoing(1);
    forget();
    manager->setActiveDevice(L"V");
    EXPECT_THAT(b->commands(), IsSupersetOf({"link1 0", "inCall 0"}));
    EXPECT_EQ(b->count("mute 0"), 0) << "the desk phone's call stays";
    EXPECT_EQ(phone.count(DEVICE_CHANGED), 1);
    EXPECT_EQ(manager->GetCallsFromSource(LINE_TYPE_VOIP, manager->GetDeviceFromPath(L"V")).size(), 1u);
    EXPECT_EQ(manager->GetCallsFromSource(LINE_TYPE_PSTN, manager->GetDeviceFromPath(L"B")).size(), 1u);
}

TEST_F(MultiInterfaceCalls, OtherHeadsetsLeaveAPhonesCallOnItsBase) {
    const auto second = plug(L"C", 0x0C10, {FEATURE_TYPE_HID2, FEATURE_TYPE_MULTIPLE_INTERFACE_SUPPORT});
    for (const auto& base : {b, second}) {
        SCOPED_TRACE(testing::Message() << base->path);
        const auto callsOfBase = [&] {
            return manager->GetCallsFromSource(LINE_TYPE_PSTN, manager->GetDeviceFromPath(base->path)).size();
        };
        manager->setActiveDevice(L"V");
        base->change(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON);
        ASSERT_TRUE(eventuallyRings());
        press(*v, HEADSET_BUTTON_TALK);
        change(*v, HS_STATE_CHANGE_UNDOCKED);
        EXPECT_EQ(calls(), "Dr");
        EXPECT_EQ(callsOfBase(), 1u);

        base->press(BASE_BUTTON_PSTN_TALK);
        settle();
        EXPECT_EQ(calls(), "Dc") << "the ringing base's own key counts";
        press(*v, HEADSET_BUTTON_TALK);
        EXPECT_EQ(calls(), "Dc");
        EXPECT_EQ(callsOfBase(), 1u);
        manager->sessionRemoved(activeCall()->m_session.get());
    }
}

TEST_F(MultiInterfaceCalls, CallAnsweredElsewhereLeavesAPhonesCallMuted) {
    const auto second = plug(L"C", 0x0C10, {FEATURE_TYPE_HID2, FEATURE_TYPE_MULTIPLE_INTERFACE_SUPPORT});
    Softphone teams(PluginName::MicrosoftTeams, 4400, manager);
    for (const auto& base : {b, second})
        for (const BaseButton key : {BASE_BUTTON_PSTN_TALK, BASE_BUTTON_MOBILE_TALK}) {
            SCOPED_TRACE(testing::Message() << base->path << key);
            manager->setActiveDevice(base->path.c_str());
            base->press(key);
            settle();
            const Corvex::ptCall phoneCall = activeCall();
            ASSERT_TRUE(phoneCall);
            base->muted = true;
            change(*base, HS_STATE_CHANGE_MUTE_ON);
            teams.incoming(1);
            ASSERT_TRUE(eventuallyRings());
            manager->IsIdle();
            base->forget();
            press(*w, HEADSET_BUTTON_TALK);
            EXPECT_EQ(activeCall()->m_devicePath, L"W");
            EXPECT_THAT(base->commands(), Not(Contains(testing::AnyOf("mute 0", "inCall 0"))));
            teams.report(&ICallManager::terminateCall, 1);
            manager->sessionRemoved(phoneCall->m_session.get());
            base->muted = false;
            change(*base, HS_STATE_CHANGE_MUTE_OFF);
        }
}

TEST_F(MultiInterfaceCalls, AdoptsTheCallsOfABaseThatComesLate) {
    const auto late = std::make_shared<FakeHeadset>(L"C", 0xAC20);
    late->lineActive[LINE_TYPE_PSTN] = true;
    late->lineHeld[LINE_TYPE_VOIP] = true;
    plugAgain(late);
    settle();
    EXPECT_EQ(calls(), "Ch Dc");
    devices.unplug(late);
    EXPECT_EQ(calls(), "");
    EXPECT_EQ(late->objects, 0);
}

TEST_F(MultiInterfaceCalls, GreetingLeavesNothingOnABaseThatIsLetGo) {
    b->features = {FEATURE_TYPE_VOIP_TO_PSTN_MIX};
    manager->getUserPreference()->setPlayGreeting(true);
    manager->getUserPreference()->setPlayGreetingFile(L"greeting.wav");
    after(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON);
    ASSERT_TRUE(callsBecome("Dr"));
    EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK), "Dc");
    EXPECT_EQ(b->count("greeting 1"), 1);
    manager->setCallControl(false);
    EXPECT_THAT(b->commands(), IsSupersetOf({"mute 0", "greeting 0"}));
    EXPECT_EQ(b->commands().back(), "register 2") << "signed off, it takes no more commands";
}

TEST_F(MultiInterfaceCalls, GreetingSoundsOnceTheBaseIsReady) {
    constexpr auto baseIsReady = static_cast<BaseStateChange>(25);
    const TemporaryHome home;
    const SoundServer server({"module-null-sink norewinds=1 sink_name=pc",
                              "module-null-sink norewinds=1 sink_name=base sink_properties=\""
                              "device.vendor.id=047f device.product.id=ac20\""});
    const SoundRecorder recorder({"pc", "base"});
    b->features = {FEATURE_TYPE_VOIP_TO_PSTN_MIX};
    manager->getUserPreference()->setPlayGreeting(true);
    const auto answer = [&] {
        forget();
        after(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON);
        ASSERT_TRUE(callsBecome("Dr"));
        EXPECT_EQ(after(BASE_BUTTON_PSTN_TALK), "Dc");
    };
    answer();
    EXPECT_EQ(b->count("mute 1"), 0) << "there is no greeting";
    after(BASE_STATE_CHANGE_PSTN_LINK_DOWN);

    const std::wstring file = writeTone(home.path() / "greeting.wav", 60);
    manager->getUserPreference()->setPlayGreetingFile(file.c_str());
    answer();
    EXPECT_THAT(b->commands(), IsSupersetOf({"mute 1", "greeting 1"}));
    after(BASE_STATE_CHANGE_PSTN_LINK_DOWN);
    EXPECT_THAT(b->commands(), IsSupersetOf({"mute 0", "greeting 0"})) << "it never began";
    after(baseIsReady);
    std::this_thread::sleep_for(std::chrono::milliseconds(300)); // more than a greeting needs to begin
    EXPECT_EQ(recorder.heard(), "") << "the call has ended";

    answer();
    after(baseIsReady);
    EXPECT_EQ(recorder.waitFor("base"), "base");
    EXPECT_EQ(b->count("greeting 0"), 0);
    after(HS_STATE_CHANGE_MUTE_OFF);
    EXPECT_TRUE(b->waitFor("greeting 0"));
    EXPECT_EQ(b->count("mute 0"), 1);
    EXPECT_EQ(calls(), "Dc");
    after(BASE_STATE_CHANGE_PSTN_LINK_DOWN);

    answer();
    const SoundRecorder second({"base"});
    after(baseIsReady);
    EXPECT_EQ(second.waitFor("base"), "base");
    EXPECT_EQ(after(BASE_BUTTON_VOIP_TALK), "Cc Dh");
    EXPECT_TRUE(b->waitFor("greeting 0")) << "the user speaks with somebody else";
}

class BasesInRealTime : public CallManagerTest {
protected:
    BasesInRealTime() : CallManagerTest(1) {}
};

TEST_F(BasesInRealTime, OneThatRefusesItsLineHoldsUpNoCall) {
    plug(L"V", 0x0C10, {FEATURE_TYPE_CORDED});
    const auto b = plug(L"B", 0xAC20);
    Softphone phone(PluginName::Larkspur, 3600, manager);
    phone.outgoing(1);
    phone.report(&ICallManager::holdCall, 1);
    b->linkResult = DM_RESULT_FAIL;

    const auto start = std::chrono::steady_clock::now();
    const auto elapsed = [&] { return std::chrono::steady_clock::now() - start; };
    manager->setActiveDevice(L"B"); // The held call moves there, and its line is to be opened and held.
    EXPECT_LT(elapsed(), 500ms);
    phone.report(&ICallManager::resumeCall, 1);
    EXPECT_LT(elapsed(), 500ms);
}

} // namespace
