// labels: threads
// Calls on virtual headsets, through the device manager and the HID bus.
#include "Api/Sessions/SoftphoneTable.h"
#include "DeviceManager/Manager/NotificationManager.h"
#include "tests/CallManager/CallManagerFixture.h"
#include "tests/Support/CallHeadset.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FakeConnectedDevice.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/ManagedDevices.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <future>
#include <memory>
#include <utility>

using namespace std::chrono_literals;

namespace {

using Headset = CallHeadset;

class VirtualHeadsetCalls : public ::testing::Test {
protected:
    VirtualHeadsetCalls() {
        manager->registerCallback(&listener);
        manager->Init(nullptr);
    }
    ~VirtualHeadsetCalls() override {
        if (manager) manager->Exit();
    }

    /// Plugs it and waits until the call manager has it, and has told of it half a second later.
    void plug(Headset& headset) {
        const int before = listener.count(DEVICE_ADDED);
        headset.plug();
        ASSERT_TRUE(listener.waitFor(DEVICE_ADDED, before + 1));
        manager->IsIdle(); // waits for the lock that the handler holds to its end
    }
    void unplug(Headset& headset) {
        headset.unplug();
        ASSERT_TRUE(eventually([&] { return !isKnown(headset); }));
    }
    bool isKnown(const Headset& headset) { return manager->shareDevice(headset.path()) != nullptr; }
    bool isActive(const Headset& headset) { return manager->isActiveDevice(headset.path().c_str()); }

    ManagedDevices devices;
    NotificationManager updates;
    FakeSessionManager sessions;
    RecordingListener listener;
    Corvex::CallManager* manager = new Corvex::CallManager(devices.manager, &sessions, &updates);
    Headset v{0x0C10}, w{0x0C11};
};

TEST_F(VirtualHeadsetCalls, RingsAndIsAnswered) {
    plug(v);
    Softphone phone(PluginName::Larkspur, 3600, manager);
    phone.incoming(42);
    ASSERT_TRUE(eventually([&] { return v.has(Headset::Ring); }));
    EXPECT_EQ(phone.last(CALL_RINGING).callId, 42);
    EXPECT_GT(listener.last(CALL_RINGING).callId, 0);
    phone.report(&ICallManager::terminateCall, 42);
    EXPECT_FALSE(v.has(Headset::Ring));
    EXPECT_FALSE(v.audioWasWritten());
    EXPECT_EQ(phone.count(TERMINATE_CALL), 0);
    EXPECT_EQ(listener.last(CALL_ENDED).optionCount, 6);
    EXPECT_EQ(listener.states().back(), CALL_IDLE);

    phone.incoming(43);
    ASSERT_TRUE(eventually([&] { return v.has(Headset::Ring); }));
    v.talk();
    ASSERT_TRUE(phone.waitFor(CALL_IN_PROGRESS));
    EXPECT_EQ(phone.last(ACCEPT_CALL).actionSource, ACTION_SOURCE_TALK_BUTTON);
    EXPECT_FALSE(v.has(Headset::Ring));
    EXPECT_TRUE(v.has(Headset::InCall) && v.audioIsOn());

    Platform::sleepFor(3s);
    manager->sessionRemoved(&phone.session);
    EXPECT_GE(listener.last(CALL_ENDED).duration, 3);
    EXPECT_FALSE(v.has(Headset::InCall) || v.audioIsOn());
}

TEST_F(VirtualHeadsetCalls, RingsTheHeadsetThatComesLater) {
    Softphone gone(PluginName::Larkspur, 3600, manager), phone(PluginName::Zoom, 4300, manager);
    gone.incoming(1);
    Platform::sleepFor(5s);
    EXPECT_EQ(gone.count(CALL_RINGING), 0);
    manager->sessionRemoved(&gone.session);
    phone.incoming(2);
    plug(v);
    ASSERT_TRUE(eventually([&] { return v.has(Headset::Ring); }));
    EXPECT_EQ(gone.count(CALL_RINGING), 0);
    v.undock();
    ASSERT_TRUE(phone.waitFor(ACCEPT_CALL));
}

TEST_F(VirtualHeadsetCalls, ABusyHeadsetGetsWhatIsTrueOnceItAnswersAgain) {
    constexpr auto kSpell = 6s; // longer than a request's time-out
    Softphone phone(PluginName::Zoom, 4300, manager);
    v.beBusyFor(kSpell);
    plug(v);
    ASSERT_TRUE(eventually([&] { return v.has(Headset::SignedOn); }));
    phone.incoming(1);
    ASSERT_TRUE(eventually([&] { return v.has(Headset::Ring); }));

    v.beBusyFor(kSpell);
    v.talk();
    ASSERT_TRUE(phone.waitFor(CALL_IN_PROGRESS));
    EXPECT_TRUE(eventually([&] { return v.has(Headset::InCall) && !v.has(Headset::Ring) && v.audioIsOn(); }));

    manager->muteCall(&phone.session, true);
    v.beBusyFor(5500ms); // It answers first when it is asked whether it has followed.
    v.pressMute(false);
    phone.incoming(2);
    EXPECT_TRUE(phone.waitFor(MUTEOFF));
    phone.report(&ICallManager::terminateCall, 2);

    v.beBusyFor(kSpell);
    phone.report(&ICallManager::terminateCall, 1);
    EXPECT_TRUE(eventually([&] { return !v.has(Headset::InCall) && !v.audioIsOn(); }));
}

TEST_F(VirtualHeadsetCalls, AHeadsetGetsAgainWhatItHasRefused) {
    plug(v);
    Softphone phone(PluginName::Larkspur, 3600, manager);
    v.refuseNext(Headset::Ring);
    phone.incoming(1);
    EXPECT_TRUE(eventually([&] { return v.has(Headset::Ring); }));
    v.refuseNext(Headset::Ring);
    v.refuseNext(Headset::InCall);
    v.spoil(HidSocketDevice::GetFeature, 3, HidSocketDevice::Failed); // read before the audio is opened
    v.talk();
    EXPECT_TRUE(eventually([&] { return !v.has(Headset::Ring) && v.has(Headset::InCall) && v.audioIsOn(); }));
    phone.report(&ICallManager::terminateCall, 1);
}

TEST_F(VirtualHeadsetCalls, AHeadsetThatRefusesItsSignOnIsAskedAgain) {
    v.refuseNext(Headset::SignedOn);
    plug(v);
    EXPECT_TRUE(isActive(v) && v.has(Headset::SignedOn));
}

TEST_F(VirtualHeadsetCalls, SecondHeadset) {
    plug(v);
    plug(w);
    EXPECT_TRUE(isActive(v));
    for (const wchar_t* const name : {PluginName::Larkspur, PluginName::MicrosoftTeams}) {
        const bool moves = name == PluginName::MicrosoftTeams;
        Softphone phone(name, 1, manager);
        phone.outgoing(1);
        EXPECT_TRUE(v.has(Headset::InCall));
        phone.forget();
        {
            const LogCapture log(LogLevelInfo);
            w.talk();
            ASSERT_TRUE(eventually([&] {
                return log.count(
                           moves ? "TalkPressed"
                                 : "Corvex::CallManager::onHeadsetButtonPressed: event was ignored because "
                                   "was recieved from non-primary device") == 1;
            }));
        }
        manager->IsIdle(); // the press has been handled
        EXPECT_EQ(w.has(Headset::InCall), moves);
        EXPECT_EQ(v.has(Headset::InCall), !moves);
        EXPECT_EQ(phone.count(DEVICE_CHANGED), moves ? 1 : 0);
        if (moves) {
            EXPECT_EQ(phone.last(DEVICE_CHANGED).devicePath, w.path());
        }
        EXPECT_EQ(manager->TestAndGetActiveCall()->m_devicePath, moves ? w.path() : v.path());
        EXPECT_EQ(phone.count(CALL_ENDED), 0);
        phone.report(&ICallManager::terminateCall, 1);
    }
}

TEST_F(VirtualHeadsetCalls, ASecondOneThatFallsSilentDelaysNoAnswer) {
    plug(v);
    plug(w);
    Softphone phone(PluginName::Larkspur, 3600, manager);
    phone.incoming(1);
    ASSERT_TRUE(eventually([&] { return v.has(Headset::Ring); }));
    w.beBusyFor(6s);
    const auto start = std::chrono::steady_clock::now();
    v.talk();
    EXPECT_TRUE(phone.waitFor(ACCEPT_CALL));
    EXPECT_LT(std::chrono::steady_clock::now() - start, 4s) << "the silent one is given up after 5";
}

TEST_F(VirtualHeadsetCalls, OneThatDoesNotAnswerHoldsUpNoOther) {
    plug(v);
    Softphone phone(PluginName::Larkspur, 3600, manager);
    phone.incoming(1);
    ASSERT_TRUE(eventually([&] { return v.has(Headset::Ring); }));

    std::promise<void> signingOn, end;
    HidSocketDevice silent(std::getenv("TESSEL_HID_SOCKET"), Headset::describe(0x0C11),
                           [&, ended = end.get_future().share(),
                            isFirst = true](HidSocketDevice::Request request, auto&) mutable {
                               if (request == HidSocketDevice::OutputReport &&
                                   std::exchange(isFirst, false)) {
                                   signingOn.set_value();
                                   ended.wait();
                               }
                               return HidSocketDevice::Failed;
                           });
    signingOn.get_future().wait();
    const auto start = std::chrono::steady_clock::now();
    v.talk();
    EXPECT_TRUE(phone.waitFor(ACCEPT_CALL));
    EXPECT_LT(std::chrono::steady_clock::now() - start, 4s) << "the silent one is given up after 5";
    end.set_value();
}

TEST_F(VirtualHeadsetCalls, FirmwareUpdate) {
    plug(v);
    EXPECT_TRUE(v.has(Headset::SignedOn));
    updates.firmwareUpdateStarting();
    EXPECT_TRUE(v.isSignedOff());
    IDevice* device = nullptr;
    EXPECT_FALSE(manager->getDevice(&device));
    updates.firmwareUpdateEnded();
    EXPECT_TRUE(isActive(v) && v.has(Headset::SignedOn));

    manager->setCallControl(false);
    updates.firmwareUpdateStarting();
    updates.firmwareUpdateEnded();
    EXPECT_FALSE(isKnown(v));
}

TEST_F(VirtualHeadsetCalls, ExitsWithFailingListenersAndConnectedDevices) {
    plug(v);
    {
        const std::shared_ptr<IDevice> base = manager->shareDevice(v.path());
        const auto tell = [&](bool connected) {
            extensionOf(*base).ConnectedDisconnectedDeviceEvent(new FakeAddress(base.get(), "a"), connected);
            return eventually([&] { return FakeConnectedDevice::alive == (connected ? 1 : 0); });
        };
        EXPECT_TRUE(tell(true));
        EXPECT_TRUE(tell(false));
        EXPECT_TRUE(tell(true));
    }
    listener.throwing = true;
    Softphone phone(PluginName::Larkspur, 3600, manager);
    for (const int32_t id : {1, 2}) {
        phone.incoming(id);
        ASSERT_TRUE(eventually([&] { return v.has(Headset::Ring); }));
        phone.report(&ICallManager::terminateCall, id);
        EXPECT_FALSE(v.has(Headset::Ring));
    }
    phone.outgoing(3);
    const auto start = std::chrono::steady_clock::now();
    std::exchange(manager, nullptr)->Exit();
    EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);
    EXPECT_EQ(FakeConnectedDevice::alive, 0);
}

} // namespace
