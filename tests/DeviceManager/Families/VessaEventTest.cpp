// labels: threads
// What the input reports of a wireless DECT headset become: device events and, from them, listener events.

#include "Api/Devices/OwnedDeviceDecorator.h"
#include "DeviceManager/HID/HidAccess.h"
#include "tests/DeviceManager/Families/DectHeadset.h"
#include "tests/Support/EventRecorder.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FamilyDevice.h"
#include "tests/Support/RecordingMixer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <future>
#include <string>
#include <vector>

namespace {

class VessaEventTest : public testing::Test {
protected:
    RecordingMixer mixer;
};

using B = DescriptorBuilder;
using Bytes = std::vector<uint8_t>;

struct UsageCase {
    uint8_t usage;
    const char* make;      ///< device events
    const char* makeHeard; ///< listener events
    const char* broken;
    const char* brokenHeard;
};

// clang-format off
constexpr UsageCase kUsages[] = {
    // usage  active: device events     listener events      inactive: device events   listener events
    {0x60, "base 1",                    "base button 1",     "",                       ""},
    {0x67, "base 8",                    "base button 8",     "",                       ""},
    {0x80, "battery 3",                 "state 7",           "battery 3",              "state 7"},
    {0x81, "state 5",                   "state 12",          "state 5",                "state 12"},
    {0x82, "state 1",                   "state 8",           "state 2",                "state 9"},
    {0x8A, "moc state 1 3",             "",                  "moc state 1 3",          ""},
    {0x8B, "moc hook 1 3",              "",                  "moc hook 1 3",           ""},
    {0x90, "call mute 5",               "base state 5",      "call mute 5",            "base state 5"},
    {0x9C, "mute 1; button 5",          "state 5; button 5", "mute 1; button 5",       "button 5"},
    {0xA1, "audio 1",                   "state 1",           "audio 2",                "state 2"},
    {0xB1, "button 1",                  "button 1",          "",                       ""},
    {0xB3, "button 3; flash 3",         "button 3",          "",                       ""},
    {0xB4, "button 4; flash 4",         "button 4",          "",                       ""},
    {0xB5, "button 0",                  "button 0",          "",                       ""},
    {0xB6, "button 6; smart 6",         "button 6",          "",                       ""},
    {0xB7, "talk 7; button 7",          "button 7",          "",                       ""},
    {0xD0, "state 4",                   "state 11",          "state 3",                "state 10"},
    {0xD1, "base 9",                    "atd 4",             "base 10",                "atd 5"},
    {0xD3, "base 11",                   "base state 1",      "base 13",                "base state 2"},
    {0xD4, "base 12",                   "base state 3",      "base 14",                "base state 4"},
    {0xD5, "base 16",                   "base state 6",      "base 17",                "base state 7"},
    {0xD6, "base 20",                   "",                  "",                       ""},
    {0xF8, "moc 1 64; sense 1 1",       "",                  "",                       ""},
    {0xF9, "moc 1 128; sense 1 2",      "",                  "moc 0 128; sense 0 2",   ""},
    {0x89, "config",                    "",                  "",                       ""},
};
// clang-format on

/// Input report 1 holds these usages, one bit each.
VirtualDevice::Description base() {
    VirtualDevice::Description device;
    device.productId = 0x0411;
    device.product = "Headset 7";
    B builder(0xFFA0, 3);
    for (const UsageCase& row : kUsages)
        builder.buttons(B::Input, 1, {row.usage});
    builder.value(B::Input, 3, 0x30, 8, 33).value(B::Input, 5, 0x31, 8).value(B::Input, 7, 0x8C, 8, 2);
    builder.value(B::Input, 6, 0x84, 16).value(B::Input, 6, 0x85, 16).value(B::Input, 6, 0xAA, 16);
    builder.buttons(B::Output, 2, {0x8D, 0x8F, 0x89});
    builder.value(B::Feature, 2, 0x80, 8).value(B::Feature, 3, 0x81, 8).value(B::Feature, 4, 0x90, 8);
    builder.buttons(B::Feature, 5, {0xB5, 0xA1, 0xD6, 0xF8, 0x09, 0x17, 0x66});
    device.descriptor = builder.build();
    return device;
}

class Recorder : public DeviceEventsRecorder, public IVessaEventsCallback {
public:
    explicit Recorder(VessaEvent& events) : DeviceEventsRecorder(events) { events.regCbVessaEvents(this); }

    void onBaseButtonPressed(const VessaBaseEventArgs& args) override {
        vessaBase = args;
        log.add("base ", args.get_VessaBaseEvent());
    }
    void onCallMuteChanged(const CallMuteEventArgs& args) override { log.add("call mute ", args.state); }
    void onDeviceConfigReceived(const DeviceConfigEventArgs& args) override {
        config = args;
        log.add("config");
    }
    void onDeviceVersionReceived(const DeviceVersionEventArgs& args) override {
        version = args;
        log.add("version");
    }

    VessaBaseEventArgs vessaBase; ///< the last ones
    DeviceConfigEventArgs config;
    DeviceVersionEventArgs version;
};

class Headset : public DectHeadset {
public:
    explicit Headset(const std::function<void(const Bytes&)>& whenRead = {})
        : AttachedDevice(base(), [&](VirtualDevice& unit) {
              for (const Bytes& feature : {Bytes{2, 3}, Bytes{3, 2}, Bytes{4, 5}, Bytes{5, 0x3F}})
                  unit.setFeature(feature);
              unit.whenRead = whenRead;
          }) {}

    ~Headset() { // no more events for the recorders
        listener().unregisterCallback(&listened);
        device->detach();
    }

    /// Hands a report straight to the decoder, so that its events have come when this returns.
    std::string report(const Bytes& bytes) {
        events().setInputReport(bytes.data(), static_cast<int32_t>(bytes.size()));
        return recorder.log.take();
    }

    Recorder recorder{events()};
    ListenerRecorder listened{listener()};
};

const Bytes kNothing{1, 0, 0, 0, 0};

/// The usage report in which only these usages are active.
Bytes active(std::initializer_list<uint8_t> usages) {
    Bytes report = kNothing;
    for (size_t i = 0; i < std::size(kUsages); ++i)
        if (std::ranges::find(usages, kUsages[i].usage) != usages.end()) report[1 + i / 8] |= 1 << i % 8;
    return report;
}

TEST_F(VessaEventTest, DecodesUsages) {
    Headset headset;
    for (const UsageCase& row : kUsages) {
        SCOPED_TRACE(testing::Message() << std::hex << int{row.usage});
        EXPECT_EQ(headset.report(active({row.usage})), row.make);
        EXPECT_EQ(headset.listened.log.take(), row.makeHeard);
        EXPECT_EQ(headset.report(active({row.usage})), "");
        EXPECT_EQ(headset.report(kNothing), row.broken);
        EXPECT_EQ(headset.listened.log.take(), row.brokenHeard);
    }
    EXPECT_EQ(headset.report(active({0x81})), "state 5");
    EXPECT_EQ(headset.recorder.headsetState.value, 2);
    EXPECT_EQ(headset.recorder.headsetState.name, headset.unit.path());
}

TEST_F(VessaEventTest, TalkReachesTheCallManagerOnce) {
    Headset headset;
    for (const Bytes& report :
         {active({0xB7}), kNothing, active({0xB7}), active({0xB7, 0x82}), active({0xB7})})
        headset.unit.send(report);
    EXPECT_EQ(headset.listened.log.take(4), "button 7; button 7; state 8; state 9");
    EXPECT_EQ(headset.listened.last.devicePath, headset.unit.path());
    EXPECT_EQ(headset.listened.last.atdStateChange, ATD_STATE_CHANGE_UNKNOWN);
}

/// Each change is told, but a mute button that bounces does not keep the base busy with questions.
TEST_F(VessaEventTest, OneAnswerServesAllChangesThatCameBeforeTheQuestion) {
    std::atomic<bool> isBouncing = false;
    std::atomic<int> questions = 0;
    std::promise<void> arrived;
    const std::shared_future<void> allArrived = arrived.get_future().share();
    Headset headset([&](const Bytes&) {
        if (isBouncing && ++questions == 1) allArrived.wait();
    });
    const auto another = headset.openAgain();
    headset.unit.setFeature({5, 0x02}); // open, with an open link
    const uint64_t before = hidal_last_report_number();
    isBouncing = true;
    std::string heard;
    for (int press = 0; press < 20; ++press) {
        headset.unit.send(active({0x90, 0x9C}));
        headset.unit.send(kNothing);
        for (int change = 0; change < 2; ++change)
            heard += "; call mute 5; mute 0; button 5";
    }
    EXPECT_TRUE(eventually([&] { return hidal_last_report_number() == before + 40; }));
    arrived.set_value();
    EXPECT_EQ(headset.recorder.log.take(120), heard.substr(2));
    EXPECT_LE(questions, 4) << "for the first call mute, and then once for each state";
}

TEST_F(VessaEventTest, DecodesStructuredReports) {
    // clang-format off
    const struct {
        Bytes report;
        const char* events;
    } cases[] = {
        {{3, 0x16, 0, 1, 2, 3, 4}, "base 18; base 1"},
        {{3, 0x16, 0, 1, 2, 3},    ""},
        {{3, 0x20},                "base 23"},
        {{3, 0x21},                ""},
        {{3},                      ""},
        {{5},                      "base 22"},
        {{6, 1, 2, 3, 4, 5, 6},    "version; base 48"},
        {{6, 1, 2, 3, 4, 5},       ""},
        {{7, 0x09, 1},             "moc 1 1"},
        {{7, 0x17, 0},             "moc 0 2"},
        {{7, 0x2A, 2},             "moc 0 16"},
        {{7, 0x20, 1},             "moc 1 0"},
        {{7, 0x09},                ""},
        {{},                       ""},
    };
    // clang-format on
    Headset headset;
    headset.report(active({0xB7}));
    for (const auto& row : cases) {
        EXPECT_EQ(headset.report(row.report), row.events) << testing::PrintToString(row.report);
        if (row.events == std::string("base 18; base 1")) {
            EXPECT_EQ(headset.recorder.vessaBase.get_FeatureLock(), 0x04030201u);
        }
    }
    EXPECT_EQ(headset.report(active({0xB7})), ""); // still pressed
}

TEST_F(VessaEventTest, IgnoresADeviceWithoutVendorButtons) {
    VirtualDevice::Description device = base();
    device.descriptor = B(0xFFA0, 3).value(B::Input, 5, 0x31, 8).build();
    DectHeadset headset(device);
    Recorder recorder(headset.events());
    EXPECT_EQ(headset.events().setInputReport(Bytes{5, 1}.data(), 2), DM_RESULT_SUCCESS);
    EXPECT_EQ(recorder.log.take(), "");
}

TEST_F(VessaEventTest, StoresVersions) {
    Headset headset;
    headset.report({6, 0x0A, 0x01, 0x05, 0x12, 5, 0x81});
    wchar_t text[8] = {};
    headset.command().getVersion(VERSION_TYPE_BASE, text, 8);
    EXPECT_STREQ(text, L"1.a");
    headset.command().getVersion(VERSION_TYPE_REMOTE, text, 8);
    EXPECT_STREQ(text, L"12.5");
    HeadsetType type{};
    headset.command().getHeadsetType(type);
    EXPECT_EQ(type, HEADSET_TYPE_KOLA_480);

    std::ranges::fill(text, L'?');
    headset.recorder.version.get_HeadsetVersion(text, 3);
    EXPECT_EQ(std::wstring(text, 5), L"12.??");
    EXPECT_EQ(headset.recorder.version.get_HeadsetType(), HEADSET_TYPE_KOLA_480);
}

TEST_F(VessaEventTest, HandsOnThePassword) {
    Headset headset;
    Bytes report(34, 'x');
    report[0] = 3, report[1] = 0x11, report[3] = 's', report[32] = 't';
    EXPECT_EQ(headset.report(report), "base 19; base 2");
    EXPECT_TRUE(headset.unit.written().empty());
    const VessaBaseEventArgs& args = headset.recorder.vessaBase;
    Bytes password(32), copy(40);
    args.get_Password(password.data(), 32);
    EXPECT_EQ(password[0], 's');
    EXPECT_EQ(password[29], 't');
    EXPECT_EQ(password[30], 0);
    args.get_Report(copy.data(), 40);
    copy.resize(34);
    EXPECT_EQ(copy, report);

    report[3] = 0x00, report[4] = 0xFF; // the device has none
    headset.unit.setFeature({5, 0x7F});
    for (int object = 0; object < 3; ++object)
        EXPECT_EQ(headset.report(report), "base 19; base 2");
    ASSERT_EQ(headset.unit.written().size(), 1u) << "each object of the device hears of it";
    EXPECT_EQ(headset.unit.written()[0].report, (Bytes{5, 0x3F}));
    Bytes none(32);
    args.get_Password(none.data(), 32);
    EXPECT_EQ(none, Bytes(32));
}

TEST_F(VessaEventTest, AnswersWhoeverAsksForLocksOrPassword) {
    Headset headset;
    OwnedDeviceDecorator user(headset.openAgain().release());
    std::future<unsigned> locks = user.HID1_GetFeatureLock();
    headset.unit.send({3, 0x16, 0, 1, 2, 3, 4});
    EXPECT_EQ(locks.get(), 0x04030201u);
    std::future<std::string> password = user.GetPassword();
    Bytes report(34);
    std::ranges::copy(Bytes{3, 0x11, 0, 'o', 'p', 'e', 'n'}, report.begin());
    headset.unit.send(report);
    EXPECT_STREQ(password.get().c_str(), "open");
}

TEST_F(VessaEventTest, TellsTheWholeState) {
    Headset headset;
    headset.report(kNothing);
    headset.command().setHeadsetVersion(L"12.5");
    EXPECT_EQ(headset.report(active({0x89, 0xD0, 0xD4, 0xD1})),
              "state 4; base 9; base 12; config"); // in the order of the report
    const DeviceConfigEventArgs& config = headset.recorder.config;
    wchar_t version[8] = {};
    config.get_HeadsetVersion(version, 8);
    EXPECT_STREQ(version, L"12.5");
    EXPECT_EQ(config.get_BatteryLevel(), BATTERY_LEVEL_HIGH);
    EXPECT_EQ(config.get_MuteState(), 5);
    EXPECT_EQ(config.get_DockState(), HEADSET_STATE_UNDOCKED);
    EXPECT_EQ(config.get_RangeState(), HEADSET_STATE_OUT_OF_RANGE);
    EXPECT_EQ(config.get_HeadsetCount(), 0);
    EXPECT_EQ(config.get_AudioBandwidth(), AUDIO_BANDWIDTH_NARROW_BAND);
    EXPECT_EQ(config.get_AudioState(), LINK_STATE_DOWN);
    EXPECT_EQ(config.get_VOIPState(), LINK_STATE_UP);
    EXPECT_EQ(config.get_PSTNState(), LINK_STATE_DOWN);
    EXPECT_EQ(config.get_LineState(), PSTN_LINE_STATE_RINGING);
    EXPECT_TRUE(config.get_DECTMode());
    EXPECT_EQ(headset.unit.written().back().report, Bytes({2, 3})); // the request is taken back
}

TEST_F(VessaEventTest, WhatTheBaseDoesNotTellStaysUnknown) {
    Headset headset;
    int32_t state = 0x3F;
    headset.unit.answerWith(HidSocketDevice::GetFeature, HidSocketDevice::Failed);
    EXPECT_NE(headset.listener().getAudioMixerState(state), DM_RESULT_SUCCESS);
    EXPECT_EQ(state, 0x3F);
    EXPECT_EQ(headset.report(active({0x80})), ""); // the battery level
    headset.unit.answerWith(HidSocketDevice::GetFeature, HidSocketDevice::Done);
    EXPECT_EQ(headset.listener().getAudioMixerState(state), DM_RESULT_SUCCESS);
    EXPECT_EQ(state, 5);
}

TEST_F(VessaEventTest, ControlsTheComputersSound) {
    {
        Headset headset;
        headset.report(active({0xB1}));
        EXPECT_EQ(mixer.calls.take(), "attach Headset 7; release");
        mixer.known = true;
        headset.report(kNothing);
        headset.report(active({0xB1, 0x9C})); // muted
        EXPECT_EQ(mixer.calls.take(), "attach Headset 7; up");

        headset.unit.answerWith(HidSocketDevice::GetFeature, HidSocketDevice::Failed);
        EXPECT_EQ(headset.report(kNothing), "");
        EXPECT_EQ(mixer.calls.take(), "");
        headset.unit.answerWith(HidSocketDevice::GetFeature, HidSocketDevice::Done);
        headset.unit.setFeature({5, 0x02});
        EXPECT_EQ(headset.report(active({0x9C})), "mute 0; button 5");
        EXPECT_EQ(mixer.calls.take(), "mute 0");
    }
    EXPECT_EQ(mixer.calls.take(), "detach; release");
}

TEST_F(VessaEventTest, SurvivesEveryReport) {
    Headset headset;
    Bytes password(34, 'x');
    password[0] = 3, password[1] = 0x11;
    const Bytes featureLock{3, 0x16, 0, 1, 2, 3, 4}, versions{6, 1, 2, 3, 4, 5, 6}, callState{7, 9, 1};
    const Bytes allUsages{1, 0xFF, 0xFF, 0xFF, 0x01};
    Family::feedBrokenReports(headset.events(), {password, featureLock, versions, callState, allUsages});
    headset.report(kNothing);
    EXPECT_EQ(headset.report(active({0xB7})), "talk 7; button 7");
}

} // namespace
