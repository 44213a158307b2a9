#pragma once

#include "Api/Sessions/SoftphoneTable.h"
#include "tests/CallManager/CallManagerFixture.h"
#include "tests/Support/Eventually.h"

#include <gtest/gtest.h>

#include <chrono>
#include <memory>
#include <vector>

/// A call manager whose headsets V and W are plugged in; V is the active device.
class CallDevicesTest : public CallManagerTest {
protected:
    /// Returns when everything that the devices reported so far has been handled.
    void settle() {
        const int before = listener.count(MOBILE_CALL_RINGING);
        headset->change(ATD_STATE_CHANGE_MOBILE_INCOMING);
        ASSERT_TRUE(listener.waitFor(MOBILE_CALL_RINGING, before + 1));
        manager->IsIdle(); // takes the lock that the handler holds to its end
    }
    void press(FakeHeadset& device, HeadsetButton button) {
        device.press(button);
        settle();
    }
    /// Returns when no thread looks at the calls any more, so that the test itself may change one.
    void rest() {
        Platform::sleepFor(std::chrono::seconds(20));
        manager->IsIdle(); // takes the lock that they have held
    }
    template <typename Change>
    void change(FakeHeadset& device, Change what) {
        device.change(what);
        settle();
    }
    /// What the listeners were told since the last call of `forget`.
    std::vector<eCallState> told() {
        std::vector<eCallState> states = listener.states();
        std::erase(states, MOBILE_CALL_RINGING); // from `settle`
        return states;
    }
    void forget() {
        settle();
        for (EventRecord* const record :
             {static_cast<EventRecord*>(&listener), static_cast<EventRecord*>(&phone)})
            record->forget();
        v->forget();
        w->forget();
    }
    void ring(int32_t id) {
        const int before = phone.count(CALL_RINGING);
        ASSERT_EQ(CM_RESULT_SUCCESS, phone.incoming(id));
        ASSERT_TRUE(phone.waitFor(CALL_RINGING, before + 1));
        manager->IsIdle();
        ASSERT_TRUE(eventuallyRings());
    }
    bool eventuallyRings() {
        return eventually([&] { return bool(manager->incomingCall()); });
    }
    Corvex::ptCall activeCall() { return manager->TestAndGetActiveCall(); }

    const std::shared_ptr<FakeHeadset> v = plug(L"V"), w = plug(L"W");
    FakeHeadset* headset = v.get(); ///< any that is plugged in
    Softphone phone{PluginName::Larkspur, 3600, manager};
};
