#pragma once

#include "Platform/SoundPlayback.h"

#include <condition_variable>
#include <mutex>
#include <optional>
#include <string>

namespace Meadowsong {

/// Plays one file in a loop on the default output. A fade blocks the caller for 2.5 seconds. Only one thread
/// may use it, except that any thread may call `endFades`.
class AudioPlayer {
public:
    /// After a failure, which is logged, there is nothing to play.
    void setPlaybackFile(const std::string& path);
    /// Starts and fades in. Returns whether it plays.
    bool Play();
    /// `Pause` fades out and stops, `Stop` stops at once. Both keep the position.
    void Pause();
    void Stop();
    /// Ends the running fade, and all later ones, at once.
    void endFades();

private:
    void gradualVolumeChange(float step);

    std::optional<Platform::SoundLoop> m_sound;
    std::mutex m_mutex; ///< guards the flag
    std::condition_variable m_fadesEnded;
    bool m_areFadesEnded = false;
};

} // namespace Meadowsong
