// What the input reports of a first-generation device become: device events and, from them, listener events.

#include "DeviceManager/Common/DeviceMute.h"
#include "DeviceManager/Common/SharedByDevice.h"
#include "tests/Support/EventRecorder.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FamilyDevice.h"
#include "tests/Support/RecordingMixer.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <future>
#include <string>
#include <vector>

namespace {

using namespace std::chrono_literals;

class DeviceEventsTest : public testing::Test {
protected:
    RecordingMixer mixer;
};

using B = DescriptorBuilder;
using Bytes = std::vector<uint8_t>;

VirtualDevice::Description describe(B& builder) {
    VirtualDevice::Description description;
    description.productId = 0x0ABC;
    description.descriptor = builder.build();
    return description;
}

class Headset : public AttachedDevice<> {
public:
    using AttachedDevice::AttachedDevice;
    ~Headset() { device.reset(); } // It may fire until then.

    /// Hands a report straight to the decoder, so that its events have come when this returns.
    std::string report(const Bytes& bytes) {
        result = events().setInputReport(bytes.data(), static_cast<int32_t>(bytes.size()));
        return recorder.log.take();
    }

    DeviceEventsRecorder recorder{events()};
    ListenerRecorder listened{listener()};
    DMResult result{};
};

struct UsageCase {
    uint8_t usage;
    const char* make;      ///< device events
    const char* makeHeard; ///< listener events
    const char* broken;
    const char* brokenHeard;
};

// clang-format off
constexpr UsageCase kUsages[] = {
    // usage  active: device events     listener events   inactive: device events   listener events
    {0x21, "base 19",                   "base state 10",  "base 19",                "base state 10"},
    {0x32, "presence 2 ''",             "atd 3",          "presence 2 ''",          "atd 3"},
    {0x34, "base 32",                   "base state 16",  "base 33",                "base state 17"},
    {0x42, "button 0",                  "button 0",       "",                       ""},
    {0x59, "state 16",                  "",               "",                       ""},
    {0x5B, "button 34",                 "button 34",      "",                       ""},
    {0x60, "base 6",                    "base button 1",  "",                       ""},
    {0x6C, "base 28",                   "",               "",                       ""},
    {0x6F, "base 31",                   "atd 6",          "",                       ""},
    {0x80, "battery 3",                 "",               "battery 3",              ""},
    {0x81, "state 5",                   "state 12",       "state 5",                "state 12"},
    {0x82, "state 1",                   "state 8",        "state 2",                "state 9"},
    {0x9D, "",                          "",               "",                       ""}, // in exclusive mode only
    {0xA1, "audio 1",                   "state 1",        "audio 2",                "state 2"},
    {0xB1, "button 1",                  "button 1",       "",                       ""},
    {0xB3, "button 3; flash 3",         "button 3",       "",                       ""},
    {0xB5, "mute 1; button 5",          "state 5; button 5", "",                    ""},
    {0xB7, "talk 7; button 7",          "button 7",       "",                       ""},
    {0xD0, "state 4",                   "state 11",       "state 3",                "state 10"},
    {0xD1, "base 17",                   "atd 4",          "base 18",                "atd 5"},
    {0xD4, "base 13",                   "base state 3",   "base 14",                "base state 4"},
    {0xF8, "moc 1 64; sense 1 1",       "",               "",                       ""},
    {0xF9, "moc 1 128; sense 1 2",      "",               "moc 0 128; sense 0 2",   ""},
};
// clang-format on

TEST_F(DeviceEventsTest, DecodesUsages) {
    B builder(0xFFA0, 3);
    builder.value(B::Input, 1, 0x33, 8); // the phone's call state
    for (const UsageCase& row : kUsages)
        builder.buttons(B::Input, 1, {row.usage});
    builder.value(B::Feature, 2, 0x80, 8).value(B::Feature, 3, 0x81, 8);
    builder.buttons(B::Feature, 4, {0xB5}).buttons(B::Feature, 5, {0xF8});
    Headset headset(describe(builder), [](VirtualDevice& unit) {
        for (const Bytes& feature : {Bytes{2, 3}, Bytes{3, 2}, Bytes{4, 1}, Bytes{5, 1}})
            unit.setFeature(feature);
    });

    const Bytes nothing{1, 2, 0, 0, 0};
    for (size_t i = 0; i < std::size(kUsages); ++i) {
        SCOPED_TRACE(testing::Message() << std::hex << int{kUsages[i].usage});
        Bytes report = nothing;
        report[2 + i / 8] = static_cast<uint8_t>(1 << i % 8);
        EXPECT_EQ(headset.report(report), kUsages[i].make);
        EXPECT_EQ(headset.listened.log.take(), kUsages[i].makeHeard);
        EXPECT_EQ(headset.report(report), "");
        EXPECT_EQ(headset.report(nothing), kUsages[i].broken);
        EXPECT_EQ(headset.listened.log.take(), kUsages[i].brokenHeard);
    }
    // Everything that comes on goes before all that goes off.
    headset.report({1, 0, 1, 0, 0});
    EXPECT_EQ(headset.report({1, 0, 2, 0, 0}), "presence 0 ''; base 19");
}

/// A device that sends every structured report: command 5, version 6, firmware update 8, worn 9, Tavik
/// version 10.
VirtualDevice::Description talkative() {
    B builder(0xFFA0, 3);
    builder.buttons(B::Input, 1, {0xB7}).buttons(B::Output, 2, {0x8D, 0x8F, 0xF2});
    builder.value(B::Input, 5, 0x30, 8, 63).value(B::Output, 5, 0x30, 8, 63);
    builder.value(B::Input, 6, 0x84, 16).value(B::Input, 6, 0x86, 8).value(B::Input, 6, 0x91, 32);
    builder.value(B::Input, 6, 0xAA, 16);
    builder.value(B::Input, 8, 0x88, 8).value(B::Input, 9, 0x71, 8).value(B::Input, 10, 0xE7, 8, 5);
    return describe(builder);
}

TEST_F(DeviceEventsTest, DecodesStructuredReports) {
    struct Case {
        Bytes report;
        const char* events;
    };
    // clang-format off
    const Case cases[] = {
        {{8, 0},                               "dfu 1 0 0"},
        {{8, 0xFF},                            ""},
        {{8},                                  ""},
        {{5, 0x5C, 7, 0, 0, 0, 3},             "dfu 2 7 3"},
        {{5, 0x1A, 7},                         "dfu 3 7 0"},
        {{5, 0x42, 0, 15},                     "pipe 1 4 15"},
        {{5, 0x42, 0, 17},                     "pipe 1 4 17"},
        {{5, 0x42, 0, 18},                     ""},
        {{5, 0x42},                            ""},
        {{5},                                  ""},
        {{5, 0x5F, 'B', 'o', 'b', 0, 1, 1, 1}, "presence 4 'Bob'"},
        {{5, 0x5F, 1, 1, 1},                   "presence 4 ''"},
        {{5, 0x5F, 1, 1},                      ""},
        {{5, 0x16, 0, 1, 0},                   ""},
        {{7, 0x09, 0},                         "state 22; moc 0 1"},
        {{7, 0x09, 1},                         "moc 1 1"},
        {{7, 0x2A, 1},                         "moc 1 16"},
        {{7, 0x55, 2},                         "moc 0 0"},
        {{7, 0x09},                            ""},
        {{9, 1},                               "state 6"},
        {{9, 5},                               "state 7"},
        {{9, 3},                               ""},
        {{10, 0, 1},                           ""},
    };
    // clang-format on
    Headset headset(talkative());
    for (const Case& row : cases) {
        EXPECT_EQ(headset.report(row.report), row.events) << testing::PrintToString(row.report);
        EXPECT_EQ(headset.result, DM_RESULT_SUCCESS);
    }
    EXPECT_EQ(headset.report({}), "");
    EXPECT_EQ(headset.result, DM_RESULT_FAIL);

    // None of their beginnings, nor any other bytes, lead the decoder astray.
    std::vector<Bytes> valid{{6, 0x23, 0x01, 7, 4, 3, 2, 1, 5, 0x81}, {10, 0, 0x34, 0x12, 0xFF, 0xFF}};
    for (const Case& row : cases)
        valid.push_back(row.report);
    for (const uint8_t code : {0x11, 0x16, 0x50, 0x52, 0x5F}) {
        valid.emplace_back(64, 'x');
        valid.back()[0] = 5, valid.back()[1] = code;
    }
    Family::feedBrokenReports(headset.events(), valid);
    headset.report({1, 0});
    EXPECT_EQ(headset.report({1, 1}), "talk 7; button 7");
}

TEST_F(DeviceEventsTest, StoresVersions) {
    Headset headset(talkative());
    headset.report({6, 0x23, 0x01, 7, 4, 3, 2, 1, 5, 0x81});
    const auto text = [&](DMResult (BaseHostCommand::*get)(wchar_t*, uint32_t&) const) {
        wchar_t buffer[32] = {};
        uint32_t length = std::size(buffer);
        (headset.command().*get)(buffer, length);
        return std::wstring(buffer);
    };
    EXPECT_EQ(text(&BaseHostCommand::getBaseVersion), L"1.35");
    EXPECT_EQ(text(&BaseHostCommand::getRemoteVersion), L"");
    EXPECT_EQ(text(&BaseHostCommand::getPICVersion), L"7");
    EXPECT_EQ(text(&BaseHostCommand::getBTFWVersion), L"1.2.3, 4");
    HeadsetType type{};
    headset.command().getHeadsetType(type);
    EXPECT_EQ(type, HEADSET_TYPE_KOLA_480);
    EXPECT_EQ(headset.command().getFeatureSupported(), 0x81u);

    headset.report({10, 0, 0x34, 0x12, 0xFF, 0xFF});
    EXPECT_EQ(headset.command().getProductId(), 0x1234);
    EXPECT_EQ(headset.command().getVersionNumber(), -1);
}

TEST_F(DeviceEventsTest, KeepsTheSerialNumberWhenAnAnswerIsTooShort) {
    Headset headset(talkative());
    for (const auto& [code, type] :
         {std::pair{uint8_t{0x50}, DEVICE_TYPE_BASE}, {uint8_t{0x52}, DEVICE_TYPE_HEADSET}}) {
        Bytes answer(18, 0x42);
        answer[0] = 5, answer[1] = code;
        const char* const event = type == DEVICE_TYPE_BASE ? "base 30" : "state 12";
        EXPECT_EQ(headset.report(answer), event);
        answer.resize(10);
        std::fill(answer.begin() + 2, answer.end(), 0x77);
        EXPECT_EQ(headset.report(answer), event);
        uint8_t number[16] = {};
        EXPECT_EQ(headset.command().getSerialNumber(type, number, 16), DM_RESULT_SUCCESS);
        EXPECT_THAT(number, testing::Each(0x42));
    }
}

TEST_F(DeviceEventsTest, HandsOnPasswordAndFeatureLock) {
    Headset headset(talkative());
    Bytes password(64);
    password[0] = 5, password[1] = 0x11, password[3] = 's', password[32] = 't', password[33] = 'x';
    EXPECT_EQ(headset.report(password), "base 2");
    EXPECT_EQ(headset.recorder.base.password[0], 's');
    EXPECT_EQ(headset.recorder.base.password[29], 't');
    EXPECT_EQ(headset.recorder.base.length, 64);
    EXPECT_EQ(headset.recorder.base.report[33], 'x');

    EXPECT_EQ(headset.report({5, 0x16, 0, 5, 0, 0, 0x80}), "base 1");
    const FeatureLock* const lock = headset.recorder.base.featureLock;
    EXPECT_EQ(Bytes({lock[0] == 1, lock[1] == 0, lock[2] == 4, lock[31] == 0x80000000}), Bytes({1, 1, 1, 1}));
    EXPECT_EQ(headset.recorder.base.length, 32);
}

TEST_F(DeviceEventsTest, KnowsThreeKindsOfMuteButtons) {
    const auto device = [](std::initializer_list<uint8_t> usages) {
        B builder(0xFFA0, 3);
        return describe(builder.buttons(B::Input, 1, usages).buttons(B::Feature, 4, {0xB5}));
    };
    const auto muted = [](VirtualDevice& unit) { unit.setFeature({4, 1}); };
    {
        Headset pressed(device({0xB5}), muted); // a press; the state is asked from the device
        EXPECT_EQ(pressed.report({1, 1}), "mute 1; button 5");
        EXPECT_EQ(pressed.report({1, 0}), "");
    }
    {
        Headset changed(device({0xB5, 0x9C}), muted); // another usage tells of the change
        EXPECT_EQ(changed.report({1, 1}), "");
        EXPECT_EQ(changed.report({1, 3}), "mute 1; button 5");
    }
    Headset state(device({0xB5, 0xAB})); // the usage is the state
    EXPECT_EQ(state.report({1, 1}), "mute 1; button 5");
    EXPECT_TRUE(state.command().getMuteState());
    EXPECT_EQ(state.report({1, 0}), "mute 0; button 5");
}

/// Each press counts, but a key that bounces does not keep the device busy with questions.
TEST_F(DeviceEventsTest, OneAnswerServesAllPressesThatCameBeforeTheQuestion) {
    std::atomic<bool> isBouncing = false;
    std::atomic<int> questions = 0;
    std::promise<void> sent;
    const std::shared_future<void> allSent = sent.get_future().share();
    Headset headset(VirtualDevice::standard(), [&](VirtualDevice& unit) {
        unit.setFeature({6, 1});
        unit.whenRead = [&](const Bytes&) {
            if (isBouncing && ++questions == 1) allSent.wait();
        };
    });
    const auto another = headset.openAgain();
    isBouncing = true;
    std::string heard = "mute 1; button 5";
    headset.unit.send({1, 2});
    ASSERT_TRUE(eventually([&] { return questions == 1; }));
    for (int press = 0; press < 20; ++press) {
        headset.unit.send({1, 0});
        headset.unit.send({1, 2});
        heard += "; mute 1; button 5";
    }
    sent.set_value();
    EXPECT_EQ(headset.recorder.log.take(42), heard);
    EXPECT_LE(questions, 3) << "the last may have come after the second question";
}

TEST_F(DeviceEventsTest, APressThatTheDeviceDidNotAnswerExplainsNoLaterOpening) {
    Headset headset(VirtualDevice::standard(), [](VirtualDevice& unit) { unit.setFeature({6, 0}); });
    const auto mute = sharedByDevice<DeviceMute>(headset.device.get());
    ASSERT_EQ(mute->refresh(), DM_RESULT_SUCCESS);

    const Platform::FasterClock fast{5};
    headset.unit.setFeature({6, 1});
    headset.unit.spoil(HidSocketDevice::GetFeature, 6, HidSocketDevice::Failed);
    headset.unit.send({1, 2});
    ASSERT_TRUE(eventually([&] { return mute->known() == true; })) << "it is asked again";
    Platform::sleepFor(1s);

    headset.unit.setFeature({6, 0}); // with its link, and it reports nothing
    mute->linkChanged();
    ASSERT_TRUE(eventually([&] { return mute->known() == false; }));
    EXPECT_TRUE(mute->isLost());
}

TEST_F(DeviceEventsTest, AnOpeningThatTheDeviceReportedBeforeItAnswersIsTheUsers) {
    B builder(0xFFA0, 3);
    Headset headset(describe(builder.buttons(B::Input, 1, {0x9C, 0xB7}).buttons(B::Feature, 6, {0xB5})),
                    [](VirtualDevice& unit) {
                        unit.setFeature({6, 1});
                    });
    const auto mute = sharedByDevice<DeviceMute>(headset.device.get());
    ASSERT_EQ(mute->refresh(), DM_RESULT_SUCCESS);

    headset.unit.setFeature({6, 0});
    headset.unit.answerWith(HidSocketDevice::GetFeature, HidSocketDevice::Failed);
    headset.unit.send({1, 1});
    headset.unit.send({1, 3});
    ASSERT_EQ(headset.recorder.log.take(2), "talk 7; button 7") << "The change was decoded before.";
    headset.unit.answerWith(HidSocketDevice::GetFeature, HidSocketDevice::Done);
    ASSERT_EQ(mute->refresh(), DM_RESULT_SUCCESS);
    EXPECT_EQ(mute->known(), false);
    EXPECT_FALSE(mute->isLost());
}

TEST_F(DeviceEventsTest, ABatteryLevelThatCannotBeReadIsNotEmpty) {
    B builder(0xFFA0, 3);
    Headset headset(describe(builder.buttons(B::Input, 1, {0x80}).value(B::Feature, 2, 0x80, 8)));
    EXPECT_EQ(headset.report({1, 1}), "");
    headset.unit.setFeature({2, 3});
    EXPECT_EQ(headset.report({1, 0}), "battery 3");
}

TEST_F(DeviceEventsTest, HandsOutItsInterfaces) {
    Headset headset(talkative());
    IDeviceEventsQuery& query = *headset.events().getQuery();
    IDeviceEvents* events = nullptr;
    IBaseEvents* base = nullptr;
    ILinkQualityEvents* linkQuality = reinterpret_cast<ILinkQualityEvents*>(1);
    EXPECT_TRUE(query.query(&events));
    EXPECT_EQ(events, &headset.events());
    EXPECT_TRUE(query.query(&base));
    EXPECT_EQ(base, &headset.events());
    EXPECT_FALSE(query.query(&linkQuality)); // second-generation devices only
    EXPECT_EQ(linkQuality, nullptr);
}

TEST_F(DeviceEventsTest, CutsTextsToTheirRecords) {
    const HeadsetStateEventArgs state =
        makeHeadsetStateEventArgs(HEADSET_STATE_PRODUCT_NAME, std::wstring(300, L'p'), std::string(70, 't'));
    EXPECT_EQ(state.name, std::wstring(255, L'p'));
    EXPECT_EQ(state.text, std::string(63, 't'));
    EXPECT_EQ(state.value, 0);
}

/// Notes that a report has gone through the decoder.
struct Delivered : IDeviceCallback {
    explicit Delivered(EventLog& eventLog) : log(eventLog) {}
    void onDataReceived(const ReportDataEventArgs&) override { log.add("done"); }
    EventLog& log;
};

TEST_F(DeviceEventsTest, AsksWhetherTheDockStateIsValid) {
    B builder(0xFFA0, 3);
    Headset headset(describe(builder.buttons(B::Input, 1, {0xD0, 0xDF})));
    Delivered delivered(headset.recorder.log);
    headset.device->registerCallback(&delivered);
    const auto send = [&](uint8_t bits, size_t events) {
        headset.unit.send({1, bits});
        return headset.recorder.log.take(events);
    };
    EXPECT_EQ(send(1, 1), "done");           // undocked, but not sure yet
    EXPECT_EQ(send(3, 2), "button 0; done"); // the valid flag itself
    EXPECT_EQ(send(2, 2), "state 3; done");
    headset.device->unregisterCallback(&delivered);
}

TEST_F(DeviceEventsTest, StepsTheComputersVolumeInExclusiveMode) {
    B builder(0xFFA0, 3);
    builder.buttons(B::Input, 1, {0xB1, 0xB2, 0xB5, 0x9D}).buttons(B::Output, 2, {0x8D, 0x8F, 0xF2});
    VirtualDevice::Description description = describe(builder);
    description.product = "Headset 7";
    {
        Headset headset(description);
        EXPECT_EQ(headset.report({1, 9}), "button 1");
        EXPECT_EQ(mixer.calls.take(), "");

        headset.command().registerCommand(REGISTRATION_EXSIGNCM);
        headset.report({1, 0});
        EXPECT_EQ(headset.report({1, 9}), "button 1; base 26"); // the keypad counts now
        EXPECT_EQ(mixer.calls.take(), "attach Headset 7; release");
        mixer.known = true;
        headset.report({1, 2});
        headset.report({1, 1});
        headset.report({1, 4}); // muted
        headset.report({1, 0});
        headset.report({1, 4}); // open again
        EXPECT_EQ(mixer.calls.take(), "attach Headset 7; down; up; mute 0");
    }
    EXPECT_EQ(mixer.calls.take(), "detach; release");
}

} // namespace
