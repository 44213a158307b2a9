// labels: threads
// Call control of first-generation devices: requests to the device, the events of a display device, dialled
// keys.

#include "DeviceManager/Common/DialKeyHandler.h"
#include "DeviceManager/Families/Venlo/VenloDeviceListener.h"
#include "tests/Support/AttachedDevice.h"
#include "tests/Support/EventRecorder.h"
#include "tests/Support/LogCapture.h"

#include <gtest/gtest.h>

#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cwchar>
#include <functional>
#include <thread>
#include <vector>

namespace {

/// By how much the wall clock of this program is set back.
time_t s_setBack = 0;

} // namespace

/// Takes the place of the system's function in this program and its libraries.
extern "C" __attribute__((visibility("default"), no_sanitize("thread", "address", "undefined"))) int
clock_gettime(clockid_t clock, timespec* time) noexcept {
    const long result = ::syscall(SYS_clock_gettime, clock, time);
    if (result == 0 && clock == CLOCK_REALTIME) time->tv_sec -= __atomic_load_n(&s_setBack, __ATOMIC_RELAXED);
    return static_cast<int>(result);
}

namespace {

using B = DescriptorBuilder;
using Bytes = std::vector<uint8_t>;

VirtualDevice::Description describe(B& builder) {
    VirtualDevice::Description description;
    description.productId = 0x0ABC;
    description.descriptor = builder.build();
    return description;
}

/// The first bytes of a report that is filled up to 64 with zeros.
Bytes filled(Bytes report) {
    report.resize(64);
    return report;
}

TEST(DeviceListenerTest, TalkArrivesOnce) {
    AttachedDevice<> headset(VirtualDevice::standard(), [](VirtualDevice& unit) { unit.setFeature({6, 0}); });
    ListenerRecorder heard(headset.listener());
    headset.unit.send({1, 1});
    EXPECT_EQ(heard.log.take(1), "button 7");
    EXPECT_EQ(heard.last.devicePath, headset.unit.path());
    EXPECT_EQ(heard.last.atdStateChange, ATD_STATE_CHANGE_UNKNOWN);
    headset.unit.send({1, 1});
    headset.unit.send({1, 0});
    headset.unit.send({1, 2}); // mute, to know that the others have passed
    EXPECT_EQ(heard.log.take(1), "button 5");
    headset.listener().unregisterCallback(&heard);
}

/// `between` happens between the two requests.
void expectMuteChangesASecondApart(const std::function<void()>& between) {
    AttachedDevice<> headset(VirtualDevice::standard(), [](VirtualDevice& unit) { unit.setFeature({6, 0}); });
    headset.command().registerCommand(REGISTRATION_SIGNON);
    headset.unit.forget();
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(headset.listener().setMute(true), DM_RESULT_SUCCESS);
    ASSERT_TRUE(headset.unit.waitForCount(1));
    headset.unit.setFeature({6, 1});
    between();
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    EXPECT_EQ(headset.listener().setMute(false), DM_RESULT_SUCCESS);
    ASSERT_TRUE(headset.unit.waitForCount(2));
    const auto written = headset.unit.written();
    const auto after = [&](size_t index) {
        return (written[index].time - start) / std::chrono::milliseconds(1);
    };
    EXPECT_EQ(written[0].report, Bytes({2, 0x0B}));
    EXPECT_LT(after(0), 990) << "the first is not held back";
    EXPECT_EQ(written[1].report, Bytes({2, 0x03}));
    EXPECT_GE(after(1), 990);
    EXPECT_LT(after(1), 5000);
}

TEST(DeviceListenerTest, HoldsMuteChangesBackForASecond) {
    expectMuteChangesASecondApart([] {});
}

TEST(DeviceListenerTest, HoldsMuteChangesBackNoLongerWhenTheWallClockIsSetBack) {
    expectMuteChangesASecondApart([] {
        const auto before = std::chrono::system_clock::now();
        __atomic_store_n(&s_setBack, 3600, __ATOMIC_RELAXED);
        EXPECT_LT(std::chrono::system_clock::now(), before);
    });
    __atomic_store_n(&s_setBack, 0, __ATOMIC_RELAXED);
}

/// The user mutes with the headset's key. Every later report tells that mute, not the one written last.
TEST(DeviceListenerTest, ReportsRepeatTheMuteThatTheUserHasSet) {
    AttachedDevice<> headset(VirtualDevice::standard(), [](VirtualDevice& unit) { unit.setFeature({6, 0}); });
    headset.command().registerCommand(REGISTRATION_SIGNON);
    ListenerRecorder heard(headset.listener());
    const auto pressMute = [&](uint8_t state) {
        headset.unit.forget();
        headset.unit.setFeature({6, state});
        headset.unit.send({1, 2});
        headset.unit.send({1, 0});
        EXPECT_EQ(heard.log.take(2), (state ? "state 5; button 5" : "state 6; button 5"));
    };
    const auto written = [&] {
        std::vector<Bytes> reports;
        for (const VirtualDevice::Written& one : headset.unit.written())
            reports.push_back(one.report);
        return reports;
    };
    pressMute(1);
    headset.command().sendVersionRequest();
    EXPECT_EQ(written(), (std::vector<Bytes>{{2, 0x0F}, {2, 0x0B}}));
    pressMute(0);
    // The bit is still on. A device that acts only on its change would miss the command.
    EXPECT_EQ(headset.listener().setMute(true), DM_RESULT_SUCCESS);
    EXPECT_EQ(written(), (std::vector<Bytes>{{2, 0x03}, {2, 0x0B}}));
    EXPECT_EQ(heard.log.take(1), "state 5") << "the writer hears of its own change";
    headset.listener().unregisterCallback(&heard);
}

TEST(DeviceListenerTest, ACallBeginsAsOpenAsAHeadsetThatHasDroppedItsMuteSilently) {
    AttachedDevice<> headset(VirtualDevice::standard(), [](VirtualDevice& unit) { unit.setFeature({6, 1}); });
    bool muted = false;
    headset.listener().getMute(muted);
    EXPECT_TRUE(muted);
    headset.unit.setFeature({6, 0});
    headset.listener().ring(true);
    EXPECT_TRUE(eventually([&] { return headset.listener().getMute(muted) == DM_RESULT_SUCCESS && !muted; }));
}

TEST(DeviceListenerTest, AnswersNotSupportedWhereTheDeviceHasNoUsage) {
    B builder(0xFFA0, 3);
    AttachedDevice<> headset(describe(builder.buttons(B::Input, 1, {0xB7})));
    IDeviceListener& listener = headset.listener();
    bool on = false;
    int32_t state = 0;
    AudioLinkState link{};
    const LogCapture log(LogLevelError);
    EXPECT_EQ(listener.setMute(true), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(log.count("Can't set mute, device doesn't have Mute usage"), 1);
    EXPECT_EQ(listener.getDeskrest(on), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(listener.setDeskrest(true), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(listener.getAudioLinkState(link), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(listener.getAudioMixerState(state), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(listener.setInterfaceMixing(LINE_TYPE_PSTN, LINE_TYPE_VOIP, true), DM_RESULT_NOT_SUPPORTED);
}

using DisplayPhone = AttachedDevice<BaseHostCommand, BaseDeviceEvents, VenloDeviceListener>;

TEST(DisplayDeviceListenerTest, ShowsTheLocale) {
    DisplayPhone phone(VirtualDevice::standard());
    IDisplayDeviceListener* display = nullptr;
    ASSERT_TRUE(phone.listener().getQuery()->query(&display));
    EXPECT_EQ(display->setLocale(0x0409), DM_RESULT_SUCCESS);
    const auto written = phone.unit.written();
    ASSERT_EQ(written.size(), 1u);
    EXPECT_EQ(written[0].report, filled({5, 0xFF, 1, 6, 1, 2, 0, 2, 0, 9, 4}));
}

TEST(DisplayDeviceListenerTest, CallsANameFromTheCallLog) {
    DisplayPhone phone(VirtualDevice::standard());
    ListenerRecorder heard(phone.listener());
    EXPECT_STREQ(phone.listener().getMakeCallName(), L"");
    phone.unit.send(filled({5, 0xFF, 1, 15, 1, 9, 0, 9, 0, 3, 'B', 0, 'o', 0, 'b', 0, 0, 0}));
    phone.unit.send({1, 1});
    EXPECT_EQ(heard.log.take(1), "base button 15");
    const wchar_t* const bob = phone.listener().getMakeCallName();
    EXPECT_STREQ(bob, L"Bob");
    EXPECT_EQ(phone.listener().getSoftphoneID(), 3);
    phone.unit.send({1, 0});
    phone.unit.send({1, 1});
    EXPECT_EQ(heard.log.take(1), "button 7");

    // A length beyond the report, and one below zero.
    Bytes endless(64, 'x');
    std::copy_n(Bytes({5, 0xFF, 1, 15, 1, 0xFF, 0x7F, 0xFF, 0x7F, 4}).begin(), 10, endless.begin());
    phone.unit.send(endless);
    phone.unit.send(filled({5, 0xFF, 1, 15, 1, 0, 0x80, 0, 0x80, 5}));
    phone.unit.send({1, 0});
    phone.unit.send({1, 1});
    EXPECT_EQ(heard.log.take(1), "base button 15");
    EXPECT_EQ(std::wcslen(phone.listener().getMakeCallName()), 27u);
    EXPECT_EQ(phone.listener().getSoftphoneID(), 5);
    EXPECT_STREQ(bob, L"Bob"); // a caller may still read it
}

TEST(DisplayDeviceListenerTest, TellsTheDialledKey) {
    B builder(0xFFA0, 3);
    DisplayPhone phone(describe(builder.buttons(B::Input, 1, {0xB7}).value(B::Feature, 3, 0x9B, 8)));
    ListenerRecorder heard(phone.listener());
    phone.unit.setFeature({3, 5});
    phone.listener().onBaseEventReceived({.type = BASE_EVENT_TYPE_DIAL_PAD});
    EXPECT_EQ(heard.log.take(), "base button 14");
    EXPECT_EQ(heard.last.dialedKey, 5u);
    phone.unit.setFeature({3, 255});
    phone.listener().onBaseEventReceived({.type = BASE_EVENT_TYPE_DIAL_PAD});
    EXPECT_EQ(heard.log.take(), "");
    EXPECT_EQ(DialKeyHandler::UnRegister(L"elsewhere", &phone.listener()), DM_RESULT_FAIL);
}

TEST(DisplayDeviceListenerTest, PassesFewEvents) {
    DisplayPhone phone(VirtualDevice::standard());
    ListenerRecorder heard(phone.listener());
    BaseDisplayDeviceListener& listener = phone.listener();
    const auto base = [&](BaseEventType type) {
        listener.onBaseEventReceived({.type = type});
        return heard.log.take();
    };
    const auto presence = [&](MobileCallState state) {
        listener.onPresenceChanged({.state = state});
        return heard.log.take();
    };
    const auto state = [&](HeadsetState value) {
        listener.onHeadsetStateChanged({.state = value});
        return heard.log.take();
    };
    EXPECT_EQ(base(BASE_EVENT_TYPE_PSTN_LINK_UP), "base state 1");
    EXPECT_EQ(base(BASE_EVENT_TYPE_PSTN_INCOMING_CALL_ENDED), "atd 5");
    EXPECT_EQ(base(BASE_EVENT_TYPE_VOIP_TALK), "");
    EXPECT_EQ(base(BASE_EVENT_TYPE_DIAL_PAD), ""); // the device has no such key
    EXPECT_EQ(presence(MOBILE_CALL_STATE_OUTGOING), "atd 3");
    EXPECT_EQ(presence(MOBILE_CALL_STATE_CALLER_ID), "atd -1");
    EXPECT_EQ(state(HEADSET_STATE_SERIAL_NUMBER), "state 15");
    EXPECT_EQ(state(HEADSET_STATE_MOC_MUTE_OFF), "state 33");
    EXPECT_EQ(state(HEADSET_STATE_DOCKED), "");
    LineType line{};
    EXPECT_EQ(listener.getDefaultLine(line), DM_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(line, LINE_TYPE_VOIP);
}

} // namespace
