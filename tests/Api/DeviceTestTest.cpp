#include "Api/Devices/DeviceTest.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

TEST(DeviceTestTest, EachTestKnowsItsProducts) {
    // clang-format off
    const struct {
        bool (*test)(int);
        int products;
        int first, last;
        int other; ///< next to a range, but not in it
    } cases[] = {
        {DeviceTest::IsRX640,                  11,  0x02ED, 0x8203, 0x02F8},
        {DeviceTest::IsConnectedDeviceSupport, 44,  0x0127, 0xB01A, 0x0131},
        {DeviceTest::isOTADfuEnabled,          40,  0x0130, 0xB01A, 0x015A},
        {DeviceTest::IsLanguageDfuDependent,   116, 0x0106, 0xC059, 0xAC23},
        {DeviceTest::isKJ1xx,                  22,  0x4304, 0xC059, 0x4310},
        {DeviceTest::issiVOR,                  20,  0x4302, 0xA513, 0x431B},
        {DeviceTest::IsOstrel,                 6,   0x0413, 0x0718, 0x0417},
        {DeviceTest::isChimehallOrThalor,      6,   0x0410, 0xAF0D, 0xAF09},
        {DeviceTest::isConexant,               51,  0xC00E, 0xC059, 0xC051},
    };
    // clang-format on
    for (const auto& one : cases) {
        std::vector<int> products;
        for (int id = -1; id <= 0x10000; ++id)
            if (one.test(id)) products.push_back(id);
        ASSERT_EQ(products.size(), static_cast<size_t>(one.products)) << std::hex << one.first;
        EXPECT_EQ(products.front(), one.first);
        EXPECT_EQ(products.back(), one.last);
        EXPECT_FALSE(one.test(one.other)) << std::hex << one.other;
    }
}

} // namespace
