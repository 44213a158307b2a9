#include "tests/Support/OpenVirtualDevice.h"

#include "tests/Support/Eventually.h"
#include <gtest/gtest.h>

OpenVirtualDevice::OpenVirtualDevice(const VirtualDevice::Description& description) : device(description) {
    EXPECT_EQ(hidal_init(), 0);
    device.plug();
    EXPECT_TRUE(eventually([&] { return (handle = hidal_open(device.path().c_str())) != nullptr; }));
}

OpenVirtualDevice::~OpenVirtualDevice() {
    if (handle) hidal_close(handle);
    hidal_deinit();
}
