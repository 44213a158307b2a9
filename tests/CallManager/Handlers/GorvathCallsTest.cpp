// A DECT base that switches its two lines itself.
#include "tests/CallManager/CallDevicesFixture.h"

#include <gmock/gmock.h>

#include <atomic>
#include <future>
#include <memory>

using ::testing::ElementsAre;

namespace {

/// The base is the active device.
class GorvathCalls : public CallDevicesTest {
protected:
    GorvathCalls() {
        manager->setActiveDevice(L"G");
        forget();
    }
    template <typename Event>
    void after(Event event) {
        if constexpr (std::is_same_v<Event, BaseButton> || std::is_same_v<Event, HeadsetButton>)
            g->press(event);
        else
            g->change(event);
        settle();
    }
    void mix(int32_t state) {
        g->audioMixer = state;
        after(BASE_STATE_CHANGE_AUDIO_MIXER);
        g->forget();
    }

    const std::shared_ptr<FakeHeadset> g = plug(L"G", 0x0411);
};

TEST_F(GorvathCalls, TalkButtonBelongsToTheBaseOrToTheComputer) {
    // clang-format off
    const struct {
        const char* what;
        int32_t mixer; ///< two bits a line, from the lowest: computer, desk phone, third line
        bool rings, linked;
        LineType preferred;
        bool incoming; ///< the computer's call rings; otherwise it is held
        bool isComputers;
    } cases[] = {
        {"desk phone is quiet",             0b111111, false, false, LINE_TYPE_PSTN, true,  true},
        {"both ring, desk phone preferred", 0b111111, true,  false, LINE_TYPE_PSTN, true,  false},
        {"both ring, computer preferred",   0b111111, true,  false, LINE_TYPE_VOIP, true,  true},
        {"desk phone rings",                0b111111, true,  false, LINE_TYPE_VOIP, false, false},
        {"desk phone talks",                0b110011, false, true,  LINE_TYPE_VOIP, true,  false},
        {"conference",                      0b000000, false, true,  LINE_TYPE_VOIP, true,  true},
        {"desk phone muted",                0b110111, false, true,  LINE_TYPE_PSTN, true,  true},
        {"desk phone held, computer rings", 0b111111, false, true,  LINE_TYPE_PSTN, true,  true},
        {"both held, desk phone preferred", 0b111111, false, true,  LINE_TYPE_PSTN, false, false},
        {"both held, computer preferred",   0b111111, false, true,  LINE_TYPE_VOIP, false, true},
    };
    // clang-format on
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        mix(one.mixer);
        g->defaultLine = one.preferred;
        after(one.rings ? ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON
                        : ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_OFF);
        after(one.linked ? BASE_STATE_CHANGE_PSTN_LINK_ESTABLISHED : BASE_STATE_CHANGE_PSTN_LINK_DOWN);
        if (one.incoming) {
            ring(1);
        } else {
            phone.outgoing(1);
            phone.report(&ICallManager::holdCall, 1);
        }
        after(HEADSET_BUTTON_TALK);
        EXPECT_EQ(activeCall() != nullptr, one.isComputers);
        phone.report(&ICallManager::terminateCall, 1);
    }
}

/// A mute button that bounces must not delay the talk button.
TEST_F(GorvathCalls, OneAnswerServesAllMixerChangesThatCameBeforeTheQuestion) {
    std::atomic<int> questions = 0;
    std::promise<void> reported;
    const std::shared_future<void> allReported = reported.get_future().share();
    g->onMixerAsked = [&] {
        if (++questions == 1) allReported.wait();
        return questions <= 2 ? DM_RESULT_FAIL : DM_RESULT_SUCCESS;
    };
    for (int change = 0; change < 20; ++change)
        g->change(BASE_STATE_CHANGE_AUDIO_MIXER);
    reported.set_value();
    settle();
    EXPECT_EQ(questions, 3) << "two of them are refused, and the second may already follow the last change";
    g->onMixerAsked = {};
}

TEST_F(GorvathCalls, KeysOfTheLines) {
    ring(1);
    after(BASE_BUTTON_VOIP_TALK);
    ASSERT_TRUE(activeCall());
    after(BASE_BUTTON_PSTN_TALK);
    EXPECT_EQ(manager->HoldQueueCount(), 1);
    after(BASE_BUTTON_PSTN_TALK_AND_VOIP_TALK_HELD);
    EXPECT_EQ(manager->HoldQueueCount(), 0);

    Corvex::CallID id(1);
    manager->setAudioRoute(&phone.session, &id, ToSpeaker);
    after(BASE_BUTTON_VOIP_TALK);
    EXPECT_EQ(phone.count(TRANSFER_TO_HEADSET), 1);
    mix(0b111101);
    after(BASE_BUTTON_VOIP_TALK);
    EXPECT_TRUE(activeCall()) << "the key unmutes";
    mix(0b111100);
    after(BASE_BUTTON_VOIP_TALK);
    EXPECT_FALSE(activeCall());

    g->forget();
    after(BASE_BUTTON_VOIP_TALK);
    EXPECT_THAT(g->commands(), ElementsAre("inCall 0", "audio 0")) << "no call: only the link closes";
}

TEST_F(GorvathCalls, SoftphonesHoldIsShownOnTheBase) {
    phone.outgoing(1);
    mix(0b111100);
    phone.report(&ICallManager::holdCall, 1);
    EXPECT_EQ(g->count("mixer 63"), 1);
    phone.report(&ICallManager::resumeCall, 1);

    Corvex::CallID id(1);
    id.setConferenceID(1043198);
    manager->setConferenceId(&phone.session, &id);
    mix(0b111100);
    phone.report(&ICallManager::holdCall, 1);
    EXPECT_EQ(g->count("mixer 63"), 0) << "held inside the softphone only";
}

TEST_F(GorvathCalls, HeldCallThatEndsWhileAnotherRingsLeavesTheActiveOneAudible) {
    phone.outgoing(1);
    phone.outgoing(2);
    ring(3);
    phone.report(&ICallManager::terminateCall, 1);
    EXPECT_TRUE(g->audioOn);
    phone.report(&ICallManager::terminateCall, 2);
    EXPECT_FALSE(g->audioOn);
}

TEST_F(GorvathCalls, CallAnsweredElsewhereLeavesTheDeskPhonesCallAlone) {
    Softphone teams(PluginName::MicrosoftTeams, 4400, manager);
    for (const bool linked : {true, false}) {
        after(linked ? BASE_STATE_CHANGE_PSTN_LINK_ESTABLISHED : BASE_STATE_CHANGE_PSTN_LINK_DOWN);
        teams.incoming(1);
        ASSERT_TRUE(eventuallyRings());
        g->forget();
        press(*w, HEADSET_BUTTON_TALK);
        EXPECT_EQ(g->count("mute 0"), 0);
        for (const char* const command : {"inCall 0", "audio 0"})
            EXPECT_EQ(g->count(command), linked ? 0 : 1) << command;
        teams.report(&ICallManager::terminateCall, 1);
    }
}

TEST_F(GorvathCalls, DeskPhoneAndCradle) {
    after(BASE_STATE_CHANGE_PSTN_LINK_ESTABLISHED);
    after(BASE_STATE_CHANGE_PSTN_LINK_DOWN);
    EXPECT_THAT(told(), ElementsAre(CALL_IN_PROGRESS, CALL_ENDED, CALL_IDLE));
    EXPECT_EQ(option(listener.last(CALL_ENDED), "LineType"), "LINE_TYPE_PSTN");

    ring(1);
    after(HS_STATE_CHANGE_UNDOCKED);
    EXPECT_TRUE(activeCall());
    EXPECT_EQ(listener.count(UNDOCKED), 1);
    after(HS_STATE_CHANGE_DOCKED);
    EXPECT_FALSE(activeCall());
    EXPECT_EQ(listener.count(DOCKED), 1);
}

} // namespace
