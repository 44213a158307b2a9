// labels: threads
#include "Api/Devices/IDeviceSettingsExt.h"
#include "DeviceManager/SecondGeneration/Events/BaseDisplayDeviceListener2.h"
#include "DeviceManager/SecondGeneration/HostCommand/BaseHostCommand2.h"
#include "tests/DeviceManager/SecondGeneration/Events/SecondGenerationFixture.h"
#include "tests/Support/RecordingMixer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <dlfcn.h>
#include <map>
#include <random>
#include <string>
#include <string_view>
#include <vector>

using namespace VirtualWq;

namespace {

struct WithMixer {
    RecordingMixer mixer;
};
class DeviceEvents2Test : protected WithMixer, public SecondGenerationFixture {};

/// The one fragment of an event of the attached device.
Bytes eventReport(const std::string& idAndElements) {
    const Bytes body = fromHex(idAndElements);
    return join(
        {fromHex("08 01 01 10"), Bytes{static_cast<uint8_t>(4 + body.size())}, fromHex("00 00 00 0A"), body});
}

struct Measurements : IAudioIntelligenceEventsCallback, ILinkQualityEventsCallback {
    void onAALAcousticIncidentReportRecieved(const AALAcousticIncidentReportEventArgs& r) override {
        log.add("incident ", r.gainThreshold, " ", r.durationThreshold, " ", r.activeLimiters, " ",
                r.duration, " ", r.preLimiterSplEstimate, " ", r.postLimiterSplEstimate);
    }
    void onAALTWAReportRecieved(const AALTWAReportEventArgs& r) override {
        log.add("twa ", r.periodicity, " ", r.twaDuration, " ", r.twaThreshold, " ", r.preLimiterSplEstimate,
                " ", r.postLimiterSplEstimate);
    }
    void onConversationDynamicsReportRecieved(const ConversationDynamicsReportEventArgs& r) override {
        log.add("talk ", r.counters[3], " ", r.measures[0], " ", r.measures[14]);
    }
    void onLinkQualityRecieved(const LinkQualityEventArgs& r) override {
        log.add("link ", +r.linkQualityVersion, " ", r.periodicity, " ", r.RSSI, " ", r.LFOM, " ",
                r.rawLinkQualityLength, " ", +r.rawLinkQuality[1]);
    }
    EventLog log;
};

TEST_F(DeviceEvents2Test, WQEventsReachDecoderAndListenerUnlessTheyAreCutShort) {
    plug(Model::corded());
    // clang-format off
    const struct {
        const char* event;
        const char* decoded;
        const char* heard;
    } cases[] = {
        {"02 00 01",       "state 6",  "state 13"},
        {"02 00 00",       "state 7",  "state 14"},
        {"08 06 02 3C 00", "state 13", "state 17"},
        {"08 06 02 3C 01", "state 13", "state 16"},
        {"08 06 02 3C 02", "state 13", "state 19"},
        {"08 06 02 3C 05", "state 13", ""},
        {"04 0A 02 01",    "state 18", ""},
        {"04 0A 02 02",    "state 19", ""},
        {"04 0A 07 00",    "",         ""},
        {"08 16 01",       "state 16", ""},
        {"08 16 00",       "",         ""},
        {"0E 03 01",       "base 45",  "base state 22"},
        {"0E 05 00",       "base 44",  "base state 21"},
        {"0E 09 01",       "state 20", "state 31"},
        {"77 77 01",       "",         ""},
    };
    // clang-format on
    for (const auto& one : cases) {
        SCOPED_TRACE(one.event);
        const Bytes report = eventReport(one.event);
        for (size_t length = 1; length < report.size(); ++length)
            feed(Bytes(report.begin(), report.begin() + length));
        EXPECT_EQ(events->log.take(), "");
        feed(report);
        EXPECT_EQ(events->log.take(), one.decoded);
        EXPECT_EQ(heard->log.take(), one.heard);
    }

    feed(eventReport("0A 1C 02 05 01 01 E0 01"));
    EXPECT_EQ(events->headsetState.batteryStatus, BT_BATTERY_STATUS_MEDIUM);
    EXPECT_EQ(events->headsetState.chargingStatus, BT_CHARGING_STATUS_CONNECTED_AND_FAST_CHARGING);
    EXPECT_EQ(events->headsetState.remainingTime, 480);
    feed(eventReport("0A 1C 00 01 00 00 00 00"));
    EXPECT_EQ(events->headsetState.batteryStatus, BT_BATTERY_STATUS_FULL);
}

TEST_F(DeviceEvents2Test, MeasuresAreSignedOverWQAndUnsignedOverThePipe) {
    plug(Model::base());
    Measurements measurements;
    dynamic_cast<IAudioIntelligenceEvents&>(*decoder).regCbAudioIntelligenceEvents(&measurements);
    dynamic_cast<ILinkQualityEvents&>(*decoder).regCbLinkQualityEvents(&measurements);
    const struct {
        std::string id, fields;
        const char* overWQ;
        const char* overPipe;
    } cases[] = {
        {"0F 05", "FF 00 00 02 00 03 00 01 00 04 05 80 06 00", "incident -1 2 3 65540 5.5 6",
         "incident 255 2 3 65540 5.5 6"},
        {"0F 0B", "00 00 00 01 00 00 00 02 FF 00 04 00 05 00", "twa 1 2 -1 4 5", "twa 1 2 255 4 5"},
        {"0F 50", "01 00 02 FF FF 00 04 00 02 08 09", "link 1 2 -1 4 2 9", "link 1 2 65535 4 2 9"},
    };
    for (const auto& one : cases) {
        feed(eventReport(one.id + " " + one.fields));
        EXPECT_EQ(measurements.log.take(), one.overWQ);
        const Bytes raw = fromHex("07 DE " + one.id + " 00 " + one.fields);
        for (size_t length = 1; length <= raw.size(); ++length)
            feed(Bytes(raw.begin(), raw.begin() + length));
        EXPECT_EQ(measurements.log.take(), one.overPipe);
    }
    std::string dynamics = "0F 11 00 01 00 02 00 03 00 04 FF 80";
    for (int i = 0; i < 14; ++i)
        dynamics += " 02 00";
    feed(eventReport(dynamics));
    EXPECT_EQ(measurements.log.take(), "talk 4 -0.5 2");
}

TEST_F(DeviceEvents2Test, OnlyFragmentsInTurnAreJoined) {
    plug(Model::corded());
    // clang-format off
    const std::map<char, Bytes> fragments = {
        {'1', fromHex("08 01 03 10 07 00")},
        {'2', fromHex("08 02 03 00 00 0A")},
        {'3', fromHex("08 03 03 02 00 01")},
        {'x', fromHex("08 02 04 00 00 0A")},
    };
    const std::pair<std::string, const char*> cases[] = {
        {"123",    "state 6"},
        {"13",     ""},
        {"23",     ""},
        {"1223",   ""},
        {"1x3",    ""},
        {"131233", "state 6"},
    };
    // clang-format on
    for (const auto& [order, expected] : cases) {
        for (const char index : order)
            feed(fragments.at(index));
        EXPECT_EQ(events->log.take(), expected) << order;
    }
}

TEST_F(DeviceEvents2Test, GoesOnAfterNonsense) {
    plug(Model::base());
    std::mt19937 random(7);
    const uint16_t ids[] = {0x0C00, 0x0C02, 0x0E22, 0x0F50, 0x0F12, 0x0A1E, 0x0A1C, 0x040A};
    for (int i = 0; i < 3000; ++i) {
        Bytes report(1 + random() % 64);
        std::ranges::generate(report, [&] { return random() % 3 ? random() % 4 : random(); });
        report[0] = 6 + random() % 3;
        if (report[0] == WqResponder::kReportId && report.size() > 11) {
            report[1] = report[2] = 1;
            report[3] = (1 + random() % 3) << 4;
            report[4] = report.size() - 5;
            report[8] = i % 2 ? 0x0A : random() % 16;
            std::ranges::copy(u16(ids[random() % std::size(ids)]), report.begin() + 9);
        }
        feed(report);
    }
    events->log.take();
    feed(eventReport("02 00 01"));
    EXPECT_EQ(events->log.take(), "state 6");
}

TEST_F(DeviceEvents2Test, UsagesBecomeButtonsAndStates) {
    Model model = Model::base();
    model.inputButtons.insert(model.inputButtons.end(), {0x05, 0x51, 0x60, 0x81, 0xB3, 0xD1, 0xDE, 0xF9});
    plug(model);
    signOn();
    // clang-format off
    const struct {
        uint8_t usage;
        const char* decoded;
        const char* heard;
    } cases[] = {
        {0xB7, "talk 7; button 7",     "button 7"},
        {0xDD, "button 33",            "button 33"},
        {0xDE, "button 12",            "button 12"},
        {0xB3, "button 3; flash 3",    "button 3"},
        {0x05, "button 0",             "button 0"},
        {0x60, "base 6",               "base button 1"},
        {0x51, "base 49; base 50",     "base state 25; base state 26"},
        {0xD1, "base 17; base 18",     "atd 4; atd 5"},
        {0x21, "base 19; base 19",     "base state 10; base state 10"},
        {0x52, "base 12; base 12",     "base state 2; base state 2"},
        {0x9C, "mute 0; mute 0",       ""},
        {0xF9, "moc 1 128; moc 0 128", ""},
        {0x80, "battery 4; battery 4", ""},
        {0x81, "state 5; state 5",     "state 12; state 12"},
    };
    // clang-format on
    const auto count = [](std::string_view lines) {
        return lines.empty() ? 0 : 1 + std::ranges::count(lines, ';');
    };
    for (const auto& one : cases) {
        unit->hid().press(one.usage);
        EXPECT_EQ(events->log.take(count(one.decoded)), one.decoded) << +one.usage;
        EXPECT_EQ(heard->log.take(count(one.heard)), one.heard) << +one.usage;
    }
    EXPECT_EQ(events->headsetState.value, 1) << "headset in the conference";
}

TEST_F(DeviceEvents2Test, AMuteThatCannotBeReadFiresNothingAndLeavesTheMicrophone) {
    mixer.known = true;
    plug(Model::corded());
    signOn();
    unit->answerWith(VirtualWqDevice::Request::GetFeature, VirtualWqDevice::Status::Failed);
    unit->hid().press(0x9C);
    unit->hid().press(0xDD);
    EXPECT_EQ(events->log.take(1), "button 33");
    EXPECT_EQ(mixer.calls.take(), "");

    // The listener compares with what it has sent, and holds the second change back.
    EXPECT_EQ(listener->setMute(true), DM_RESULT_SUCCESS);
    EXPECT_EQ(listener->setMute(false), DM_RESULT_SUCCESS);
    EXPECT_TRUE(eventually([&] { return unit->outputs(0xB5) == std::vector<uint16_t>{2, 1}; }));
}

TEST_F(DeviceEvents2Test, TheComputersMicrophoneFollowsTheHeadset) {
    const auto pressMute = [&] {
        unit->hid().setFeature(0xB5, 1);
        unit->hid().press(0x9C);
    };
    mixer.known = true;
    mixer.muted = false;
    plug(Model::corded());
    signOn();
    pressMute();
    EXPECT_EQ(mixer.calls.take(2), "attach Virtual corded headset; mute 1");
    listener->setMute(false); // this headset does not report what it is told
    EXPECT_EQ(mixer.calls.take(1), "mute 0");
    pressMute();
    EXPECT_EQ(mixer.calls.take(1), "mute 1");
    plug(Model::corded()); // and it is open
    EXPECT_EQ(mixer.calls.take(6), "detach; release; attach Virtual corded headset; mute 0; detach; release");
}

TEST_F(DeviceEvents2Test, ADockStateThatCannotBeReadIsNotUndocked) {
    plug(Model::base());
    signOn();
    unit->answerWith(VirtualWqDevice::Request::GetFeature, VirtualWqDevice::Status::Failed);
    unit->hid().press(0xD0);
    unit->hid().press(0xDD);
    EXPECT_EQ(events->log.take(1), "button 33");
}

TEST_F(DeviceEvents2Test, AHeadsetThatWasOutOfItsStandAllTheTimeIsNotUndockedByItsFirstReport) {
    plug(Model::base());
    device->attach(); // The device would answer a sign-on with its first report.
    unit->hid().setInput(0xD0, true);
    // Without a sign-on the report says that it is out of range. But it answers.
    EXPECT_EQ(events->log.take(2), "state 2; state 1");
    unit->hid().press(0xDD);
    // The decoder asks the device where the headset is, so that must not move before.
    EXPECT_EQ(events->log.take(1), "button 33");
    unit->type("dock");
    EXPECT_EQ(events->log.take(1), "state 3");
    unit->type("undock");
    EXPECT_EQ(events->log.take(1), "state 4");
}

TEST_F(DeviceEvents2Test, AHeadsetIsThereOnceItIsHeardThoughItsDeviceNeverReportsThat) {
    constexpr uint8_t kInRange = 0x82, kReject = 0xDD, kMute = 0xB5;
    Model model = Model::display();
    model.inputButtons.push_back(kInRange);
    const auto signsOnInSilence = [&] {
        plug(model);
        device->attach();
        unit->hid().press(kReject);
    };
    signsOnInSilence();
    EXPECT_EQ(events->log.take(3), "button 33; state 2; state 1") << "it tells its battery when it is asked";

    std::erase_if(model.nodes[kRoot].settings, [](const Setting& setting) { return setting.id == 0x0A1A; });
    signsOnInSilence();
    EXPECT_EQ(events->log.take(2), "button 33; state 2");
    unit->hid().press(kMute);
    EXPECT_EQ(events->log.take(2), "button 5; state 1");
    unit->hid().setInput(kInRange, true);
    unit->hid().setInput(kInRange, false);
    unit->hid().press(kMute);
    EXPECT_EQ(events->log.take(3), "state 1; state 2; button 5") << "what the device reports counts more";
}

TEST_F(DeviceEvents2Test, ABatteryLevelThatNeedsAnExchangeDoesNotHoldUpTheButtons) {
    Model model = Model::display();
    model.inputButtons.push_back(0x80);
    plug(model);
    signOn();
    unit->wq().addFault({.effect = Fault::Hold, .id = 0x0A1A});
    unit->hid().setInput(0x80, true);
    ASSERT_TRUE(unit->waitForPacket("10 06 00 00 00 02 0A 1A"));
    unit->hid().press(0xDD);
    EXPECT_EQ(events->log.take(1), "button 33");
    unit->wq().release();
    EXPECT_EQ(events->log.take(1), "battery 4");
}

TEST_F(DeviceEvents2Test, ABatteryLevelThatCannotBeReadIsNotEmpty) {
    Model model = Model::display();
    model.inputButtons.push_back(0x80);
    plug(model);
    signOn();
    unit->wq().addFault({.effect = Fault::Refuse, .id = 0x0A1A, .times = 1});
    unit->hid().setInput(0x80, true);
    unit->hid().setInput(0x80, false);
    EXPECT_EQ(events->log.take(1), "battery 4");
}

TEST_F(DeviceEvents2Test, TheVersionReportTellsVersionsAndLanguage) {
    Model model = Model::base();
    model.versionValues[0x49] = 0x040C;
    plug(model);
    signOn();
    auto& host = dynamic_cast<BaseHostCommand2&>(*command);
    wchar_t text[16];
    uint32_t length = std::size(text);
    host.getBTFWVersion(text, length);
    EXPECT_STREQ(text, L"52");
    host.getVoicePromptLanguage(text, length = std::size(text));
    EXPECT_STREQ(text, L"40c");
}

TEST_F(DeviceEvents2Test, ADisplayShowsAndPicks) {
    plug(Model::display());
    signOn();
    auto& display = dynamic_cast<BaseDisplayDeviceListener2&>(*listener);
    EXPECT_EQ(display.setLocale(0x0409), DM_RESULT_SUCCESS);
    EXPECT_TRUE(unit->waitForReport(fromHex("07 FF 01 06")));

    unit->type("pick Ann");
    unit->hid().press(0xB7);
    EXPECT_EQ(heard->log.take(1), "base button 15");
    EXPECT_STREQ(display.getMakeCallName(), L"Ann");
    unit->hid().press(0xB7);
    EXPECT_EQ(heard->log.take(1), "button 7");
    unit->hid().press(0x9D, 17);
    EXPECT_EQ(heard->log.take(1), "base button 14");
    EXPECT_EQ(heard->last.dialedKey, 25u);
}

template <typename Handler>
auto factoryOf(void* library, const char* name) {
    return reinterpret_cast<Handler* (*)(IDevice*, const wchar_t*)>(dlsym(library, name));
}

/// The library's counter is not that of the components in this program, which the device manager moves.
TEST_F(DeviceEvents2Test, TheModuleEntriesCountTheirObjects) {
    plug(Model::corded());
    void* const library = dlopen(TESSELKIT, RTLD_NOW);
    ASSERT_NE(library, nullptr) << dlerror();
    for (const char* const name : {"GetHostCommand", "GetDeviceEvents", "GetDeviceListener", "CanUnload",
                                   "SetLogger", "CVX_GetDllVersion"})
        ASSERT_NE(dlsym(library, name), nullptr) << name;
    const auto canUnload = reinterpret_cast<bool (*)()>(dlsym(library, "CanUnload"));
    const auto getHostCommand = factoryOf<IHostCommandDisposable>(library, "GetHostCommand");
    const auto getEvents = factoryOf<IDeviceEventsDisposable>(library, "GetDeviceEvents");
    const auto getListener = factoryOf<IDeviceListenerDisposable>(library, "GetDeviceListener");

    EXPECT_TRUE(canUnload());
    IHostCommandDisposable* const host = getHostCommand(device.get(), L"OstrelCommand");
    IDeviceListenerDisposable* const display = getListener(device.get(), L"BaseDisplayDeviceListener2");
    IDeviceListenerDisposable* const plain = getListener(device.get(), L"BaseDisplayDeviceListener2 ");
    EXPECT_NE(dynamic_cast<BaseHostCommand2*>(host), nullptr);
    EXPECT_NE(dynamic_cast<IDisplayDeviceListener*>(display), nullptr);
    EXPECT_EQ(dynamic_cast<IDisplayDeviceListener*>(plain), nullptr);
    for (IDisposable* const object :
         std::vector<IDisposable*>{host, display, plain, getEvents(device.get(), L"")}) {
        EXPECT_FALSE(canUnload());
        object->Release();
    }
    EXPECT_TRUE(canUnload());
}

} // namespace
