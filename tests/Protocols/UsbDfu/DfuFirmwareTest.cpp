#include "Protocols/UsbDfu/UsbDfuConfiguration.h"
#include "Protocols/UsbDfu/XJDfuEngine.h"
#include "tests/Protocols/UsbDfu/DfuFixture.h"

#include <gtest/gtest.h>

#include <string>

namespace {

using DfuFile = DfuFixture;

TEST_F(DfuFile, IsAcceptedByAnotherProgramAndLoadsAsItWasSaved) {
    image.setVendorId(0x047F);
    EXPECT_EQ(image.setAuxData(Bytes(240).data(), 240), kDfuResultErrorBadArgument);
    ASSERT_EQ(image.setAuxData("aux", 3), kDfuResultOk);
    ASSERT_EQ(image.save(file("a.dfu")), kDfuResultOk);
    EXPECT_TRUE(succeeds("dfu-suffix", {"-c", file("a.dfu")}));
    xj::DfuFirmware loaded;
    EXPECT_EQ(loaded.load(file("a.dfu")), kDfuResultOk);
    EXPECT_TRUE(loaded.equals(image));
    EXPECT_EQ(image.save("/dev/full"), kDfuResultErrorIo);
    EXPECT_EQ(loaded.load(file("missing")), kDfuResultErrorIo);
}

TEST_F(DfuFile, OfAnotherProgramLoadsUnlessItIsDamaged) {
    const std::string path = file("b.dfu");
    write(path, bytes);
    ASSERT_TRUE(succeeds("dfu-suffix", {"-v", "047f", "-d", "0120", "-a", path}));
    xj::DfuFirmware loaded;
    ASSERT_EQ(loaded.load(path), kDfuResultOk);
    EXPECT_EQ(dataOf(loaded), bytes);

    // clang-format off
    const XJUsbDictionary device{
        {"VendorID",      0x1047FU},
        {"ProductID",     0xAB01U},
        {"DeviceRelease", 0x0121U},
    };
    // clang-format on
    EXPECT_FALSE(XJDfuFirmware::isURLCompatibleWithDevice(path, device));
    EXPECT_TRUE(XJDfuFirmware::isURLCompatibleWithDevice(path, device, true));

    const Bytes good = read(path);
    // clang-format off
    const struct {
        const char* what;
        size_t fromEnd;
        uint8_t value;
        bool hasSuffix;
    } kDamages[] = {
        {"data",      20, 0,    true},
        {"short",     5,  15,   false},
        {"long",      5,  255,  false},
        {"signature", 6,  0x45, false},
        {"version",   9,  0,    false},
    };
    // clang-format on
    for (const auto& damage : kDamages) {
        Bytes damaged = good;
        damaged[damaged.size() - damage.fromEnd] = damage.value;
        write(path, damaged);
        EXPECT_EQ(loaded.load(path), kDfuResultErrorInvalidFile) << damage.what;
        EXPECT_TRUE(loaded.equals({})) << damage.what;
        EXPECT_EQ(XJDfuFirmware::validateURL(path, false), damage.hasSuffix) << damage.what;
    }
}

TEST(DfuDescriptors, BrokenOnesEndTheWalk) {
    // clang-format off
    const std::pair<const char*, bool> kCases[] = {
        {"09 04 00 00 00 FE 01 02 00 07 21 0F E8 03 40 00", true},
        {"09 04 00 00 00 03 01 02 00 07 21 0F E8 03 40 00", false},
        {"09 04 00 00 00 FE 01 02 00 09 21 0F E8 03 40 00", false},
        {"00 04 00 00 00 FE 01 02 00 07 21 0F E8 03 40 00", false},
    };
    // clang-format on
    for (const auto& [rest, isFound] : kCases) {
        const auto bytes = SimulatedUsbDevice::bytesOf(std::string("09 02 19 00 01 01 00 80 32 ") + rest);
        EXPECT_EQ(xj::UsbDfuConfiguration().parseConfig(bytes.data(), bytes.size()), isFound) << rest;
    }
}

} // namespace
