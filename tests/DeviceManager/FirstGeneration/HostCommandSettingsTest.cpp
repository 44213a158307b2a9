#include "tests/Support/AttachedDevice.h"
#include "tests/Support/LogCapture.h"

#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <string>
#include <vector>

using namespace std::chrono_literals;

namespace {

using B = DescriptorBuilder;

/// Every setting of this device has a report of its own, whose number is the usage's.
VirtualDevice::Description deviceWithSettings() {
    VirtualDevice::Description device = VirtualDevice::standard();
    B descriptor(0xFFA0, 3);
    for (const uint8_t usage : {0xC8, 0xAA, 0xA2, 0xA7, 0xC3, 0xAF, 0x27, 0xA6})
        descriptor.value(B::Feature, usage, usage, 8);
    descriptor.value(B::Feature, 0xC2, 0xC2, 10);
    for (const uint8_t usage : {0xA3, 0x70, 0xC9})
        descriptor.buttons(B::Feature, usage, {usage});
    descriptor.buttons(B::Output, 2, {0x42, 0x43, 0xDF});
    descriptor.value(B::Input, 5, 0x30, 8, 63).value(B::Output, 5, 0x30, 8, 63);
    device.descriptor = descriptor.build();
    return device;
}

using Bytes = std::vector<uint8_t>;
using Set = std::function<DMResult(BaseHostCommand&)>;
using Get = std::function<std::pair<int, int>(BaseHostCommand&)>; ///< result and value

template <typename E, typename Interface>
Get get(DMResult (Interface::*getter)(E&) const, E before = {}) {
    return [=](BaseHostCommand& command) {
        E value = before;
        const DMResult result = (static_cast<Interface&>(command).*getter)(value);
        return std::pair<int, int>(result, value);
    };
}

class HostCommandSettings : public testing::Test {
protected:
    AttachedDevice<> m_headset{deviceWithSettings()};
    VirtualDevice& m_unit = m_headset.unit;
    BaseHostCommand& m_command = m_headset.command();
};

TEST_F(HostCommandSettings, aChangeLeavesTheOtherBitsOfItsValue) {
    m_command.setFeatureSupported(0xFF);
    // clang-format off
    const struct {
        Bytes before;
        Set set;
        Bytes after;
    } cases[] = {
        {{0xC8, 0xE5}, [](auto& c) { return c.setVOIPRing(DEVICE_RING_TONE_TYPE_3); }, {0xC8, 0xE9}},
        {{0xC8, 0xFF}, [](auto& c) { return c.setPSTNRing(DEVICE_RING_TONE_TYPE_1); }, {0xC8, 0xFC}},
        {{0xC8, 0xFF}, [](auto& c) { return c.setMobileRing(DEVICE_RING_TONE_TYPE_2); }, {0xC8, 0xDF}},
        {{0xC8, 0x00}, [](auto& c) { return c.setMuteTone(DEVICE_RING_TONE_OFF); }, {0xC8, 0xC0}},
        {{0xC2, 0xFF, 3}, [](auto& c) { return c.setMobileRingVolume(VOLUME_LEVEL_LOW); }, {0xC2, 0xFF, 1}},
        {{0xC2, 0xFF, 3}, [](auto& c) { return c.setToneVolume(VOLUME_LEVEL_OFF); }, {0xC2, 0xFC, 3}},
        {{0xC2, 0xFF, 3}, [](auto& c) { return c.setPSTNRingVolume(VOLUME_LEVEL_OFF); }, {0xC2, 0xF3, 3}},
        {{0xC2, 0xFF, 3}, [](auto& c) { return c.setVOIPRingVolume(VOLUME_LEVEL_OFF); }, {0xC2, 0xCF, 3}},
        {{0xC2, 0xFF, 3}, [](auto& c) { return c.setMuteToneVolume(VOLUME_LEVEL_OFF); }, {0xC2, 0x3F, 3}},
        {{0xAA, 0xFF}, [](auto& c) { return c.setAudioLimit(AUDIO_LIMIT_EIGHTY_FIVE); }, {0xAA, 0xF7}},
        {{0xAA, 0xFF}, [](auto& c) { return c.setTWAPeriod(TWA_PERIOD_TWO_HOURS); }, {0xAA, 0x1F}},
        {{0xA2, 0x7F}, [](auto& c) { return c.setPSTNBandwidth(AUDIO_BANDWIDTH_NARROW_BAND); }, {0xA2, 0x7C}},
        {{0xA2, 0x00}, [](auto& c) { return c.setPSTNBandwidth(AUDIO_BANDWIDTH_WIDE_BAND); }, {0xA2, 0x01}},
        {{0xA2, 0x15}, [](auto& c) { return c.setVOIPBandwidth(AUDIO_BANDWIDTH_NARROW_BAND); }, {0xA2, 0x11}},
        {{0xA2, 0x01}, [](auto& c) { return c.setMobileBandwidth(AUDIO_BANDWIDTH_WIDE_BAND); }, {0xA2, 0x11}},
        {{0xA7, 0x00}, [](auto& c) { return c.setPSTNToneControl(TONE_LEVEL_MAX_TREBLE); }, {0xA7, 0x06}},
        {{0xC3, 0x00}, [](auto& c) { return c.setPhoneLine(LINE_TYPE_MOBILE); }, {0xC3, 0x02}},
        {{0xA3, 0x00}, [](auto& c) { return c.setDeskrestEnabled(true); }, {0xA3, 0x01}},
    };
    // clang-format on
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::PrintToString(each.after));
        Platform::sleepFor(100ms); // The device shows the last change by now.
        m_unit.setFeature(each.before);
        m_unit.forget();
        EXPECT_EQ(each.set(m_command), DM_RESULT_SUCCESS);
        ASSERT_EQ(m_unit.written().size(), 1u);
        EXPECT_EQ(m_unit.written()[0].report, each.after);
    }
}

TEST_F(HostCommandSettings, gettersTellWhatTheDeviceHolds) {
    m_command.setFeatureSupported(0xFF);
    using C = BaseHostCommand;
    using E = IAdvanceSettingsExt;
    // clang-format off
    const struct {
        Bytes report;
        Get get;
        int result;
        int value;
    } cases[] = {
        {{0xC8, 0x03}, get(&C::getPSTNRing), DM_RESULT_SUCCESS, 3},
        {{0xC8, 0x08}, get(&C::getVOIPRing), DM_RESULT_SUCCESS, 2},
        {{0xC2, 0x30, 0}, get(&C::getVOIPRingVolume, VOLUME_LEVEL_LOW), DM_RESULT_FAIL, 0},
        {{0xC2, 0x03, 0}, get(&C::getToneVolume, VOLUME_LEVEL_LOW), DM_RESULT_FAIL, VOLUME_LEVEL_LOW},
        {{0xC2, 0x00, 2}, get(&C::getMobileRingVolume), DM_RESULT_SUCCESS, VOLUME_LEVEL_STANDARD},
        {{0xA2, 0x05}, get(&C::getVOIPBandwidth), DM_RESULT_SUCCESS, AUDIO_BANDWIDTH_WIDE_BAND},
        {{0xA2, 0x05}, get(&C::getPSTNBandwidth), DM_RESULT_SUCCESS, AUDIO_BANDWIDTH_WIDE_BAND},
        {{0xA2, 0x05}, get(&C::getMobileBandwidth), DM_RESULT_SUCCESS, AUDIO_BANDWIDTH_NARROW_BAND},
        {{0xA7, 0x07}, get(&C::getPSTNToneControl, TONE_LEVEL_MID_BASS), DM_RESULT_FAIL, TONE_LEVEL_MID_BASS},
        {{0xA6, 0x02}, get(&C::getPowerMode), DM_RESULT_SUCCESS, POWER_LEVEL_ADAPTIVE_HIGH},
        {{0xAA, 0x0C}, get(&C::getAudioLimit), DM_RESULT_SUCCESS, 3},
        {{0xAA, 0x30}, get(&C::getTWAPeriod), DM_RESULT_SUCCESS, TWA_PERIOD_SIX_HOURS},
        {{0xAA, 0x60}, get(&C::getTWAPeriod), DM_RESULT_FAIL, TWA_PERIOD_EIGHT_HOURS},
        {{0xAF, 0x02}, get(&E::getMuteTone), DM_RESULT_SUCCESS, MUTE_TONE_SINGLE},
        {{0x27, 0x1E}, get(&C::getMuteReminderInterval), DM_RESULT_SUCCESS, 30},
        {{0x70, 0x01}, get(&C::getAnswerOnDon), DM_RESULT_SUCCESS, true},
        // What this device does not declare
        {{0xA7, 0x00}, get(&C::getVOIPToneControl, TONE_LEVEL_MID_BASS), DM_RESULT_NOT_SUPPORTED, 0},
        {{0xA7, 0x00}, get(&C::getVolumeTone, VOLUME_TONE_MIN_MAX_ONLY), DM_RESULT_NOT_SUPPORTED, 0},
        {{0xA7, 0x00}, get(&C::getDialTone, true), DM_RESULT_NOT_SUPPORTED, true},
        {{0xA7, 0x00}, get(&E::getEqualizer, EQUALIZER_BRIGHT), DM_RESULT_NOT_SUPPORTED, EQUALIZER_BRIGHT},
    };
    // clang-format on
    for (const auto& each : cases) {
        m_unit.setFeature(each.report);
        EXPECT_EQ(each.get(m_command), std::pair(each.result, each.value))
            << "case " << &each - cases << ", report " << std::hex << int(each.report[0]);
    }
}

TEST_F(HostCommandSettings, aRefusingDeviceIsToldToTheCaller) {
    m_unit.setFeature({0xC8, 0xE5});
    m_unit.setFeature({0xA3, 0});
    m_unit.answerWith(HidSocketDevice::SetFeature, HidSocketDevice::Failed);
    EXPECT_EQ(m_command.setDeskrestEnabled(true), DM_RESULT_FAIL);
    EXPECT_EQ(m_command.setVOIPRing(DEVICE_RING_TONE_TYPE_3), DM_RESULT_FAIL);

    m_unit.answerWith(HidSocketDevice::GetFeature, HidSocketDevice::Failed);
    m_unit.forget();
    EXPECT_EQ(m_command.setVOIPRing(DEVICE_RING_TONE_TYPE_3), DM_RESULT_FAIL);
    EXPECT_EQ(m_command.setDeskrestEnabled(true), DM_RESULT_FAIL);
    EXPECT_TRUE(m_unit.written().empty());
}

TEST_F(HostCommandSettings, valuesThatNoDeviceTakesAreNotSent) {
    const LogCapture log;
    EXPECT_EQ(m_command.setTWAPeriod(TWA_PERIOD_UNKNOWN), DM_RESULT_FAIL);
    EXPECT_EQ(m_command.setPhoneLine(kUnknownLine), DM_RESULT_ILLEGAL_ARGUMENT);
    EXPECT_EQ(m_command.setVolumeControlOrientation(VOLUME_CONTROL_ORIENTATION_LEFTRIGHT),
              DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(log.count("Unknown value is not supported for phone line"), 1);
    EXPECT_TRUE(m_unit.written().empty());
}

TEST_F(HostCommandSettings, commandsAreNotRepeatedByLaterWrites) {
    EXPECT_EQ(m_command.setVolumeControlOrientation(VOLUME_CONTROL_ORIENTATION_RIGHT), DM_RESULT_SUCCESS);
    EXPECT_EQ(m_command.restoreDefaultSettings(), DM_RESULT_SUCCESS);
    m_unit.answerWith(HidSocketDevice::OutputReport, HidSocketDevice::Failed);
    EXPECT_EQ(m_command.setVolumeControlOrientation(VOLUME_CONTROL_ORIENTATION_RIGHT), DM_RESULT_FAIL);
    m_unit.answerWith(HidSocketDevice::OutputReport, HidSocketDevice::Done);
    EXPECT_EQ(m_command.setVolumeControlOrientation(VOLUME_CONTROL_ORIENTATION_LEFT), DM_RESULT_SUCCESS);
    std::vector<Bytes> reports;
    for (const auto& written : m_unit.written())
        reports.push_back(written.report);
    EXPECT_EQ(reports, (std::vector<Bytes>{{2, 2}, {2, 0}, {2, 4}, {2, 2}, {2, 1}, {2, 0}}));
}

/// A 64-byte report with this beginning.
Bytes command(Bytes start) {
    start.resize(64);
    return start;
}

TEST_F(HostCommandSettings, customDataTravelsInTheCommandReport) {
    const Bytes text(62, 'x');
    const auto set = [&](CustomData kind, int length) {
        return m_command.setData(kind, text.data(), length);
    };
    // clang-format off
    const struct {
        std::function<DMResult()> call;
        Bytes report;
    } cases[] = {
        {[&] { return m_command.getData(CUSTOM_DATA_PASSWORD); }, {5, 0x11}},
        {[&] { return m_command.getData(CUSTOM_DATA_FEATURE_LOCK); }, {5, 0x16}},
        {[&] { return set(CUSTOM_DATA_PASSWORD, 3); }, {5, 0x10, 3, 'x', 'x', 'x'}},
        {[&] { return set(CUSTOM_DATA_FEATURE_LOCK, 1); }, {5, 0x15, 1, 'x'}},
        {[&] { return set(CUSTOM_DATA_BASE_SERIAL_NUMBER, 2); }, {5, 'Q', 'x', 'x'}},
        {[&] { return set(CUSTOM_DATA_HEADSET_SERIAL_NUMBER, 1); }, {5, 'S', 'x'}},
        {[&] { return set(CUSTOM_DATA_HID_PIPE, 2); }, {5, 'x', 'x'}},
        {[&] { return m_command.setData(CUSTOM_DATA_RAW_WRITE, Bytes{5, 9, 8}.data(), 3); }, {5, 9, 8}},
    };
    // clang-format on
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::PrintToString(each.report));
        m_unit.forget();
        EXPECT_EQ(each.call(), DM_RESULT_SUCCESS);
        ASSERT_EQ(m_unit.written().size(), 1u);
        EXPECT_EQ(m_unit.written()[0].report, command(each.report));
    }
}

TEST_F(HostCommandSettings, customDataThatDoesNotFitIsRefused) {
    const Bytes data(80, 0);
    // clang-format off
    const struct {
        CustomData kind;
        int length;
        DMResult result;
        const char* message;
    } cases[] = {
        {CUSTOM_DATA_PASSWORD, 61, DM_RESULT_SUCCESS, nullptr},
        {CUSTOM_DATA_PASSWORD, 62, DM_RESULT_FAIL, "Password buffer too large. Max allowed is 61"},
        {CUSTOM_DATA_PASSWORD, 0, DM_RESULT_ILLEGAL_ARGUMENT, nullptr},
        {CUSTOM_DATA_BASE_SERIAL_NUMBER, 17, DM_RESULT_FAIL,
         "Buffer too large for serial number. Max allowed is 16"},
        {CUSTOM_DATA_BASE_SERIAL_NUMBER, 0, DM_RESULT_FAIL, "Buffer too small for serial number"},
        {CUSTOM_DATA_RAW_WRITE, 65, DM_RESULT_FAIL, "DataBuffer too large: 64"},
        {CUSTOM_DATA_HID_PIPE, 63, DM_RESULT_SUCCESS, nullptr},
        {CUSTOM_DATA_HID_PIPE, 64, DM_RESULT_BUFFER_TOO_SMALL, "Data buffer too large. Max allowed is 63"},
        {CUSTOM_DATA_RAW_READ, 1, DM_RESULT_ILLEGAL_ARGUMENT, "Data buffer length not provided: 1"},
        {CUSTOM_DATA_RAW_READ, 2, DM_RESULT_ILLEGAL_ARGUMENT, "Invalid Buffer Length: 0"},
        {CUSTOM_DATA_CUSTOM_PULSE, 2, DM_RESULT_FAIL, nullptr},
    };
    // clang-format on
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::Message() << "kind " << each.kind << ", length " << each.length);
        const LogCapture log(LogLevelError);
        m_unit.forget();
        EXPECT_EQ(m_command.setData(each.kind, data.data(), each.length), each.result);
        EXPECT_EQ(m_unit.written().size(), each.result == DM_RESULT_SUCCESS ? 1u : 0u);
        EXPECT_EQ(log.messages(),
                  each.message ? std::vector<std::string>{each.message} : std::vector<std::string>{});
    }
    EXPECT_EQ(m_command.getData(CUSTOM_DATA_RAW_WRITE), DM_RESULT_FAIL);
}

TEST(HostCommandWithoutACommandReport, sendsNoCommand) {
    VirtualDevice::Description device = VirtualDevice::standard();
    device.descriptor = B(0xFFA0, 3).buttons(B::Input, 1, {0xB7}).buttons(B::Output, 2, {0x8D, 0x8F}).build();
    AttachedDevice<> headset(device);
    EXPECT_EQ(headset.command().getData(CUSTOM_DATA_FEATURE_LOCK), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(headset.command().setData(CUSTOM_DATA_PASSWORD, Bytes{'x'}.data(), 1), DM_RESULT_NOT_SUPPORTED);
    EXPECT_TRUE(headset.unit.written().empty());
}

} // namespace
