// labels: threads
#include "CallManager/Sessions/CMAudioPlayerManager.h"

#include "Portico/Clock.h"
#include "Utility/Installation/TesselFrameworkUtil.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/SoundRecorder.h"
#include "tests/Support/SoundServer.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <filesystem>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

namespace {

constexpr int32_t kVendor = 0x047F, kProduct = 0xC056;
constexpr char kHeadset[] = "module-null-sink norewinds=1 sink_name=headset "
                            "sink_properties=\"device.vendor.id=047f device.product.id=c056\"";

/// The events as "begin 0 1; completed 2 1": status and count.
struct Events : CMAudioPlayerManagerEvents {
    bool OnPlayBegin(const CMAudioPlayerManagerEventArgs& args) override { return add("begin", args); }
    bool OnPlayCompleted(const CMAudioPlayerManagerEventArgs& args) override {
        return add("; completed", args);
    }

    bool add(const std::string& event, const CMAudioPlayerManagerEventArgs& args) {
        const std::lock_guard lock(mutex);
        text += event + " " + std::to_string(args.status) + " " + std::to_string(args.playCount);
        player = args.player;
        changed.notify_all();
        return false;
    }
    std::string waitForEnd() {
        std::unique_lock lock(mutex);
        changed.wait_for(lock, kWaitLimit, [this] { return text.find("completed") != std::string::npos; });
        return std::exchange(text, "");
    }

    std::mutex mutex;
    std::condition_variable changed;
    std::string text;
    std::atomic<ICMAudioPlayerManager_Player*> player = nullptr;
};

class AudioPlayerManagerTest : public ::testing::Test {
protected:
    AudioPlayerManagerTest() {
        const std::filesystem::path resources = m_home.path() / "Corvex Atrium/Contents/Resources";
        std::filesystem::create_directories(resources);
        writeTone(resources / "ring.wav", 0.1);
    }
    ~AudioPlayerManagerTest() override { m_player.unsubscribe(&m_events); }

    std::string play(const std::wstring& file, int32_t vendor, int32_t count) {
        m_player.Play(file, vendor, kProduct, count);
        return m_events.waitForEnd();
    }

    const TemporaryHome m_home;
    const Corvex::InstalledProgram m_program{m_home.path() / "Corvex Atrium"};
    const SoundServer m_server{{}};
    const LogCapture m_log;
    Events m_events;
    CMAudioPlayerManager m_player;
};

TEST_F(AudioPlayerManagerTest, RingsOnEveryOtherOutput) {
    const Platform::FasterClock fast(4);
    SoundServer::load("module-null-sink norewinds=1 sink_name=left");
    SoundServer::load(kHeadset);
    SoundServer::load("module-null-sink norewinds=1 sink_name=right");
    const SoundRecorder recorder({"left", "headset", "right"});
    m_player.Play(kVendor, kProduct);
    EXPECT_EQ(recorder.waitFor("left right left"), "left right left");
    m_player.Stop();
    m_player.Play(kVendor, kProduct);
    const std::string oneRing = "left right left left right left right left";
    EXPECT_EQ(recorder.waitFor(oneRing), oneRing);
    m_player.Stop();
    std::this_thread::sleep_for(std::chrono::seconds(1));
    EXPECT_EQ(recorder.heard(), oneRing);
}

TEST_F(AudioPlayerManagerTest, RingsSixteenTimes) {
    const Platform::FasterClock fast(10);
    SoundServer::load("module-null-sink norewinds=1 sink_name=1");
    const SoundRecorder recorder({"1"});
    m_player.Play(kVendor, kProduct);
    const std::string ring = "1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1";
    EXPECT_EQ(recorder.waitFor(ring), ring);
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    EXPECT_EQ(recorder.heard(), ring);
}

TEST_F(AudioPlayerManagerTest, PlaysAFileOnTheHeadset) {
    const Platform::FasterClock fast(10);
    m_player.subscribe(&m_events);
    const std::wstring tone = writeTone(m_home.path() / "tone.wav", 0.1);
    EXPECT_EQ(play(tone, kVendor, 1), "begin 0 1; completed 0 0") << "no output at all";
    SoundServer::load("module-null-sink norewinds=1 sink_name=speakers");
    SoundServer::load(kHeadset);
    const SoundRecorder recorder({"speakers", "headset"});

    EXPECT_EQ(play(tone, kVendor, 1), "begin 0 1; completed 2 1");
    EXPECT_EQ(play(tone, kVendor, 0), "begin 0 1; completed 2 0");
    EXPECT_EQ(play(tone, 0, 1), "begin 0 1; completed -1 0") << "an unknown id is nobody's";
    EXPECT_EQ(m_log.count("Error in playing audio to device  Error code -1"), 1);
    EXPECT_EQ(play(L"/nowhere.wav", kVendor, 2), "begin 0 1; completed -1 0");
    EXPECT_EQ(recorder.heard(), "headset");

    m_player.ForceStop(m_events.player); // it is gone
    m_player.ForceStop(nullptr);
    m_player.Play(writeTone(m_home.path() / "long.wav", 60), kVendor, kProduct, 3);
    EXPECT_EQ(recorder.waitFor("headset headset"), "headset headset");
    m_player.ForceStop(m_events.player);
    EXPECT_EQ(m_events.waitForEnd(), "begin 0 1; completed 1 1");
}

} // namespace
