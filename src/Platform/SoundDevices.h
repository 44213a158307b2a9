#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <vector>

namespace Platform {

/// An output or input of the sound server (PulseAudio or PipeWire).
struct SoundDevice {
    /// No device has the id 0.
    uint32_t id = 0;
    /// The server's own name for it.
    std::string name;
    /// The name that the user sees.
    std::string description;
    /// The product's name, its maker and its ids. Each is empty or 0 when the server does not report it.
    std::string product;
    std::string maker;
    uint32_t vendorId = 0, productId = 0;
    /// The name that a USB device gives itself. `product` may be another one, from the system's hardware
    /// database.
    std::string ownName;
    /// How it is connected, such as "usb", and where. The output and input of one device have the same path.
    std::string bus, busPath;
    bool isBuiltIn = false;
    bool isDefault = false;
    /// An input that only hears what an output plays.
    bool isMonitor = false;
};

enum class SoundDirection { Output, Input };

bool hasSoundServer();

/// Returns all devices of one direction, in the server's order. The list is empty, and a warning is logged,
/// when no server answers.
std::vector<SoundDevice> soundDevices(SoundDirection direction);

/// Returns nothing when there is no default device.
std::optional<SoundDevice> defaultSoundDevice(SoundDirection direction);

/// `level` is that of the loudest channel: 0 is silence, 1 the full volume.
struct SoundVolume {
    float level = 0;
    bool isMuted = false;
};

/// Returns nothing when the device is gone or no server answers.
std::optional<SoundVolume> soundVolume(SoundDirection direction, uint32_t id);
/// Sets all channels to `level`, and mutes the device exactly when that is 0. Returns false when the level
/// was refused.
bool setSoundLevel(SoundDirection direction, uint32_t id, float level);
/// Converts decibels to a level; 0 dB gives the level 1.
float soundLevelFromDecibels(double decibels);

/// Calls `changed`, on a thread of its own, after outputs or inputs have left the sound server or, if asked
/// for, joined it, and once when the server itself ends. Never destroy it from inside that call, nor under a
/// lock that the call takes.
class SoundWatch {
public:
    enum Changes { Removals, ArrivalsAndRemovals };

    explicit SoundWatch(std::function<void()> changed, Changes changes = Removals);
    ~SoundWatch();
    SoundWatch(const SoundWatch&) = delete;
    SoundWatch& operator=(const SoundWatch&) = delete;

    /// Returns false when no server answered at the start, in which case the callback never runs, and after
    /// the server has ended.
    bool isWatching() const { return m_isWatching; }

private:
    void run();

    const std::function<void()> m_changed;
    const Changes m_changes;
    const std::unique_ptr<class PulseSession> m_session;
    std::atomic<bool> m_isEnding = false;
    std::atomic<bool> m_isWatching = false;
    bool m_hasChanges = false; ///< only on the thread
    std::thread m_thread;
};

} // namespace Platform
