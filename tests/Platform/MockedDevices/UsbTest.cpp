#include "Platform/Usb.h"

#include "tests/Support/EventRecorder.h"
#include "tests/Support/TemporaryHome.h"
#include "tests/Support/Usb/SimulatedUsbBus.h"

#include <gmock/gmock.h>

#include <chrono>
#include <fstream>

using namespace Platform;
using namespace std::chrono_literals;

namespace {

enum Request : uint8_t { kEcho = 1, kStall, kSilence, kLeave };

/// Gives back on its interrupt endpoint and to a request what it was sent last.
class Echo : public PlainUsbDevice {
public:
    Echo() : PlainUsbDevice(0x047F, 0x0ABC) {
        description.strings[2] = "Headset";
        description.strings[41] = "Chip";
    }

    EventLog driver;

private:
    Reply control(const UsbSetup& setup, Bytes& data) override {
        if (setup.request == kStall) return Reply::Stall;
        if (setup.request == kSilence) return Reply::Silence;
        if (setup.request == kLeave) unplug();
        if (setup.requestType & 0x80)
            data = m_kept;
        else
            sendInterrupt(0x81, m_kept = data);
        return Reply::Done;
    }
    bool reset() override { return true; }
    void driverChanged(uint8_t, bool bound) override { driver.add(bound ? "bound" : "unbound"); }

    Bytes m_kept;
};

class Usb : public testing::Test {
protected:
    std::unique_ptr<UsbConnection> open() { return openUsbDevice(usbDeviceAt(0x01200000).value()); }

    SimulatedUsbBus bus;
    const std::shared_ptr<Echo> device = bus.plug(std::make_shared<Echo>());
};

TEST_F(Usb, DescribesADeviceWithoutOpeningIt) {
    EXPECT_EQ(usbDevices().size(), 2u);
    EXPECT_FALSE(usbDeviceAt(0));
    const UsbDeviceInfo info = usbDeviceAt(0x01200000).value();
    EXPECT_EQ(info.productId, 0x0ABC);
    EXPECT_EQ(info.product, "Headset");
    EXPECT_EQ(info.activeConfiguration()->interfaces.at(0).endpoints.at(0).address, 0x81);
    EXPECT_EQ(usbDriversOf(info), std::vector<std::string>{"usbhid"});
}

TEST_F(Usb, TransfersBetweenClaimAndRelease) {
    for (const bool direct : {false, true}) {
        SCOPED_TRACE(direct);
        device->replug();
        device->driver.take();
        auto connection = direct ? device->connectDirectly() : open();
        ASSERT_TRUE(connection);
        std::string text;
        EXPECT_EQ(connection->readString(41, text), 4);
        EXPECT_EQ(text, "Chip");

        uint8_t sent[] = {1, 2, 3};
        EXPECT_EQ(connection->control({0x21, kEcho}, sent, 10s), UsbError::kIo);
        ASSERT_EQ(connection->claim(0), 0);
        EXPECT_EQ(connection->control({0x21, kEcho}, sent, 10s), 3);
        uint8_t read[4] = {}, event[4] = {};
        EXPECT_EQ(connection->control({0xA1, kEcho}, read, 10s), 3);
        EXPECT_EQ(connection->interrupt(0x81, event, 10s), 3);
        EXPECT_THAT(read, testing::ElementsAre(1, 2, 3, 0));
        EXPECT_THAT(event, testing::ElementsAre(1, 2, 3, 0));

        EXPECT_EQ(connection->interrupt(0x81, event, 20ms), UsbError::kTimeout);
        EXPECT_EQ(connection->control({0x21, kStall}, {}, 10s), UsbError::kStall);
        EXPECT_EQ(connection->control({0x21, kSilence}, {}, 20ms), UsbError::kTimeout);
        connection.reset();
        EXPECT_EQ(device->driver.take(2), "unbound; bound");

        connection = direct ? device->connectDirectly() : open();
        EXPECT_EQ(connection->control({0x20, kLeave}, {}, 10s), UsbError::kNoDevice);
        EXPECT_EQ(connection->control({0x20, kEcho}, {}, 10s), UsbError::kNoDevice);
    }
}

TEST_F(Usb, ADeviceThatChangesAtAResetLeavesAndArrives) {
    EventLog events;
    const auto watch = UsbWatch::start("Test", [&](UsbWatch::Event event, const UsbDeviceInfo& info) {
        constexpr const char* kNames[] = {"present", "arrived", "removed"};
        events.add(kNames[static_cast<int>(event)], " ", std::hex, info.locationId, " ", int{info.address});
    });
    EXPECT_EQ(events.take(), "present 1000000 1; present 1200000 2");
    const auto old = open();
    EXPECT_EQ(old->reset(), 0);
    EXPECT_EQ(events.take(2), "removed 1200000 2; arrived 1200000 3");
    EXPECT_EQ(old->claim(0), UsbError::kNoDevice);
    EXPECT_EQ(open()->claim(0), 0);
}

TEST(UsbVendorName, IsThatOfTheVendorsOwnLine) {
    const TemporaryHome home;
    const auto list = home.path() / "usb.ids";
    std::ofstream(list) << "# 047f  A comment\n0001  First\n\t047f  A product\n047f  Corvex, Inc.\n";
    EXPECT_EQ(usbVendorName(0x047F, list), "Corvex, Inc.");
    EXPECT_EQ(usbVendorName(0, list), "");
}

} // namespace
