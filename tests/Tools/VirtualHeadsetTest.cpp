#include "Platform/HidBus.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/StandIn.h"
#include "tests/Support/VirtualDevice.h"

#include <gtest/gtest.h>

#include <chrono>
#include <future>
#include <vector>

using Platform::HidBus;
using namespace std::chrono_literals;

namespace {

TEST(VirtualHeadset, IsPlayedByCommandsAndTellsWhatIsAskedOfIt) {
    using Bytes = std::vector<uint8_t>;
    VirtualBus socket;
    std::promise<void> arrived;
    HidBus bus("Test_Hid", {{0x047F, 0x0C20}}, [&](HidBus::Event event, const auto&) {
        if (event == HidBus::Event::Arrived) arrived.set_value();
    });
    StandIn headset(VIRTUAL_HEADSET, {"--product", "0x0C20"});
    ASSERT_EQ(arrived.get_future().wait_for(kWaitLimit), std::future_status::ready);
    const auto device = bus.open(bus.devices().at(0));
    std::vector<Bytes> inputs;
    std::promise<void> complete;
    device->setInputCallback([&](const Bytes& report) {
        inputs.push_back(report);
        if (inputs.size() == 8) complete.set_value();
    });

    const Bytes signOn{2, 0x03};
    const Bytes ring{2, 0x07};
    EXPECT_EQ(device->setOutputReport(signOn.data(), 2), 0);
    EXPECT_EQ(device->setOutputReport(ring.data(), 2), 0);
    EXPECT_TRUE(headset.says("it rings"));
    headset.type("talk");
    headset.type("dock");
    headset.type("battery 3");
    headset.type("mute");
    headset.type("dance");
    EXPECT_TRUE(headset.says("unknown: dance"));
    Bytes battery{4, 0};
    size_t received = 0;
    EXPECT_EQ(device->getFeatureReport(battery.data(), 2, received), 0);
    EXPECT_EQ(battery[1], 3);
    const Bytes openLink{3, 0x03};
    EXPECT_EQ(device->setFeatureReport(openLink.data(), 2), 0);

    ASSERT_EQ(complete.get_future().wait_for(kWaitLimit), std::future_status::ready);
    EXPECT_EQ(inputs, (std::vector<Bytes>{{1, 4}, {1, 5}, {1, 4}, {1, 0}, {1, 8}, {1, 10}, {1, 8}, {1, 24}}));
}

TEST(VirtualHeadset, IsPlayedUnkindly) {
    using Bytes = std::vector<uint8_t>;
    VirtualBus socket;
    std::promise<void> arrived;
    HidBus bus("Test_Hid", {{0x047F, 0x0C20}}, [&](HidBus::Event event, const auto&) {
        if (event == HidBus::Event::Arrived) arrived.set_value();
    });
    StandIn headset(VIRTUAL_HEADSET, {"--product", "0x0C20", "--buttons", "spread"});
    ASSERT_EQ(arrived.get_future().wait_for(kWaitLimit), std::future_status::ready);
    const auto device = bus.open(bus.devices().at(0));
    std::vector<Bytes> inputs;
    std::promise<void> complete;
    device->setInputCallback([&](const Bytes& report) {
        inputs.push_back(report);
        if (inputs.size() == 3) complete.set_value();
    });
    const Bytes signOn{0x30, 1}, ring{0x32, 1};
    EXPECT_EQ(device->setOutputReport(signOn.data(), 2), 0);
    headset.type("talk");
    ASSERT_EQ(complete.get_future().wait_for(kWaitLimit), std::future_status::ready);
    EXPECT_EQ(inputs, (std::vector<Bytes>{{0x22, 1}, {0x20, 1}, {0x20, 0}})) << "out of its stand, talk";

    headset.type("refuse");
    headset.type("garble");
    headset.type("help"); // the others have been obeyed when it answers
    ASSERT_TRUE(headset.says("garble"));
    EXPECT_NE(device->setOutputReport(ring.data(), 2), 0);
    EXPECT_EQ(device->setOutputReport(ring.data(), 2), 0);
    EXPECT_TRUE(headset.says("it rings"));
    Bytes battery{4, 0};
    size_t received = 0;
    EXPECT_EQ(device->getFeatureReport(battery.data(), 2, received), 0);
    EXPECT_EQ(battery[1], 0xFF);
}

} // namespace
