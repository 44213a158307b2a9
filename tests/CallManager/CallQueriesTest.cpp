#include "tests/CallManager/CallManagerFixture.h"

#include "CallManager/Handlers/CallHandler.h"
#include "tests/Support/LogCapture.h"

#include <gmock/gmock.h>

#include <chrono>
#include <memory>
#include <string>
#include <vector>

using namespace Corvex;
using namespace std::chrono_literals;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

namespace {

class CallQueries : public CallManagerTest {
protected:
    ~CallQueries() override {
        manager->Exit();
        manager = nullptr;
    }
    /// The call with this softphone id; null when there is none.
    ptCall callOf(int32_t id) {
        for (const ptCall& call : manager->GetCallsFromSource(LINE_TYPE_VOIP, nullptr))
            if (manager->GetSoftphoneCallId(&phone.session, call->m_callId->getID()) == id) return call;
        return nullptr;
    }

    std::shared_ptr<FakeHeadset> headset = plug(L"V");
    DeviceInfo* device = manager->GetDeviceFromPath(L"V");
    Softphone phone{L"Zoom", 4300, manager};
};

TEST_F(CallQueries, findHeldAndWaitingCalls) {
    for (const int32_t id : {1, 2, 3})
        phone.outgoing(id); // each holds the one before
    EXPECT_EQ(callOf(2), manager->GetHeldCall(LINE_TYPE_VOIP, device)) << "the newest";
    EXPECT_EQ(callOf(1), manager->PeekHeldCall()) << "the oldest";
    phone.report(&ICallManager::terminateCall, 2);
    EXPECT_EQ(callOf(1), manager->GetHeldCall(LINE_TYPE_VOIP, device));
    EXPECT_FALSE(manager->GetHeldCall(LINE_TYPE_MOBILE, device));
    EXPECT_FALSE(manager->SetActiveCall(callOf(1)));
    EXPECT_EQ(callOf(3), manager->TestAndGetActiveCall());

    phone.incoming(4);
    ASSERT_TRUE(phone.waitFor(CALL_RINGING));
    phone.incoming(5);
    phone.incoming(6);
    EXPECT_FALSE(manager->GetWaitRinging(LINE_TYPE_MOBILE));
    EXPECT_EQ(callOf(6), manager->GetWaitRinging(LINE_TYPE_VOIP));
    phone.report(&ICallManager::terminateCall, 5);
    EXPECT_EQ(callOf(6), manager->GetWaitRinging(LINE_TYPE_VOIP));
    phone.report(&ICallManager::terminateCall, 4);
    EXPECT_TRUE(phone.waitFor(CALL_RINGING, 2)) << "a call that was only asked for rings all the same";
}

TEST_F(CallQueries, endOnlyWhatRings) {
    CallID one(1), two(2);
    phone.incoming(1);
    ASSERT_TRUE(phone.waitFor(CALL_RINGING));
    phone.outgoing(2);
    EXPECT_FALSE(manager->terminateRingingCall(&phone.session, &two));
    EXPECT_FALSE(manager->terminateRingingCall(&phone.session, nullptr));
    EXPECT_TRUE(manager->terminateRingingCall(&phone.session, &one));
    EXPECT_FALSE(manager->terminateRingingCall(&phone.session, &one));
    EXPECT_FALSE(manager->IsLastCall(LINE_TYPE_VOIP));
    EXPECT_TRUE(manager->IsLastCall(LINE_TYPE_PSTN));

    listener.forget();
    manager->removeSpecialCall(callOf(2));
    EXPECT_TRUE(listener.events().empty());
    EXPECT_TRUE(manager->IsIdle());
}

TEST_F(CallQueries, snapshotHidesPlaceholders) {
    phone.outgoing(1);
    phone.outgoing(2);
    const ptCall held = callOf(1), active = callOf(2);
    ICallManagerState* state = manager->getState();
    EXPECT_TRUE(state->HasActiveCall());
    EXPECT_EQ(1, state->numberOfCallsOnHold());
    ICallInfo* info = nullptr;
    ASSERT_TRUE(state->getCallById(active->m_callId->getID(), &info));
    EXPECT_TRUE(info->isActive());
    EXPECT_FALSE(dynamic_cast<ICallInfoExt&>(*info).isIncoming());
    char guid[37];
    EXPECT_FALSE(info->getSessionId(guid, 36));
    EXPECT_TRUE(info->getSessionId(guid, 37));
    EXPECT_EQ(phone.session.getGuidString(), guid);
    wchar_t source[3];
    EXPECT_TRUE(info->getSource(source, 3));
    EXPECT_STREQ(L"Zo", source);
    EXPECT_FALSE(state->getCallById(-5, &info));
    state->Release();

    active->m_dummy = true;
    EXPECT_EQ(std::pair(0, 1), calls());
    active->m_dummy = false;
    for (const ptCall& call : {held, active})
        call->m_callId->setInConference(true);
    EXPECT_EQ(std::pair(2, 2), calls()) << "one conference";
    held->m_callId->setConferenceID(7);
    EXPECT_EQ(std::pair(1, 2), calls());
}

/// A wireless device needs a second after its arrival or its last switch.
TEST_F(CallQueries, audioIsNotSwitchedTooEarly) {
    const auto expectSwitchAtOnce = [this] {
        const LogCapture log(LogLevelInfo);
        manager->MonoOnOff(device, true);
        EXPECT_THAT(log.messages(), Contains("Setting audio: MonoOn"));
        EXPECT_THAT(log.messages(), Not(Contains(HasSubstr("Sleeping for"))));
    };
    Platform::sleepFor(2s);
    const Platform::TimePoint start = Platform::now();
    expectSwitchAtOnce();
    EXPECT_FALSE(device->m_audioOff);
    manager->MonoOnOff(device, false);
    EXPECT_GT(Platform::now() - start, 990ms);
    EXPECT_TRUE(device->m_audioOff);
    headset->features = {FEATURE_TYPE_CORDED};
    expectSwitchAtOnce();
    EXPECT_THAT(headset->commands(), ::testing::IsSupersetOf({"audio 1", "audio 0"}));
}

TEST_F(CallQueries, defaultSoftphoneIsShown) {
    const auto display = plug(L"D", 0x0C20, {FEATURE_TYPE_DISPLAY_DEVICE});
    devices.unplug(headset);
    display->forget();
    manager->getUserPreference()->setDefaultSoftphone(3100);
    manager->getUserPreference()->setDefaultSoftphone(3100);
    manager->getUserPreference()->setDefaultSoftphone(4300);
    EXPECT_THAT(display->commands(), ElementsAre("presence 14 6", "presence 14 6", "presence 22 6"));
}

TEST_F(CallQueries, handedOutPreferenceTextsStayAlive) {
    IUserPreference& preference = *manager->getUserPreference();
    const wchar_t* const first = preference.getMediaPlayerActionIncomingCall();
    EXPECT_STREQ(L"Pause", first);
    preference.setMediaPlayerActionIncomingCall(L"Stop");
    EXPECT_STREQ(L"Pause", first);
    EXPECT_STREQ(L"Stop", preference.getMediaPlayerActionIncomingCall());
    preference.setMediaPlayerActionIncomingCall(L"Pause");
    EXPECT_EQ(first, preference.getMediaPlayerActionIncomingCall()) << "switching to and fro takes no memory";
    EXPECT_STREQ(L"Play", preference.mediaPlayerActionCallEnded());
    EXPECT_TRUE(preference.getSmartHold() && preference.getSmartLock() && preference.getEnableMeadowsong());
    preference.setDefaultSoftphone(4300);
    preference.setDefaultSoftphone(0);
    EXPECT_EQ(4300, preference.getDefaultSoftphone()) << "0 is ignored";
}

TEST_F(CallQueries, handlersShowTheVoipLine) {
    struct Case {
        const char* name;
        bool secondGeneration, multiInterface;
        std::vector<std::string> connected, held, resumed, ended;
    };
    const Case cases[] = {
        {"first generation", false, false, {}, {"hold1 1", "link1 0"}, {"hold1 0", "link1 1"}, {}},
        {"second",
         true,
         false,
         {"link1 1"},
         {"link1 0", "hold1 1", "link1 0"},
         {"hold1 0", "link1 1", "link1 1"},
         {"link1 0", "link1 0"}},
        {"second, several lines", true, true, {}, {"hold1 1", "link1 0"}, {"hold1 0", "link1 1"}, {}},
    };
    const auto lineCommands = [this] {
        std::vector<std::string> commands;
        for (const std::string& command : headset->commands())
            if (command.starts_with("link") || command.starts_with("hold")) commands.push_back(command);
        headset->forget();
        return commands;
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        device->m_isHid2 = test.secondGeneration;
        device->m_isMultiInterface = test.multiInterface;
        device->m_isGorvath = true; // The call manager leaves its lines to the handler.
        if (test.secondGeneration)
            device->m_callHandler = std::make_shared<HID20CallHandler>(manager, device);
        phone.outgoing(1);
        EXPECT_EQ(test.connected, lineCommands());
        phone.report(&ICallManager::holdCall, 1);
        EXPECT_EQ(test.held, lineCommands());
        phone.report(&ICallManager::resumeCall, 1);
        EXPECT_EQ(test.resumed, lineCommands());
        phone.report(&ICallManager::terminateCall, 1);
        EXPECT_EQ(test.ended, lineCommands());
    }
}

/// With only held calls left the device shows that.
TEST_F(CallQueries, lastActiveCallLeavesTheDeviceOnHold) {
    phone.outgoing(1);
    phone.outgoing(2);
    headset->forget();
    phone.report(&ICallManager::terminateCall, 2);
    EXPECT_EQ(1, headset->count("hold1 1"));
    EXPECT_EQ(1, headset->count("link1 0"));
    EXPECT_EQ(0, headset->count("inCall 0"));
}

} // namespace
