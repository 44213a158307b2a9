#include "DeviceManager/Manager/BatteryCorrection.h"

#include <gtest/gtest.h>

namespace {

constexpr int kUnknown = 0xFFFF;

struct Case {
    const char* what;
    int productId;
    int batteryStatus, batteryLife, batteryLevel, levelIndex, levelCount;
    int percent, specific;
    bool fromInfo;
};

TEST(BatteryCorrection, Percentages) {
    // clang-format off
    constexpr Case kCases[] = {
        {"half of the talk time left",         0x0147, 3,      660, 0, 0, 1,  50,   0, true},
        {"more than the full talk time",       0x0147, 3,     2000, 0, 0, 1, 100,   0, true},
        {"talk time not told, low",            0x0147, 2, kUnknown, 1, 0, 1,  40,  25, true},
        {"talk time not told, one of four",    0x0147, 2, kUnknown, 1, 1, 4,  30,  25, true},
        {"second of four steps",               0x0163, 3, kUnknown, 1, 1, 4,  30,  25, true},
        {"top step",                           0x0163, 3, kUnknown, 4, 3, 4, 100, 100, true},
        {"one step",                           0x0163, 3, kUnknown, 0, 0, 1,  60,   0, true},
        {"no steps",                           0x0163, 3, kUnknown, 0, 0, 0,  60,   0, true},
        {"step beyond the last",               0x0163, 3, kUnknown, 0, 9, 4, 100,   0, true},
        {"negative step",                      0x0163, 3, kUnknown, 0,-1, 4,   0,   0, true},
        {"talk time told, none known",         0x0ABC, 3,      100, 2, 0, 1,  60,  50, false},
        {"not battery powered",                0x0ABC, 6,      100, 5, 0, 1, 100, 100, false},
        {"three levels",                       0x0417, 3,      100, 1, 0, 1,  50,  25, false},
    };
    // clang-format on
    for (const Case& one : kCases) {
        SCOPED_TRACE(one.what);
        BatteryWatcherData data;
        data.batteryStatus = static_cast<BTBatteryStatus>(one.batteryStatus);
        data.batteryLife = one.batteryLife;
        data.batteryLevel = static_cast<BatteryLevel>(one.batteryLevel);
        data.levelIndex = one.levelIndex;
        data.levelCount = one.levelCount;
        getBatteryCorrectedData(data, one.productId);
        EXPECT_EQ(data.batteryPercent, one.percent);
        EXPECT_EQ(data.batteryLevelSpecific, one.specific);
        EXPECT_EQ(data.btFromInfo, one.fromInfo);
        EXPECT_EQ(data.talkTimeH * 60 + data.talkTimeMin, one.batteryLife);
    }
}

TEST(BatteryCorrection, PullInterval) {
    constexpr int kWeek = 7 * 24 * 60;
    // clang-format off
    constexpr std::pair<int, int> kMinutes[] = {
        {0,   0},
        {1,   kWeek},
        {10,  kWeek},
        {11,  1},
        {31,  4},
        {120, 4},
        {121, 10},
    };
    // clang-format on
    BatteryWatcherData data;
    EXPECT_EQ(getBatteryInfoPullInterval(data).count(), kWeek);
    data.btFromInfo = true;
    for (const auto& [life, interval] : kMinutes) {
        data.batteryLife = life;
        EXPECT_EQ(getBatteryInfoPullInterval(data).count(), interval) << life;
    }
}

} // namespace
