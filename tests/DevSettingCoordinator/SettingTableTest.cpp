#include "DevSettingCoordinator/SettingTable.h"

#include "Api/Settings/SettingSymbols.h"
#include "tests/DevSettingCoordinator/SettingRecords.h"
#include "tests/DevSettingCoordinator/StoringDevices.h"

#include <gtest/gtest.h>
#include <map>
#include <set>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

namespace {

using Texts = std::vector<std::string>;

std::vector<const char*> samplesOf(NDevSettingId id) {
    const int type = DeviceSettingsDefs_GetType(id);
    if (type == DST_BOOL) return {"1", "0"};
    if (type == DST_INT) return {id == SETTING_AAL_TWA_REPORTING_TIME_PERIOD ? "86400000" : "65535", "7"};
    if (type == DST_TEXT) return {"-32768,65535", "-10,300"};
    const char* const* symbol = nullptr;
    DeviceSettingsDefs_GetSymbols(id, &symbol);
    std::vector<const char*> samples;
    for (; *symbol; ++symbol)
        samples.push_back(*symbol);
    return samples;
}

template <typename Device>
std::map<int, std::string> readAll(Device* device) {
    std::map<int, std::string> texts;
    for (int id = 0; id < SETTING_NONE; ++id)
        if (DevSettingData data{static_cast<NDevSettingId>(id)};
            GetDevSet(device, &data, 0) == DM_RESULT_SUCCESS)
            texts[id] = textOf(data);
    return texts;
}

template <typename Device>
void walk(Device* device, const std::set<int>& absent) {
    // clang-format off
    const std::map<int, int> sharesOperation = {
        {38, 45},
        {45, 38},
        {43, 49},
        {49, 43},
        {44, 50},
        {50, 44},
    };
    // The symbols that do not come back as they were written.
    const std::map<std::pair<int, std::string>, std::pair<DMResult, const char*>> odd = {
        {{31, "off"},            {DM_RESULT_SUCCESS, "8"}},
        {{49, "voiceActivated"}, {DM_RESULT_SUCCESS, "timed"}},
        {{80, "unknown"},        {DM_RESULT_NOT_SUPPORTED, "party"}},
        {{25, "stereo"},         {DM_RESULT_NOT_SUPPORTED, "wideband"}},
        {{25, "widebandStereo"}, {DM_RESULT_NOT_SUPPORTED, "wideband"}},
        {{26, "stereo"},         {DM_RESULT_NOT_SUPPORTED, "wideband"}},
        {{26, "widebandStereo"}, {DM_RESULT_NOT_SUPPORTED, "wideband"}},
        {{27, "stereo"},         {DM_RESULT_NOT_SUPPORTED, "wideband"}},
        {{27, "widebandStereo"}, {DM_RESULT_NOT_SUPPORTED, "wideband"}},
    };
    // clang-format on
    EXPECT_EQ(readAll(device).size(), SETTING_NONE - absent.size());
    for (int id = 0; id < SETTING_NONE; ++id) {
        for (const char* const sample : samplesOf(static_cast<NDevSettingId>(id))) {
            SCOPED_TRACE(testing::Message() << "id " << id << " = " << sample);
            DevSettingData data = setting(id, sample);
            if (absent.contains(id)) {
                EXPECT_EQ(SetDevSet(device, &data), DM_RESULT_FAIL);
                EXPECT_EQ(GetDevSet(device, &data, 0), DM_RESULT_FAIL);
                continue;
            }
            const auto found = odd.find({id, sample});
            const auto [result, text] =
                found == odd.end() ? std::pair(DM_RESULT_SUCCESS, sample) : found->second;
            auto expected = readAll(device);
            expected[id] = text;
            EXPECT_EQ(SetDevSet(device, &data), result);
            auto after = readAll(device);
            for (auto* const texts : {&expected, &after})
                if (sharesOperation.contains(id)) texts->erase(sharesOperation.at(id));
            EXPECT_EQ(after, expected);
        }
    }
}

class SettingTable : public testing::Test {
protected:
    SettingsStore store;
    StoringCommand storing{store};
    IHostCommand* const command = &storing;
    StoringChildSettings child{store};
};

TEST_F(SettingTable, EveryRowOnAnAttachedDevice) {
    walk(command, {});
}

TEST_F(SettingTable, EveryRowOnAChild) {
    walk(&child,
         {0, 3, 6, 7, 12, 14, 17, 19, 20, 21, 22, 23, 24, 29, 32, 41, 44, 46, 50, 55, 61, 62, 71, 90, 93});
}

TEST_F(SettingTable, WhatTheDeviceIsSent) {
    // clang-format off
    const struct { int id; const char* value; Texts sent; DMResult result = DM_RESULT_SUCCESS; } cases[] = {
        {34, "1",              {"VoicePrompt=3"}},
        { 9, "0",              {"AutoTransfer=2"}},
        {35, "1",              {"AnswerIgnoreVoiceCommand=1"}},
        {39, "1",              {"AcousticsReporting2=1"}},
        {40, "1",              {"AcousticsReporting3=1"}},
        {57, "1",              {"AcousticsReporting1=1"}},
        {65, "1",              {"LinkQualityEnable2=1"}},
        {66, "60",             {"LinkQualityPeriod2=60"}},
        {48, "1",              {"OLIFeature=1"}},
        {44, "timed",          {"MuteReminder=2"}},
        {44, "voiceAudible",   {"MuteReminder=1", "VoiceMuteReminder=2"}},
        {49, "timed",          {"MuteAlert=1"}},
        {49, "voiceActivated", {}},
        {41, "new",            {"HTopSelector=0"}},
        {93, "off",            {"BaseRingerVolume=1"}},
        {38, "70000",          {}, DM_RESULT_ILLEGAL_ARGUMENT},
        {38, "-1",             {}, DM_RESULT_ILLEGAL_ARGUMENT},
        {58, "70000",          {"TWAReportingPeriod=70000"}},
        {60, "-10,300",        {"gain=-10", "duration=300"}},
        {60, ",5,,6,",         {"gain=5", "duration=6"}},
        {60, "5,6,7",          {}, DM_RESULT_FAIL},
        {60, "-40000,300",     {}, DM_RESULT_ILLEGAL_ARGUMENT},
        {60, "-10,65836",      {}, DM_RESULT_ILLEGAL_ARGUMENT},
        { 0, "Off",            {}, DM_RESULT_NOT_SUPPORTED},
        {49, "Off",            {}, DM_RESULT_FAIL},
        { 0, nullptr,          {}, DM_RESULT_FAIL},
        {SETTING_NONE, "1",    {}, DM_RESULT_FAIL},
        {-1, "1",              {}, DM_RESULT_FAIL},
    };
    // clang-format on
    for (const auto& one : cases) {
        SCOPED_TRACE(one.id);
        const DevSettingData data = setting(one.id, one.value);
        EXPECT_EQ(SetDevSet(command, &data), one.result);
        EXPECT_EQ(std::exchange(store.sent, {}), one.sent);
        // The value is judged before the device.
        const bool needsDevice = !one.sent.empty();
        EXPECT_EQ(SetDevSet(static_cast<IHostCommand*>(nullptr), &data),
                  needsDevice ? DM_RESULT_NOT_SUPPORTED : one.result);
    }
    const DevSettingData indicator = setting(48, "1");
    SetDevSet(&child, &indicator);
    EXPECT_EQ(store.sent, Texts{"OLIEnable=1"});
}

TEST_F(SettingTable, ConstantSettingsAreFoundByTheirUsage) {
    // clang-format off
    const struct { bool isSecondGeneration; PID_T product; int id; uint16_t usage; bool isConstant; } cases[] = {
        {false, 0xAB11,  4, 0xC7, true}, {false, 0xAB03,  4, 0xC8, true},  {false, 0x0411, 3, 0xC6, true},
        {false, 0x0413,  9, 0x25, true}, {false, 0x0ABC,  9, 0x25, false}, {false, 0x0ABC, 10, 0,   false},
        {true,  0x0ABD, 15, 0xE2, true}, {true,  0x0ABD,  4, 0xC8, false},
    };
    // clang-format on
    for (const auto& one : cases) {
        storing.isSecondGeneration = one.isSecondGeneration;
        storing.constantUsage = one.usage;
        DevSettingData data{static_cast<NDevSettingId>(one.id)};
        GetDevSet(command, &data, one.product);
        EXPECT_EQ(data.isConstant, one.isConstant) << one.id << " on " << one.product;
        EXPECT_EQ(data.isWireless, one.id == SETTING_LYNC_DIAL_TONE);
    }
}

TEST(SettingSymbols, FallbacksAndTextsThatGoOneWay) {
    EXPECT_STREQ(to_symb_string(static_cast<TWAPeriod>(5)), "off");
    EXPECT_STREQ(to_symb_string(static_cast<RingerVolume>(0)), "unknown");
    EXPECT_STREQ(to_symb_string(SENSOR_CONTROL_HEADSET_NOT_CONNECTED), "not_connected");
    EXPECT_EQ(symb_string_to_enum("8", TWAPeriod()), TWA_PERIOD_EIGHT_HOURS);
    EXPECT_THROW(symb_string_to_enum("not_connected", SensorControl()), std::out_of_range);
    EXPECT_THROW(symb_string_to_enum("", VolumeLevel()), std::out_of_range);
}

} // namespace
