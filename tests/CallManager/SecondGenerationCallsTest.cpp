// labels: threads
// Calls on the virtual second-generation devices, through the device manager and the HID bus.
#include "Api/Devices/IATDCommand.h"
#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "Portico/PatientWaits.h"
#include "tests/CallManager/CallManagerFixture.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/ManagedDevices.h"
#include "tests/Support/VirtualWqDevice.h"
#include "tools/virtual-headset/SecondGenerationUsages.h"

#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <string>
#include <thread>
#include <vector>

using namespace std::chrono_literals;
using namespace VirtualWq;
namespace Hid = VirtualWq::Usage;

namespace {

using Values = std::vector<uint16_t>;
using ChildSettings = std::unique_ptr<IConnectedDeviceSettings, IDisposableDeleter>;

constexpr uint16_t kDisplayProduct = 0x0C16;

/// A headset with the computer's line alone, which it can hold.
Model oneLine() {
    Model model = Model::corded();
    for (const uint8_t usage : {Hid::kVoipLine, Hid::kVoipHold}) {
        model.outputValues.push_back(usage);
        model.featureButtons[usage] = false;
    }
    return model;
}

/// The children are valid while the device object is.
std::vector<IConnectedDevice*> childrenOf(IDevice* device) {
    std::vector<IConnectedDevice*> children;
    IConnectedDeviceGroup* group = nullptr;
    if (Corvex::extensionOf(device)->getConnectedDevices(&group) != DM_RESULT_SUCCESS) return children;
    while (IConnectedDevice* const child = group->getConnectedDevice())
        children.push_back(child);
    group->Release();
    return children;
}

class SecondGenerationDesk : public ::testing::Test {
protected:
    explicit SecondGenerationDesk(int clockFactor) : devices(clockFactor) {
        manager->registerCallback(&listener);
        manager->Init(nullptr);
    }
    ~SecondGenerationDesk() override { manager->Exit(); }

    /// Plugs it and waits until the call manager has done all that it does at an arrival.
    void plug(VirtualWqDevice& unit) {
        const int before = listener.count(DEVICE_ADDED);
        unit.plug();
        ASSERT_TRUE(eventually([&] { return listener.count(DEVICE_ADDED) > before; }));
        manager->IsIdle();
    }
    void unplug(VirtualWqDevice& unit) {
        const std::wstring path = unit.path();
        unit.unplug();
        ASSERT_TRUE(eventually([&] { return !manager->shareDevice(path); }));
    }
    bool childrenBecome(size_t count) {
        const std::shared_ptr<IDevice> device = manager->shareDevice({});
        return eventually([&] { return childrenOf(device.get()).size() == count; });
    }
    bool rings(VirtualWqDevice& unit, int32_t call) {
        const int before = phone.count(CALL_RINGING);
        phone.incoming(call);
        return phone.waitFor(CALL_RINGING, before + 1) &&
               eventually([&] { return manager->incomingCall() && unit.hid().isOutputOn(Hid::kRing); });
    }

    ManagedDevices devices;
    NotificationManager updates;
    FakeSessionManager sessions;
    RecordingListener listener;
    Corvex::CallManager* const manager = new Corvex::CallManager(devices.manager, &sessions, &updates);
    Softphone phone{PluginName::Larkspur, 3600, manager};
};

class SecondGenerationCalls : protected Platform::PatientWaits, public SecondGenerationDesk {
protected:
    SecondGenerationCalls() : SecondGenerationDesk(20) {}
};

TEST_F(SecondGenerationCalls, EveryKindRingsOnceAndItsButtonsWork) {
    // clang-format off
    const std::pair<Model, uint16_t> kinds[] = {
        {Model::corded(),  0x0C17},
        {Model::base(),    0x0C18},
        {Model::display(), kDisplayProduct},
    };
    // clang-format on
    for (const auto& [model, product] : kinds) {
        SCOPED_TRACE(model.product);
        VirtualWqDevice unit(model, product);
        plug(unit);
        phone.forget();
        ASSERT_TRUE(rings(unit, 1));
        unit.type("talk");
        ASSERT_TRUE(phone.waitFor(CALL_IN_PROGRESS));
        EXPECT_EQ(phone.last(ACCEPT_CALL).actionSource, ACTION_SOURCE_TALK_BUTTON);
        EXPECT_EQ(unit.outputs(Hid::kRing), (Values{1, 0}));
        EXPECT_TRUE(unit.hid().isOutputOn(Hid::kCallActive));

        unit.type("mute");
        EXPECT_TRUE(phone.waitFor(MUTEON));
        Platform::sleepFor(1s); // An earlier "open" would count as the answer to an earlier state.
        manager->muteCall(&phone.session, false);
        EXPECT_TRUE(listener.waitFor(MUTEOFF));
        listener.forget();
        unit.type("talk");
        ASSERT_TRUE(phone.waitFor(TERMINATE_CALL));
        EXPECT_FALSE(unit.hid().isOutputOn(Hid::kCallActive) || unit.hid().feature(Hid::kVoipLine));

        ASSERT_TRUE(rings(unit, 2));
        unit.type("reject");
        EXPECT_TRUE(phone.waitFor(REJECT_CALL));
        phone.report(&ICallManager::terminateCall, 2);
        EXPECT_FALSE(unit.hid().isOutputOn(Hid::kRing));
        unplug(unit);
    }
}

TEST_F(SecondGenerationCalls, ADisplaysKeysSendTones) {
    VirtualWqDevice unit(Model::display(), kDisplayProduct);
    plug(unit);
    phone.outgoing(1);
    unit.type("key 5");
    EXPECT_TRUE(phone.waitFor(DTMF_KEY));
    phone.report(&ICallManager::terminateCall, 1);
}

TEST_F(SecondGenerationCalls, TheHeadsetGoesAndComesInACall) {
    VirtualWqDevice base(Model::base());
    plug(base);
    ASSERT_TRUE(childrenBecome(2));
    ASSERT_TRUE(rings(base, 1));
    base.type("headset off");
    ASSERT_TRUE(childrenBecome(0));

    // The button and the battery event come while the headset's session opens.
    base.forget();
    base.wq().addFault({.effect = Fault::Hold, .type = Metadata, .address = kHeadsetAddress, .times = 1});
    base.type("headset on");
    ASSERT_TRUE(base.waitForPacket("10 07 20 00 00 01 01 02 00"));
    base.type("battery 2");
    base.type("talk");
    EXPECT_TRUE(phone.waitFor(CALL_IN_PROGRESS));
    base.wq().release();
    EXPECT_TRUE(childrenBecome(2));
    EXPECT_TRUE(base.hid().feature(Hid::kVoipLine));
    EXPECT_EQ(phone.count(CALL_ENDED), 0);
}

TEST_F(SecondGenerationCalls, AHeadsetThatLeavesWhileItIsMadeIsNotKept) {
    VirtualWqDevice base(Model::base());
    base.wq().setPresent(kPhoneAddress, false);
    base.wq().addFault({.effect = Fault::Hold, .id = 0x0C04, .address = kHeadsetAddress, .times = 1});
    plug(base);
    ASSERT_TRUE(base.waitForPacket("10 06 20 00 00 02 0C 04"));
    base.type("headset off");
    base.wq().release();
    base.forget();
    base.type("headset on");
    EXPECT_TRUE(base.waitForPacket("10 07 20 00 00 01 01 02 00")) << "its session is opened anew";
    EXPECT_TRUE(childrenBecome(1));
}

TEST_F(SecondGenerationCalls, ClientsHearOfTheMobilePhonesCall) {
    VirtualWqDevice base(Model::base());
    plug(base);
    ASSERT_TRUE(childrenBecome(2));
    base.type("phone ring 5551234");
    ASSERT_TRUE(listener.waitFor(MOBILE_CALL_RINGING));
    ASSERT_TRUE(listener.waitFor(CALL_RINGING));
    EXPECT_EQ(option(listener.last(CALL_RINGING), "LineType"), "LINE_TYPE_MOBILE");

    auto& mobile = dynamic_cast<IATDCommand&>(*Corvex::hostCommandOf(manager->shareDevice({}).get()));
    EXPECT_EQ(mobile.AnswerMobileCall(), DM_RESULT_SUCCESS);
    ASSERT_TRUE(listener.waitFor(MOBILE_CALL_IN_PROGRESS));
    base.type("phone end");
    ASSERT_TRUE(listener.waitFor(MOBILE_CALL_ENDED));
    EXPECT_TRUE(eventually([&] { return manager->IsIdle(); }));
    EXPECT_FALSE(base.hid().feature(Hid::kMobileLine));

    // A phone that leaves tells no end of its call.
    base.type("phone ring 5551234");
    ASSERT_TRUE(listener.waitFor(CALL_RINGING, 2));
    base.type("headset off");
    EXPECT_TRUE(eventually([&] { return manager->IsIdle(); }));
}

TEST_F(SecondGenerationCalls, APhonesCallEndsThoughAnotherHeadsetWasChosen) {
    VirtualWqDevice base(Model::base()), corded(Model::corded());
    plug(base);
    ASSERT_TRUE(childrenBecome(2));
    plug(corded);
    base.type("phone ring 5551234");
    ASSERT_TRUE(listener.waitFor(CALL_RINGING));
    EXPECT_EQ(manager->setActiveDevice(corded.path().c_str()), CM_RESULT_SUCCESS);
    base.type("phone end");
    ASSERT_TRUE(eventually([&] { return manager->IsIdle(); })) << "no other call could ring";
    EXPECT_TRUE(rings(corded, 1));
}

TEST_F(SecondGenerationCalls, NoLineStaysHeldWithoutItsCall) {
    VirtualWqDevice other(Model::corded());
    const auto leaveBeside = [&](Softphone& holder, VirtualWqDevice& unit, bool endsItself) {
        EXPECT_TRUE(rings(unit, 2));
        endsItself ? void(holder.report(&ICallManager::terminateCall, 1))
                   : manager->sessionRemoved(&holder.session);
        phone.report(&ICallManager::terminateCall, 2);
    };
    using Way = std::function<void(Softphone&, VirtualWqDevice&)>;
    // clang-format off
    const std::pair<const char*, Way> ways[] = {
        {"it ends while another rings",          [&](auto& holder, auto& unit) { leaveBeside(holder, unit, true); }},
        {"its session goes while another rings", [&](auto& holder, auto& unit) { leaveBeside(holder, unit, false); }},
        {"it moves away",                        [&](auto&, auto&) { manager->setActiveDevice(other.path().c_str()); }},
        {"it ends while the headset is let go",  [&](auto& holder, auto&) {
            manager->setCallControl(false);
            holder.report(&ICallManager::terminateCall, 1);
            const int before = listener.count(DEVICE_ADDED);
            manager->setCallControl(true);
            EXPECT_TRUE(listener.waitFor(DEVICE_ADDED, before + 2));
            manager->IsIdle();
        }},
    };
    // clang-format on
    plug(other);
    for (const Model& model : {oneLine(), Model::base()}) {
        for (const auto& [name, way] : ways) {
            SCOPED_TRACE(model.product + ": " + name);
            VirtualWqDevice unit(model);
            plug(unit);
            manager->setActiveDevice(unit.path().c_str());
            Softphone holder(PluginName::Zoom, 4300, manager);
            holder.outgoing(1);
            holder.report(&ICallManager::holdCall, 1);
            ASSERT_TRUE(unit.hid().feature(Hid::kVoipHold));
            way(holder, unit);
            EXPECT_FALSE(unit.hid().feature(Hid::kVoipHold));
            EXPECT_FALSE(unit.hid().feature(Hid::kVoipLine));
            manager->sessionRemoved(&holder.session);
            EXPECT_TRUE(manager->IsIdle());
            unplug(unit);
        }
    }
}

/// The clock runs at its own speed, so that a wait for an answer shows.
class SecondGenerationSilence : public SecondGenerationDesk {
protected:
    SecondGenerationSilence() : SecondGenerationDesk(1) {}

    /// `limit` is shorter than the wait that must not happen.
    void expectRingWithin(
        std::chrono::seconds limit, VirtualWqDevice& unit, int32_t call,
        const std::function<void()>& before = [] {}) {
        const auto start = std::chrono::steady_clock::now();
        before();
        EXPECT_TRUE(rings(unit, call));
        EXPECT_LT(std::chrono::steady_clock::now() - start, limit);
    }
};

TEST_F(SecondGenerationSilence, ABaseThatAnswersNoPacketRingsAndIsAnswered) {
    VirtualWqDevice base(Model::base());
    base.wq().addFault({.effect = Fault::Silent});
    expectRingWithin(8s, base, 1, [&] { base.plug(); }); // metadata may be awaited for 9 s
    base.type("talk");
    EXPECT_TRUE(phone.waitFor(CALL_IN_PROGRESS));
}

TEST_F(SecondGenerationSilence, ABaseThatFallsSilentDelaysNoRing) {
    VirtualWqDevice base(Model::base());
    base.wq().addFault({.effect = Fault::Hold, .type = GetSetting, .id = 0x0C00});
    plug(base);
    ASSERT_TRUE(base.waitForPacket("10 06 00 00 00 02 0C 00"));
    expectRingWithin(4s, base, 1); // an answer is awaited for 5 s
    phone.report(&ICallManager::terminateCall, 1);
    base.wq().release();

    // Undocking asks the base whether that answers a call.
    base.wq().addFault({.effect = Fault::Hold, .id = 0x0F1E, .times = 1});
    base.type("dock");
    ASSERT_TRUE(listener.waitFor(DOCKED));
    base.type("undock");
    ASSERT_TRUE(base.waitForPacket("10 06 00 00 00 02 0F 1E"));
    expectRingWithin(4s, base, 2);
    base.wq().release();
    EXPECT_TRUE(phone.waitFor(ACCEPT_CALL));
}

TEST_F(SecondGenerationSilence, AskingForTheDialToneHoldsUpNoSoftphone) {
    VirtualWqDevice base(Model::base());
    plug(base);
    base.wq().addFault({.effect = Fault::Hold, .id = 0x0A34, .times = 1});
    base.type("dock");
    ASSERT_TRUE(listener.waitFor(DOCKED));
    base.type("undock");
    ASSERT_TRUE(base.waitForPacket("10 06 00 00 00 02 0A 34"));
    EXPECT_TRUE(manager->IsIdle()); // takes the main lock
    EXPECT_EQ(listener.count(UNDOCKED), 0) << "the answer is still awaited";
    base.wq().release();
    EXPECT_TRUE(listener.waitFor(UNDOCKED));
}

class SecondGenerationStorm : public SecondGenerationDesk {
protected:
    SecondGenerationStorm() : SecondGenerationDesk(50) {}
};

/// The base or its headset leaves at any point of an exchange, a child's creation and a battery event.
TEST_F(SecondGenerationStorm, EverythingReturns) {
    VirtualWqDevice base(Model::base());
    base.wq().addFault({.effect = Fault::Late, .delay = 1ms});
    for (int round = 0; round < 200; ++round) {
        base.wq().setPresent(kHeadsetAddress, false);
        base.plug();
        std::shared_ptr<IDevice> device;
        ASSERT_TRUE(eventually([&] { return (device = manager->shareDevice({})) != nullptr; }));
        base.type("headset on");

        ChildSettings settings;
        if (round % 5 == 0) {
            ASSERT_TRUE(eventually([&] {
                base.wq().sendEvent(0x0C00, {portOf(kHeadsetAddress)}); // an opening may have run out of time
                return !childrenOf(device.get()).empty();
            }));
            IConnectedDeviceSettings* held = nullptr;
            childrenOf(device.get()).front()->getDeviceSettings(&held);
            settings.reset(held);
        }
        auto version = std::async(std::launch::async, [share = std::move(device)]() mutable {
            wchar_t text[32];
            Corvex::hostCommandOf(share.get())->getVersion(VERSION_TYPE_REMOTE, text, std::size(text));
            share.reset();
        });
        auto read = std::async(std::launch::async, [&] {
            bool on = false;
            if (settings) settings->getAnswerOnDon(on);
        });
        phone.incoming(round);
        std::this_thread::sleep_for(std::chrono::microseconds(round % 23 * 700));
        base.type("battery 3");
        if (round % 2 == 0) base.type("headset off");
        if (round % 4 == 0) version.wait();
        unplug(base);
        version.get();
        read.get();
        phone.report(&ICallManager::terminateCall, round);
        // The child is released with the last share of its base, which the call manager's worker may hold.
        EXPECT_TRUE(
            eventually([&] { return !settings || settings->setAnswerOnDon(true) == DM_RESULT_FAIL; }));
    }

    plug(base);
    ASSERT_TRUE(rings(base, 1000));
    base.type("talk");
    EXPECT_TRUE(phone.waitFor(ACCEPT_CALL));
}

} // namespace
