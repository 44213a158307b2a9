// labels: threads
// Devices whose lines do not do what they were told, or do it late.
#include "tests/CallManager/CallDevicesFixture.h"
#include "tests/Support/Eventually.h"

#include <chrono>
#include <future>
#include <memory>
#include <utility>

using namespace std::chrono_literals;

namespace {

constexpr auto kSettled = 20s; ///< so long after the last event, nothing more is corrected

class Lines : public CallDevicesTest {
protected:
    /// The device itself opens or closes the computer's line. It does not tell that, so the range is news.
    static void slip(FakeHeadset& device, bool isOpen) {
        device.audioOn = isOpen;
        device.setLine(LINE_TYPE_VOIP, isOpen);
        device.change(HS_STATE_CHANGE_IN_RANGE);
    }

    const std::shared_ptr<FakeHeadset> adapter = plug(L"A", 0x0C1B, {FEATURE_TYPE_HID2});
    const std::shared_ptr<FakeHeadset> base = plug(L"B", 0xAC20);
};

TEST_F(Lines, FollowTheCalls) {
    for (const auto& device : {v, adapter, base}) {
        SCOPED_TRACE(device->path);
        manager->setActiveDevice(device->path.c_str());
        phone.outgoing(1);
        slip(*device, false);
        EXPECT_TRUE(eventually([&] { return device->isOpen(); })) << "the call is live";

        phone.report(&ICallManager::holdCall, 1);
        if (device != v) { // the audio link of a plain headset stays open
            device->setHold(LINE_TYPE_VOIP, false);
            slip(*device, true);
            EXPECT_TRUE(eventually([&] { return device->lineHeld[LINE_TYPE_VOIP].load(); }));
        }
        phone.report(&ICallManager::resumeCall, 1);
        device->setHold(LINE_TYPE_VOIP, device != v);
        slip(*device, true);
        EXPECT_TRUE(eventually([&] { return device->isOpen() && !device->lineHeld[LINE_TYPE_VOIP]; }));

        device->linkResult = DM_RESULT_FAIL;
        phone.report(&ICallManager::terminateCall, 1);
        device->linkResult = DM_RESULT_SUCCESS;
        slip(*device, true);
        EXPECT_TRUE(eventually([&] { return !device->isOpen(); })) << "the call is over";
        Platform::sleepFor(kSettled);
        slip(*device, true);
        Platform::sleepFor(kSettled);
        EXPECT_TRUE(device->isOpen()) << "somebody else has opened it";
        slip(*device, false);
    }
}

TEST_F(Lines, ObeyAnotherProgramUntilACallChangesThem) {
    for (const auto& device : {v, adapter}) {
        SCOPED_TRACE(device->path);
        const auto audioAfter = [&](AudioState command) {
            Corvex::listenerOf(manager->shareDevice(device->path).get())->setAudioState(command);
            device->change(HS_STATE_CHANGE_IN_RANGE);
            Platform::sleepFor(kSettled);
            return device->isOpen();
        };
        manager->setActiveDevice(device->path.c_str());
        phone.outgoing(1);
        EXPECT_FALSE(audioAfter(AUDIO_STATE_MONOOFF));
        phone.report(&ICallManager::holdCall, 1);
        EXPECT_TRUE(audioAfter(AUDIO_STATE_MONOON));
        phone.report(&ICallManager::resumeCall, 1);
        slip(*device, false);
        EXPECT_TRUE(eventually([&] { return device->isOpen(); }));
        phone.report(&ICallManager::terminateCall, 1);
        EXPECT_TRUE(audioAfter(AUDIO_STATE_MONOON));
    }
}

TEST_F(Lines, AreKeptOpenBetweenCallsOnlyWhileTheUserWantsThat) {
    IUserPreference& preference = *manager->getUserPreference();
    const auto endsCall = [&] { phone.report(&ICallManager::terminateCall, 1); };
    for (const auto& device : {v, base}) {
        SCOPED_TRACE(device->path);
        manager->setActiveDevice(device->path.c_str());
        for (const bool anotherRings : {false, true}) {
            preference.setKeepLinkUp(true);
            phone.outgoing(1);
            endsCall();
            if (anotherRings) ring(2);
            ASSERT_TRUE(device->isOpen());
            preference.setKeepLinkUp(false);
            EXPECT_FALSE(device->isOpen()) << anotherRings;
        }
        phone.report(&ICallManager::terminateCall, 2);

        preference.setKeepLinkUp(true);
        phone.outgoing(1);
        preference.setKeepLinkUp(false);
        EXPECT_TRUE(device->isOpen()) << "the call goes on";
        preference.setKeepLinkUp(true);
        endsCall();
        device->linkResult = DM_RESULT_FAIL;
        preference.setKeepLinkUp(false);
        device->linkResult = DM_RESULT_SUCCESS;
        EXPECT_TRUE(eventually([&] { return !device->isOpen(); })) << "it has refused once";

        preference.setKeepLinkUp(true);
        manager->enableAudio(nullptr, true);
        preference.setKeepLinkUp(false);
        EXPECT_TRUE(device->isOpen()) << "a web client uses it";
        manager->enableAudio(nullptr, false);
    }
    preference.setKeepLinkUp(true);
    change(*base, ATD_STATE_CHANGE_MOBILE_ON_CALL);
    change(*base, ATD_STATE_CHANGE_MOBILE_CALL_ENDED);
    ASSERT_TRUE(base->isOpen());
    preference.setKeepLinkUp(false);
    EXPECT_FALSE(base->isOpen()) << "a phone's call has left it open";
}

TEST_F(Lines, AreGivenUpUntilThereIsNews) {
    phone.outgoing(1);
    v->linkResult = DM_RESULT_FAIL;
    slip(*v, false);
    Platform::sleepFor(kSettled);
    v->linkResult = DM_RESULT_SUCCESS;
    v->change(HS_STATE_CHANGE_MONO_OFF);
    Platform::sleepFor(kSettled);
    EXPECT_FALSE(v->isOpen());
    slip(*v, false);
    EXPECT_TRUE(eventually([&] { return v->isOpen(); }));
}

TEST_F(Lines, AnAnswerThatACallHasOvertakenIsDropped) {
    std::promise<void> asked;
    v->onLinkAsked = [&, isFirst = true]() mutable {
        if (!std::exchange(isFirst, false)) return;
        v->linkResult = DM_RESULT_SUCCESS;
        // On another thread it would wait for the call manager, if that were waiting for the device.
        std::async(std::launch::async, [&] { phone.outgoing(2); }).wait();
        asked.set_value();
    };
    v->linkResult = DM_RESULT_FAIL;
    phone.outgoing(1);
    asked.get_future().wait();
    Platform::sleepFor(kSettled);
    EXPECT_EQ(v->count("audio 1"), 1) << "the second call has opened it already";
}

TEST_F(Lines, AKeyWithoutAPhoneLeavesNoCall) {
    manager->setActiveDevice(L"B");
    phone.outgoing(1);
    base->linkResult = DM_RESULT_FAIL; // The line stays closed.
    for (const BaseButton key : {BASE_BUTTON_MOBILE_TALK, BASE_BUTTON_PSTN_TALK}) {
        base->press(key);
        EXPECT_TRUE(eventually([&] { return calls().second == 2; }));
        EXPECT_TRUE(eventually([&] { return calls().second == 1; }));
    }
    base->linkResult = DM_RESULT_SUCCESS;
    EXPECT_EQ(phone.count(TERMINATE_CALL), 0);
    press(*base, HEADSET_BUTTON_TALK);
    EXPECT_EQ(phone.count(RESUME_CALL), 1);
}

TEST_F(Lines, ALateOneGetsItsCallBack) {
    manager->setActiveDevice(L"B");
    for (bool isBusy = true; isBusy;) { // A busy computer may be late, too.
        const Platform::TimePoint pressed = Platform::now();
        base->linkResult = DM_RESULT_FAIL;
        base->press(BASE_BUTTON_PSTN_TALK);
        settle();
        EXPECT_TRUE(eventually([&] { return calls().second == 0; }));
        base->linkResult = DM_RESULT_SUCCESS;
        base->setLine(LINE_TYPE_PSTN, true);
        change(*base, BASE_STATE_CHANGE_PSTN_LINK_ESTABLISHED);
        isBusy = Platform::now() >= pressed + 6s;
        EXPECT_TRUE(isBusy || calls().second == 1);
        base->setLine(LINE_TYPE_PSTN, false);
        change(*base, BASE_STATE_CHANGE_PSTN_LINK_DOWN);
    }
}

} // namespace
