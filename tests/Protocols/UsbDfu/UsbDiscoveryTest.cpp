// labels: threads
#include "Protocols/UsbDfu/XJUsbDiscovery.h"
#include "tests/Support/EventRecorder.h"
#include "tests/Support/Usb/SimulatedUsbBus.h"

#include <gmock/gmock.h>

#include <memory>
#include <string>

namespace {

TEST(UsbDiscovery, ReportsWhatPassesItsFilters) {
    SimulatedUsbBus bus;
    const auto named = std::make_shared<PlainUsbDevice>(0x0A12, 7);
    named->description.strings[5] = "Caf\xE9";
    bus.plug(named, 1);
    EventLog events;
    xj::UsbDiscovery discovery;
    discovery.setFilter({xj::UsbFilter(0x0A12), xj::UsbFilter(0xFFF1, 1)});
    ASSERT_TRUE(discovery.start());
    discovery.setCallback(
        [&](const xj::UsbIdentifier& id, bool arrived) { events.add(arrived ? "+" : "-", id.productId()); });
    EXPECT_EQ(events.take(), "+7");

    xj::UsbDevice device;
    std::string text;
    ASSERT_EQ(device.bindLocation(named->locationId()), xj::kIOReturnSuccess);
    EXPECT_EQ(device.getStringDescriptor(text, 5, device.chooseStringDescriptorLanguageId()),
              xj::kIOReturnSuccess);
    EXPECT_EQ(text, "Caf\\u00e9");

    bus.plug(std::make_shared<PlainUsbDevice>(0xFFF1, 2), 2);
    const auto nameless = bus.plug(std::make_shared<PlainUsbDevice>(0xFFF1, 1), 3);
    named->unplug();
    EXPECT_EQ(events.take(2), "+1; -7");
    xj::UsbDiscovery::DeviceInfo info;
    EXPECT_FALSE(discovery.getDeviceInfo(info, {0xFFF1, 1, named->locationId()}));
    EXPECT_TRUE(discovery.getDeviceInfo(info, {0xFFF1, 1, nameless->locationId()}));
    EXPECT_EQ(info.name, "Unidentified device from Unknown Vendor");
}

TEST(UsbDiscovery, MayEndOnItsQueueWhileDevicesComeAndGo) {
    SimulatedUsbBus bus;
    const auto device = bus.plug(std::make_shared<PlainUsbDevice>(0x047F, 1));
    Platform::SerialQueue queue("Owner");
    int calls = 0;
    for (int round = 0; round < 5; ++round) {
        queue.runAndWait([&] {
            XJUsbDiscovery discovery(queue);
            discovery.setDelegate([&](XJUsbDiscovery&) { ++calls; });
            EXPECT_TRUE(discovery.start());
            device->replug();
        });
    }
    queue.stop();
    EXPECT_EQ(calls, 0);
}

TEST(UsbFilter, ReadsRangesFromText) {
    // clang-format off
    const std::pair<const char*, const char*> kCases[] = {
        {"7-3",         "3-7"},
        {"1000 : 2000", "1000-2000"},
        {"1133-",       "1133"},
        {"x",           "0"},
        {"65537",       "1"},
    };
    // clang-format on
    for (const auto& [text, expected] : kCases) {
        XJUsbFilter filter;
        filter.vendorId.setString(text);
        EXPECT_EQ(filter.vendorId.string(), expected);
    }
}

TEST(RunLoop, CallsKeepTheirOrderAndATimerFiresOnTheQueue) {
    EventLog events;
    xj::RunLoopThread thread("Test");
    thread.async([&] { events.add("first"); });
    EXPECT_EQ(thread.call([&] { return thread.call([&] { return events.take(); }); }), "first");
    EXPECT_FALSE(thread.hasPendingCalls());

    xj::RunLoopTimer timer(*thread.runLoop());
    timer.delay([&] { events.add("replaced"); }, 1000);
    timer.repeat([&] { events.add(thread.runLoop()->isCurrent()); }, 0.001);
    EXPECT_THAT(events.take(2), testing::StartsWith("1; 1"));
}

} // namespace
