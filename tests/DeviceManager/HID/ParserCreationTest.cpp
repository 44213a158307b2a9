#include "DeviceManager/HID/ParserCreation.h"
#include "Portico/Clock.h"
#include "tests/Support/VirtualDevice.h"

#include <gtest/gtest.h>

#include <chrono>
#include <deque>

using namespace std::chrono_literals;

namespace {

using Bytes = std::vector<uint8_t>;

Platform::HidDeviceInfo withPage(uint16_t page) {
    Platform::HidDeviceInfo info;
    info.primaryUsagePage = page;
    return info;
}

/// A device whose descriptor the system does not know: it answers the errors in turn, then its descriptor.
class ReluctantDevice : public Platform::HidDevice {
public:
    ReluctantDevice(std::deque<int> errors, uint16_t page)
        : HidDevice(withPage(page)), m_errors(std::move(errors)) {}

    int requestDescriptor(std::vector<uint8_t>& descriptor) override {
        if (!m_errors.empty()) {
            const int error = m_errors.front();
            m_errors.pop_front();
            return error;
        }
        descriptor = VirtualDevice::standard().descriptor;
        return 0;
    }
    int setOutputReport(const uint8_t*, size_t) override { return EIO; }
    int setFeatureReport(const uint8_t*, size_t) override { return EIO; }
    int getFeatureReport(uint8_t*, size_t, size_t&) override { return EIO; }
    int getInputReport(uint8_t*, size_t, size_t&) override { return EIO; }

private:
    std::deque<int> m_errors;
};

TEST(ParserCreation, WaitsForADeviceThatIsNotReady) {
    // clang-format off
    struct {
        const char* what;
        std::deque<int> errors;
        uint16_t page;
        bool succeeds;
        std::chrono::milliseconds waits;
    } const cases[] = {
        {"ready",                             {},                       0xFFA0, true,  0ms},
        {"visible at the third attempt",      {ENODEV, ENODEV},         0xFFA0, true,  1500ms},
        {"never visible",                     {ENODEV, ENODEV, ENODEV}, 0xFFA0, false, 1500ms},
        {"two failed requests",               {EIO, EIO},               0xFFA0, true,  400ms},
        {"three failed requests",             {EIO, EIO, EIO},          0xFFA0, false, 400ms},
        {"another page than the system says", {},                       0x0C,   false, 0ms},
    };
    // clang-format on
    const Platform::FasterClock fast(50);
    for (const auto& test : cases) {
        ReluctantDevice device(test.errors, test.page);
        const auto start = Platform::now();
        EXPECT_EQ(hid_create_parser_with_retry(device) != nullptr, test.succeeds) << test.what;
        EXPECT_GE(Platform::now() - start, test.waits) << test.what;
    }
}

TEST(ParserCreation, TakesTheDescriptorsOwnPageForUnknownProducts) {
    const Bytes consumer{0x05, 0x0C, 0x09, 0x01, 0xA1, 0x01, 0x75, 0x08, 0x95, 0x01, 0x81, 0x02, 0xC0};
    const auto parser = hid_create_parser_for_device_with_pid_and_descriptor(0x0ABC, consumer);
    ASSERT_TRUE(parser);
    DeviceCaps caps;
    parser->getDeviceCaps(&caps);
    EXPECT_EQ(caps.UsagePage, 0x0C);
    EXPECT_EQ(hid_create_parser_for_device_with_pid_and_descriptor(0x0ABC, {}), nullptr);
}

} // namespace
