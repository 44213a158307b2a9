// labels: threads
#include "DeviceManager/Common/DeviceMute.h"

#include "Portico/StoppedClock.h"
#include "tests/Support/EventRecorder.h"
#include "tests/Support/Eventually.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <random>
#include <thread>
#include <vector>

namespace {

using namespace std::chrono_literals;

/// One of the objects of a device, and the device behind it. It reports nothing by itself.
class Object final : public DeviceMute::User {
public:
    struct Write {
        bool mute;
        Platform::TimePoint time;
    };

    explicit Object(std::atomic<bool>& device) : m_device(device) {}

    DMResult readMute(bool& muted) const override {
        ++questions;
        muted = m_device;
        return readResult;
    }
    DMResult writeMute(bool mute) override {
        const std::lock_guard lock(m_mutex);
        if (refusals > 0) return --refusals, DM_RESULT_BUSY;
        if (!ignoresCommands) m_device = mute;
        m_writes.push_back({mute, Platform::now()});
        m_changed.notify_all();
        if (afterWrite) afterWrite();
        return DM_RESULT_SUCCESS;
    }
    DMResult repeatMute() override { return ++repeats, DM_RESULT_SUCCESS; }
    void muteChanged(bool muted) override { heard.add(muted ? "muted" : "open"); }
    void joinMute() override {} // the tests call `join` themselves

    std::vector<Write> waitForWrites(size_t count) {
        std::unique_lock lock(m_mutex);
        m_changed.wait_for(lock, kWaitLimit, [&] { return m_writes.size() >= count; });
        return m_writes;
    }

    EventLog heard;
    DMResult readResult = DM_RESULT_SUCCESS;
    int refusals = 0;
    std::atomic<bool> ignoresCommands = false;
    std::function<void()> afterWrite;
    mutable std::atomic<int> questions = 0;
    std::atomic<int> repeats = 0;

private:
    std::atomic<bool>& m_device;
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::vector<Write> m_writes;
};

class DeviceMuteTest : public testing::Test {
protected:
    DeviceMuteTest() {
        mute->join(first);
        mute->join(second);
    }
    ~DeviceMuteTest() override {
        mute->leave(first);
        mute->leave(second);
    }

    /// What both objects have heard since the last call, once each has heard `count` changes.
    std::string heard(size_t count) {
        const std::string text = first.heard.take(count);
        EXPECT_EQ(second.heard.take(count), text);
        return text;
    }

    std::atomic<bool> device = false;
    const std::shared_ptr<DeviceMute> mute = std::make_shared<DeviceMute>();
    Object first{device};
    Object second{device};
};

TEST_F(DeviceMuteTest, EveryObjectKnowsAndHearsTheSame) {
    bool muted = false;
    device = true;
    EXPECT_EQ(mute->get(first, muted), DM_RESULT_SUCCESS);
    EXPECT_TRUE(muted);
    EXPECT_EQ(mute->get(second, muted), DM_RESULT_SUCCESS);
    EXPECT_TRUE(muted);
    EXPECT_EQ(first.questions + second.questions, 1) << "a device that has told its state is not asked again";
    EXPECT_EQ(heard(1), "muted") << "also who has not asked";

    EXPECT_EQ(mute->set(second, false), DM_RESULT_SUCCESS);
    EXPECT_EQ(heard(1), "open") << "though the device reports nothing";
    mute->reported(false);
    mute->reported(true);
    mute->reported(true);
    EXPECT_EQ(heard(1), "muted");
    mute->pressed();
    EXPECT_EQ(heard(1), "open");
}

TEST_F(DeviceMuteTest, AsksADeviceThatMayHaveLostItsState) {
    mute->reported(true);
    EXPECT_EQ(heard(1), "muted");
    mute->askAgain(); // its headset is switched on again, and open
    EXPECT_EQ(heard(1), "open");
    EXPECT_EQ(first.questions + second.questions, 1);
    device = true;
    EXPECT_EQ(mute->refresh(), DM_RESULT_SUCCESS);
    EXPECT_EQ(mute->known(), true) << "before anything else is written";
    EXPECT_EQ(heard(1), "muted");
    device = false; // while it answered nothing
    EXPECT_EQ(mute->refresh(), DM_RESULT_SUCCESS);
    EXPECT_EQ(heard(1), "open");
    EXPECT_TRUE(mute->isLost());
}

TEST_F(DeviceMuteTest, TellsALostMuteFromAPressOfTheUser) {
    mute->reported(true);
    EXPECT_EQ(heard(1), "muted");
    mute->linkChanged(); // the headset opens with its link, and reports nothing
    EXPECT_EQ(heard(1), "open");
    EXPECT_TRUE(mute->isLost());
    EXPECT_EQ(first.questions + second.questions, 1);
    mute->reported(true);
    EXPECT_EQ(heard(1), "muted");
    mute->reported(false);
    EXPECT_EQ(heard(1), "open");
    EXPECT_FALSE(mute->isLost());
}

TEST_F(DeviceMuteTest, OnlyAMuteThatIsLostAfterItWasRepeatedIsRepeatedAsOpen) {
    const auto closeLink = [&] {
        { const DeviceMute::Report closes(*mute, true); }
        mute->lineChanged(LINE_TYPE_VOIP, false);
    };
    mute->reported(true);
    EXPECT_EQ(heard(1), "muted");
    closeLink();
    mute->linkChanged(); // the headset has lost its mute, and reports nothing
    EXPECT_EQ(heard(1), "open");
    EXPECT_EQ(first.repeats + second.repeats, 1);

    mute->reported(true);
    EXPECT_EQ(heard(1), "muted");
    closeLink();
    mute->reported(false); // The headset has kept its mute, and the user opens it.
    EXPECT_EQ(heard(1), "open");
    mute->linkChanged();
    mute->set(first, true);
    EXPECT_EQ(heard(1), "muted") << "on the queue, after the question";
    EXPECT_EQ(first.repeats + second.repeats, 1);
}

TEST_F(DeviceMuteTest, AsksAgainADeviceThatWasSilentWhenItCame) {
    first.readResult = DM_RESULT_BUSY;
    device = true;
    bool muted = false;
    EXPECT_EQ(mute->get(first, muted), DM_RESULT_BUSY);
    first.readResult = DM_RESULT_SUCCESS;
    EXPECT_EQ(mute->refresh(), DM_RESULT_SUCCESS);
    EXPECT_EQ(heard(1), "muted");
}

TEST_F(DeviceMuteTest, TellsWhoeverHasOpenedItThatTheUserHasMuted) {
    mute->reported(true);
    EXPECT_EQ(heard(1), "muted");
    first.afterWrite = [&] {
        device = true; // by a press that crosses the command, so that the device is asked
        mute->askAgain();
    };
    EXPECT_EQ(mute->set(first, false), DM_RESULT_SUCCESS);
    EXPECT_EQ(heard(2), "open; muted");
}

TEST_F(DeviceMuteTest, AnUnknownStateIsNoReasonToSendNothing) {
    first.readResult = DM_RESULT_NOT_SUPPORTED;
    bool muted = true;
    EXPECT_EQ(mute->get(first, muted), DM_RESULT_NOT_SUPPORTED);
    EXPECT_FALSE(muted);
    EXPECT_EQ(mute->set(first, false), DM_RESULT_SUCCESS);
    EXPECT_EQ(first.waitForWrites(1).size(), 1u);
    EXPECT_EQ(mute->get(first, muted), DM_RESULT_SUCCESS);
}

TEST_F(DeviceMuteTest, SpacesWritesBySeconds) {
    const Platform::FasterClock fast(5);
    const auto start = Platform::now();
    mute->set(first, true);
    EXPECT_EQ(first.waitForWrites(1).size(), 1u); // at once
    mute->set(first, true);
    mute->set(second, false);
    const auto writes = second.waitForWrites(1);
    ASSERT_EQ(writes.size(), 1u);
    EXPECT_FALSE(writes[0].mute);
    EXPECT_GE(writes[0].time - start, 1000ms);
    EXPECT_EQ(first.waitForWrites(1).size(), 1u);
}

TEST_F(DeviceMuteTest, TheLastDecisionCounts) {
    {
        const Platform::StoppedClock withinASecond;
        mute->set(first, true);
        EXPECT_EQ(heard(1), "muted");
        mute->set(first, false); // held back,
        mute->set(first, true);  // and taken back
        mute->set(first, false); // held back,
        mute->reported(false);   // but the user opens the microphone
        EXPECT_EQ(heard(1), "open");
        mute->reported(true); // and mutes it again
        EXPECT_EQ(heard(1), "muted");
    }
    const Platform::FasterClock fast(5);
    Platform::sleepFor(1500ms);
    EXPECT_EQ(first.waitForWrites(1).size(), 1u);
    EXPECT_EQ(mute->known(), true);
}

TEST_F(DeviceMuteTest, TriesAgainWhatTheDeviceRefuses) {
    const Platform::FasterClock fast(20);
    first.refusals = 3;
    EXPECT_EQ(mute->set(first, true), DM_RESULT_BUSY);
    EXPECT_EQ(mute->known(), false);
    EXPECT_EQ(first.waitForWrites(1).size(), 1u);
    EXPECT_EQ(heard(1), "muted");
}

TEST_F(DeviceMuteTest, TriesAgainWhatTheDeviceIgnores) {
    first.ignoresCommands = second.ignoresCommands = true;
    {
        const Platform::StoppedClock withinASecond;
        EXPECT_EQ(mute->set(first, true), DM_RESULT_SUCCESS);
        EXPECT_EQ(heard(1), "muted");
    }
    const Platform::FasterClock fast(5);
    EXPECT_EQ(heard(1), "open");
    Platform::sleepFor(3s);
    EXPECT_EQ(heard(0), "") << "a try is no news";
    first.ignoresCommands = second.ignoresCommands = false;
    EXPECT_EQ(heard(1), "muted");
    EXPECT_TRUE(device);
}

TEST_F(DeviceMuteTest, TheLastCallTakesItsMuteAlong) {
    {
        const Platform::StoppedClock withinASecond;
        mute->set(first, true);
        EXPECT_EQ(heard(1), "muted");
        device = false; // with the call, and it reports nothing
        mute->callEnded();
        EXPECT_EQ(heard(1), "open");
        EXPECT_TRUE(mute->isLost());
    }
    const Platform::FasterClock fast(5);
    Platform::sleepFor(3s);
    EXPECT_EQ(first.waitForWrites(1).size(), 1u);
}

TEST_F(DeviceMuteTest, TheEndOfTheLastCallLeavesAWishToOpen) {
    {
        const Platform::StoppedClock withinASecond;
        mute->set(first, true);
        EXPECT_EQ(heard(1), "muted");
        mute->set(first, false); // held back
        mute->callEnded();
    }
    EXPECT_EQ(heard(1), "open");
    EXPECT_FALSE(device);
}

TEST_F(DeviceMuteTest, ADeviceMayTellItsOlderStateForAWhile) {
    const Platform::FasterClock fast(5);
    first.ignoresCommands = true;
    mute->set(first, true);
    Platform::sleepFor(300ms);
    device = true;
    Platform::sleepFor(1500ms);
    EXPECT_EQ(heard(0), "muted");
    EXPECT_EQ(first.waitForWrites(1).size(), 1u);
}

TEST_F(DeviceMuteTest, AnObjectThatLeavesLosesNoWish) {
    mute->set(first, true);
    EXPECT_EQ(heard(1), "muted");
    mute->set(first, false);
    mute->leave(first);
    EXPECT_FALSE(device);
    EXPECT_EQ(second.heard.take(1), "open");
}

// Wishes that meet the end of the wait for the last one.
TEST_F(DeviceMuteTest, LosesNoWish) {
    const Platform::FasterClock fast(500); // writes are 2 ms apart
    std::mt19937 random(1);
    for (int round = 0; round < 300; ++round) {
        const bool last = round % 2 == 0;
        std::thread other([&] { mute->set(second, !last); });
        mute->set(first, last);
        mute->set(first, !last);
        other.join();
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 4000));
        mute->set(first, last);
        ASSERT_TRUE(eventually([&] { return device == last; })) << "round " << round;
    }
}

} // namespace
