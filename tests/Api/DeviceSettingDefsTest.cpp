#include "Api/Settings/DeviceSettingDefs.h"

#include <gtest/gtest.h>

#include <string>

namespace {

std::vector<std::string> symbolsOf(NDevSettingId id) {
    const char* const* symbols = nullptr;
    DeviceSettingsDefs_GetSymbols(id, &symbols);
    std::vector<std::string> texts;
    while (symbols && *symbols)
        texts.push_back(*symbols++);
    return texts;
}

TEST(DeviceSettingDefs, everySettingIsFoundByItsName) {
    for (int id = 0; id < SETTING_NONE; ++id) {
        const char* name = DeviceSettingsDefs_GetName(static_cast<NDevSettingId>(id));
        ASSERT_NE(name, nullptr);
        EXPECT_EQ(DeviceSettingDefs_GetId(std::string(name).c_str()), id) << name;
    }
    for (const char* unknown : {"a2dp", "A2DP ", ""})
        EXPECT_EQ(DeviceSettingDefs_GetId(unknown), SETTING_NONE) << unknown;
}

TEST(DeviceSettingDefs, typeDecidesWhetherThereAreSymbols) {
    for (int i = 0; i < SETTING_NONE; ++i) {
        const auto id = static_cast<NDevSettingId>(i);
        EXPECT_EQ(symbolsOf(id).empty(), DeviceSettingsDefs_GetType(id) != DST_SYMBOL) << i;
    }
    EXPECT_EQ(DeviceSettingsDefs_GetType(SETTING_AAL_REPORTING_THRESHOLD), DST_TEXT);
    EXPECT_EQ(symbolsOf(SETTING_MUTE_EARCON), (std::vector<std::string>{"doubleTone", "singleTone"}));
}

TEST(DeviceSettingDefs, noSettingHasNoDefinition) {
    const char* const* symbols = reinterpret_cast<const char* const*>(&symbols);
    DeviceSettingsDefs_GetSymbols(SETTING_NONE, &symbols);
    EXPECT_EQ(symbols, nullptr);
    EXPECT_EQ(DeviceSettingsDefs_GetType(SETTING_NONE), DST_UNKNOWN);
    EXPECT_EQ(DeviceSettingsDefs_GetName(SETTING_NONE), nullptr);
    EXPECT_EQ(DeviceSettingsDefs_GetParent(SETTING_NONE), SETTING_NONE);
}

TEST(DeviceSettingDefs, aChildOfTwoParentsAnswersTheLastOne) {
    EXPECT_EQ(DeviceSettingsDefs_GetParent(SETTING_MUTE_REMINDER_FREQUENCY), SETTING_MUTE_ALERT_MODE);
    EXPECT_EQ(DeviceSettingsDefs_GetParent(SETTING_MUTE_ALERT), SETTING_MUTE_ALERT_MODE);
    EXPECT_EQ(DeviceSettingsDefs_GetParent(SETTING_WEARING_STATE_SENSOR_ENABLED), SETTING_NONE);
    const std::vector<NDevSettingId> children =
        DeviceSettingsDefs_GetChildren(SETTING_WEARING_STATE_SENSOR_ENABLED);
    EXPECT_EQ(std::vector<int>(children.begin(), children.end()), (std::vector<int>{63, 8, 42, 11, 10, 9}));
    EXPECT_TRUE(DeviceSettingsDefs_GetChildren(SETTING_MUTE_REMINDER_FREQUENCY).empty());
}

} // namespace
