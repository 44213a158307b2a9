// labels: threads
#include "Platform/HidBus.h"
#include "Platform/PollLoop.h"
#include "Platform/UsbLocation.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/Threads.h"
#include "tests/Support/VirtualDevice.h"

#include <gtest/gtest.h>

#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <deque>
#include <filesystem>
#include <future>
#include <optional>
#include <stdexcept>
#include <sys/resource.h>
#include <sys/stat.h>
#include <thread>

using Platform::HidBus;
using Platform::HidDeviceInfo;
using namespace std::chrono_literals;

namespace {

using Bytes = std::vector<uint8_t>;

/// A bus for the vendor 047F that remembers its events.
class HidBusTest : public testing::Test {
protected:
    struct Happened {
        HidBus::Event event;
        uint16_t productId;
    };

    Happened next() {
        std::unique_lock lock(m_mutex);
        if (!m_changed.wait_for(lock, kWaitLimit, [this] { return !m_events.empty(); }))
            throw std::runtime_error("no event");
        const Happened event = m_events.front();
        m_events.pop_front();
        return event;
    }

    std::shared_ptr<Platform::HidDevice> plugAndOpen(VirtualDevice& device) {
        device.plug();
        EXPECT_EQ(next().event, HidBus::Event::Arrived);
        return bus.open(bus.devices().at(0));
    }

    /// The next event keeps its callback busy until this is given up.
    std::unique_lock<std::mutex> holdCallbacks() { return std::unique_lock(m_mutex); }

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::deque<Happened> m_events;

protected:
    VirtualBus socket;
    HidBus bus{"Test_Hid", {{0x047F, 0}}, [this](HidBus::Event event, const HidDeviceInfo& device) {
                   const std::lock_guard lock(m_mutex);
                   m_events.push_back({event, device.productId});
                   m_changed.notify_all();
               }};
};

TEST_F(HidBusTest, ListsWhatIsPluggedInAndTellsOfIt) {
    VirtualDevice::Description description = VirtualDevice::standard();
    description.product = "A \"quoted\" name";
    VirtualDevice device(description);
    device.plug();
    EXPECT_EQ(next().productId, 0x0ABC);
    const HidDeviceInfo info = bus.devices().at(0);
    EXPECT_EQ(info.product, "A \"quoted\" name");
    EXPECT_EQ(info.locationId, 0x01100000u);
    EXPECT_EQ(info.primaryUsagePage, 0xFFA0);
    EXPECT_EQ(info.primaryUsage, 3);
    EXPECT_EQ(info.maxInputReportSize, 64);
    EXPECT_EQ(info.descriptor, description.descriptor);

    VirtualBus::power('S');
    EXPECT_EQ(next().event, HidBus::Event::Sleeping);
    device.unplug();
    EXPECT_EQ(next().event, HidBus::Event::Removed);
    EXPECT_TRUE(bus.devices().empty());
    EXPECT_EQ(bus.open(info), nullptr);

    description.vendorId = 0x1234;
    VirtualDevice foreign(description);
    foreign.plug();
    VirtualBus::power('W');
    EXPECT_EQ(next().event, HidBus::Event::Woken) << "nothing of the foreign device";
}

TEST_F(HidBusTest, OnlyTheUserMayConnect) {
    struct stat file {};
    ASSERT_EQ(::stat(std::getenv("TESSEL_HID_SOCKET"), &file), 0);
    EXPECT_EQ(file.st_mode & 0777, 0600u);
}

TEST_F(HidBusTest, ASecondProductLeavesTheSocketToTheFirst) {
    const auto runAnother = [] { HidBus("Other_Hid", {}, [](HidBus::Event, const HidDeviceInfo&) {}); };
    runAnother();
    VirtualDevice device(VirtualDevice::standard());
    device.plug();
    EXPECT_EQ(next().event, HidBus::Event::Arrived);

    const std::string path = std::getenv("TESSEL_HID_SOCKET");
    bus.stop();
    EXPECT_FALSE(std::filesystem::exists(path));
    sockaddr_un address{.sun_family = AF_UNIX};
    path.copy(address.sun_path, sizeof(address.sun_path) - 1);
    const Platform::File killed(::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0));
    ASSERT_EQ(::bind(killed.get(), reinterpret_cast<sockaddr*>(&address), sizeof(address)), 0);
    runAnother();
    EXPECT_FALSE(std::filesystem::exists(path)) << "what a killed one left is taken over";
}

bool otherThreadsSleep() {
    for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
        const pid_t thread = std::stoi(task.path().filename());
        if (thread != ::gettid() && !isAsleep(thread)) return false;
    }
    return true;
}

TEST_F(HidBusTest, RestsWhileNoDescriptorIsLeft) {
    VirtualDevice before(VirtualDevice::standard());
    plugAndOpen(before);
    // The sanitizer needs descriptors when it first checks a type, as it does when a thread starts or ends.
    ASSERT_TRUE(eventually(otherThreadsSleep));
    sockaddr_un address{.sun_family = AF_UNIX};
    std::string(std::getenv("TESSEL_HID_SOCKET")).copy(address.sun_path, sizeof(address.sun_path) - 1);
    const Platform::File waiting(::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0)); // the lowest free one
    rlimit usual{};
    ::getrlimit(RLIMIT_NOFILE, &usual);
    const rlimit usedUp{static_cast<rlim_t>(waiting.get()), usual.rlim_max};

    ::setrlimit(RLIMIT_NOFILE, &usedUp);
    const int connected = ::connect(waiting.get(), reinterpret_cast<sockaddr*>(&address), sizeof(address));
    const std::clock_t start = std::clock();
    std::this_thread::sleep_for(500ms);
    const std::clock_t processorTime = std::clock() - start;
    ::setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_EQ(connected, 0);
    EXPECT_LT(processorTime, CLOCKS_PER_SEC / 10);

    VirtualDevice::Description description = VirtualDevice::standard();
    ++description.locationId;
    VirtualDevice after(description);
    after.plug();
    EXPECT_EQ(next().event, HidBus::Event::Arrived);
}

TEST_F(HidBusTest, ClosesTheConnectionOfWhoIntroducesItselfBadly) {
    const std::string good = R"("vendorId":1151,"productId":1,"versionNumber":1,"locationId":1,"product":"",)"
                             R"("manufacturer":"","serialNumber":"")";
    for (const std::string& hello :
         {std::string("hello"), "{" + good + "}", "{" + good + R"(,"descriptor":"0g"})",
          "{" + good + R"(,"descriptor":"0"})", std::string(R"({"vendorId":-1})")}) {
        const int peer = HidSocketDevice::connectTo(std::getenv("TESSEL_HID_SOCKET"));
        ASSERT_GT(::send(peer, hello.data(), hello.size(), MSG_NOSIGNAL), 0);
        char byte = 0;
        EXPECT_EQ(::recv(peer, &byte, 1, 0), 0) << hello;
        ::close(peer);
    }
}

TEST_F(HidBusTest, CarriesReportsBothWays) {
    VirtualDevice device(VirtualDevice::standard());
    device.setFeature({3, 0xE5});
    device.setInput({1, 0x02});
    const auto open = plugAndOpen(device);
    ASSERT_TRUE(open);

    const Bytes output{2, 0x05};
    EXPECT_EQ(open->setOutputReport(output.data(), output.size()), 0);
    EXPECT_TRUE(device.waitForOutput(output));
    Bytes buffer{3, 0, 0};
    size_t received = 0;
    EXPECT_EQ(open->getFeatureReport(buffer.data(), buffer.size(), received), 0);
    EXPECT_EQ(received, 2u);
    EXPECT_EQ(buffer, (Bytes{3, 0xE5, 0}));
    buffer = {1};
    EXPECT_EQ(open->getInputReport(buffer.data(), 1, received), 0) << "a short buffer gets what fits";
    EXPECT_EQ(received, 1u);

    // clang-format off
    constexpr std::pair<HidSocketDevice::Status, int> kErrors[] = {
        {HidSocketDevice::Failed,   EIO},
        {HidSocketDevice::NoAnswer, ETIMEDOUT},
        {HidSocketDevice::Overrun,  EOVERFLOW},
    };
    // clang-format on
    for (const auto& [status, error] : kErrors) {
        device.answerWith(HidSocketDevice::SetFeature, status);
        EXPECT_EQ(open->setFeatureReport(buffer.data(), 1), error);
    }
    device.unplug();
    EXPECT_EQ(open->setOutputReport(output.data(), output.size()), ENODEV);
}

TEST_F(HidBusTest, ADeviceLeavesBeforeItIsBack) {
    VirtualDevice device(VirtualDevice::standard());
    const auto open = plugAndOpen(device);
    open->setInputCallback([](const Bytes&) { std::this_thread::sleep_for(1ms); });
    for (int i = 0; i < 50; ++i)
        device.send({1, 1});
    device.unplug();
    device.plug();
    EXPECT_EQ(next().event, HidBus::Event::Removed);
    EXPECT_EQ(next().event, HidBus::Event::Arrived);
}

TEST_F(HidBusTest, AnAnswerCountsThoughTheDeviceLeavesRightAfterIt) {
    for (int round = 0; round < 20; ++round) {
        std::promise<void> asked, left;
        std::optional<HidSocketDevice> device;
        device.emplace(std::getenv("TESSEL_HID_SOCKET"), VirtualDevice::standard(), [&](auto, auto&) {
            asked.set_value();
            return HidSocketDevice::Done;
        });
        ASSERT_EQ(next().event, HidBus::Event::Arrived);
        const auto open = bus.open(bus.devices().at(0));
        // This holds the bus up, so that it reads the answer and the end of the connection in one go.
        open->setInputCallback([hasLeft = left.get_future().share()](const Bytes&) { hasLeft.wait(); });
        device->sendInput({1, 1});
        const std::jthread leaving([&] {
            asked.get_future().wait();
            device->stopServing();
            device.reset();
            left.set_value();
        });
        const Bytes report{2, 0};
        EXPECT_EQ(open->setOutputReport(report.data(), report.size()), 0);
        ASSERT_EQ(next().event, HidBus::Event::Removed);
    }
}

TEST_F(HidBusTest, InputReportsWaitForNobodysCallback) {
    VirtualDevice device(VirtualDevice::standard());
    const auto open = plugAndOpen(device);
    std::promise<void> last;
    Bytes seen;
    open->setInputCallback([&](const Bytes& report) {
        seen.push_back(report.at(1));
        if (report[1] == 199) last.set_value();
        throw std::runtime_error("a failure costs one report, not the device");
    });
    Bytes sent;
    {
        const auto busy = holdCallbacks();
        VirtualBus::power('S');
        for (uint8_t i = 0; i < 200; ++i) {
            device.send({1, i});
            sent.push_back(i);
        }
        EXPECT_EQ(last.get_future().wait_for(kWaitLimit), std::future_status::ready);
    }
    EXPECT_EQ(next().event, HidBus::Event::Sleeping);

    open->setInputCallback(nullptr);
    device.send({1, 1});
    EXPECT_EQ(open->setOutputReport(sent.data(), 1), 0);
    EXPECT_EQ(seen, sent) << "nothing after the callback was taken away";
}

TEST_F(HidBusTest, GivesUpOnADeviceThatDoesNotAnswer) {
    HidSocketDevice::Description description = VirtualDevice::standard();
    std::promise<void> end;
    HidSocketDevice silent(std::getenv("TESSEL_HID_SOCKET"), description,
                           [ended = end.get_future().share()](auto, auto&) {
                               ended.wait();
                               return HidSocketDevice::Done;
                           });
    next();
    const auto open = bus.open(bus.devices().at(0));
    const Bytes report{2, 0};
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(open->setOutputReport(report.data(), 2), ETIMEDOUT);
    EXPECT_GE(std::chrono::steady_clock::now() - start, 5s);
    end.set_value();
}

TEST(HidDeviceInfo, ReadsTheDescriptor) {
    struct {
        const char* what;
        Bytes descriptor;
        uint16_t page, usage, longestInput;
        bool hasReportIds;
    } const cases[] = {
        {"no report ids, a 16-bit usage",
         {0x05, 0x0C, 0x0A, 0x23, 0x01, 0xA1, 0x01, 0x75, 0x08, 0x95, 0x03, 0x81, 0x02, 0xC0},
         0x0C,
         0x0123,
         3,
         false},
        {"a usage with its page",
         {0x05, 0x0C, 0x0B, 0x05, 0x00, 0x0B, 0x00, 0xA1, 0x01, 0x85, 0x01, 0x75, 0x01, 0x95, 0x09, 0x81,
          0x02, 0xC0},
         0x0B,
         5,
         3,
         true},
        {"the longest of two reports, after a Pop",
         {0x05, 0x0C, 0x09, 0x01, 0xA1, 0x01, 0x75, 0x08, 0x95, 0x02, 0x85, 0x01,
          0xA4, 0x95, 0x09, 0x81, 0x02, 0xB4, 0x85, 0x02, 0x81, 0x02, 0xC0},
         0x0C,
         1,
         10,
         true},
        {"output only, cut off",
         {0x05, 0x0C, 0x09, 0x01, 0xA1, 0x01, 0x75, 0x08, 0x95, 0x02, 0x91, 0x02, 0x27},
         0x0C,
         1,
         0,
         false},
    };
    for (const auto& test : cases) {
        HidDeviceInfo info;
        info.descriptor = test.descriptor;
        info.readDescriptor();
        EXPECT_EQ(info.primaryUsagePage, test.page) << test.what;
        EXPECT_EQ(info.primaryUsage, test.usage) << test.what;
        EXPECT_EQ(info.maxInputReportSize, test.longestInput) << test.what;
        EXPECT_EQ(info.hasReportIds, test.hasReportIds) << test.what;
    }
}

TEST(UsbLocation, IsBusAndPorts) {
    EXPECT_EQ(Platform::usbLocationId("3-1"), 0x03100000u);
    EXPECT_EQ(Platform::usbLocationId("20-1.4.12"), 0x1414C000u);
    EXPECT_EQ(Platform::usbLocationId("usb1"), 0u);
    const uint8_t ports[] = {1, 4, 12};
    EXPECT_EQ(Platform::usbLocationId(20, ports, 3), 0x1414C000u);
    EXPECT_NE(Platform::locationIdOfAddress("a"), Platform::locationIdOfAddress("b"));
}

} // namespace
