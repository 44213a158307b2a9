// labels: threads
#include "Base/TypeConverter.h"
#include "DeviceManager/HID/INonCvxDeviceNotification.h"
#include "DeviceManager/HID/MacAudioDevice.h"
#include "Platform/UsbLocation.h"
#include "Portico/Clock.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/SoundServer.h"
#include "tests/Support/TemporaryHome.h"
#include "tests/Support/Transcript.h"

#include <gtest/gtest.h>

#include <memory>
#include <optional>
#include <sstream>
#include <string>
#include <vector>

namespace {

std::string properties(const std::string& name, const std::string& vendor, const std::string& bus) {
    return "device.bus=" + bus + " device.bus_path=at-" + name + " device.vendor.id=" + vendor +
           " device.product.id=00ab device.product.name=" + name;
}
std::string output(const std::string& name, const std::string& vendor = "1234",
                   const std::string& bus = "usb") {
    return "module-null-sink sink_name=" + name + " sink_properties='" + properties(name, vendor, bus) + "'";
}
/// A null source takes no properties, so it is a remapped one.
std::string input(const std::string& name) {
    return "module-remap-source master=early.monitor source_name=in" + name + " source_properties='" +
           properties(name, "0x1234", "usb") + "'";
}

class NonCvxDevices : public ::testing::Test {
protected:
    /// Asks for the list, as a listener may.
    void told(eNonCvxDeviceNotificationEvent event, const NonCvxDeviceInfo& info) {
        events.add((event == NonCvxDeviceAdded ? "+" : "-") + utf8(info.name) + " of " +
                   std::to_string(list().size()));
    }
    std::vector<NonCvxDeviceInfo> list() const {
        std::vector<NonCvxDeviceInfo> devices;
        notifier->getNonCvxDevices(devices);
        return devices;
    }

    const TemporaryHome home;
    std::optional<SoundServer> server{std::vector{output("early")}};
    Transcript events;
    const std::unique_ptr<INonCvxDeviceNotification> notifier =
        createNonCvxDeviceNotifier([this](auto event, const NonCvxDeviceInfo& info) { told(event, info); });
};

TEST_F(NonCvxDevices, ComeAndGoOnceEach) {
    ASSERT_EQ(notifier->Init(), 0);
    SoundServer::load(output("ours", "047f"));
    SoundServer::load(output("card", "1234", "pci"));
    SoundServer::load(output("unknown", "0"));
    const uint32_t speaker = SoundServer::load(output("phones"));
    ASSERT_TRUE(events.goesOn("+phones of 2"));
    EXPECT_EQ(MacAudioDevice::getEndPointType("at-phones"), MacAudioDevice::Output);
    const uint32_t microphone = SoundServer::load(input("phones"));
    EXPECT_EQ(MacAudioDevice::getEndPointType("at-phones"), MacAudioDevice::Both);

    const NonCvxDeviceInfo phones = list().at(1);
    std::wostringstream id;
    id << std::hex << Platform::locationIdOfAddress("at-phones") << L"_vid_1234_pid_00ab";
    EXPECT_EQ(phones.deviceId, id.str());
    EXPECT_EQ(phones.vendorId, 0x1234);
    EXPECT_EQ(phones.productId, 0xAB);

    SoundServer::unload(speaker);
    SoundServer::unload(microphone);
    ASSERT_TRUE(events.goesOn("-phones of 1"));
    SoundServer::load(output("last"));
    ASSERT_TRUE(events.goesOn("+last of 2"));
    server.reset(); // the one that was there at the start goes untold
    EXPECT_TRUE(events.goesOn("-last of 0"));
}

TEST_F(NonCvxDevices, AreWatchedOnceThereIsASoundServer) {
    server.reset();
    const Platform::FasterClock faster(10);
    EXPECT_EQ(notifier->Init(), -1);
    std::vector<NonCvxDeviceInfo> devices;
    EXPECT_FALSE(notifier->getNonCvxDevices(devices));
    server.emplace(std::vector<std::string>{});
    EXPECT_TRUE(eventually([&] { return notifier->getNonCvxDevices(devices); })) << "though there is none";
    server.reset();
    for (int start = 1; start <= 2; ++start) {
        server.emplace(std::vector{output("early")});
        ASSERT_TRUE(events.goesOn("+early of 1")) << start;
        server.reset();
        ASSERT_TRUE(events.goesOn("-early of 0")) << start;
    }
}

} // namespace
