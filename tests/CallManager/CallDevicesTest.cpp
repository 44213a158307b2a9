// labels: threads
// Headsets come, go and change places, with and without calls.
#include "tests/CallManager/CallDevicesFixture.h"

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
    EXPECT_EQ(v->objects + w->objects + x->objects, 0) << "nothing may attach them again";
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
    EXPECT_EQ(v->objects, 0);

    const Platform::TimePoint start = Platform::now();
    updates.firmwareUpdateEnded();
    EXPECT_GE(Platform::now() - start, 5s);
    EXPECT_TRUE(manager->getDevice(&device));
    EXPECT_TRUE(manager->getDevice(L"V", &device));
    devices.unplug(w);
    EXPECT_FALSE(manager->getDevice(L"W", &device)) << "later changes must be heard again";
}

TEST_F(CallDevices, LateHeadsetRingsUntilTheCallIsAnswered) {
    devices.unplug(w);
    ring(1);
    devices.plug(w);
    ASSERT_TRUE(w->waitFor("ring 1"));
    press(*v, HEADSET_BUTTON_TALK);
    EXPECT_EQ(phone.count(ACCEPT_CALL), 1);
    EXPECT_EQ(w->commands().back(), "ring 0");
}

TEST_F(CallDevices, CallSurvivesItsHeadset) {
    phone.outgoing(1);
    headset = w.get();
    devices.unplug(v);
    forget();
    EXPECT_EQ(calls(), std::pair(1, 1));
    EXPECT_EQ(v->objects, 0);

    press(*w, HEADSET_BUTTON_TALK);
    EXPECT_THAT(phone.states(), ElementsAre(DEVICE_CHANGED));
    EXPECT_TRUE(w->audioOn);
    press(*w, HEADSET_BUTTON_TALK);
    EXPECT_THAT(phone.states(), Contains(TERMINATE_CALL));
    EXPECT_EQ(calls(), std::pair(0, 0));
}

/// A headset that is plugged in during a call.
TEST_F(CallDevices, ArrivalTakesTheCallOver) {
    struct Case {
        const wchar_t* softphone;
        bool unplugFirst; ///< the headset that the call is on
        bool moves;
    };
    constexpr Case cases[] = {
        {PluginName::Larkspur,    false, false},
        {PluginName::Larkspur,    true,  true },
        {PluginName::CiscoJabber, false, true },
    };
    devices.unplug(w);
    for (const Case& test : cases) {
        SCOPED_TRACE(testing::Message() << test.softphone << test.unplugFirst);
        Softphone own(test.softphone, 1, manager);
        own.outgoing(1);
        if (test.unplugFirst) devices.unplug(v);
        devices.plug(w);
        headset = w.get();
        settle();
        EXPECT_EQ(activeCall()->m_devicePath, test.moves ? L"W" : L"V");
        EXPECT_EQ(w->audioOn, test.moves);
        own.report(&ICallManager::terminateCall, 1);
        if (test.unplugFirst) devices.plug(v);
        devices.unplug(w);
        headset = v.get();
        settle();
    }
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
