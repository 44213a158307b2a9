#include "Platform/MediaPlayer.h"

#include <cstring>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <systemd/sd-bus.h>

namespace Platform {
namespace {

constexpr char kPlayers[] = "org.mpris.MediaPlayer2.";
constexpr char kObject[] = "/org/mpris/MediaPlayer2";
constexpr char kInterface[] = "org.mpris.MediaPlayer2.Player";
constexpr uint64_t kLongestAnswer = 3'000'000;

/// The player, found anew for each request.
class Player {
public:
    Player() {
        if (sd_bus_open_user(&m_bus) < 0) return;
        sd_bus_set_method_call_timeout(m_bus, kLongestAnswer);
        char** names = nullptr;
        if (sd_bus_list_names(m_bus, &names, nullptr) < 0) return;
        for (char** name = names; *name; ++name) {
            if (std::string_view(*name).starts_with(kPlayers)) consider(*name);
            free(*name);
        }
        free(names);
    }
    ~Player() { sd_bus_flush_close_unref(m_bus); }
    Player(const Player&) = delete;
    Player& operator=(const Player&) = delete;

    MediaPlayerState state() const { return m_state; }
    const std::string& name() const { return m_name; }

    bool call(const char* method) {
        return !m_name.empty() && sd_bus_call_method(m_bus, m_name.c_str(), kObject, kInterface, method,
                                                     nullptr, nullptr, "") >= 0;
    }
    /// Returns a negative number when the player does not report its volume.
    double volume() {
        double volume = -1;
        if (!m_name.empty())
            sd_bus_get_property_trivial(m_bus, m_name.c_str(), kObject, kInterface, "Volume", nullptr, 'd',
                                        &volume);
        return volume;
    }
    bool setVolume(const std::string& name, double volume) {
        return sd_bus_set_property(m_bus, name.c_str(), kObject, kInterface, "Volume", nullptr, "d",
                                   volume) >= 0;
    }

private:
    void consider(const char* name) {
        char* status = nullptr;
        if (sd_bus_get_property_string(m_bus, name, kObject, kInterface, "PlaybackStatus", nullptr, &status) <
            0)
            return;
        const MediaPlayerState state = std::strcmp(status, "Playing") == 0   ? MediaPlayerState::Playing
                                       : std::strcmp(status, "Stopped") == 0 ? MediaPlayerState::Stopped
                                                                             : MediaPlayerState::Other;
        free(status);
        if (state <= m_state) return;
        m_name = name;
        m_state = state;
    }

    sd_bus* m_bus = nullptr;
    std::string m_name;
    MediaPlayerState m_state = MediaPlayerState::None;
};

/// The volumes that the muted players had. Their interface has no mute, so muting sets the volume to 0.
std::map<std::string, double> mutedVolumes;
std::mutex mutedVolumesMutex;

} // namespace

MediaPlayerState mediaPlayerState() {
    return Player().state();
}

bool startMediaPlayer() {
    return Player().call("Play");
}

bool pauseMediaPlayer() {
    return Player().call("Pause");
}

bool muteMediaPlayer() {
    Player player;
    const double volume = player.volume();
    if (volume < 0 || !player.setVolume(player.name(), 0)) return false;
    const std::lock_guard lock(mutedVolumesMutex);
    if (volume > 0) mutedVolumes[player.name()] = volume;
    return true;
}

bool unmuteMediaPlayer() {
    Player player;
    std::map<std::string, double> volumes;
    {
        const std::lock_guard lock(mutedVolumesMutex);
        volumes.swap(mutedVolumes);
    }
    for (const auto& [name, volume] : volumes)
        player.setVolume(name, volume);
    return !player.name().empty();
}

} // namespace Platform
