#pragma once

#include "Platform/PulseSession.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

/// Writes a wave file with a tone.
std::wstring writeTone(const std::string& path, double seconds);

/// Test helper: listens at outputs of the sound server and notes which one begins to sound. Null sinks are
/// two seconds late unless they are loaded with "norewinds=1".
class SoundRecorder {
public:
    explicit SoundRecorder(const std::vector<std::string>& outputs);
    ~SoundRecorder();
    SoundRecorder(const SoundRecorder&) = delete;
    SoundRecorder& operator=(const SoundRecorder&) = delete;

    /// The outputs in the order in which they began to sound, such as "first second first".
    std::string heard() const;
    /// The same once something that long has been heard, or when `eventually` gives up.
    std::string waitFor(const std::string& expected) const;
    /// Whether any of them sounds now.
    bool isSounding() const;

private:
    struct Ear;

    void note(const std::string& output);

    Platform::PulseSession m_session;
    std::vector<std::unique_ptr<Ear>> m_ears;
    mutable std::mutex m_mutex;
    std::string m_heard;
    std::atomic<bool> m_isEnding = false;
    std::thread m_thread;
};
