#include "DeviceManager/HID/HidAccess.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <string>
#include <umockdev.h>

namespace {

constexpr const char* kKeyboard = R"(P: /devices/usb1/1-2/1-2:1.0/0003:413C:2107.0001
E: SUBSYSTEM=hid
E: HID_ID=0003:0000413C:00002107
H: report_descriptor=05010906A101750895018102C0

P: /devices/usb1/1-2/1-2:1.0/0003:413C:2107.0001/hidraw/hidraw0
N: hidraw0
E: SUBSYSTEM=hidraw
E: DEVNAME=/dev/hidraw0

)";

TEST(ClosedDevices, AreNeitherFoundNorOpenedByALookUp) {
    UMockdevTestbed* const testbed = umockdev_testbed_new();
    ASSERT_TRUE(umockdev_testbed_add_from_string(testbed, kKeyboard, nullptr));
    // No mode keeps root out, but a missing node does.
    std::filesystem::remove(std::getenv("UMOCKDEV_DIR") + std::string("/dev/hidraw0"));
    ASSERT_EQ(hidal_init(), 0);
    EXPECT_TRUE(hidal_get_all_paths().empty());
    hidal_deinit();
    g_object_unref(testbed);
}

} // namespace
