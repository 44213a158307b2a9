// hidraw, udev and the access rule, with the product as the ordinary user at the screen.
#include "Platform/HidBus.h"
#include "Platform/Usb.h"
#include "tests/Kernel/Guest.h"
#include "tests/Kernel/KernelHidBridge.h"
#include "tests/Support/Eventually.h"
#include "tools/virtual-headset/HidSocketDevice.h"
#include "tools/virtual-headset/Kinds.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

namespace fs = std::filesystem;
using testing::HasSubstr;
using Way = KernelHidBridge::Way;

namespace {

const fs::path kRule = "/etc/udev/rules.d/70-corvex-atrium.rules";

/// A kind of `virtual-headset`, plugged into the kernel.
class KernelHeadset {
public:
    KernelHeadset(Way way, std::string_view kindName) : m_bridge(way) {
        const Kind& kind = *std::ranges::find(kinds(), kindName,
                                              [](const Kind& each) { return std::string_view(each.name); });
        m_device = kind.make({m_bridge.socketPath, kind.productId, [this](const std::string& sentence) {
                                  const std::lock_guard lock(m_mutex);
                                  m_said += sentence + "\n";
                              }});
        m_device->plug();
    }

    PlayedDevice* operator->() { return m_device.get(); }
    void type(const std::string& line) { EXPECT_TRUE(obey(m_device->commands(), line)); }
    /// Waits for the words, and forgets all that was said up to them.
    [[nodiscard]] bool says(const std::string& words) {
        return patiently([&] {
            const std::lock_guard lock(m_mutex);
            const size_t found = m_said.find(words);
            if (found != std::string::npos) m_said.erase(0, found + words.size());
            return found != std::string::npos;
        });
    }

private:
    std::mutex m_mutex;
    std::string m_said;
    KernelHidBridge m_bridge;
    std::unique_ptr<PlayedDevice> m_device;
};

/// The headless host as the user runs it.
class Product {
public:
    Product() {
        EXPECT_TRUE(patiently([] { return !ask("SessionManager/PluginList").empty(); }));
    }
    ~Product() {
        kill(m_host->pid(), SIGTERM);
        EXPECT_TRUE(m_host->wait(std::chrono::minutes(2)));
        EXPECT_EQ(m_host->exitCode(), 0);
    }

    static std::string ask(const std::string& request) {
        return run("curl --silent --globoff 'http://127.0.0.1:32017/Tessel/" + request + "'").output;
    }

    /// Waits until a headset is active, and returns its path.
    static std::string activePath() {
        std::string info;
        EXPECT_TRUE(patiently([&] {
            return (info = ask("DeviceServices/Info")).find("HID_Device") != std::string::npos;
        })) << info;
        const size_t start = info.find("HID_Device");
        return start == std::string::npos ? "" : info.substr(start, info.find('"', start) - start);
    }

private:
    const std::unique_ptr<Platform::ChildProcess> m_host =
        startAsUser("exec '/project/build/release/Corvex Atrium/Contents/MacOS/headless-host'");
};

struct CallCase {
    Way way;
    const char* kind;
};

class ACall : public testing::TestWithParam<CallCase> {};

TEST_P(ACall, IsAnsweredAndThePathSurvivesAReplug) {
    const Product product;
    KernelHeadset headset(GetParam().way, GetParam().kind);
    const std::string path = Product::activePath();

    const std::string call = "name=me&callID=%7B%22Id%22:%221%22%7D";
    Product::ask("SessionManager/Register?name=me");
    Product::ask("CallServices/IncomingCall?" + call +
                 "&route=ToHeadset&tones=Unknown&contact=%7B%22Name%22:%22Ann%22%7D");
    ASSERT_TRUE(headset.says("it rings"));
    headset.type("talk");
    EXPECT_TRUE(patiently([] {
        return Product::ask("CallServices/CallEvents?name=me").find("\"Action\":1,") != std::string::npos;
    }));
    Product::ask("CallServices/TerminateCall?" + call);

    headset->unplug();
    EXPECT_TRUE(patiently(
        [] { return Product::ask("DeviceServices/Info").find("HID_Device") == std::string::npos; }));
    headset->plug();
    EXPECT_EQ(Product::activePath(), path);
}

INSTANTIATE_TEST_SUITE_P(BothGenerations, ACall,
                         testing::Values(CallCase{Way::Usb, "headset"}, CallCase{Way::Uhid, "corded2"}),
                         [](const auto& each) { return std::string(each.param.kind); });

TEST(Access, MayComeLate) {
    fs::rename(kRule, "/etc/rule");
    run("udevadm control --reload");
    KernelHeadset headset(Way::Uhid, "headset");
    EXPECT_TRUE(patiently([] { return fs::exists("/dev/hidraw0"); }));
    const Product product;
    EXPECT_THAT(Product::ask("DeviceServices/Info"), testing::Not(HasSubstr("HID_Device")));

    fs::rename("/etc/rule", kRule);
    run("udevadm control --reload && udevadm trigger --subsystem-match=usb --subsystem-match=hidraw");
    EXPECT_TRUE(headset.says("signed on"));
}

TEST(Access, IsGivenToHeadsetsAndNotToKeyboards) {
    // clang-format off
    const struct { uint16_t vendorId, productId; bool isAllowed; } kDevices[] = {
        {0x047F, 0x0C10, true},
        {0x095D, 0x9201, true},
        {0x04CC, 0xACED, true},
        {0x04CC, 0x1234, false},
        {0x413C, 0xFFFE, true},
        {0x413C, 0x2107, false}, // this vendor's devices without sound
        {0x046D, 0xC31C, false},
    };
    // clang-format on
    const KernelHidBridge bridge(Way::Usb);
    for (const auto& [vendorId, productId, isAllowed] : kDevices) {
        const HidSocketDevice::Description description{.vendorId = vendorId,
                                                       .productId = productId,
                                                       .product = "Device",
                                                       .serialNumber = "1",
                                                       .descriptor = {0x06, 0xA0, 0xFF, 0x09, 0x03, 0xA1,
                                                                      0x01, 0x85, 0x01, 0x09, 0x01, 0x75,
                                                                      0x08, 0x95, 0x01, 0x81, 0x02, 0xC0}};
        ASSERT_TRUE(patiently([] { return !fs::exists("/dev/hidraw0"); }));
        const HidSocketDevice device(bridge.socketPath, description,
                                     [](auto, auto&) { return HidSocketDevice::Done; });
        ASSERT_TRUE(patiently([] { return fs::exists("/dev/hidraw0"); }));
        run("udevadm settle");
        for (const char* node : {"/dev/hidraw0", "$(ls /dev/bus/usb/001/* | tail -1)"})
            EXPECT_EQ(runAsUser(std::string("test -w ") + node).exitCode == 0, isAllowed)
                << std::hex << vendorId << ":" << productId << " " << node;
    }
}

class HeadsetOnUsb : public testing::Test {
protected:
    [[nodiscard]] bool eventsComeTo(const std::string& expected) {
        return patiently([&] {
            const std::lock_guard lock(m_mutex);
            return m_events == expected;
        });
    }

private:
    std::mutex m_mutex;
    std::string m_events; ///< "+" for each arrival and "-" for each removal

protected:
    Platform::HidBus bus{
        "Bus", {{0x047F, 0}}, [this](Platform::HidBus::Event event, const Platform::HidDeviceInfo&) {
            const std::lock_guard lock(m_mutex);
            m_events += event == Platform::HidBus::Event::Arrived ? '+' : '-';
        }};
    KernelHeadset headset{Way::Usb, "headset"};
};

TEST_F(HeadsetOnUsb, LeavesAndArrivesWhenItIsReset) {
    ASSERT_TRUE(eventsComeTo("+"));
    const Platform::HidDeviceInfo before = bus.devices().at(0);
    EXPECT_EQ(bus.open(before)->reset(), 0);
    ASSERT_TRUE(eventsComeTo("+-+"));
    EXPECT_EQ(bus.devices().at(0).locationId, before.locationId);
}

TEST_F(HeadsetOnUsb, IsTakenFromTheHidDriverAndGivenBack) {
    ASSERT_TRUE(eventsComeTo("+"));
    auto connection = Platform::openUsbDevice(Platform::usbDeviceAt(bus.devices().at(0).locationId).value());
    ASSERT_TRUE(connection);
    EXPECT_EQ(connection->claim(0), 0);
    EXPECT_TRUE(eventsComeTo("+-"));

    uint8_t report[2] = {};
    constexpr Platform::UsbSetup kGetFeature3{0xA1, 0x01, 0x0303, 0};
    EXPECT_GT(connection->control(kGetFeature3, report, std::chrono::seconds(30)), 0);
    connection.reset();
    EXPECT_TRUE(eventsComeTo("+-+"));
}

} // namespace
