#include "Api/Devices/DeviceEnums.h"

#include <gtest/gtest.h>

namespace {

template <typename E>
E number(int value) {
    return static_cast<E>(value);
}

TEST(DeviceEnumsTest, TextsKeepTheirOddities) {
    const std::pair<std::string, std::string> texts[] = {
        {AudioStateToString(number<AudioState>(7)), "Invalid value!"},
        {FeatureTypeToString(FEATURE_TYPE_G616), "FEATURE_TYPE_G616  = 2"},
        {FeatureTypeToString(FEATURE_TYPE_HID2), "Invalid value!"},
        {RegistrationTypeToString(REGISTRATION_EXSIGN),
         "REGISTRATION_EXSIGN = 0x1 (SignOn) | 0x4 (Exclusive)"},
        {RegistrationTypeToString(number<RegistrationType>(3)), "Invalid value!"},
        {HeadsetTypeToString(number<HeadsetType>(12)), "HEADSET_TYPE_UNKNOWN"},
        {HeadsetTypeToString(number<HeadsetType>(128)), "HEADSET_TYPE_UNKNOWN_428ROM"},
        {HeadsetButtonToString(HEADSET_BUTTON_REDIAL), "Invalid Headset button value"},
        {ATDStateChangeToString(ATD_STATE_CHANGE_UNKNOWN), "ATD_STATE_CHANGE_UNKNOWN"},
        {ErrorToString(DM_RESULT_NOT_SUPPORTED), "DM_RESULT_NOT_SUPPORTED"},
        {ErrorToString(DM_RESULT_DATA_NOT_AVAILABLE), "ERROR"},
        {DMResultName(DM_RESULT_DATA_NOT_AVAILABLE), "DM_RESULT_DATA_NOT_AVAILABLE"},
        {DMResultName(DMRESULT_INVALID_PRODUCT_BUILD_NO), "DMRESULT_INVALID_PRODUCT_BUILD_NO"},
        {DMResultName(number<DMResult>(12)), "ERROR"},
    };
    for (const auto& [text, expected] : texts)
        EXPECT_EQ(text, expected);
}

template <typename E>
bool accepts(int value) {
    E out = number<E>(99);
    const bool accepted = IntToEnum(value, out);
    EXPECT_EQ(out, number<E>(accepted ? value : 99));
    return accepted;
}

TEST(DeviceEnumsTest, TakesOnlyKnownNumbers) {
    EXPECT_TRUE(accepts<eDeviceRingTone>(3));
    EXPECT_FALSE(accepts<eDeviceRingTone>(4));
    EXPECT_FALSE(accepts<VolumeTone>(0));
    EXPECT_TRUE(accepts<VolumeTone>(2));
    EXPECT_TRUE(accepts<ToneLevel>(6));
    EXPECT_FALSE(accepts<AudioState>(-1));
}

TEST(DeviceEnumsTest, FindsAHeadsetStateChangeByItsName) {
    for (int value = 1; value <= 32; ++value) {
        const auto change = number<HeadsetStateChange>(value);
        EXPECT_EQ(HeadsetStateChangeFromString(HeadsetStateChangeToString(change)), change);
    }
    for (const char* const text :
         {"hs_state_change_doff", "HS_STATE_CHANGE_DOF", "HS_STATE_CHANGE_UNKNOWN", ""})
        EXPECT_EQ(HeadsetStateChangeFromString(text), HS_STATE_CHANGE_UNKNOWN);
}

} // namespace
