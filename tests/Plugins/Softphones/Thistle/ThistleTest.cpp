// labels: threads
// The host's half of the Jabber link, between the real framework and a process named "Jabber".
#include "Api/Calls/Contact.h"
#include "Api/Calls/IUserPreference.h"
#include "Base/TypeConverter.h"
#include "tests/Plugins/Softphones/JabberEnd.h"
#include "tests/Support/Namespaces.h"
#include "tests/Support/PluginHost.h"
#include "tests/Support/StandIn.h"

#include <gtest/gtest.h>

#include <string>

using namespace Jabber;
using enum JabberCallState;

namespace {

class Thistle : public ::testing::Test {
protected:
    CallStateEventArgs event(eCallState state, int32_t callId) const {
        CallStateEventArgs args{.callState = state, .callId = callId};
        path.copy(args.devicePath, path.size());
        return args;
    }
    void makeDefault(int32_t pluginId) {
        IUserPreference* preference = nullptr;
        host.sessions->getUserPreference(&preference);
        preference->setDefaultSoftphone(pluginId);
    }

    const bool isApart = continueAmongOwnProcesses(); // from a Jabber that really runs
    PluginHost host{THISTLE, L"CThistle"};
    const std::wstring path = host.headsetPath();
};

TEST_F(Thistle, CountsOneOfItsTwoPlugins) {
    EXPECT_EQ(host.pluginCount(), 1);
    EXPECT_EQ(host.properties(1).id, 3900);
    EXPECT_STREQ(host.properties(1).className, L"CCorvexVXME");
    for (const int32_t index : {0, 2, -1})
        EXPECT_STREQ(host.properties(index).name, L"Cisco Jabber");
}

TEST_F(Thistle, TheHeadsetAnswersAndEndsJabbersCalls) {
    StandIn jabber(VIRTUAL_JABBER, {"--log"});
    ASSERT_TRUE(host.statesComeTo("12")) << host.states();
    for (int times = 0; times < 2; ++times)
        jabber.type("id 7\nring Änne 5551234");
    ASSERT_TRUE(host.headsetComesTo(CallHeadset::Ring));
    ASSERT_TRUE(host.calls.waitFor(CALL_RINGING));
    EXPECT_STREQ(host.calls.last(CALL_RINGING).contactName, L"Änne");
    EXPECT_EQ(option(host.calls.last(CALL_RINGING), Corvex::Options::CONTACT_PHONE), "5551234");

    host.headset.talk();
    ASSERT_TRUE(jabber.says("answers the call [" + utf8(path) + "]")) << jabber.output();
    ASSERT_TRUE(eventually([&] { return host.logged("Answerd call; signal from Jabber 17") == 1; }));
    CallStateEventArgs keys = event(DTMF_KEY, 7);
    setEventArgsOption(keys, 0, Corvex::Options::DTMF_KEY, "12#");
    host.command(keys);
    ASSERT_TRUE(jabber.says("sends the key #"));
    EXPECT_EQ(jabber.count("sends the key"), 3);
    EXPECT_EQ(jabber.count("12#") + host.logged("12#"), 0);
    EXPECT_EQ(jabber.count("answers the call"), 1);
    EXPECT_EQ(host.logged("Incoming call from Jabber - Contact Name: Änne"), 1);
    EXPECT_EQ(host.sessionsInt->numOfCallsActive(), 1);

    host.headset.talk();
    EXPECT_TRUE(jabber.says("ends the call"));
    ASSERT_TRUE(host.calls.waitFor(CALL_ENDED));

    jabber.type("dial 42");
    ASSERT_TRUE(eventually([&] { return host.sessionsInt->numOfCallsActive() == 1; }));
    jabber.kill();
    ASSERT_TRUE(host.statesComeTo("125"));
    EXPECT_EQ(host.sessionsInt->numOfCallsActive(), 0);
    Corvex::Contact contact;
    EXPECT_EQ(host.sessionsInt->MakeCall(3100, &contact), SM_RESULT_NOT_FOUND);
}

TEST_F(Thistle, MutesJabberWhenTheHeadsetIsStillMuted) {
    StandIn jabber(VIRTUAL_JABBER);
    ASSERT_TRUE(host.statesComeTo("12"));
    jabber.type("ring Ann 1\nanswer\nmute\nend");
    ASSERT_TRUE(host.calls.waitFor(CALL_ENDED));
    ASSERT_TRUE(host.headset.isMuted());

    jabber.type("ring Bo 2");
    ASSERT_TRUE(host.headsetComesTo(CallHeadset::Ring));
    host.headset.talk();
    EXPECT_TRUE(jabber.says("mutes"));
    EXPECT_TRUE(host.headset.isMuted());
}

TEST_F(Thistle, TakesOverTheCallThatJabberHadBefore) {
    StandIn jabber(VIRTUAL_JABBER);
    ASSERT_TRUE(jabber.says("is loaded"));
    jabber.type("dial 42\nanswer");
    EXPECT_TRUE(eventually([&] { return host.sessionsInt->numOfCallsActive() == 1; }));
    host.headset.talk();
    EXPECT_TRUE(jabber.says("ends the call"));
    ASSERT_TRUE(host.calls.waitFor(CALL_ENDED));
    EXPECT_EQ(option(host.calls.last(CALL_ENDED), Corvex::Options::CONTACT_PHONE), "42");
}

TEST_F(Thistle, TakesOverTheCallThatRangBeforeAndIsAnsweredInJabber) {
    StandIn jabber(VIRTUAL_JABBER);
    ASSERT_TRUE(jabber.says("is loaded"));
    jabber.type("ring Ann 42");
    ASSERT_TRUE(host.statesComeTo("12"));
    jabber.type("answer");
    EXPECT_TRUE(eventually([&] { return host.sessionsInt->numOfCallsActive() == 1; }));
    host.headset.talk();
    EXPECT_TRUE(jabber.says("ends the call"));
    ASSERT_TRUE(host.calls.waitFor(CALL_ENDED));
    EXPECT_EQ(option(host.calls.last(CALL_ENDED), Corvex::Options::CONTACT_PHONE), "42");
}

TEST_F(Thistle, PassesCommandsAndNoticesToJabber) {
    JabberEnd jabber(MacCommonPipe::kJabberEnd); // first, so that the stand-in only lends its name
    StandIn process(VIRTUAL_JABBER);
    ASSERT_TRUE(host.statesComeTo("12"));
    // Jabber answers this with the calls that it already has.
    EXPECT_EQ(jabber.next(), (Message{.messageType = MessageType::DeviceMessage, .devicePath = path}));
    // clang-format off
    const std::pair<eCallState, JabberCallState> commands[] = {
        {ACCEPT_CALL, AcceptCall}, {TERMINATE_CALL, TerminateCall}, {HOLD_CALL, HoldCall}, {RESUME_CALL, ResumeCall},
        {CALL_ENDED, CallEnded}, {MUTEON, MuteOn}, {MUTEOFF, MuteOff}, {CALL_IDLE, CallIdle}, {REJECT_CALL, RejectCall},
    };
    const std::pair<eCallState, JabberCallState> hooks[] = {
        {TALK_PRESS, Hook}, {IDLE_AUDIO_ON, HookIdle}, {DOCKED, HookDocked}, {UNDOCKED, HookUndocked}, {BASE_EVENT, BaseEvent},
    };
    // clang-format on
    host.command(event(CALL_RINGING, 9));
    EXPECT_FALSE(host.command({.callState = HOLD_CALL, .callId = 9}))
        << "Jabber ignores it without a headset";
    for (const auto& [state, sent] : commands) {
        host.command(event(state, 9));
        EXPECT_EQ(jabber.next(), (Message{.callState = sent, .callId = 9, .devicePath = path})) << state;
    }

    makeDefault(4300);
    host.notice(event(DOCKED, 9));
    host.notice(event(DEVICE_CHANGED, 9));
    EXPECT_EQ(jabber.next(), (Message{.callState = DeviceChanged,
                                      .callId = -1,
                                      .devicePath = path,
                                      .optionName = "deviceName",
                                      .optionValue = "Virtual headset"}));
    makeDefault(3100);
    for (const auto& [state, sent] : hooks) {
        host.notice(event(state, 9));
        EXPECT_EQ(jabber.next(), (Message{.callState = sent, .callId = -1, .devicePath = path})) << state;
    }

    Corvex::Contact contact;
    contact.setID(5);
    contact.setPhone(L"555");
    host.sessionsInt->MakeCall(3100, &contact);
    EXPECT_EQ(jabber.next(),
              (Message{.messageType = MessageType::DialMessage, .callId = 5, .phoneNumber = L"555"}));
}

TEST_F(Thistle, LetsJabberAskForTheDeviceAndChooseIt) {
    JabberEnd jabber(MacCommonPipe::kJabberEnd);
    StandIn process(VIRTUAL_JABBER);
    CallHeadset other(0x0C11);
    ASSERT_TRUE(host.statesComeTo("12"));
    jabber.next(); // the device is told at once
    jabber.pipe.Send(
        {.messageType = MessageType::DeviceMessage, .deviceState = DeviceState::ActiveDeviceQuery});
    EXPECT_EQ(jabber.next(), (Message{.messageType = MessageType::DeviceMessage, .devicePath = path}));

    other.plug();
    ASSERT_TRUE(eventually([&] { return other.has(CallHeadset::SignedOn); }));
    for (const auto& [product, text] : {std::pair{0x0C11u, L"pid_0c11"}, {0x0C10u, L"pid_0c10"}}) {
        jabber.pipe.Send({.messageType = MessageType::DeviceMessage,
                          .deviceState = DeviceState::ActiveDeviceSet,
                          .deviceIndex = product});
        EXPECT_TRUE(
            eventually([&, text = text] { return host.headsetPath().find(text) != std::wstring::npos; }));
    }
}

} // namespace
