// labels: threads
// Headsets come, go and change places, with and without calls.
#include "tests/CallManager/CallDevicesFixture.h"

#include "tests/Support/Eventually.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <string>
#include <utility>
#include <vector>

using namespace std::chrono_literals;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::Pair;

namespace {

constexpr auto up = DEVICE_STATE_ACTIVE, down = DEVICE_STATE_INACTIVE;

class CallDevices : public CallDevicesTest {};

TEST_F(CallDevices, TheOldestTakesOver) {
    const auto x = plug(L"X");
    EXPECT_THAT(listener.deviceStates(), ElementsAre(Pair(up, L"V")));
    EXPECT_EQ(v->count("register 13"), 1);

    devices.unplug(w);
    devices.unplug(v);
    EXPECT_THAT(listener.deviceStates(), ElementsAre(Pair(up, L"V"), Pair(down, L"V"), Pair(up, L"X")));
    devices.unplug(x);
    EXPECT_EQ(listener.deviceStates().size(), 4u);
    EXPECT_EQ(manager->shareDevice({}), nullptr);
    for (const auto& one : {v, w, x}) {
        EXPECT_EQ(one->objects, 0);
        EXPECT_EQ(one->count("register 2"), 1);
    }
}

TEST_F(CallDevices, HeadsetWithoutCallControlStaysOutside) {
    devices.unplug(v);
    devices.unplug(w);
    const auto own = plug(L"BT", 0x0C20, {FEATURE_TYPE_BT_HEADSET});
    EXPECT_EQ(listener.deviceStates().back(), std::pair(up, std::wstring(L"BT")));
    EXPECT_EQ(own->objects, 0);
    EXPECT_EQ(manager->shareDevice(L"BT"), nullptr);
    EXPECT_EQ(manager->setActiveDevice(L"BT"), CM_RESULT_FAIL);
    headset = plug(L"Y").get();
    EXPECT_TRUE(manager->isActiveDevice(L"Y"));
}

TEST_F(CallDevices, OneWithoutASignOnNeverReplacesTheActiveOne) {
    devices.unplug(w);
    w->signOnResult = DM_RESULT_NOT_SUPPORTED;
    devices.plug(w);
    EXPECT_EQ(w->count("register 13"), 2) << "it is not asked again";
    EXPECT_EQ(manager->setActiveDevice(L"W"), CM_RESULT_FAIL);
    EXPECT_TRUE(manager->isActiveDevice(L"V"));
}

TEST_F(CallDevices, TheUserChoosesTheActiveOne) {
    phone.outgoing(1);
    forget();
    EXPECT_EQ(manager->setActiveDevice(L"W"), CM_RESULT_SUCCESS);
    EXPECT_THAT(listener.deviceStates(), ElementsAre(Pair(up, L"V"), Pair(down, L"V"), Pair(up, L"W")));
    EXPECT_STREQ(phone.last(DEVICE_CHANGED).devicePath, L"W");
    EXPECT_EQ(activeCall()->m_devicePath, L"W");
    EXPECT_TRUE(w->audioOn);
    EXPECT_FALSE(v->audioOn);

    EXPECT_EQ(manager->setActiveDevice(L"W"), CM_RESULT_SUCCESS);
    EXPECT_EQ(manager->setActiveDevice(L"gone"), CM_RESULT_FAIL);
    EXPECT_EQ(manager->setActiveDevice(nullptr), CM_RESULT_FAIL);
    EXPECT_EQ(listener.deviceStates().size(), 3u);
    EXPECT_TRUE(manager->isActiveDevice(L"W"));
    EXPECT_FALSE(manager->isActiveDevice(L"V"));
    EXPECT_FALSE(manager->isActiveDevice(nullptr));
}

TEST_F(CallDevices, TheChosenOneIsTakenUpAgain) {
    manager->setActiveDevice(L"W");
    manager->onSystemResuming();
    EXPECT_TRUE(w->waitFor("register 2")) << "it is let go first";
    EXPECT_TRUE(eventually([&] { return manager->isActiveDevice(L"W"); }));
    updates.firmwareUpdateStarting();
    updates.firmwareUpdateEnded();
    EXPECT_TRUE(manager->isActiveDevice(L"W"));

    devices.unplug(w);
    EXPECT_TRUE(manager->isActiveDevice(L"V"));
    devices.plug(w);
    EXPECT_TRUE(manager->isActiveDevice(L"W"));
    const auto states = listener.deviceStates();
    EXPECT_THAT(std::vector(states.end() - 2, states.end()), ElementsAre(Pair(down, L"V"), Pair(up, L"W")));

    devices.unplug(w);
    w->signOnResult = DM_RESULT_FAIL;
    w->onSignOn = [&, isFirst = true]() mutable {
        if (!std::exchange(isFirst, false)) w->signOnResult = DM_RESULT_SUCCESS;
    };
    devices.plug(w);
    EXPECT_TRUE(eventually([&] { return manager->isActiveDevice(L"W"); })) << "it refuses at first";
}

TEST_F(CallDevices, WakingHoldsUpNoArrival) {
    manager->onSystemResuming();
    ASSERT_TRUE(eventually([&] { return v->objects + w->objects == 0; }));
    const auto x = plug(L"X");
    EXPECT_TRUE(manager->isActiveDevice(L"X"));
    EXPECT_TRUE(eventually([&] { return manager->shareDevice(L"V") && manager->shareDevice(L"W"); }));
    EXPECT_TRUE(manager->isActiveDevice(L"X"));
    EXPECT_EQ(x->count("register 2"), 0) << "it keeps its place";
}

TEST_F(CallDevices, MissedCallLeavesNoOpenMicrophone) {
    ring(1);
    EXPECT_EQ(manager->setActiveDevice(L"W"), CM_RESULT_SUCCESS);
    phone.report(&ICallManager::terminateCall, 1);
    EXPECT_FALSE(v->audioOn || w->audioOn);
}

TEST_F(CallDevices, CallControlOff) {
    forget();
    EXPECT_EQ(manager->setCallControl(false), CM_RESULT_SUCCESS);
    EXPECT_EQ(listener.deviceStates().back(), std::pair(down, std::wstring(L"V")));
    const auto x = plug(L"X");
    manager->onSystemResuming();
    updates.firmwareUpdateStarting();
    updates.firmwareUpdateEnded();
    // After waking, objects are made only to see who is there.
    EXPECT_TRUE(eventually([&] { return v->objects + w->objects + x->objects == 0; }))
        << "nothing may attach them again";
    EXPECT_EQ(manager->setActiveDevice(L"V"), CM_RESULT_FAIL);

    EXPECT_EQ(manager->setCallControl(true), CM_RESULT_SUCCESS);
    EXPECT_TRUE(manager->isActiveDevice(L"V"));
    EXPECT_NE(manager->shareDevice(L"X"), nullptr);
    manager->setCallControl(false);
    for (const auto& one : {v, w, x})
        devices.unplug(one);
    EXPECT_EQ(manager->setCallControl(true), CM_RESULT_NO_DEVICE);
    headset = plug(L"Y").get();
    EXPECT_TRUE(manager->isActiveDevice(L"Y"));
}

TEST_F(CallDevices, FirmwareUpdateHasTheDevicesForItself) {
    updates.firmwareUpdateStarting();
    EXPECT_EQ(v->count("register 2"), 1);
    IDevice* device = nullptr;
    EXPECT_FALSE(manager->getDevice(&device));
    devices.unplug(v); // restarts with its new firmware
    devices.plug(v);
    EXPECT_EQ(manager->setActiveDevice(L"W"), CM_RESULT_FAIL);
    EXPECT_EQ(manager->setCallControl(false), CM_RESULT_SUCCESS);
    EXPECT_EQ(manager->setCallControl(true), CM_RESULT_SUCCESS);
    EXPECT_EQ(v->objects + w->objects, 0);

    const Platform::TimePoint start = Platform::now();
    updates.firmwareUpdateEnded();
    EXPECT_GE(Platform::now() - start, 5s);
    EXPECT_TRUE(manager->getDevice(&device));
    EXPECT_TRUE(manager->getDevice(L"V", &device));
    devices.unplug(w);
    EXPECT_FALSE(manager->getDevice(L"W", &device)) << "later changes must be heard again";
}

TEST_F(CallDevices, LateHeadsetRingsUntilTheCallIsAnsweredOnEither) {
    for (const auto& answering : {v, w}) {
        devices.unplug(w);
        forget();
        ring(1);
        devices.plug(w);
        ASSERT_TRUE(w->waitFor("ring 1"));
        press(*answering, HEADSET_BUTTON_TALK);
        ASSERT_EQ(phone.count(ACCEPT_CALL), 1) << answering->path;
        EXPECT_EQ(activeCall()->m_devicePath, answering->path);
        EXPECT_EQ(w->count("ring 0"), 1);
        phone.report(&ICallManager::terminateCall, 1);
    }
}

TEST_F(CallDevices, CallSurvivesItsHeadset) {
    phone.outgoing(1);
    headset = w.get();
    devices.unplug(v);
    forget();
    EXPECT_EQ(calls(), std::pair(1, 1));
    EXPECT_TRUE(eventually([&] { return v->objects == 0; })); // its lines may have been asked for just now

    phone.outgoing(1); // told again, which changes nothing
    press(*w, HEADSET_BUTTON_TALK);
    EXPECT_THAT(phone.states(), ElementsAre(DEVICE_CHANGED));
    EXPECT_TRUE(w->audioOn);
    press(*w, HEADSET_BUTTON_TALK);
    EXPECT_THAT(phone.states(), Contains(TERMINATE_CALL));
    EXPECT_EQ(calls(), std::pair(0, 0));
}

/// A device that does not answer takes many seconds.
TEST_F(CallDevices, SigningOnHoldsUpNoCalls) {
    std::vector<std::future<void>> queries;
    w->onSignOn = [&] {
        queries.push_back(std::async(std::launch::async, [&] { manager->getState()->Release(); }));
        EXPECT_EQ(queries.back().wait_for(kWaitLimit), std::future_status::ready);
    };
    devices.unplug(w);
    devices.plug(w);
    manager->setCallControl(false);
    w->features = {FEATURE_TYPE_NO_CALL_CONTROL}; // so that it stays outside until it is chosen
    manager->setCallControl(true);
    w->features.clear();
    EXPECT_EQ(manager->setActiveDevice(L"W"), CM_RESULT_SUCCESS);
    manager->setCallControl(false);
    manager->setCallControl(true);
    EXPECT_EQ(queries.size(), 3u);
}

TEST_F(CallDevices, RingingFollowsTheActiveDevice) {
    ring(1);
    manager->setActiveDevice(L"W");
    EXPECT_EQ(v->count("ring 0"), 1);
    EXPECT_EQ(w->count("ring 1"), 1);
    devices.unplug(w);
    EXPECT_EQ(v->count("ring 1"), 2);
    manager->setCallControl(false);
    EXPECT_EQ(v->count("ring 0"), 2) << "nobody else would stop it";
}

/// As when the computer falls asleep during a call.
TEST_F(CallDevices, CallEndsWhileItsHeadsetIsLetGo) {
    for (const bool keepLinkUp : {false, true}) {
        manager->getUserPreference()->setKeepLinkUp(keepLinkUp);
        v->forget();
        phone.outgoing(1);
        manager->setCallControl(false);
        EXPECT_TRUE(v->audioOn) << "the user talks on";
        phone.report(&ICallManager::terminateCall, 1);
        switchCallControlOn(2);
        settle();
        EXPECT_EQ(v->audioOn, keepLinkUp);
        EXPECT_EQ(v->count("inCall 0"), 1);
    }
}

TEST_F(CallDevices, HeadsetClosesAfterItsLastCall) {
    const auto second = plug(L"X", 0x0C10, {FEATURE_TYPE_HID2});
    Softphone teams(PluginName::MicrosoftTeams, 4400, manager);
    for (const int32_t endsFirst : {1, 2}) {
        teams.outgoing(1);
        teams.outgoing(2);
        press(*w, HEADSET_BUTTON_TALK);
        EXPECT_TRUE(v->audioOn && w->audioOn) << "one is held here, one goes on there";
        teams.report(&ICallManager::terminateCall, endsFirst);
        EXPECT_EQ(v->audioOn, endsFirst != 1);
        EXPECT_EQ(w->audioOn, endsFirst != 2);
        teams.report(&ICallManager::terminateCall, 3 - endsFirst);
        EXPECT_FALSE(v->audioOn || w->audioOn);
    }
    teams.outgoing(1);
    press(*second, HEADSET_BUTTON_TALK);
    EXPECT_TRUE(second->lineActive[LINE_TYPE_VOIP]);
    teams.outgoing(2);
    teams.report(&ICallManager::terminateCall, 1);
    EXPECT_FALSE(second->lineActive[LINE_TYPE_VOIP]);
}

TEST_F(CallDevices, RingingCallLeavesOtherHeadsetsAlone) {
    Softphone teams(PluginName::MicrosoftTeams, 4400, manager);
    teams.outgoing(1);
    press(*w, HEADSET_BUTTON_TALK);
    ring(2);
    const auto x = plug(L"X");
    manager->setActiveDevice(L"X");
    EXPECT_TRUE(w->audioOn) << "the user talks there";
}

TEST_F(CallDevices, ReturnedHeadsetTakesTheCallThoughAnotherRings) {
    devices.unplug(w);
    phone.outgoing(1);
    ring(2);
    for (const bool refused : {false, true}) {
        devices.unplug(v);
        v->audioOn = false;
        if (refused) phone.refused = {DEVICE_CHANGED};
        plugAgain(v);
        settle();
        EXPECT_EQ(v->audioOn, !refused);
    }
}

TEST_F(CallDevices, AReturnedHeadsetResumesItsHeldCall) {
    const auto second = plug(L"X", 0x0C10, {FEATURE_TYPE_HID2});
    const auto base = plug(L"B", 0xAC20);
    headset = w.get();
    for (const auto& own : {v, second, base}) {
        for (const HeadsetButton button : {HEADSET_BUTTON_TALK, HEADSET_BUTTON_VOLUME_UP_HELD}) {
            SCOPED_TRACE(button);
            manager->setActiveDevice(own->path.c_str());
            phone.outgoing(1);
            phone.outgoing(2);
            devices.unplug(own);
            plugAgain(own);
            phone.report(&ICallManager::terminateCall, 2);
            phone.forget();
            press(*own, button);
            EXPECT_EQ(phone.count(RESUME_CALL), 1) << own->path;
            EXPECT_TRUE(own->isOpen()) << own->path;
            phone.report(&ICallManager::terminateCall, 1);
        }
    }
}

/// Some softphones take no request while no headset is there.
TEST_F(CallDevices, AReturnedHeadsetHasOneLiveCall) {
    const auto second = plug(L"X", 0x0C10, {FEATURE_TYPE_HID2});
    const auto base = plug(L"B", 0xAC20);
    const std::vector all{v, w, second, base};
    Softphone zoom(PluginName::Zoom, 4300, manager);
    for (const auto& own : all)
        devices.unplug(own);
    for (const auto& own : all) {
        for (const bool talksOn : {true, false}) {
            SCOPED_TRACE(testing::Message() << own->path.c_str() << talksOn);
            plugAgain(own);
            phone.outgoing(1);
            const Corvex::ptCall first = activeCall();
            devices.unplug(own);
            phone.refused = {HOLD_CALL};
            zoom.outgoing(1);
            phone.refused = {};
            if (!talksOn) zoom.report(&ICallManager::terminateCall, 1);
            plugAgain(own);
            EXPECT_EQ(first->m_state, talksOn ? INTERNAL_CALL_STATE_HOLD : INTERNAL_CALL_STATE_CONNECTED);
            EXPECT_EQ(activeCall()->m_device, manager->GetDeviceFromPath(own->path));
            EXPECT_TRUE(own->isOpen());
            zoom.report(&ICallManager::terminateCall, 1);
            phone.report(&ICallManager::terminateCall, 1);
            devices.unplug(own);
        }
    }
}

TEST_F(CallDevices, NoHeadsetStaysHeldWithoutItsCall) {
    Softphone teams(PluginName::MicrosoftTeams, 4400, manager);
    // clang-format off
    const std::pair<std::string, std::function<void(Softphone&)>> ways[] = {
        {"its session goes",                    [&](auto& holder) { manager->sessionRemoved(&holder.session); }},
        {"it moves away",                       [&](auto&) { manager->setActiveDevice(L"W"); }},
        {"it ends while the headset is let go", [&](auto& holder) {
            manager->setCallControl(false);
            holder.report(&ICallManager::terminateCall, 1);
            switchCallControlOn(2);
            settle();
        }},
    };
    // clang-format on
    for (const auto& [way, leave] : ways) {
        manager->setActiveDevice(L"V");
        Softphone holder(PluginName::Zoom, 4300, manager);
        holder.outgoing(1);
        holder.report(&ICallManager::holdCall, 1);
        ASSERT_TRUE(v->lineHeld[LINE_TYPE_VOIP]) << way;
        leave(holder);
        EXPECT_FALSE(v->lineHeld[LINE_TYPE_VOIP]) << way;
        manager->sessionRemoved(&holder.session);
    }

    manager->setActiveDevice(L"V");
    teams.outgoing(1);
    teams.report(&ICallManager::holdCall, 1);
    manager->setActiveDevice(L"W");
    teams.outgoing(2);
    teams.report(&ICallManager::terminateCall, 2);
    EXPECT_TRUE(v->lineHeld[LINE_TYPE_VOIP]);
    EXPECT_FALSE(w->lineHeld[LINE_TYPE_VOIP]) << "the held call is on the other headset";
}

TEST_F(CallDevices, HeadsetIsNotHeldWhileTheUserTalksOnAnotherCall) {
    const auto second = plug(L"X", 0x0C10, {FEATURE_TYPE_HID2});
    for (const auto& own : {v, second}) {
        manager->setActiveDevice(own->path.c_str());
        phone.outgoing(1);
        phone.outgoing(2);
        EXPECT_EQ(calls(), std::pair(1, 2));
        EXPECT_FALSE(own->lineHeld[LINE_TYPE_VOIP]) << own->path;
        phone.report(&ICallManager::terminateCall, 2);
        EXPECT_TRUE(own->lineHeld[LINE_TYPE_VOIP]) << own->path;
        phone.report(&ICallManager::terminateCall, 1);

        Softphone teams(PluginName::MicrosoftTeams, 4400, manager);
        teams.outgoing(1);
        manager->setActiveDevice(L"W");
        phone.outgoing(2);
        ASSERT_TRUE(own->lineHeld[LINE_TYPE_VOIP]);
        manager->setActiveDevice(own->path.c_str());
        EXPECT_FALSE(own->lineHeld[LINE_TYPE_VOIP]) << "the call has moved to " << own->path;
        manager->setActiveDevice(L"W");
        EXPECT_TRUE(own->lineHeld[LINE_TYPE_VOIP]) << "only the held call is left on " << own->path;
        manager->sessionRemoved(&teams.session);
        phone.report(&ICallManager::terminateCall, 2);
    }
}

TEST_F(CallDevices, ConferenceGoesOnWithoutOneOfItsCalls) {
    const auto second = plug(L"X", 0x0C10, {FEATURE_TYPE_HID2});
    for (const auto& own : {v, second}) {
        const std::atomic<bool>& isOpen = own == second ? own->lineActive[LINE_TYPE_VOIP] : own->audioOn;
        for (const auto leave : {&ICallManager::terminateCall, &ICallManager::holdCall}) {
            manager->setActiveDevice(own->path.c_str());
            Corvex::CallID first(1), leaving(2);
            for (Corvex::CallID* const call : {&first, &leaving}) {
                call->setInConference(true);
                manager->outgoingCall(&phone.session, call, nullptr, ToHeadset);
            }
            ASSERT_EQ(manager->HoldQueueCount(), 0);
            phone.report(leave, 2);
            EXPECT_TRUE(isOpen) << own->path;
            EXPECT_FALSE(own->lineHeld[LINE_TYPE_VOIP]) << own->path;
            phone.report(&ICallManager::terminateCall, 1);
            phone.report(&ICallManager::terminateCall, 2);
            EXPECT_FALSE(isOpen || own->lineHeld[LINE_TYPE_VOIP]) << own->path;
        }
    }
}

/// Its line is closed before the softphone is asked.
TEST_F(CallDevices, RefusedHoldLeavesTheLineOpen) {
    const auto second = plug(L"X", 0x0C10, {FEATURE_TYPE_HID2});
    manager->setActiveDevice(L"X");
    phone.outgoing(1);
    const Corvex::ptCall call = activeCall();
    phone.refused = {HOLD_CALL, RESUME_CALL};
    EXPECT_FALSE(manager->holdCall(call));
    EXPECT_TRUE(second->lineActive[LINE_TYPE_VOIP]);
    phone.report(&ICallManager::holdCall, 1);
    EXPECT_FALSE(manager->resumeCall(call));
    EXPECT_FALSE(second->lineActive[LINE_TYPE_VOIP]);
}

/// A headset that is plugged in during a call.
TEST_F(CallDevices, ArrivalTakesTheCallOver) {
    struct Case {
        const wchar_t* softphone;
        bool unplugFirst; ///< the headset that the call is on
        bool moves;
    };
    // clang-format off
    constexpr Case cases[] = {
        {PluginName::Larkspur,    false, false},
        {PluginName::Larkspur,    true,  true},
        {PluginName::CiscoJabber, false, true},
    };
    // clang-format on
    devices.unplug(w);
    for (const Case& test : cases) {
        SCOPED_TRACE(testing::Message() << test.softphone << test.unplugFirst);
        Softphone own(test.softphone, 1, manager);
        own.outgoing(1);
        if (test.unplugFirst) devices.unplug(v);
        plugAgain(w);
        headset = w.get();
        settle();
        EXPECT_EQ(activeCall()->m_devicePath, test.moves ? L"W" : L"V");
        EXPECT_EQ(w->audioOn, test.moves);
        own.report(&ICallManager::terminateCall, 1);
        if (test.unplugFirst) plugAgain(v);
        devices.unplug(w);
        headset = v.get();
        settle();
    }
}

/// All devices arrive anew, in any order.
TEST_F(CallDevices, AfterASleepTheCallReturnsToItsOwnHeadsetOnly) {
    const auto x = std::make_shared<FakeHeadset>(L"X", 0x0C10);
    x->features = {FEATURE_TYPE_HID2};
    devices.plug(x);
    waitForArrivals(3);
    devices.unplug(w);
    w->serialNumber = L"2";
    plugAgain(w);
    fast.reset();
    fast.emplace(10); // a slow test must not outlast the time in which the devices come back
    for (const wchar_t* const softphone : {PluginName::Larkspur, PluginName::CiscoJabber}) {
        for (const bool isHeld : {false, true}) {
            SCOPED_TRACE(testing::Message() << softphone << isHeld);
            Softphone own(softphone, 1, manager);
            manager->setActiveDevice(L"W");
            own.outgoing(1);
            const Corvex::ptCall call = activeCall();
            if (isHeld) own.report(&ICallManager::holdCall, 1);
            for (const auto& each : {v, w, x})
                each->forget();
            const int before = listener.count(DEVICE_ADDED);
            manager->onSystemResuming();
            waitForArrivals(before + 3);
            settle();
            EXPECT_TRUE(call->m_devicePath == L"W" || (isHeld && !call->m_device)) << "it waits for a press";
            EXPECT_TRUE(isHeld || w->isOpen());
            EXPECT_FALSE(v->count("audio 1") || x->count("link1 1"));
            manager->sessionRemoved(&own.session);
        }
    }
}

class ArrivalsInRealTime : public CallManagerTest {
protected:
    ArrivalsInRealTime() : CallManagerTest(1) {}
};

/// Each device takes calls over half a second after it was plugged in, and none waits for the others.
TEST_F(ArrivalsInRealTime, DevicesArriveTogetherAndInOrder) {
    constexpr int kDevices = 20;
    const auto begin = std::chrono::steady_clock::now();
    for (int number = 0; number < kDevices; ++number)
        devices.plug(std::make_shared<FakeHeadset>(std::wstring(1, L'A' + number)));
    waitForArrivals(kDevices);
    const auto elapsed = std::chrono::steady_clock::now() - begin;
    EXPECT_GE(elapsed, 500ms);
    EXPECT_LT(elapsed, kDevices * 500ms / 2);
    std::wstring order;
    for (const CallStateEventArgs& event : listener.events())
        order += event.devicePath;
    EXPECT_EQ(order, L"ABCDEFGHIJKLMNOPQRST");
}

TEST_F(ArrivalsInRealTime, OneThatRefusesItsSignOnHoldsUpNoOther) {
    const auto refusing = std::make_shared<FakeHeadset>(L"V");
    refusing->onSignOn = [&] {
        refusing->signOnResult = manager->shareDevice(L"W") ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
    };
    devices.plug(refusing);
    plug(L"W");
    waitForArrivals(2);
    EXPECT_TRUE(manager->isActiveDevice(L"W"));
    EXPECT_THAT(listener.deviceStates(), ElementsAre(Pair(up, L"W")));
}

TEST_F(ArrivalsInRealTime, OneThatRefusesItsSignOnIsAskedThreeTimesWhileItIsThere) {
    const auto plugRefusing = [&](const std::wstring& path) {
        auto headset = std::make_shared<FakeHeadset>(path);
        headset->signOnResult = DM_RESULT_FAIL;
        devices.plug(headset);
        return headset;
    };
    const auto gone = plugRefusing(L"V");
    devices.unplug(gone);
    const auto stays = plugRefusing(L"W");
    EXPECT_TRUE(eventually([&] { return stays->count("register 13") == 3; }));
    const auto last = plugRefusing(L"X");
    EXPECT_TRUE(eventually([&] { return last->count("register 13") == 2; }));
    EXPECT_EQ(gone->count("register 13"), 1);
    EXPECT_EQ(stays->count("register 13"), 3);

    std::exchange(manager, nullptr)->Exit(); // before it is asked a third time
    EXPECT_EQ(gone->objects + stays->objects + last->objects, 0);
}

/// Its device may be asked by others while it is unplugged.
TEST_F(CallDevices, SharedDeviceOutlivesItsUnplugging) {
    const std::shared_ptr<IDevice> share = manager->shareDevice(L"V");
    devices.unplug(v);
    EXPECT_EQ(v->objects, 1);
    EXPECT_EQ(share->getProductID(), 0x0C10);
    EXPECT_FALSE(share->isAttached());
}

} // namespace
