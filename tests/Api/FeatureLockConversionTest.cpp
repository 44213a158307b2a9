#include "Api/Settings/FeatureLockConversion.h"

#include <gtest/gtest.h>

#include <array>
#include <vector>

namespace {

using Ids = std::set<unsigned int>;

TEST(FeatureLockConversion, readsTheLocksOfAReport) {
    // clang-format off
    const struct {
        std::vector<FeatureLock> entries;
        Ids ids;
    } cases[] = {
        {{0x0F06, 0x0F21}, {0, 1, 2}},
        {{0x0204, 0x1234}, {8}},
        {{0x10204},        {}},
        {{0x040A, 0x0F1A}, {6, 7, 43}},
        {{},               {}},
    };
    // clang-format on
    for (const auto& each : cases)
        EXPECT_EQ(
            hid2_feature_lock_data_to_settings(each.entries.data(), static_cast<int>(each.entries.size())),
            each.ids);
    const FeatureLock entry = 0x0204;
    EXPECT_EQ(hid2_feature_lock_data_to_settings(&entry, -1), Ids{});
}

TEST(FeatureLockConversion, writesEachCodeOnce) {
    // clang-format off
    const struct {
        Ids ids;
        int room;
        bool fits;
        std::vector<uint16_t> codes;
    } cases[] = {
        {{6, 7, 43, 49}, 256, true,  {0x040A, 0x0F1A}},
        {{3, 0},         4,   true,  {0x0F17, 0x0F21}},
        {{38, 93},       256, true,  {}},
        {{},             0,   true,  {}},
        {{0, 38},        2,   false, {}},
        {{8},            0,   false, {}},
        {{8, 9},         3,   false, {}}, // two codes need four bytes
    };
    // clang-format on
    for (const auto& each : cases) {
        std::vector<unsigned char> data(each.room, 0xEE);
        int length = each.room;
        ASSERT_EQ(hid2_feature_lock_settings_to_data(each.ids, data.data(), length), each.fits);
        if (!each.fits) {
            EXPECT_EQ(length, each.room);
            EXPECT_EQ(data, std::vector<unsigned char>(each.room, 0xEE));
            continue;
        }
        std::vector<uint16_t> codes;
        for (int i = 0; i < length; i += 2)
            codes.push_back(data[i] | data[i + 1] << 8);
        EXPECT_EQ(codes, each.codes);
    }
}

TEST(FeatureLockConversion, everyWrittenLockIsReadBack) {
    for (unsigned int id = 0; id < SETTING_NONE; ++id) {
        std::array<unsigned char, 16> data{};
        int length = data.size();
        ASSERT_TRUE(hid2_feature_lock_settings_to_data({id}, data.data(), length));
        if (length == 0 || id == SETTING_MUTE_ALERT_MODE) continue; // locked together with muteAlert
        const FeatureLock entry = data[0] | data[1] << 8;
        EXPECT_TRUE(hid2_feature_lock_data_to_settings(&entry, 1).contains(id)) << id;
    }
}

TEST(FeatureLockConversion, firstGenerationBitsBelongToOneSettingEach) {
    unsigned int all = 0;
    for (int id = 0; id < SETTING_NONE; ++id) {
        const unsigned int bit = to_feature_mask(static_cast<NDevSettingId>(id));
        EXPECT_EQ(all & bit, 0u) << id;
        all |= bit;
    }
    EXPECT_EQ(all, 0x03FF3F3Fu);
    EXPECT_EQ(to_feature_mask(SETTING_A2DP), 1u << 25);
    EXPECT_EQ(to_feature_mask(SETTING_RING_TONE_MOBILE), 0u);
}

} // namespace
