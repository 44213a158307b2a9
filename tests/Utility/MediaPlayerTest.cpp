// labels: threads
#include "Utility/Media/CvxITunesAPI.h"

#include "Portico/Clock.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/SessionBus.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <systemd/sd-bus.h>

#include <atomic>
#include <chrono>
#include <string>
#include <thread>

namespace {

/// A media player on the desktop.
class FakePlayer {
public:
    FakePlayer(const std::string& name, const std::string& status)
        : m_name("org.mpris.MediaPlayer2." + name), m_status(status) {
        sd_bus_open_user(&m_bus);
        static const sd_bus_vtable kTable[] = {
            SD_BUS_VTABLE_START(0),
            SD_BUS_METHOD("Play", "", "", &FakePlayer::play, 0),
            SD_BUS_METHOD("Pause", "", "", &FakePlayer::pause, 0),
            SD_BUS_PROPERTY("PlaybackStatus", "s", &FakePlayer::getStatus, 0, 0),
            SD_BUS_WRITABLE_PROPERTY("Volume", "d", nullptr, nullptr, offsetof(FakePlayer, m_volume), 0),
            SD_BUS_VTABLE_END,
        };
        sd_bus_add_object_vtable(m_bus, nullptr, "/org/mpris/MediaPlayer2", "org.mpris.MediaPlayer2.Player",
                                 kTable, this);
        EXPECT_GE(sd_bus_request_name(m_bus, m_name.c_str(), 0), 0);
        m_thread = std::thread([this] {
            while (!m_isEnding)
                if (sd_bus_process(m_bus, nullptr) == 0) sd_bus_wait(m_bus, 10'000);
        });
    }
    ~FakePlayer() {
        m_isEnding = true;
        m_thread.join();
        sd_bus_flush_close_unref(m_bus);
    }
    FakePlayer(const FakePlayer&) = delete;
    FakePlayer& operator=(const FakePlayer&) = delete;

    /// Waits until the volume is this one.
    bool reaches(double expected) const {
        double volume = -1;
        sd_bus* bus = nullptr;
        sd_bus_open_user(&bus);
        const bool isReached = eventually([&] {
            sd_bus_get_property_trivial(bus, m_name.c_str(), "/org/mpris/MediaPlayer2",
                                        "org.mpris.MediaPlayer2.Player", "Volume", nullptr, 'd', &volume);
            return volume == expected;
        });
        sd_bus_flush_close_unref(bus);
        return isReached;
    }

private:
    static int answer(sd_bus_message* call, void* player, const char* status) {
        static_cast<FakePlayer*>(player)->m_status = status;
        return sd_bus_reply_method_return(call, "");
    }
    static int play(sd_bus_message* call, void* player, sd_bus_error*) {
        return answer(call, player, "Playing");
    }
    static int pause(sd_bus_message* call, void* player, sd_bus_error*) {
        return answer(call, player, "Paused");
    }
    static int getStatus(sd_bus*, const char*, const char*, const char*, sd_bus_message* reply, void* player,
                         sd_bus_error*) {
        return sd_bus_message_append(reply, "s", static_cast<FakePlayer*>(player)->m_status.c_str());
    }

    const std::string m_name;
    std::string m_status;
    [[maybe_unused]] double m_volume = 0.6; ///< sd-bus reads and writes it by its offset.
    sd_bus* m_bus = nullptr;
    std::atomic<bool> m_isEnding = false;
    std::thread m_thread;
};

TEST(MediaPlayer, IsControlledOverTheSessionBus) {
    const TemporaryHome home;
    const SessionBus bus(home.path() / "bus");
    const LogCapture log;
    const auto api = CvxITunesAPI::sharedInstance();
    EXPECT_EQ(CvxITunesAPI::sharedInstance(), api);
    EXPECT_EQ(api->getState(), 3) << "no player";

    const FakePlayer idle("idle", "Stopped");
    EXPECT_EQ(api->getState(), 2);
    const FakePlayer busy("zz", "Playing");
    EXPECT_EQ(api->getState(), 1);
    api->pause();
    EXPECT_EQ(api->getState(), 3);
    api->play();
    EXPECT_EQ(api->getState(), 1);
    EXPECT_EQ(log.count("CvxITunesAPI: iTunes state = 1"), 2);
}

TEST(MediaPlayer, IsMutedLater) {
    const TemporaryHome home;
    const SessionBus bus(home.path() / "bus");
    const LogCapture log;
    const Platform::FasterClock fast(10);
    const FakePlayer player("one", "Playing");

    const Platform::TimePoint begin = Platform::now();
    CvxITunesAPI::sharedInstance()->mute();
    CvxITunesAPI::releaseSharedInstance();
    CvxITunesAPI::releaseSharedInstance();
    EXPECT_TRUE(player.reaches(0));
    EXPECT_GE(Platform::now() - begin, std::chrono::seconds(2));
    CvxITunesAPI::sharedInstance()->mute(); // muted twice, it still knows the volume
    CvxITunesAPI::sharedInstance()->unmute();
    EXPECT_TRUE(player.reaches(0.6));
    CvxITunesAPI::releaseSharedInstance();
    EXPECT_EQ(log.count("CvxITunesAPI: doMute"), 2);
}

} // namespace
