#include "Platform/HidBus.h"

#include "tests/Support/EventRecorder.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <future>
#include <linux/hidraw.h>
#include <linux/usbdevice_fs.h>
#include <optional>
#include <string>
#include <sys/ioctl.h>
#include <umockdev.h>
#include <unistd.h>
#include <vector>

using Platform::HidBus;
using Platform::HidDeviceInfo;

namespace {

using Bytes = std::vector<uint8_t>;

constexpr const char* kDevices = R"(P: /devices/usb1/1-2
N: bus/usb/001/002
E: SUBSYSTEM=usb
E: DEVTYPE=usb_device
E: DEVNAME=/dev/bus/usb/001/002
A: bcdDevice=0114\n
A: product=Headset\n
A: manufacturer=Corvex\n
A: serial=S1\n

P: /devices/usb1/1-2/1-2:1.3
E: SUBSYSTEM=usb
E: DEVTYPE=usb_interface
A: bInterfaceNumber=03\n

P: /devices/usb1/1-2/1-2:1.3/0003:047F:0ABC.0001
E: SUBSYSTEM=hid
E: HID_ID=0003:0000047F:00000ABC
H: report_descriptor=06A0FF0903A101750895018102B102C0

P: /devices/usb1/1-2/1-2:1.3/0003:047F:0ABC.0001/hidraw/hidraw0
N: hidraw0
E: SUBSYSTEM=hidraw
E: DEVNAME=/dev/hidraw0

)";
constexpr const char* kNode = "/sys/devices/usb1/1-2/1-2:1.3/0003:047F:0ABC.0001/hidraw/hidraw0";

/// The kernel's side of the device: keeps one feature report.
gboolean handleIoctl(UMockdevIoctlBase*, UMockdevIoctlClient* client, gpointer data) {
    auto& feature = *static_cast<Bytes*>(data);
    const gulong request = umockdev_ioctl_client_get_request(client);
    const size_t size = _IOC_SIZE(request);
    UMockdevIoctlData* const buffer =
        umockdev_ioctl_data_resolve(umockdev_ioctl_client_get_arg(client), 0, size, nullptr);
    glong result = -1;
    if (request == HIDIOCSFEATURE(size)) {
        feature.assign(buffer->data, buffer->data + size);
        result = static_cast<glong>(size);
    } else if (request == HIDIOCGFEATURE(size)) {
        umockdev_ioctl_data_update(buffer, 0, feature.data(), static_cast<gint>(feature.size()));
        result = static_cast<glong>(feature.size());
    }
    umockdev_ioctl_client_complete(client, result, result < 0 ? EINVAL : 0);
    umockdev_ioctl_data_unref(buffer);
    return TRUE;
}

TEST(HidRaw, ListsOpensAndLosesADevice) {
    UMockdevTestbed* const testbed = umockdev_testbed_new();
    GError* error = nullptr;
    ASSERT_TRUE(umockdev_testbed_add_from_string(testbed, kDevices, &error)) << error->message;
    Bytes feature;
    UMockdevIoctlBase* const kernel = umockdev_ioctl_base_new();
    g_signal_connect(kernel, "handle-ioctl", G_CALLBACK(handleIoctl), &feature);
    ASSERT_TRUE(umockdev_testbed_attach_ioctl(testbed, "/dev/hidraw0", kernel, &error)) << error->message;

    std::promise<HidDeviceInfo> removed;
    HidBus bus("Test_Hid", {{0x047F, 0}}, [&](HidBus::Event event, const HidDeviceInfo& device) {
        if (event == HidBus::Event::Removed) removed.set_value(device);
    });
    ASSERT_EQ(bus.devices().size(), 1u);
    const HidDeviceInfo info = bus.devices()[0];
    EXPECT_EQ(info.productId, 0x0ABC);
    EXPECT_EQ(info.versionNumber, 0x0114);
    EXPECT_EQ(info.locationId, 0x01200000u);
    EXPECT_EQ(info.product, "Headset");
    EXPECT_EQ(info.serialNumber, "S1");
    EXPECT_EQ(info.primaryUsagePage, 0xFFA0);
    EXPECT_EQ(info.maxInputReportSize, 1);

    const auto device = bus.open(info);
    ASSERT_TRUE(device);
    std::promise<Bytes> input;
    device->setInputCallback([&](const Bytes& report) { input.set_value(report); });
    const uint8_t report = 0x81; // without an id, as the device has none
    ASSERT_EQ(::write(umockdev_testbed_get_dev_fd(testbed, "/dev/hidraw0"), &report, 1), 1);
    EXPECT_EQ(input.get_future().get(), (Bytes{0, 0x81}));
    const Bytes written{0, 0xE9};
    EXPECT_EQ(device->setFeatureReport(written.data(), written.size()), 0);
    EXPECT_EQ(feature, written);
    Bytes read{0, 0, 0};
    size_t received = 0;
    EXPECT_EQ(device->getFeatureReport(read.data(), read.size(), received), 0);
    EXPECT_EQ(received, 2u);
    EXPECT_EQ(read, (Bytes{0, 0xE9, 0}));

    umockdev_testbed_uevent(testbed, kNode, "remove");
    EXPECT_EQ(removed.get_future().get().number, info.number);
    EXPECT_TRUE(bus.devices().empty());
    g_object_unref(testbed);
    g_object_unref(kernel);
}

/// The headset of kDevices, and a bus whose events are recorded.
class HidRawHeadset : public testing::Test {
protected:
    using Handler = gboolean (*)(UMockdevIoctlBase*, UMockdevIoctlClient*, gpointer);

    HidRawHeadset() { EXPECT_TRUE(umockdev_testbed_add_from_string(testbed, kDevices, nullptr)); }
    ~HidRawHeadset() override {
        bus.reset();
        g_object_unref(testbed);
        g_object_unref(kernel);
    }
    void startBus() {
        const Platform::HidMatch corvex{0x047F, 0};
        bus.emplace("Test_Hid", std::vector{corvex}, [this](HidBus::Event event, const HidDeviceInfo&) {
            log.add(event == HidBus::Event::Arrived ? "arrived" : "removed");
        });
    }
    void handleIoctls(const char* node, Handler handler) {
        g_signal_connect(kernel, "handle-ioctl", G_CALLBACK(handler), &log);
        EXPECT_TRUE(umockdev_testbed_attach_ioctl(testbed, node, kernel, nullptr));
    }

    UMockdevTestbed* const testbed = umockdev_testbed_new();
    UMockdevIoctlBase* const kernel = umockdev_ioctl_base_new();
    EventLog log;
    std::optional<HidBus> bus;
};

TEST_F(HidRawHeadset, ArrivesAnewWhenItGetsItsAccess) {
    // No mode keeps root out, but a missing node does.
    const std::string node = std::getenv("UMOCKDEV_DIR") + std::string("/dev/hidraw0");
    const auto tell = [&](const std::string& action) {
        if (action == "permissions") // They change without an event of udev when the session becomes active.
            EXPECT_EQ(::lchown(node.c_str(), ::getuid(), ::getgid()), 0);
        else
            umockdev_testbed_uevent(testbed, kNode, action.c_str());
    };
    for (const char* action : {"add", "change", "permissions"}) {
        std::filesystem::rename(node, node + ".away");
        startBus();
        EXPECT_FALSE(bus->devices().at(0).isAccessible);
        ASSERT_FALSE(bus->open(bus->devices().at(0)));
        std::filesystem::rename(node + ".away", node);
        tell(action);
        ASSERT_EQ(log.take(2), "removed; arrived") << action;
        EXPECT_TRUE(bus->devices().at(0).isAccessible);
        EXPECT_TRUE(bus->open(bus->devices().at(0)));

        tell(action);
        umockdev_testbed_uevent(testbed, kNode, "remove");
        EXPECT_EQ(log.take(1), "removed") << "only once";
    }
}

TEST_F(HidRawHeadset, LetsItsDriverGoForAReset) {
    handleIoctls("/dev/bus/usb/001/002",
                 [](UMockdevIoctlBase*, UMockdevIoctlClient* client, gpointer data) -> gboolean {
                     auto& log = *static_cast<EventLog*>(data);
                     if (umockdev_ioctl_client_get_request(client) == USBDEVFS_RESET) log.add("reset");
                     if (umockdev_ioctl_client_get_request(client) == USBDEVFS_IOCTL) {
                         UMockdevIoctlData* const argument = umockdev_ioctl_data_resolve(
                             umockdev_ioctl_client_get_arg(client), 0, sizeof(usbdevfs_ioctl), nullptr);
                         const auto& command = *reinterpret_cast<usbdevfs_ioctl*>(argument->data);
                         log.add(command.ioctl_code == USBDEVFS_CONNECT ? "connect " : "disconnect ",
                                 command.ifno);
                         umockdev_ioctl_data_unref(argument);
                     }
                     umockdev_ioctl_client_complete(client, 0, 0);
                     return TRUE;
                 });
    startBus();
    EXPECT_EQ(bus->open(bus->devices().at(0))->reset(), 0);
    EXPECT_EQ(log.take(), "disconnect 3; reset; connect 3");
}

TEST_F(HidRawHeadset, TellsAnUnplugFromABrokenTransfer) {
    handleIoctls("/dev/hidraw0", [](UMockdevIoctlBase*, UMockdevIoctlClient* client, gpointer) -> gboolean {
        umockdev_ioctl_client_complete(client, -1, EPROTO);
        return TRUE;
    });
    startBus();
    const auto device = bus->open(bus->devices().at(0));
    const Bytes report{0, 1};
    EXPECT_EQ(device->setFeatureReport(report.data(), report.size()), EPROTO);
    const int nothing = ::open("/dev/null", O_RDWR);
    ::dup2(nothing, umockdev_testbed_get_dev_fd(testbed, "/dev/hidraw0")); // The node hangs up.
    ::close(nothing);
    EXPECT_EQ(device->setFeatureReport(report.data(), report.size()), ENODEV);
}

TEST(HidRaw, ABluetoothDeviceIsNotItsAdapter) {
    UMockdevTestbed* const testbed = umockdev_testbed_new();
    GError* error = nullptr;
    ASSERT_TRUE(umockdev_testbed_add_from_string(testbed, R"(P: /devices/usb1/1-3
N: bus/usb/001/003
E: SUBSYSTEM=usb
E: DEVTYPE=usb_device
E: DEVNAME=/dev/bus/usb/001/003
A: product=Adapter\n
A: serial=A1\n

P: /devices/usb1/1-3/1-3:1.0/bluetooth/hci0/hci0:71/0005:047F:0115.0002
E: SUBSYSTEM=hid
E: HID_ID=0005:0000047F:00000115
E: HID_NAME=Corvex Mobile
E: HID_UNIQ=48:c1:ac:00:00:01
H: report_descriptor=06A0FF0903A101750895018102B102C0

P: /devices/usb1/1-3/1-3:1.0/bluetooth/hci0/hci0:71/0005:047F:0115.0002/hidraw/hidraw1
N: hidraw1
E: SUBSYSTEM=hidraw
E: DEVNAME=/dev/hidraw1

)",
                                                 &error))
        << error->message;
    {
        const HidBus bus("Test_Hid", {{0x047F, 0}}, [](HidBus::Event, const HidDeviceInfo&) {});
        ASSERT_EQ(bus.devices().size(), 1u);
        EXPECT_EQ(bus.devices()[0].product, "Corvex Mobile");
        EXPECT_EQ(bus.devices()[0].serialNumber, "48:c1:ac:00:00:01");
    }
    g_object_unref(testbed);
}

} // namespace
