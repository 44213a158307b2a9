// labels: threads
#include "tests/DeviceManager/Families/DectHeadset.h"
#include "tests/Support/Eventually.h"

#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <future>
#include <iomanip>
#include <memory>
#include <sstream>
#include <string>
#include <thread>

using namespace std::chrono_literals;

namespace {

using B = DescriptorBuilder;

constexpr std::initializer_list<uint8_t> kOutputs = {0x8D, 0x8F, 0xF2, 0x9E, 0xAE, 0xAF, 0xD2, 0xDA};

/// Output report 2 has the usages above. Feature reports: 7 ready, 8 flags, 9 audio and mute, and from 0x10
/// on one value each.
VirtualDevice::Description base(std::initializer_list<uint8_t> flags = {0x09, 0x17, 0x18, 0x1E, 0x2A}) {
    VirtualDevice::Description device;
    device.productId = 0x0411;
    device.versionNumber = 0x0215;
    device.descriptor = B(0xFFA0, 3)
                            .buttons(B::Input, 1, {0xB7, 0xD3, 0xD4})
                            .value(B::Input, 4, 0xD0, 8)
                            .buttons(B::Output, 2, kOutputs)
                            .buttons(B::Output, 4, {0x89, 0xC5, 0xD9})
                            .value(B::Output, 3, 0x30, 8, 9)
                            .buttons(B::Feature, 7, {0xCF})
                            .buttons(B::Feature, 8, flags)
                            .buttons(B::Feature, 9, {0xA1, 0xB5})
                            .value(B::Feature, 0x10, 0x90, 8)
                            .value(B::Feature, 0x11, 0xC2, 8)
                            .value(B::Feature, 0x12, 0xAA, 8)
                            .value(B::Feature, 0x13, 0xA2, 8)
                            .value(B::Feature, 0x14, 0xC3, 8)
                            .value(B::Feature, 0x15, 0x80, 8)
                            .value(B::Feature, 0x16, 0xC7, 8)
                            .build();
    return device;
}

void answerAllFeatures(VirtualDevice& unit) {
    for (const uint8_t id : {0x07, 0x08, 0x09, 0x10, 0x11, 0x12, 0x13, 0x14, 0x15, 0x16})
        unit.setFeature({id, 0});
}

class Headset : public DectHeadset {
public:
    explicit Headset(VirtualDevice::Description description = base())
        : DectHeadset(std::move(description), answerAllFeatures) {}

    /// What the device has been sent since the last call: bytes, or the usages that are on in output
    /// report 2.
    std::string taken() {
        std::ostringstream text;
        text << std::hex << std::uppercase << std::setfill('0');
        for (const auto& [kind, report, time, status] : unit.written()) {
            if (text.tellp() > 0) text << ", ";
            if (report[0] != 2) {
                for (const int byte : report)
                    text << std::setw(2) << byte;
                continue;
            }
            text << "[";
            for (size_t bit = 0; bit < kOutputs.size(); ++bit)
                if (report[1] >> bit & 1) text << ' ' << int{kOutputs.begin()[bit]};
            text << " ]";
        }
        unit.forget();
        return text.str();
    }
    /// Past the sign-on that comes with the first output.
    void signOn() {
        command().Flash();
        taken();
    }
};

TEST(VessaCommand, signsOnAsSoonAsTheBaseIsReady) {
    Headset headset;
    const auto registerWith = [&](RegistrationType type) {
        auto device = std::async(std::launch::async, [&] {
            headset.unit.waitForFeature({7, 0});
            std::this_thread::sleep_for(20ms);
            headset.unit.setFeature({7, 1});
        });
        EXPECT_EQ(headset.command().registerCommand(type), DM_RESULT_SUCCESS);
        return headset.taken();
    };
    EXPECT_EQ(registerWith(REGISTRATION_SIGNON),
              "0700, [ 8D ], [ 8D 8F ], [ 8D 8F ], [ 8D 8F F2 ], [ 8D 8F ]");
    EXPECT_EQ(registerWith(REGISTRATION_EXSIGNCM), "0700, [ 8D 8F ], [ 8D 8F F2 ], [ 8D 8F ], [ 8D 8F ]");
}

TEST(VessaCommand, givesUpOnABaseThatIsNeverReady) {
    Headset headset;
    const auto signOn = [&] {
        const Platform::TimePoint start = Platform::now();
        EXPECT_EQ(headset.command().registerCommand(REGISTRATION_SIGNON), DM_RESULT_FAIL);
        return Platform::now() - start;
    };
    auto other = std::async(std::launch::async, signOn);
    for (const Platform::Duration took : {signOn(), other.get()}) {
        EXPECT_GE(took, 5s);
        EXPECT_LT(took, 10s);
    }
    EXPECT_EQ(headset.taken(), "0700, 0700");
}

TEST(VessaCommand, registrations) {
    Headset headset;
    VessaCommand& command = headset.command();
    EXPECT_EQ(command.registerCommand(REGISTRATION_CALLMANAGER), DM_RESULT_FAIL);
    EXPECT_TRUE(command.getIsExclusive());
    EXPECT_EQ(command.registerCommand(REGISTRATION_DETACH), DM_RESULT_SUCCESS);
    EXPECT_FALSE(command.getIsExclusive());
    EXPECT_EQ(headset.taken(), "");

    headset.signOn();
    EXPECT_EQ(command.registerCommand(REGISTRATION_SIGNOFF), DM_RESULT_SUCCESS);
    EXPECT_EQ(headset.taken(), "0700, [ 8D ]");
    EXPECT_EQ(command.registerCommand(REGISTRATION_ATTACH), DM_RESULT_SUCCESS);
    EXPECT_EQ(headset.taken(), "[ 8D F2 ], [ 8D ], 03110000000000000000");
    EXPECT_EQ(command.registerCommand(REGISTRATION_DETACH_SIGNOFF), DM_RESULT_SUCCESS);
    EXPECT_EQ(headset.taken(), "[ ], [ ]");
    command.setDFUMode(true);
    EXPECT_EQ(command.registerCommand(REGISTRATION_EXSIGNCM), DM_RESULT_FAIL);
    EXPECT_EQ(headset.taken(), "");
}

/// Everybody who uses the device has one, and its decoder may write on its own.
TEST(VessaCommand, aSecondOneForTheDeviceDoesNotStopARing) {
    Headset headset;
    EXPECT_EQ(headset.command().setRing(true), DM_RESULT_SUCCESS);
    headset.taken();
    const std::unique_ptr<VessaCommand, IDisposableDeleter> second(new VessaCommand(headset.device.get()));
    EXPECT_EQ(second->sendVersionRequest(), DM_RESULT_SUCCESS);
    EXPECT_EQ(headset.taken(), "[ 8D 8F 9E ], [ 8D 8F 9E ], [ 8D 8F F2 9E ], [ 8D 8F 9E ]");
}

TEST(VessaCommand, aRefusedCommandDoesNotComeWithTheNextWrite) {
    Headset headset;
    headset.signOn();
    headset.unit.answerWith(HidSocketDevice::OutputReport, HidSocketDevice::Failed);
    EXPECT_FALSE(headset.command().VOIPLink(true));
    headset.unit.answerWith(HidSocketDevice::OutputReport, HidSocketDevice::Done);
    EXPECT_EQ(headset.command().setRing(false), DM_RESULT_SUCCESS);
    EXPECT_EQ(headset.taken(), "[ 8D 8F AF ], [ 8D 8F ]");
}

TEST(VessaCommand, theFirstOutputUsageSignsOn) {
    {
        Headset headset;
        EXPECT_EQ(headset.command().setRing(true), DM_RESULT_SUCCESS);
        EXPECT_EQ(headset.taken(), "[ 8D ], [ 8D 8F ], [ 8D 8F ], [ 8D 8F 9E ]");
        EXPECT_EQ(headset.command().setRing(false), DM_RESULT_SUCCESS);
        EXPECT_EQ(headset.taken(), "[ 8D 8F ]");
    }
    Headset headset;
    EXPECT_EQ(headset.command().setAudioSource(AudioSource{3}), DM_RESULT_SUCCESS);
    EXPECT_EQ(headset.command().getAudioSource(), 3);
    headset.command().getDeviceState();
    EXPECT_EQ(headset.command().Reject(), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(headset.taken(), "0402, 0403");
}

TEST(VessaCommand, opensTheAudioLink) {
    Headset headset;
    headset.signOn();
    VessaCommand& command = headset.command();
    EXPECT_EQ(command.setAudioState(AUDIO_STATE_STEREOON), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(headset.taken(), "");
    headset.unit.setFeature({9, 2}); // muted, which a write leaves as it is
    EXPECT_EQ(command.setAudioState(AUDIO_STATE_MONOON), DM_RESULT_SUCCESS);
    EXPECT_EQ(headset.taken(), "0903, [ 8D 8F AF ], [ 8D 8F ]");
    AudioState state{};
    EXPECT_EQ(command.getAudioState(state), DM_RESULT_SUCCESS);
    EXPECT_EQ(state, AUDIO_STATE_MONOON);

    headset.unit.answerWith(HidSocketDevice::SetFeature, HidSocketDevice::Failed);
    EXPECT_EQ(command.setAudioState(AUDIO_STATE_MONOOFF), DM_RESULT_FAIL);
    EXPECT_EQ(headset.taken(), "0902");
    headset.unit.answerWith(HidSocketDevice::GetFeature, HidSocketDevice::Failed);
    bool muted = true;
    EXPECT_EQ(command.getAudioState(state), DM_RESULT_FAIL);
    EXPECT_EQ(state, AUDIO_STATE_MONOOFF);
    EXPECT_EQ(command.getMute(muted), DM_RESULT_FAIL);
    EXPECT_FALSE(muted);
}

TEST(VessaCommand, mutesBothFieldsOfTheCallMuteState) {
    const Platform::FasterClock fast(20);
    Headset headset;
    headset.signOn();
    VessaCommand& command = headset.command();
    // clang-format off
    const struct {
        uint8_t state;
        bool mute;
        const char* sent;
    } cases[] = {
        {0x0, true,  "1001, [ 8D 8F DA ], [ 8D 8F ], 1005, [ 8D 8F DA ], [ 8D 8F ]"},
        {0x5, false, "1004, [ 8D 8F DA ], [ 8D 8F ], 1000, [ 8D 8F DA ], [ 8D 8F ]"},
        {0x6, false, "1002, [ 8D 8F DA ], [ 8D 8F ]"},
        {0x6, true,  ""},
        {0xB, false, ""},
    };
    // clang-format on
    for (const auto& row : cases) {
        headset.unit.setFeature({0x10, row.state});
        EXPECT_EQ(command.SetHeadsetMute(row.mute), DM_RESULT_SUCCESS);
        EXPECT_EQ(headset.taken(), row.sent) << int{row.state};
    }

    headset.unit.answerWith(HidSocketDevice::GetFeature, HidSocketDevice::Failed);
    EXPECT_EQ(command.setHeadsetMute(true), DM_RESULT_FAIL);
    EXPECT_FALSE(command.setMuteState(MUTE_STATE_FIRST, true));
    EXPECT_EQ(headset.taken(), "");
}

TEST(VessaCommand, switchesTheSoftphoneMuteOnceASecond) {
    const Platform::FasterClock fast(5);
    Headset headset;
    headset.signOn();
    VessaCommand& command = headset.command();
    headset.unit.setFeature({0x10, 0x3F}); // the device then knows only this mute
    headset.unit.setFeature({8, 1});
    Platform::sleepFor(1100ms);
    for (int press = 0; press < 2; ++press)
        EXPECT_EQ(command.setHeadsetMute(true), DM_RESULT_SUCCESS);
    EXPECT_EQ(headset.taken(), "0801, [ 8D 8F DA ], [ 8D 8F ]");
}

TEST(VessaCommand, mutesTheNextLineWhenItHadNoneToMute) {
    const Platform::FasterClock fast(20);
    Headset headset;
    headset.signOn();
    const auto isKnownAsMuted = [&] {
        bool muted = false;
        headset.listener().getMute(muted);
        return muted;
    };
    headset.unit.setFeature({0x10, 0x3F});
    EXPECT_EQ(headset.listener().setMute(true), DM_RESULT_SUCCESS);
    EXPECT_TRUE(eventually([&] { return !isKnownAsMuted(); }));
    EXPECT_EQ(headset.taken(), "");

    headset.unit.setFeature({0x10, 0x3C}); // a call of the computer begins
    EXPECT_TRUE(headset.unit.waitForFeature({0x10, 0x3D}));
    headset.unit.setFeature({9, 2});
    EXPECT_TRUE(eventually(isKnownAsMuted));
}

TEST(VessaCommand, hooksOffUnlessTheDeviceDoesItItself) {
    const Platform::FasterClock fast(10);
    {
        Headset headset;
        headset.signOn();
        EXPECT_EQ(headset.command().Hook(true), DM_RESULT_SUCCESS);
        const auto written = headset.unit.written();
        ASSERT_EQ(written.size(), 3u);
        EXPECT_GE(written[1].time - written[0].time, 10ms);
        EXPECT_EQ(headset.taken(), "0802, [ 8D 8F D2 ], [ 8D 8F ]");
        EXPECT_EQ(headset.command().getMOCStates(), 2u);
    }
    Headset headset(base({0x17, 0xDE}));
    headset.signOn();
    headset.unit.setFeature({8, 2});
    EXPECT_EQ(headset.command().Hook(true), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(headset.taken(), "0803");
    EXPECT_EQ(headset.command().ForceHook(false), DM_RESULT_SUCCESS);
    EXPECT_EQ(headset.taken(), "0802, [ 8D 8F D2 ], [ 8D 8F ]");
}

TEST(VessaCommand, writesOneSettingOfASharedValue) {
    Headset headset;
    VessaCommand& command = headset.command();
    // The bytes before a change differ, or the device would seem not to show the last change yet.
    // clang-format off
    const struct {
        VirtualDevice::Report before;
        const char* after;
        std::function<DMResult()> set;
    } cases[] = {
        {{0x11, 0x24}, "1164", [&] { return command.setMuteToneVolume(VOLUME_LEVEL_LOW); }},
        {{0x11, 0xFF}, "11DF", [&] { return command.setVOIPRingVolume(VOLUME_LEVEL_LOW); }},
        {{0x11, 0x7F}, "1173", [&] { return command.setPSTNRingVolume(VOLUME_LEVEL_OFF); }},
        {{0x12, 0x0F}, "120E", [&] { return command.setAntiStartleEnabled(false); }},
        {{0x12, 0x00}, "1202", [&] { return command.setG616Enabled(true); }},
        {{0x12, 0xFF}, "12F7", [&] { return command.setAudioLimit(AUDIO_LIMIT_EIGHTY_FIVE); }},
        {{0x12, 0xFE}, "123E", [&] { return command.setTWAPeriod(TWA_PERIOD_SIX_HOURS); }},
        {{0x13, 0x03}, "1301", [&] { return command.setVOIPBandwidth(AUDIO_BANDWIDTH_NARROW_BAND); }},
        {{0x13, 0x01}, "1303", [&] { return command.setVOIPBandwidth(AUDIO_BANDWIDTH_WIDE_BAND); }},
        {{0x13, 0x03}, "1300", [&] { return command.setPSTNBandwidth(AUDIO_BANDWIDTH_UNKNOWN); }},
        {{0x14, 0x00}, "1401", [&] { return command.setPhoneLine(LINE_TYPE_VOIP); }},
    };
    // clang-format on
    for (const auto& row : cases) {
        SCOPED_TRACE(row.after);
        headset.unit.setFeature(row.before);
        EXPECT_EQ(row.set(), DM_RESULT_SUCCESS);
        EXPECT_EQ(headset.taken(), row.after);
    }
    EXPECT_EQ(command.setPhoneLine(kUnknownLine), DM_RESULT_ILLEGAL_ARGUMENT);
    EXPECT_EQ(command.setPhoneLine(LINE_TYPE_MOBILE), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(command.setOTAEnabled(true), DM_RESULT_NOT_SUPPORTED);
    headset.unit.answerWith(HidSocketDevice::GetFeature, HidSocketDevice::Failed);
    EXPECT_EQ(command.setToneVolume(VOLUME_LEVEL_LOW), DM_RESULT_FAIL);
    EXPECT_EQ(headset.taken(), "");
}

/// The number read, or the result's name when it fails.
template <typename Value>
std::string read(const VessaCommand& command, DMResult (VessaCommand::*get)(Value&) const) {
    Value value{};
    const DMResult result = (command.*get)(value);
    return result == DM_RESULT_SUCCESS ? std::to_string(value) : DMResultName(result);
}

TEST(VessaCommand, readsSettingsAndState) {
    Headset headset;
    const VessaCommand& command = headset.command();
    headset.unit.setFeature({0x11, 0x24});
    EXPECT_EQ(read(command, &VessaCommand::getVOIPRingVolume), std::to_string(VOLUME_LEVEL_STANDARD));
    EXPECT_EQ(read(command, &VessaCommand::getPSTNRingVolume), std::to_string(VOLUME_LEVEL_LOW));
    EXPECT_EQ(read(command, &VessaCommand::getToneVolume), std::to_string(VOLUME_LEVEL_OFF));
    headset.unit.setFeature({0x11, 0x30});
    EXPECT_EQ(read(command, &VessaCommand::getVOIPRingVolume), DMResultName(DM_RESULT_FAIL));
    headset.unit.setFeature({0x12, 0xB5});
    EXPECT_EQ(read(command, &VessaCommand::getTWAPeriod), std::to_string(TWA_PERIOD_SIX_HOURS));
    EXPECT_EQ(read(command, &VessaCommand::getAntiStartleEnabled), "1");
    EXPECT_EQ(read(command, &VessaCommand::getG616Enabled), "0");
    headset.unit.setFeature({0x12, 0x50});
    EXPECT_EQ(read(command, &VessaCommand::getTWAPeriod), std::to_string(TWA_PERIOD_UNKNOWN));
    headset.unit.setFeature({0x13, 0x02});
    EXPECT_EQ(read(command, &VessaCommand::getVOIPBandwidth), std::to_string(AUDIO_BANDWIDTH_WIDE_BAND));
    EXPECT_EQ(read(command, &VessaCommand::getPSTNBandwidth), std::to_string(AUDIO_BANDWIDTH_NARROW_BAND));
    headset.unit.setFeature({0x16, 4});
    EXPECT_EQ(read(command, &VessaCommand::getVOIPRing), DMResultName(DM_RESULT_FAIL));
    EXPECT_EQ(read(command, &VessaCommand::getPSTNRing), DMResultName(DM_RESULT_NOT_SUPPORTED));
    headset.unit.setFeature({0x15, 3});
    EXPECT_EQ(read(command, &VessaCommand::getBatteryLevel), std::to_string(BATTERY_LEVEL_HIGH));
    headset.unit.setFeature({0x15, 5});
    EXPECT_EQ(read(command, &VessaCommand::getBatteryLevel), DMResultName(DM_RESULT_FAIL));
    EXPECT_EQ(headset.taken(), "");

    headset.unit.setFeature({0x14, 2});
    EXPECT_EQ(read(command, &VessaCommand::getPhoneLine), std::to_string(LINE_TYPE_PSTN));
    EXPECT_EQ(headset.taken(), "1400");
}

TEST(VessaCommand, readsTheLastInputReports) {
    Headset headset;
    const VessaCommand& command = headset.command();
    EXPECT_EQ(read(command, &VessaCommand::isHeadsetDocked), "1");
    headset.unit.send({4, 1});
    headset.unit.send({1, 4});
    EXPECT_TRUE(eventually([&] { return read(command, &VessaCommand::isHeadsetDocked) != "1"; }));
    EXPECT_EQ(read(command, &VessaCommand::isHeadsetDocked), "0");
    bool active = false;
    EXPECT_EQ(command.isLineActive(LINE_TYPE_VOIP, active), DM_RESULT_SUCCESS);
    EXPECT_TRUE(active);
    EXPECT_EQ(command.isLineActive(LINE_TYPE_PSTN, active), DM_RESULT_SUCCESS);
    EXPECT_FALSE(active);
    EXPECT_EQ(command.isLineActive(LINE_TYPE_MOBILE, active), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(command.isLineActive(kUnknownLine, active), DM_RESULT_ILLEGAL_ARGUMENT);
}

TEST(VessaCommand, exchangesWholeReports) {
    Headset headset;
    VessaCommand& command = headset.command();
    const uint8_t data[] = {3, 2, 1, 4, 5, 6, 7, 8, 9, 10, 11};
    const auto set = [&](int kind, int32_t length) {
        return command.setData(static_cast<CustomData>(kind), data, length);
    };
    EXPECT_EQ(command.getData(CUSTOM_DATA_FEATURE_LOCK), DM_RESULT_SUCCESS);
    EXPECT_EQ(set(CUSTOM_DATA_PASSWORD, 7), DM_RESULT_SUCCESS);
    EXPECT_EQ(set(CUSTOM_DATA_FEATURE_LOCK, 1), DM_RESULT_SUCCESS);
    EXPECT_EQ(set(CUSTOM_DATA_RAW_WRITE, 2), DM_RESULT_SUCCESS);
    EXPECT_EQ(set(CUSTOM_DATA_RAW_OUTPUT_REPORT, 10), DM_RESULT_SUCCESS);
    EXPECT_EQ(command.setI2CEnabled(true), DM_RESULT_SUCCESS);
    EXPECT_EQ(command.setI2CEnabled(false), DM_RESULT_SUCCESS);
    EXPECT_EQ(headset.taken(),
              "03160000000000000000, 03100703020104050607, 03150103000000000000, 03020000000000000000, "
              "0302010405060708090A, 0A000000000000000000, 0A010000000000000000");

    EXPECT_EQ(set(CUSTOM_DATA_PASSWORD, 8), DM_RESULT_FAIL);
    EXPECT_EQ(set(CUSTOM_DATA_RAW_WRITE, 11), DM_RESULT_FAIL);
    EXPECT_EQ(set(CUSTOM_DATA_PASSWORD, -1), DM_RESULT_ILLEGAL_ARGUMENT);
    EXPECT_EQ(set(CUSTOM_DATA_HID_PIPE, 1), DM_RESULT_ILLEGAL_ARGUMENT);
    EXPECT_EQ(command.setData(CUSTOM_DATA_PASSWORD, nullptr, 1), DM_RESULT_ILLEGAL_ARGUMENT);
    EXPECT_EQ(command.getData(CUSTOM_DATA_RAW_WRITE), DM_RESULT_ILLEGAL_ARGUMENT);
    uint8_t buffer[1] = {3};
    EXPECT_EQ(command.GetInputReport(buffer, 0), DM_RESULT_ILLEGAL_ARGUMENT);
    EXPECT_EQ(command.SetOutputReport(buffer, 0), DM_RESULT_ILLEGAL_ARGUMENT);
    EXPECT_EQ(headset.taken(), "");
}

TEST(VessaCommand, versionTexts) {
    Headset headset;
    VessaCommand& command = headset.command();
    command.setBaseVersion(L"12.5");
    wchar_t text[6] = L"?????";
    EXPECT_EQ(command.getVersion(VERSION_TYPE_BASE, text, 4), DM_RESULT_BUFFER_TOO_SMALL);
    EXPECT_EQ(command.getVersion(VERSION_TYPE_BLUETOOTH, text, 6), DM_RESULT_NOT_SUPPORTED);
    EXPECT_STREQ(text, L"?????");
    EXPECT_EQ(command.getVersion(VERSION_TYPE_BASE, text, 5), DM_RESULT_SUCCESS);
    EXPECT_STREQ(text, L"12.5");
    EXPECT_EQ(command.getVersion(VERSION_TYPE_USB, text, 6), DM_RESULT_SUCCESS);
    EXPECT_STREQ(text, L"215");
    EXPECT_EQ(command.getVersion(VERSION_TYPE_REMOTE, text, 6), DM_RESULT_SUCCESS);
    EXPECT_STREQ(text, L"");
}

/// Everybody who asks for a device gets objects of his own.
TEST(VessaCommand, settingsThatShareAValueDoNotUndoEachOther) {
    Headset headset;
    const std::unique_ptr<VessaCommand, IDisposableDeleter> other(new VessaCommand(headset.device.get()));
    const auto write = [](VessaCommand& command, DMResult (VessaCommand::*set)(VolumeLevel)) {
        for (int round = 0; round < 100; ++round)
            EXPECT_EQ((command.*set)(round % 2 ? VOLUME_LEVEL_LOW : VOLUME_LEVEL_OFF), DM_RESULT_SUCCESS);
    };
    auto ring = std::async(std::launch::async, [&] { write(*other, &VessaCommand::setVOIPRingVolume); });
    write(headset.command(), &VessaCommand::setToneVolume);
    ring.get();
    uint8_t tone = 0, voip = 0;
    int changes = 0;
    for (const auto& written : headset.unit.written()) {
        // each write changes one setting only
        const uint8_t newTone = written.report[1] & 0x0F, newVoip = written.report[1] >> 4;
        EXPECT_FALSE(newTone != tone && newVoip != voip);
        changes += newTone != tone || newVoip != voip;
        tone = newTone, voip = newVoip;
    }
    EXPECT_EQ(changes, 198);
}

} // namespace
