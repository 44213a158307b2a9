// labels: threads
#include "DeviceManager/Common/DelayedMute.h"

#include "tests/Support/Eventually.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <random>
#include <thread>
#include <vector>

namespace {

using namespace std::chrono_literals;

/// The mute of a device, with the changes it was sent.
class Device {
public:
    struct Change {
        bool mute;
        Platform::TimePoint time;
    };

    DMResult read(bool& mute) const {
        const std::lock_guard lock(m_mutex);
        mute = m_mute;
        return readResult;
    }
    DMResult write(bool mute) {
        const std::lock_guard lock(m_mutex);
        if (writeResult != DM_RESULT_SUCCESS) return writeResult;
        m_mute = mute;
        m_changes.push_back({mute, Platform::now()});
        m_changed.notify_all();
        return DM_RESULT_SUCCESS;
    }
    std::vector<Change> waitForChanges(size_t count) {
        std::unique_lock lock(m_mutex);
        m_changed.wait_for(lock, kWaitLimit, [&] { return m_changes.size() >= count; });
        return m_changes;
    }
    bool waitForMute(bool mute) {
        std::unique_lock lock(m_mutex);
        return m_changed.wait_for(lock, kWaitLimit, [&] { return m_mute == mute; });
    }

    std::atomic<DMResult> readResult{DM_RESULT_SUCCESS};
    std::atomic<DMResult> writeResult{DM_RESULT_SUCCESS};

private:
    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    bool m_mute = false;
    std::vector<Change> m_changes;
};

class DelayedMuteTest : public testing::Test {
protected:
    Device device;
    std::optional<DelayedMute> mute{std::in_place, "Timer_Test", [this](bool& on) { return device.read(on); },
                                    [this](bool on) { return device.write(on); }};
};

TEST_F(DelayedMuteTest, SpacesChangesBySeconds) {
    const Platform::FasterClock fast(5);
    const auto start = Platform::now();
    EXPECT_EQ(mute->set(true), DM_RESULT_SUCCESS);
    EXPECT_EQ(device.waitForChanges(1).size(), 1u); // at once
    EXPECT_EQ(mute->set(true), DM_RESULT_SUCCESS);
    Platform::sleepFor(300ms);
    EXPECT_EQ(mute->set(false), DM_RESULT_SUCCESS);
    const auto changes = device.waitForChanges(2);
    ASSERT_EQ(changes.size(), 2u);
    EXPECT_FALSE(changes[1].mute);
    EXPECT_GE(changes[1].time - start, 1000ms);
}

TEST_F(DelayedMuteTest, ALaterRequestReplacesTheOneHeldBack) {
    const Platform::FasterClock fast(5);
    mute->set(true);
    mute->set(false);
    mute->set(true);
    const auto changes = device.waitForChanges(2);
    ASSERT_EQ(changes.size(), 2u);
    EXPECT_TRUE(changes[1].mute);
}

TEST_F(DelayedMuteTest, TellsFailures) {
    device.readResult = DM_RESULT_NOT_FOUND;
    EXPECT_EQ(mute->set(true), DM_RESULT_NOT_FOUND);
    device.readResult = DM_RESULT_SUCCESS;
    device.writeResult = DM_RESULT_BUSY;
    EXPECT_EQ(mute->set(true), DM_RESULT_BUSY);
    device.writeResult = DM_RESULT_SUCCESS;
    EXPECT_EQ(mute->set(true), DM_RESULT_SUCCESS); // a failed change holds nothing back
    EXPECT_EQ(device.waitForChanges(1).size(), 1u);
}

TEST_F(DelayedMuteTest, EndsWithAChangeHeldBack) {
    mute->set(true);
    mute->set(false);
    mute.reset();
    EXPECT_EQ(device.waitForChanges(1).size(), 1u);
}

// Requests that meet the expiry of the timer.
TEST_F(DelayedMuteTest, LosesNoRequest) {
    const Platform::FasterClock fast(500); // changes are 2 ms apart
    std::mt19937 random(1);
    for (int round = 0; round < 300; ++round) {
        const bool last = round % 2 == 0;
        std::thread other([&] { mute->set(!last); });
        mute->set(last);
        mute->set(!last);
        other.join();
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 4000));
        mute->set(last);
        ASSERT_TRUE(device.waitForMute(last)) << "round " << round;
    }
}

} // namespace
