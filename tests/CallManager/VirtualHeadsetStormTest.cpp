// labels: threads
#include "Api/Calls/CallID.h"
#include "Api/Calls/Contact.h"
#include "Api/Calls/ICallManagerState.h"
#include "Api/Calls/IUserPreference.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "DeviceManager/Manager/NotificationManager.h"
#include "tests/Support/CallHeadset.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/ManagedDevices.h"
#include "tests/Support/SessionClient.h"

#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

using namespace std::chrono_literals;

namespace {

/// Nothing may hang or touch what is gone, whoever does what in the middle of an unplugging.
TEST(VirtualHeadsetStorm, EverythingReturns) {
    const ManagedDevices devices;
    NotificationManager updates;
    SessionManager sessions(devices.manager, &updates);
    const auto isKnown = [&](const CallHeadset& headset) {
        IDevice* device = nullptr;
        const bool known = sessions.getDeviceForPath(headset.path().c_str(), &device) == SM_RESULT_SUCCESS;
        device->Release();
        return known;
    };
    CallHeadset v(0x0C10), w(0x0C11);
    w.plug();
    ASSERT_TRUE(eventually([&] { return isKnown(w); }));
    std::optional<SessionClient> phone(std::in_place, sessions, PluginName::Larkspur, 3600);
    IUserPreference* preference = nullptr;
    sessions.getUserPreference(&preference);
    preference->setDefaultSoftphone(3600); // so that dialling reaches it

    std::mutex headset; // it is one thread's at a time
    bool plugged = false;
    std::vector<std::jthread> threads;
    const auto repeat = [&](const std::function<void()>& work) {
        threads.emplace_back([work](const std::stop_token& stop) {
            while (!stop.stop_requested()) {
                work();
                std::this_thread::sleep_for(5ms); // also lets the others have the locks
            }
        });
    };
    repeat([&] {
        const std::lock_guard lock(headset);
        if (plugged) v.talk();
    });
    repeat([&] {
        ICallManagerState* state = nullptr;
        if (sessions.getCallManagerState(&state) == SM_RESULT_SUCCESS) state->Release();
        sessions.isAnyCallActive();
    });
    repeat([&] {
        Corvex::Contact contact;
        phone->commands->makeCall(&contact);
    });
    repeat([&] {
        const SessionClient other(sessions, PluginName::MicrosoftTeams, 4400);
        Corvex::CallID first(1), second(2);
        other.commands->incomingCall(&first, nullptr, RING_TONE_UNKNOWN, ToHeadset);
        other.commands->outgoingCall(&second, nullptr, ToHeadset);
    });
    repeat([&] {
        sessions.SetActiveDevice(w.path());
        IDevice* device = nullptr;
        sessions.getActiveDevice(&device);
        IDeviceListener* buttons = nullptr;
        if (device->getDeviceListener(&buttons) == DM_RESULT_SUCCESS) buttons->ring(false);
        device->Release();
    });
    for (int round = 0; round < 50; ++round) {
        {
            const std::lock_guard lock(headset);
            v.plug();
            plugged = true;
        }
        ASSERT_TRUE(eventually([&] { return isKnown(v); }));
        std::this_thread::sleep_for(std::chrono::milliseconds(round));
        {
            const std::lock_guard lock(headset);
            plugged = false;
            v.unplug();
        }
        ASSERT_TRUE(eventually([&] { return !isKnown(v); }));
    }
    threads.clear();
    EXPECT_GT(phone->dialled, 0);
    phone.reset();

    const SessionClient next(sessions, PluginName::Zoom, 4300);
    Corvex::CallID call(1);
    next.commands->incomingCall(&call, nullptr, RING_TONE_UNKNOWN, ToHeadset);
    ASSERT_TRUE(eventually([&] { return w.has(CallHeadset::Ring); }));
    w.talk();
    EXPECT_TRUE(eventually([&] { return w.has(CallHeadset::InCall) && w.audioIsOn(); }));
}

} // namespace
