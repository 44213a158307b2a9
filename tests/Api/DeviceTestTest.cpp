#include "Api/Devices/DeviceTest.h"

#include "Api/Devices/ProductIds.h"

#include <gtest/gtest.h>

#include <initializer_list>
#include <set>
#include <span>

namespace {

using namespace ProductSet;

std::set<int> allOf(std::initializer_list<std::span<const ProductRange>> sets) {
    std::set<int> products;
    for (const auto& ranges : sets)
        for (const int id : productIdsOf(ranges))
            products.insert(id);
    return products;
}

TEST(DeviceTestTest, EachTestKnowsItsProducts) {
    // clang-format off
    const struct {
        bool (*test)(int);
        std::set<int> products;
        int first, last;
        int other; ///< next to a range, but not in it
    } cases[] = {
        {DeviceTest::IsRX640,                  allOf({kRX640}),                        0x02ED, 0x8203, 0x02F8},
        {DeviceTest::IsConnectedDeviceSupport, allOf({kReportConnectedDevices}),       0x0127, 0xB01A, 0x0131},
        {DeviceTest::isOTADfuEnabled,          allOf({kOTADfu}),                       0x0130, 0xB01A, 0x015A},
        {DeviceTest::IsLanguageDfuDependent,   allOf({kLanguageDfuDependent, kKJ1xx}), 0x0106, 0xC059, 0xAC23},
        {DeviceTest::isKJ1xx,                  allOf({kKJ1xx}),                        0x4304, 0xC059, 0x4310},
        {DeviceTest::issiVOR,                  allOf({kSiVOR}),                        0x4302, 0xA513, 0x431B},
        {DeviceTest::IsOstrel,                 allOf({kOstrel}),                       0x0413, 0x0718, 0x0417},
        {DeviceTest::isChimehallOrThalor,      allOf({kChimehallOrThalor}),            0x0410, 0xAF0D, 0xAF09},
        {DeviceTest::isConexant,               allOf({kConexant}),                     0xC00E, 0xC059, 0xC051},
    };
    // clang-format on
    for (const auto& one : cases) {
        std::set<int> products;
        for (int id = -1; id <= 0x10000; ++id)
            if (one.test(id)) products.insert(id);
        ASSERT_EQ(products, one.products) << std::hex << one.first;
        EXPECT_EQ(*products.begin(), one.first);
        EXPECT_EQ(*products.rbegin(), one.last);
        EXPECT_FALSE(one.test(one.other)) << std::hex << one.other;
    }
}

} // namespace
