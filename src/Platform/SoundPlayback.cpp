#include "Platform/SoundPlayback.h"

#include "Base/SerialQueue.h"
#include "Base/Trace.h"
#include "Platform/PulseSession.h"

#include <sndfile.hh>

#include <algorithm>
#include <chrono>
#include <functional>
#include <stdexcept>
#include <thread>
#include <utility>
#include <vector>

namespace Platform {
namespace {

constexpr std::chrono::milliseconds kStopCheck{250};
constexpr int kStopChecksUntilStalled = 20;

/// A stream of 32-bit samples to one output.
class OutputStream {
public:
    OutputStream(PulseSession& session, const char* name, const pa_sample_spec& format,
                 const std::atomic<bool>& isPlaying)
        : m_session(session), m_isPlaying(isPlaying),
          m_stream(pa_stream_new(session.context(), name, &format, nullptr)) {}
    ~OutputStream() {
        if (!m_stream) return;
        pa_stream_disconnect(m_stream);
        pa_stream_unref(m_stream);
    }
    OutputStream(const OutputStream&) = delete;
    OutputStream& operator=(const OutputStream&) = delete;

    /// Without a name it takes the default output.
    bool connect(const std::string& output, uint32_t bufferSize) {
        const pa_buffer_attr buffer{.maxlength = UINT32_MAX,
                                    .tlength = bufferSize,
                                    .prebuf = UINT32_MAX,
                                    .minreq = UINT32_MAX,
                                    .fragsize = UINT32_MAX};
        // A sound for one output must not move on to another, such as the headset, when its own goes away.
        const char* const name = output.empty() ? nullptr : output.c_str();
        const auto flags =
            static_cast<pa_stream_flags_t>(PA_STREAM_ADJUST_LATENCY | (name ? PA_STREAM_DONT_MOVE : 0));
        return m_stream &&
               pa_stream_connect_playback(m_stream, name, &buffer, flags, nullptr, nullptr) >= 0 &&
               waitUntil([this] { return pa_stream_get_state(m_stream) == PA_STREAM_READY; });
    }
    /// Returns how many bytes the output takes now, or 0 when it takes none any more.
    size_t waitForSpace() {
        waitUntil([this] { return pa_stream_writable_size(m_stream) > 0; });
        const size_t space = pa_stream_writable_size(m_stream);
        return space == static_cast<size_t>(-1) ? 0 : space;
    }
    bool write(const std::vector<float>& samples) {
        return pa_stream_write(m_stream, samples.data(), samples.size() * sizeof(float), nullptr, 0,
                               PA_SEEK_RELATIVE) >= 0;
    }
    /// Waits until all has been heard.
    bool drain() {
        bool isHeard = false;
        pa_operation* const draining = pa_stream_drain(
            m_stream, [](pa_stream*, int success, void* context) { *static_cast<bool*>(context) = success; },
            &isHeard);
        if (!draining) return false;
        waitUntil([&] { return pa_operation_get_state(draining) != PA_OPERATION_RUNNING; });
        pa_operation_cancel(draining);
        pa_operation_unref(draining);
        return isHeard;
    }

private:
    /// Waits until `hasCome` is true. Returns false when the playback was stopped, or the output is gone or
    /// has stalled.
    bool waitUntil(const std::function<bool()>& hasCome) {
        const auto isOver = [&] {
            return !m_isPlaying || !PA_STREAM_IS_GOOD(pa_stream_get_state(m_stream)) || hasCome();
        };
        for (int i = 0; i < kStopChecksUntilStalled && !isOver(); ++i)
            m_session.runUntil(isOver, kStopCheck);
        return m_isPlaying && PA_STREAM_IS_GOOD(pa_stream_get_state(m_stream)) && hasCome();
    }

    PulseSession& m_session;
    const std::atomic<bool>& m_isPlaying;
    pa_stream* const m_stream;
};

/// Half a second of sound, within limits for formats out of the ordinary.
uint32_t bufferSizeFor(const pa_sample_spec& format) {
    constexpr size_t kSmallest = 0x4000, kLargest = 0x50000;
    return static_cast<uint32_t>(std::clamp(pa_bytes_per_second(&format) / 2, kSmallest, kLargest));
}

pa_sample_spec formatOf(const SndfileHandle& sound) {
    return {.format = PA_SAMPLE_FLOAT32NE,
            .rate = static_cast<uint32_t>(sound.samplerate()),
            .channels = static_cast<uint8_t>(sound.channels())};
}

/// Waits until the output takes samples, and reads as many as it takes: none at the end of the file. Returns
/// false when the output takes none any more.
bool readNext(SndfileHandle& sound, OutputStream& stream, std::vector<float>& samples) {
    const auto channels = static_cast<size_t>(sound.channels());
    samples.resize(stream.waitForSpace() / (channels * sizeof(float)) * channels);
    if (samples.empty()) return false;
    const sf_count_t read = sound.read(samples.data(), static_cast<sf_count_t>(samples.size()));
    samples.resize(static_cast<size_t>(std::max<sf_count_t>(read, 0)));
    return true;
}

bool play(SndfileHandle& sound, OutputStream& stream) {
    for (std::vector<float> samples; readNext(sound, stream, samples);) {
        if (samples.empty()) return stream.drain();
        if (!stream.write(samples)) return false;
    }
    return false;
}

} // namespace

bool playSound(const std::string& file, const std::string& output, const std::atomic<bool>& isPlaying) {
    FUNCLOG;
    SndfileHandle sound(file);
    const pa_sample_spec format = formatOf(sound);
    if (!sound || !pa_sample_spec_valid(&format)) {
        LOG_ERROR("%s: %s", file.c_str(), sound.strError());
        return false;
    }
    PulseSession session;
    if (!session.isConnected()) return false;
    OutputStream stream(session, "Ring", format, isPlaying);
    const bool isHeard =
        !output.empty() && stream.connect(output, bufferSizeFor(format)) && play(sound, stream);
    return isHeard || !isPlaying;
}

struct SoundLoop::Sound : SndfileHandle {
    using SndfileHandle::SndfileHandle;
};

struct SoundLoop::Output {
    Output(const pa_sample_spec& format, const std::atomic<bool>& isPlaying)
        : stream(session, "Soundscape", format, isPlaying) {}

    PulseSession session;
    OutputStream stream;
    std::thread feeder;
};

SoundLoop::SoundLoop(const std::string& file) : m_sound(std::make_unique<Sound>(file)) {
    if (m_sound->error() != SF_ERR_NO_ERROR) throw std::runtime_error(m_sound->strError());
    const pa_sample_spec format = formatOf(*m_sound);
    if (m_sound->frames() <= 0 || !pa_sample_spec_valid(&format))
        throw std::runtime_error("The file holds no sound that can be played.");
}

SoundLoop::~SoundLoop() {
    stop();
}

bool SoundLoop::play() {
    constexpr pa_usec_t kBuffered = 200'000; // a change of the volume is heard this much later
    if (m_isPlaying) return true;
    stop();
    const pa_sample_spec format = formatOf(*m_sound);
    auto output = std::make_unique<Output>(format, m_isPlaying);
    m_isPlaying = true;
    if (!output->stream.connect({}, static_cast<uint32_t>(pa_usec_to_bytes(kBuffered, &format)))) {
        m_isPlaying = false;
        return false;
    }
    output->feeder = std::thread(&SoundLoop::feed, this, std::ref(*output));
    m_output = std::move(output);
    return true;
}

void SoundLoop::stop() {
    m_isPlaying = false;
    if (!m_output) return;
    m_output->session.wake();
    m_output->feeder.join();
    m_output.reset();
}

void SoundLoop::feed(Output& output) {
    setThreadName("SoundLoop");
    bool isRewound = false;
    for (std::vector<float> samples; m_isPlaying && readNext(*m_sound, output.stream, samples);) {
        if (samples.empty()) {
            if (std::exchange(isRewound, true) || m_sound->seek(0, SEEK_SET) < 0) break;
            continue;
        }
        isRewound = false;
        const float volume = m_volume;
        for (float& sample : samples)
            sample *= volume;
        if (!output.stream.write(samples)) break;
    }
    m_isPlaying = false;
}

} // namespace Platform
