#pragma once

#include <atomic>
#include <memory>
#include <string>

namespace Platform {

/// Plays an audio file on the output that the sound server knows by this name, and returns when it has been
/// heard or, within a quarter of a second, when another thread clears `isPlaying`. Returns false when the
/// file cannot be read, or when the output is missing, goes away or takes no sound for some seconds.
bool playSound(const std::string& file, const std::string& output, const std::atomic<bool>& isPlaying);

/// An audio file that plays on the default output, over and over without a gap. Use it from one thread at a
/// time.
class SoundLoop {
public:
    /// Throws std::runtime_error when the file cannot be read or holds no sound.
    explicit SoundLoop(const std::string& file);
    ~SoundLoop();
    SoundLoop(const SoundLoop&) = delete;
    SoundLoop& operator=(const SoundLoop&) = delete;

    /// Goes on from where it stopped. Returns false when the sound server is missing or has no output.
    bool play();
    /// Falls silent at once and keeps the position.
    void stop();
    /// Returns false after `stop`, and also after the sound server has ended or stalled.
    bool isPlaying() const { return m_isPlaying; }

    /// A factor on the samples, from 0 to 1.
    float volume() const { return m_volume; }
    void setVolume(float volume) { m_volume = volume; }

private:
    struct Sound;
    struct Output;

    void feed(Output& output);

    const std::unique_ptr<Sound> m_sound;
    std::unique_ptr<Output> m_output; ///< from `play` to `stop`
    std::atomic<bool> m_isPlaying = false;
    std::atomic<float> m_volume = 1;
};

} // namespace Platform
