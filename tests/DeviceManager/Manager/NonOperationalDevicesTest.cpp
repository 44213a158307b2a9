#include "DeviceManager/HID/HidAccess.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/ManagedDevices.h"

#include <gmock/gmock.h>

#include <string>
#include <utility>
#include <vector>

namespace {

using Record = IDeviceManagerInternal::NonOperDevice;

struct Case {
    const char* what;
    uint16_t vendorId, productId;
    uint16_t usagePage;
    bool hasWorkingButton;            ///< usage 4 of the page in an input report
    std::vector<uint16_t> candidates; ///< empty: not listed
};

VirtualDevice::Description describe(const Case& one, uint32_t location, uint16_t usage = 1) {
    using B = DescriptorBuilder;
    VirtualDevice::Description unit;
    unit.vendorId = one.vendorId;
    unit.productId = one.productId;
    unit.locationId = location;
    unit.serialNumber = std::string(70, 'S');
    unit.descriptor = B(one.usagePage, usage)
                          .buttons(B::Input, 1, {static_cast<uint8_t>(one.hasWorkingButton ? 4 : 5)})
                          .buttons(B::Output, 1, {6})
                          .build();
    return unit;
}

TEST(NonOperationalDevices, ListsDevicesInTheirBootloader) {
    // clang-format off
    const Case kCases[] = {
        {"known by its id",                0x047F, 0xAEFF, 0xFFA0, true,  {0xAE02}},
        {"known by its id and vendor",     0x413C, 0xFFFE, 0xFFA0, false, {0xA511, 0xA512, 0xA513}},
        {"works",                          0x047F, 0xC01B, 0xFF99, true,  {}},
        {"same id, bootloader reports",    0x047F, 0xC01B, 0xFF99, false, {0xC01B, 0xC017}},
        {"same id, other page",            0x047F, 0xC00E, 0xFFA0, false, {}},
        {"its serial number is read",      0x0D9A, 0x005D, 0xFFA0, false, {0xCA01}},
        {"not served as it is",            0x047F, 0xC02F, 0x000C, false, {0xC02F}},
        {"not a device with a bootloader", 0x047F, 0x0ABC, 0xFF99, false, {}},
    };
    // clang-format on
    ManagedDevices devices;
    uint32_t location = 0;
    for (const Case& one : kCases) {
        SCOPED_TRACE(one.what);
        VirtualDevice device(describe(one, ++location)), secondInterface(describe(one, location, 2));
        device.plug();
        secondInterface.plug();
        ASSERT_TRUE(eventually([] { return hidal_get_all_paths().size() >= 2; }));

        Record records[3];
        int32_t count = -1;
        EXPECT_EQ(devices.manager->getNonOperDeviceInfo(3, &count, records), 0);
        EXPECT_EQ(count, one.candidates.empty() ? 0 : 1);
        if (count == 1) {
            const Record& record = records[0];
            EXPECT_EQ(record.vendorId, one.vendorId);
            EXPECT_EQ(record.productId, one.productId);
            EXPECT_EQ(
                std::vector(record.candidateProductIds, record.candidateProductIds + record.candidateCount),
                one.candidates);
            EXPECT_EQ(record.devicePath, device.path(one.usagePage, 1));
            const bool isFixed = one.productId == 0xAEFF || one.productId == 0xFFFE;
            EXPECT_EQ(record.serialNumber, std::wstring(isFixed ? 0 : 64, L'S')); // 64 and a terminator
            EXPECT_EQ(devices.manager->getNonOperDeviceInfo(0, &count, records), 0);
            EXPECT_EQ(count, 0);
        }
        device.unplug();
        secondInterface.unplug();
        ASSERT_TRUE(eventually([] { return hidal_get_all_paths().empty(); }));
    }
    int32_t count = 0;
    Record record;
    EXPECT_EQ(devices.manager->getNonOperDeviceInfo(1, nullptr, &record), 3);
    EXPECT_EQ(devices.manager->getNonOperDeviceInfo(1, &count, nullptr), 3);
}

/// Every product that a handler writes through a bootloader must be found in it.
TEST(NonOperationalDevices, MayBeAnyProductThatIsWrittenThroughTheBootloader) {
    // clang-format off
    const std::pair<Case, std::vector<uint16_t>> kCases[] = {
        {{"PNX",     0x04CC, 0xACED, 0xFFA0, false, {}}, {0xAA01, 0xAA0A, 0xAA0F, 0xAA18, 0xAA1B, 0xAB02, 0xAB12, 0xAC11}},
        {{"HID CSR", 0x047F, 0xFFFE, 0xFFA0, false, {}}, {0x014C, 0x0117, 0x02FC, 0xA511, 0x0154, 0x016C}},
        {{"J2",      0x047F, 0xC01D, 0xFF99, false, {}}, {0xC01D}},
        {{"J2",      0x047F, 0xC020, 0xFF99, false, {}}, {0xC020}},
    };
    // clang-format on
    ManagedDevices devices;
    uint32_t location = 0;
    for (const auto& [one, products] : kCases) {
        VirtualDevice device(describe(one, ++location));
        device.plug();
        ASSERT_TRUE(eventually([] { return !hidal_get_all_paths().empty(); }));
        Record record;
        int32_t count = 0;
        EXPECT_EQ(devices.manager->getNonOperDeviceInfo(1, &count, &record), 0);
        ASSERT_EQ(count, 1) << one.what;
        EXPECT_THAT(
            std::vector(record.candidateProductIds, record.candidateProductIds + record.candidateCount),
            testing::IsSupersetOf(products))
            << one.what;
        device.unplug();
        ASSERT_TRUE(eventually([] { return hidal_get_all_paths().empty(); }));
    }
}

/// A bootloader without a serial number is told from another one by its port.
TEST(NonOperationalDevices, TwoOfAKindCountAsTwo) {
    ManagedDevices devices;
    const Case loader{"", 0x04CC, 0xACED, 0xFFA0, false, {}};
    VirtualDevice one(describe(loader, 1)), itsSecondInterface(describe(loader, 1, 2)),
        another(describe(loader, 2));
    for (VirtualDevice* const device : {&one, &itsSecondInterface, &another})
        device->plug();
    ASSERT_TRUE(eventually([] { return hidal_get_all_paths().size() == 3; }));
    Record records[3];
    int32_t count = 0;
    EXPECT_EQ(devices.manager->getNonOperDeviceInfo(3, &count, records), 0);
    EXPECT_EQ(count, 2);
}

/// Some products show their bootloader only by lacking the interface that a working one has.
TEST(NonOperationalDevices, AreFoundBesideAWorkingDeviceOfTheSameProduct) {
    ManagedDevices devices;
    constexpr uint32_t kWorking = 1, kInBootloader = 2;
    const Case consumer{"", 0x047F, 0xC02F, 0x000C, false, {}};
    VirtualDevice::Description vendor = VirtualDevice::standard();
    vendor.productId = consumer.productId;
    vendor.locationId = kWorking;
    VirtualDevice working(vendor), itsConsumerInterface(describe(consumer, kWorking));
    VirtualDevice inBootloader(describe(consumer, kInBootloader));
    for (VirtualDevice* const device : {&working, &itsConsumerInterface, &inBootloader})
        device->plug();
    ASSERT_TRUE(eventually([] { return hidal_get_all_paths().size() == 3; }));

    Record records[3];
    int32_t count = -1;
    EXPECT_EQ(devices.manager->getNonOperDeviceInfo(3, &count, records), 0);
    ASSERT_EQ(count, 1);
    EXPECT_EQ(records[0].devicePath, inBootloader.path(0x000C, 1));
}

} // namespace
