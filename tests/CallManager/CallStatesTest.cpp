// labels: threads
#include "tests/CallManager/CallManagerFixture.h"

#include "Api/Sessions/SoftphoneTable.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <thread>
#include <vector>

using Corvex::ptCall;
using ::testing::ElementsAre;
using ::testing::ElementsAreArray;

namespace {

class CallStates : public CallManagerTest {
protected:
    std::shared_ptr<FakeHeadset> headset = plug(L"V");
    Softphone phone{L"Avaya Equinox", 3600, manager};

    void ringing(Softphone& softphone, int32_t id, int times = 1) {
        ASSERT_EQ(CM_RESULT_SUCCESS, softphone.incoming(id));
        ASSERT_TRUE(softphone.waitFor(CALL_RINGING, times));
        ASSERT_TRUE(headset->waitFor("ring 1"));
    }
    ~CallStates() override {
        // The softphone ends before the call manager does.
        manager->Exit();
        manager = nullptr;
    }
};

TEST_F(CallStates, ringsAndIsAnsweredAtTheHeadset) {
    ringing(phone, 42);
    EXPECT_EQ(42, phone.last(CALL_RINGING).callId);
    const CallStateEventArgs told = listener.last(CALL_RINGING);
    EXPECT_GT(told.callId, 0);
    EXPECT_EQ("Inbound", option(told, Corvex::Options::DIRECTION));
    EXPECT_STREQ(L"V", told.devicePath);
    EXPECT_EQ(std::pair(0, 1), calls());

    headset->press(HEADSET_BUTTON_TALK);
    ASSERT_TRUE(listener.waitFor(CALL_IN_PROGRESS));
    EXPECT_THAT(phone.states(), ElementsAre(CALL_RINGING, DEVICE_CHANGED, ACCEPT_CALL, CALL_IN_PROGRESS));
    EXPECT_EQ(ACTION_SOURCE_TALK_BUTTON, phone.last(ACCEPT_CALL).actionSource);
    EXPECT_EQ(std::pair(1, 1), calls());
    const auto commands = headset->commands();
    const auto at = [&](const char* command) { return std::ranges::find(commands, command); };
    EXPECT_LT(at("ring 1"), at("ring 0"));
    EXPECT_LT(at("ring 0"), at("inCall 1"));
    EXPECT_LT(at("inCall 1"), at("audio 1"));
}

TEST_F(CallStates, endsUnansweredWithoutAskingTheSoftphone) {
    ringing(phone, 42);
    phone.forget();
    listener.forget();
    EXPECT_EQ(CM_RESULT_SUCCESS, phone.report(&ICallManager::terminateCall, 42));

    EXPECT_THAT(phone.states(), ElementsAre(CALL_ENDED, CALL_IDLE));
    EXPECT_THAT(listener.states(), ElementsAre(CALL_ENDED, CALL_IDLE));
    const CallStateEventArgs ended = listener.last(CALL_ENDED);
    EXPECT_EQ("0", option(ended, Corvex::Options::DURATION));
    EXPECT_EQ(6, ended.optionCount);
    EXPECT_EQ(1, headset->count("ring 0"));
    EXPECT_EQ(0, headset->count("audio 1"));
    EXPECT_EQ(std::pair(0, 0), calls());
}

/// What each report does to a call in each state; "-" leaves it alone.
TEST_F(CallStates, softphoneReports) {
    using Report = CMResult (ICallManager::*)(ISession*, ICall*);
    constexpr Report answered = &ICallManager::answeredCall, hold = &ICallManager::holdCall,
                     resume = &ICallManager::resumeCall, end = &ICallManager::terminateCall,
                     failed = &ICallManager::eventActionFailed;
    struct Case {
        const char* name;
        std::vector<Report> reports;
        std::vector<eCallState> told; ///< to the session, after CALL_RINGING
        std::pair<int, int> calls;    ///< active and all
    };
    const std::vector<Case> cases = {
        {"answered", {answered}, {CALL_IN_PROGRESS}, {1, 1}},
        {"answered twice", {answered, answered}, {CALL_IN_PROGRESS}, {1, 1}},
        {"hold while ringing", {hold}, {}, {0, 1}},
        {"resume while ringing answers", {resume}, {CALL_IN_PROGRESS}, {1, 1}},
        {"hold", {answered, hold}, {CALL_IN_PROGRESS}, {0, 1}},
        {"hold and resume", {answered, hold, resume}, {CALL_IN_PROGRESS, CALL_IN_PROGRESS}, {1, 1}},
        {"held call ends", {answered, hold, end}, {CALL_IN_PROGRESS, CALL_ENDED, CALL_IDLE}, {0, 0}},
        {"undone hold", {answered, hold, failed}, {CALL_IN_PROGRESS, RESUME_CALL, CALL_IN_PROGRESS}, {1, 1}},
        {"nothing to undo", {answered, failed}, {CALL_IN_PROGRESS}, {1, 1}},
    };
    int32_t id = 0;
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        headset->forget();
        phone.forget();
        ringing(phone, ++id);
        phone.forget();
        for (const Report report : test.reports)
            EXPECT_EQ(CM_RESULT_SUCCESS, phone.report(report, id));
        EXPECT_THAT(phone.states(), ElementsAreArray(test.told));
        EXPECT_EQ(test.calls, calls());
        EXPECT_EQ(CM_RESULT_SUCCESS, phone.report(end, id));
        EXPECT_EQ(std::pair(0, 0), calls());
    }
}

TEST_F(CallStates, onlyOneCallRingsAtATime) {
    ringing(phone, 1);
    EXPECT_EQ(CM_RESULT_SUCCESS, phone.incoming(2));
    Platform::sleepFor(std::chrono::seconds(2));
    EXPECT_EQ(1, phone.count(CALL_RINGING));

    // Reported again while it rings, the first must still ring, and the second comes up once it has ended.
    headset->forget();
    EXPECT_EQ(CM_RESULT_SUCCESS, phone.incoming(1));
    ASSERT_TRUE(phone.waitFor(CALL_RINGING, 2));
    ASSERT_TRUE(headset->waitFor("ring 1"));
    phone.report(&ICallManager::terminateCall, phone.last(CALL_RINGING).callId);
    ASSERT_TRUE(phone.waitFor(CALL_RINGING, 3));
    EXPECT_EQ(std::pair(0, 1), calls());
}

/// A waiting call answered in the softphone sends the ringing one back to wait, once.
TEST_F(CallStates, waitingCallIsAnswered) {
    ringing(phone, 1);
    phone.incoming(2);
    headset->forget();
    EXPECT_EQ(CM_RESULT_SUCCESS, phone.report(&ICallManager::answeredCall, 2));
    EXPECT_EQ(2, phone.last(CALL_IN_PROGRESS).callId);
    ASSERT_TRUE(phone.waitFor(CALL_RINGING, 2));
    EXPECT_EQ(1, phone.last(CALL_RINGING).callId);
    ASSERT_TRUE(headset->waitFor("ring 1"));
    phone.report(&ICallManager::terminateCall, 1);
    Platform::sleepFor(std::chrono::seconds(2));
    EXPECT_EQ(2, phone.count(CALL_RINGING));
    EXPECT_EQ(std::pair(1, 1), calls());
}

TEST_F(CallStates, refusedRequestsLeaveTheCallWhereItWas) {
    phone.outgoing(1);
    Corvex::CallID id(1);
    const ptCall call = manager->GetCallFromSource(LINE_TYPE_VOIP, manager->GetDeviceFromPath(L"V"));
    ASSERT_TRUE(call);

    phone.refused = {HOLD_CALL};
    EXPECT_FALSE(manager->holdCall(call));
    EXPECT_EQ(INTERNAL_CALL_STATE_CONNECTED, call->m_state);
    EXPECT_EQ(0, manager->HoldQueueCount());

    phone.refused = {RESUME_CALL};
    EXPECT_TRUE(manager->holdCall(call));
    const ptCall taken = manager->TakeHeldCall(); // as a button does
    EXPECT_TRUE(taken);
    EXPECT_FALSE(manager->resumeCall(taken));
    EXPECT_EQ(INTERNAL_CALL_STATE_HOLD, call->m_state);
    EXPECT_EQ(1, manager->HoldQueueCount()) << "the headset must still reach it";

    phone.refused = {};
    EXPECT_TRUE(manager->resumeCall(call));
    EXPECT_EQ(0, manager->HoldQueueCount());
}

TEST_F(CallStates, refusedAnswerRingsAgain) {
    phone.refused = {ACCEPT_CALL};
    ringing(phone, 1);
    headset->press(HEADSET_BUTTON_TALK);
    ASSERT_TRUE(phone.waitFor(ACCEPT_CALL));
    ASSERT_TRUE(phone.waitFor(CALL_RINGING, 2));
    EXPECT_EQ(std::pair(0, 1), calls());
    EXPECT_FALSE(manager->answerCall(manager->GetRingingCall())); // as a conference does
    EXPECT_TRUE(phone.waitFor(CALL_RINGING, 3));
}

/// The caller hangs up just when the headset's button is pressed.
TEST_F(CallStates, softphoneEndsTheCallWhenItIsAsked) {
    class Ending : public Softphone {
    public:
        using Softphone::Softphone;
        eCallState endsAt = UNKNOWN;
        bool OnCallStateChanged(const CallStateEventArgs& args) override {
            if (args.callState == endsAt) report(&ICallManager::terminateCall, args.callId);
            return Softphone::OnCallStateChanged(args);
        }
    } other(PluginName::Zoom, 4300, manager);

    for (const eCallState request : {ACCEPT_CALL, HOLD_CALL, RESUME_CALL}) {
        for (const bool refused : {false, true}) {
            SCOPED_TRACE(CallState2String(request) + (refused ? " refused" : ""));
            other.endsAt = request;
            other.refused.clear();
            if (refused) other.refused = {request};
            other.forget();
            ringing(other, 1);
            EXPECT_EQ(std::pair(0, 1), calls());            // waits for the ringing thread, too
            const ptCall call = manager->TakeRingingCall(); // as a button does
            EXPECT_EQ(manager->answerCall(call), request != ACCEPT_CALL);
            EXPECT_EQ(manager->holdCall(call), request != HOLD_CALL);
            EXPECT_EQ(manager->resumeCall(call), request != RESUME_CALL);
            EXPECT_EQ(std::pair(0, 0), calls());
            EXPECT_TRUE(manager->IsIdle());
            EXPECT_FALSE(headset->audioOn);
        }
    }
}

/// The softphone never told the end of the first call.
TEST_F(CallStates, idComesUpAgain) {
    phone.outgoing(1);
    phone.incoming(1);
    ASSERT_TRUE(phone.waitFor(CALL_RINGING));
    EXPECT_EQ(std::pair(0, 1), calls());
    phone.report(&ICallManager::terminateCall, 1);
    EXPECT_EQ(2, listener.count(CALL_ENDED));
    EXPECT_FALSE(headset->audioOn);
}

TEST_F(CallStates, waitsForADevice) {
    devices.unplug(headset);
    phone.incoming(1);
    Platform::sleepFor(std::chrono::seconds(5));
    EXPECT_EQ(0, phone.count(CALL_RINGING));
    phone.incoming(1); // told again
    const auto other = plug(L"W");
    EXPECT_TRUE(phone.waitFor(CALL_RINGING));
    EXPECT_TRUE(other->waitFor("ring 1"));
    EXPECT_FALSE(manager->GetWaitRinging(LINE_TYPE_VOIP));
    EXPECT_STREQ(L"W", phone.last(CALL_RINGING).devicePath);
    phone.report(&ICallManager::terminateCall, 1);
    EXPECT_FALSE(other->audioOn) << "a missed call leaves no open microphone";
}

TEST_F(CallStates, exitsWhileCallsWaitForADevice) {
    devices.unplug(headset);
    phone.incoming(1);
    phone.incoming(2);
    Platform::sleepFor(std::chrono::seconds(1));
    const auto start = std::chrono::steady_clock::now();
    manager->Exit();
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    manager = new Corvex::CallManager(nullptr, nullptr, nullptr);
}

TEST_F(CallStates, insertedCallIsInProgress) {
    Corvex::CallID id(5);
    EXPECT_EQ(CM_RESULT_SUCCESS, manager->insertCall(&phone.session, &id, nullptr));
    EXPECT_EQ(std::pair(1, 1), calls());
    EXPECT_TRUE(phone.states().empty() || phone.states() == std::vector{DEVICE_CHANGED});
    phone.forget();
    EXPECT_EQ(CM_RESULT_SUCCESS, phone.report(&ICallManager::holdCall, 5));
    EXPECT_EQ(1, manager->HoldQueueCount());
    EXPECT_EQ(CM_RESULT_SUCCESS, phone.report(&ICallManager::resumeCall, 5));
    EXPECT_THAT(phone.states(), ElementsAre(CALL_IN_PROGRESS));
}

TEST_F(CallStates, conferencePartnersFollow) {
    phone.outgoing(1);
    phone.outgoing(2); // holds the first
    Corvex::DeviceInfo* const device = manager->GetDeviceFromPath(L"V");
    const ptCall first = manager->GetHeldCall(LINE_TYPE_VOIP, device);
    const ptCall second = manager->TestAndGetActiveCall();
    ASSERT_TRUE(first && second && first != second);

    manager->ConferenceIn(first, second, device);
    EXPECT_EQ(std::pair(2, 2), calls());
    EXPECT_EQ(0, manager->HoldQueueCount());
    EXPECT_EQ(171, first->m_callId->getConferenceID());
    manager->holdCall(second);
    EXPECT_EQ(2, manager->HoldQueueCount());
    manager->resumeCall(first);
    EXPECT_EQ(0, manager->HoldQueueCount());

    phone.report(&ICallManager::terminateCall, 1);
    EXPECT_TRUE(first->GetConferenceCalls().empty());
    EXPECT_TRUE(second->GetConferenceCalls().empty()) << "an ended call must not be acted on later";
    EXPECT_EQ(std::pair(1, 1), calls());
}

TEST_F(CallStates, theWholeConferenceOfASoftphoneIsResumedAndEnded) {
    Corvex::CallID joined[] = {Corvex::CallID(1), Corvex::CallID(2), Corvex::CallID(3)};
    phone.outgoing(9);
    phone.report(&ICallManager::holdCall, 9); // It is not in the conference.
    for (Corvex::CallID& call : joined) {
        call.setInConference(true);
        call.setConferenceID(5);
        manager->outgoingCall(&phone.session, &call, nullptr, ToHeadset);
    }
    ASSERT_EQ(std::pair(3, 4), calls());
    for (Corvex::CallID& call : joined)
        phone.report(&ICallManager::holdCall, call.getID());
    ASSERT_EQ(std::pair(0, 4), calls());
    phone.report(&ICallManager::resumeCall, 2);
    EXPECT_EQ(2, phone.count(RESUME_CALL)) << "for the others";
    EXPECT_EQ(std::pair(3, 4), calls());
    manager->tearDown(manager->TestAndGetActiveCall());
    EXPECT_EQ(3, phone.count(TERMINATE_CALL));
    EXPECT_EQ(std::pair(0, 1), calls());
    phone.report(&ICallManager::terminateCall, 9);
    EXPECT_FALSE(headset->audioOn);
}

TEST_F(CallStates, durationCountsTheTalk) {
    const Platform::TimePoint start = Platform::now();
    phone.outgoing(1);
    Platform::sleepFor(std::chrono::seconds(65));
    phone.report(&ICallManager::terminateCall, 1);
    EXPECT_GE(listener.last(CALL_ENDED).duration, 65);
    EXPECT_LE(listener.last(CALL_ENDED).duration, Corvex::wholeSeconds(Platform::now() - start));
    EXPECT_EQ(1, headset->count("audio 0"));
}

TEST_F(CallStates, nullArgumentsAndUnknownCalls) {
    Corvex::CallID id(9);
    EXPECT_EQ(CM_RESULT_INVALID_ARGUMENT,
              manager->incomingCall(nullptr, &id, nullptr, RING_TONE_UNKNOWN, ToHeadset));
    EXPECT_EQ(CM_RESULT_INVALID_ARGUMENT, manager->terminateCall(&phone.session, nullptr));
    EXPECT_EQ(CM_RESULT_SUCCESS, manager->terminateCall(&phone.session, &id));
    EXPECT_EQ(std::pair(0, 0), calls());
}

TEST_F(CallStates, minusOneStandsForNoOtherId) {
    phone.outgoing(-1);
    phone.report(&ICallManager::terminateCall, 77);
    phone.incoming(78);
    EXPECT_EQ(0, phone.count(CALL_ENDED));
    phone.report(&ICallManager::terminateCall, -1);
    EXPECT_EQ(-1, phone.last(CALL_ENDED).callId);
}

/// A negative id is stored unchanged and must find its call again.
TEST_F(CallStates, negativeIdsCanBeEnded) {
    phone.outgoing(-3);
    EXPECT_EQ(-3, phone.last(CALL_IN_PROGRESS).callId);
    phone.report(&ICallManager::terminateCall, -3);
    EXPECT_EQ(std::pair(0, 0), calls());
}

/// An error of a listener must not end call control.
TEST_F(CallStates, survivesThrowingListeners) {
    listener.throwing = true;
    ringing(phone, 1);
    headset->press(HEADSET_BUTTON_TALK);
    ASSERT_TRUE(phone.waitFor(CALL_IN_PROGRESS));
    phone.report(&ICallManager::terminateCall, 1);
    EXPECT_EQ(std::pair(0, 0), calls());
    headset->forget();
    ringing(phone, 2, 2);
}

/// Whoever hears that a call rings may end it at once; the next one must ring all the same.
TEST_F(CallStates, callEndsWhileItsRingingIsTold) {
    struct Impatient : Softphone {
        using Softphone::Softphone;
        bool OnCallStateChanged(const CallStateEventArgs& args) override {
            if (args.callState == CALL_RINGING && args.callId == 1) report(&ICallManager::terminateCall, 1);
            return Softphone::OnCallStateChanged(args);
        }
    } impatient(PluginName::Zoom, 4300, manager);
    impatient.incoming(1);
    impatient.incoming(2);
    EXPECT_TRUE(impatient.waitFor(CALL_RINGING, 2));
    EXPECT_TRUE(headset->waitFor("ring 1"));
    EXPECT_EQ(1, headset->count("ring 1")) << "the headset rings after the softphone has been told";
    EXPECT_EQ(1, impatient.count(CALL_ENDED));
}

/// Softphones report from their own threads while the headset is pressed, unplugged and plugged again.
TEST_F(CallStates, reportsFromManyThreads) {
    std::atomic<bool> stop = false;
    std::vector<std::thread> threads;
    for (int32_t number = 1; number <= 3; ++number)
        threads.emplace_back([&, number] {
            Softphone own(L"Softphone " + std::to_wstring(number), 9300 + number, manager);
            for (int32_t id = 1; !stop; ++id) {
                id % 2 ? own.incoming(id) : own.outgoing(id);
                own.report(&ICallManager::answeredCall, id);
                own.report(&ICallManager::holdCall, id);
                own.report(&ICallManager::resumeCall, id);
                own.report(&ICallManager::terminateCall, id);
            }
        });
    threads.emplace_back([&] {
        while (!stop) {
            manager->registerCallback(&listener);
            calls();
            manager->unregisterCallback(&listener);
            headset->press(HEADSET_BUTTON_TALK);
        }
    });
    for (int round = 0; round < 20; ++round) {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        devices.unplug(headset);
        devices.plug(headset);
    }
    stop = true;
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(std::pair(0, 0), calls());
    EXPECT_TRUE(manager->IsIdle());
    listener.forget();
    headset->forget();
    ringing(phone, 1);
}

TEST_F(CallStates, refusingSubscriberHidesTheEvent) {
    phone.refused = {CALL_RINGING};
    phone.incoming(1);
    ASSERT_TRUE(phone.waitFor(CALL_RINGING));
    ASSERT_TRUE(headset->waitFor("ring 1"));
    EXPECT_EQ(0, listener.count(CALL_RINGING));
}

} // namespace
