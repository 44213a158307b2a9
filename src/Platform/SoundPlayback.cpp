#include "Platform/SoundPlayback.h"

#include "Base/Trace.h"
#include "Platform/PulseSession.h"

#include <sndfile.hh>

namespace Platform {
namespace {

constexpr std::chrono::milliseconds kStopCheck{250};
constexpr int kStopChecksUntilStalled = 20;

/// A stream of 32-bit samples to one output.
class OutputStream {
public:
    OutputStream(PulseSession& session, const pa_sample_spec& format, const std::atomic<bool>& isPlaying)
        : m_session(session), m_isPlaying(isPlaying),
          m_stream(pa_stream_new(session.context(), "Ring", &format, nullptr)) {}
    ~OutputStream() {
        if (!m_stream) return;
        pa_stream_disconnect(m_stream);
        pa_stream_unref(m_stream);
    }
    OutputStream(const OutputStream&) = delete;
    OutputStream& operator=(const OutputStream&) = delete;

    bool connect(const std::string& output, uint32_t bufferSize) {
        const pa_buffer_attr buffer{.maxlength = UINT32_MAX,
                                    .tlength = bufferSize,
                                    .prebuf = UINT32_MAX,
                                    .minreq = UINT32_MAX,
                                    .fragsize = UINT32_MAX};
        // The sound must not move on to another output, such as the headset, when its own goes away.
        constexpr auto kFlags =
            static_cast<pa_stream_flags_t>(PA_STREAM_ADJUST_LATENCY | PA_STREAM_DONT_MOVE);
        return m_stream &&
               pa_stream_connect_playback(m_stream, output.c_str(), &buffer, kFlags, nullptr, nullptr) >= 0 &&
               waitUntil([this] { return pa_stream_get_state(m_stream) == PA_STREAM_READY; });
    }
    /// How many bytes the output takes now; 0 when it takes none any more.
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
    /// False when it did not come: the playback was stopped, the output is gone or stalled.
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

bool play(SndfileHandle& sound, OutputStream& stream) {
    const auto channels = static_cast<size_t>(sound.channels());
    std::vector<float> samples;
    for (;;) {
        samples.resize(stream.waitForSpace() / (channels * sizeof(float)) * channels);
        if (samples.empty()) return false;
        const sf_count_t read = sound.read(samples.data(), static_cast<sf_count_t>(samples.size()));
        if (read <= 0) return stream.drain();
        samples.resize(static_cast<size_t>(read));
        if (!stream.write(samples)) return false;
    }
}

} // namespace

bool playSound(const std::string& file, const std::string& output, const std::atomic<bool>& isPlaying) {
    FUNCLOG;
    SndfileHandle sound(file);
    const pa_sample_spec format{.format = PA_SAMPLE_FLOAT32NE,
                                .rate = static_cast<uint32_t>(sound.samplerate()),
                                .channels = static_cast<uint8_t>(sound.channels())};
    if (!sound || !pa_sample_spec_valid(&format)) {
        LOG_ERROR("%s: %s", file.c_str(), sound.strError());
        return false;
    }
    PulseSession session;
    if (!session.isConnected()) return false;
    OutputStream stream(session, format, isPlaying);
    const bool isHeard = stream.connect(output, bufferSizeFor(format)) && play(sound, stream);
    return isHeard || !isPlaying;
}

} // namespace Platform
