// labels: threads
// Desk-phone calls on a virtual base, through the device manager and the HID bus.
#include "Api/Sessions/SoftphoneTable.h"
#include "DeviceManager/Manager/NotificationManager.h"
#include "tests/CallManager/CallManagerFixture.h"
#include "tests/Support/CallHeadset.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/ManagedDevices.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

/// A base with a desk phone on it.
class DeskPhoneBase : public VirtualDevice {
public:
    enum Input : uint8_t { Key = 0x01, Rings = 0x02, Link = 0x04, ComputersLink = 0x08 }; ///< 60, D1, D3, D4

    DeskPhoneBase() : VirtualDevice(describe()) {
        setInput({1, 0});
        setFeature({3, 0});
        setFeature({4, 0});
    }

    void set(Input what, bool on) {
        m_state = static_cast<uint8_t>(on ? m_state | what : m_state & ~what);
        setInput({1, m_state});
        send({1, m_state});
    }
    void press(Input key) {
        set(key, true);
        set(key, false);
    }
    bool lineIsOpen() const {
        bool open = false;
        for (const Written& one : written())
            if (one.kind == HidSocketDevice::OutputReport && one.report[0] == 2) open = one.report[1] & kLine;
        return open;
    }
    bool holdsComputersLine() const {
        return std::ranges::any_of(written(), [](const Written& one) {
            return one.kind == HidSocketDevice::SetFeature && one.report == Report{3, kComputersHold};
        });
    }

private:
    static constexpr uint8_t kLine = 0x04, kComputersHold = 0x02; ///< AC, 22

    static Description describe() {
        using B = DescriptorBuilder;
        Description device;
        device.productId = 0xAC20;
        device.product = "Virtual base";
        device.descriptor = B(0xFFA0, 3)
                                .buttons(B::Input, 1, {0x60, 0xD1, 0xD3, 0xD4, 0xD2})
                                .buttons(B::Output, 2, {0x8D, 0x8F, 0xAC, 0xA1, 0x9E, 0xDC})
                                .buttons(B::Feature, 3, {0x23, 0x22, 0x24})
                                .value(B::Feature, 4, 0xA5, 8)
                                .build();
        return device;
    }

    uint8_t m_state = 0;
};

TEST(VirtualMarivoCalls, TwoDeskPhoneCalls) {
    const ManagedDevices devices;
    NotificationManager updates;
    RecordingListener listener;
    auto* const manager = new Corvex::CallManager(devices.manager, nullptr, &updates);
    manager->registerCallback(&listener);
    manager->Init(nullptr);
    DeskPhoneBase base;
    base.plug();
    ASSERT_TRUE(eventually([&] { return manager->isActiveDevice(base.path().c_str()); }));
    const auto calls = [manager] { return manager->GetCallsFromSource(LINE_TYPE_PSTN, nullptr).size(); };

    base.set(DeskPhoneBase::Rings, true);
    ASSERT_TRUE(listener.waitFor(CALL_RINGING));
    EXPECT_EQ(option(listener.last(CALL_RINGING), "LineType"), "LINE_TYPE_PSTN");
    ASSERT_TRUE(eventually([&] { return manager->incomingCall(); }));
    EXPECT_FALSE(base.lineIsOpen());
    base.press(DeskPhoneBase::Key);
    ASSERT_TRUE(listener.waitFor(CALL_IN_PROGRESS));
    EXPECT_TRUE(base.lineIsOpen());
    base.set(DeskPhoneBase::Link, true);
    base.set(DeskPhoneBase::Rings, false);

    base.set(DeskPhoneBase::Rings, true);
    ASSERT_TRUE(listener.waitFor(CALL_RINGING, 2));
    ASSERT_TRUE(eventually([&] { return manager->incomingCall(); }));
    EXPECT_EQ(calls(), 2u);
    base.set(DeskPhoneBase::Link, false);
    EXPECT_TRUE(eventually([&] { return calls() == 1; }));
    EXPECT_TRUE(manager->incomingCall());
    EXPECT_FALSE(base.lineIsOpen());
    base.set(DeskPhoneBase::Rings, false);
    EXPECT_TRUE(eventually([&] { return manager->IsIdle(); }));

    Softphone phone(PluginName::Larkspur, 3600, manager);
    phone.incoming(1);
    EXPECT_TRUE(phone.waitFor(CALL_RINGING));
    phone.report(&ICallManager::terminateCall, 1);
    manager->Exit();
}

TEST(VirtualMarivoCalls, ARefusedLineIsOpenedOnceTheBaseTakesIt) {
    const ManagedDevices devices;
    NotificationManager updates;
    auto* const manager = new Corvex::CallManager(devices.manager, nullptr, &updates);
    manager->Init(nullptr);
    CallHeadset headset(0x0C10);
    DeskPhoneBase base;
    base.whenWritten = [&](const VirtualDevice::Report& report) {
        constexpr uint8_t kComputersLine = 0x08; // A1
        if (report[0] == 2 && report[1] & kComputersLine) base.set(DeskPhoneBase::ComputersLink, true);
    };
    for (VirtualDevice* const device : std::initializer_list<VirtualDevice*>{&headset, &base}) {
        device->plug();
        ASSERT_TRUE(eventually([&] { return manager->shareDevice(device->path()) != nullptr; }));
    }
    Softphone phone(PluginName::Larkspur, 3600, manager);
    phone.outgoing(1);
    phone.report(&ICallManager::holdCall, 1);

    base.answerWith(HidSocketDevice::OutputReport, HidSocketDevice::Failed);
    manager->setActiveDevice(base.path().c_str());
    base.answerWith(HidSocketDevice::OutputReport, HidSocketDevice::Done);
    EXPECT_TRUE(eventually([&] { return base.holdsComputersLine(); }));
    phone.report(&ICallManager::terminateCall, 1);
    manager->Exit();
}

} // namespace
