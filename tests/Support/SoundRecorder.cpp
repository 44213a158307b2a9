#include "tests/Support/SoundRecorder.h"

#include "Base/TypeConverter.h"
#include "tests/Support/Eventually.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <sndfile.hh>

constexpr pa_sample_spec kFormat{PA_SAMPLE_FLOAT32NE, 8000, 1};

struct SoundRecorder::Ear {
    Ear(SoundRecorder& owner, const std::string& name)
        : recorder(owner), output(name),
          stream(pa_stream_new(owner.m_session.context(), "Ear", &kFormat, nullptr)) {
        const pa_buffer_attr buffer{.maxlength = UINT32_MAX, .fragsize = 80 * sizeof(float)};
        pa_stream_set_read_callback(
            stream, [](pa_stream*, size_t, void* ear) { static_cast<Ear*>(ear)->listen(); }, this);
        pa_stream_connect_record(stream, (name + ".monitor").c_str(), &buffer, PA_STREAM_ADJUST_LATENCY);
        owner.m_session.runUntil([this] { return pa_stream_get_state(stream) == PA_STREAM_READY; },
                                 std::chrono::seconds(3));
    }
    ~Ear() {
        pa_stream_disconnect(stream);
        pa_stream_unref(stream);
    }
    Ear(const Ear&) = delete;
    Ear& operator=(const Ear&) = delete;

    void listen() {
        const void* data = nullptr;
        size_t size = 0;
        while (pa_stream_peek(stream, &data, &size) >= 0 && size > 0) {
            const auto* const samples = static_cast<const float*>(data);
            for (size_t i = 0; data && i < size / sizeof(float); ++i)
                hear(std::abs(samples[i]) > 0.01F);
            pa_stream_drop(stream);
        }
    }
    void hear(bool isLoud) {
        constexpr int kEndOfSound = 400; // 50 ms
        silence = isLoud ? 0 : silence + 1;
        if (isLoud && !isSounding) recorder.note(output);
        isSounding = isLoud || (isSounding && silence < kEndOfSound);
    }

    SoundRecorder& recorder;
    const std::string output;
    pa_stream* const stream;
    int silence = 0;
    std::atomic<bool> isSounding = false;
};

std::wstring writeTone(const std::string& path, double seconds) {
    constexpr int kRate = 8000;
    std::vector<float> samples(static_cast<size_t>(seconds * kRate));
    for (size_t i = 0; i < samples.size(); ++i)
        samples[i] = 0.5F * std::sin(static_cast<float>(i) * 0.5F);
    SndfileHandle file(path, SFM_WRITE, SF_FORMAT_WAV | SF_FORMAT_PCM_16, 1, kRate);
    file.write(samples.data(), static_cast<sf_count_t>(samples.size()));
    return wide(path);
}

SoundRecorder::SoundRecorder(const std::vector<std::string>& outputs) {
    for (const std::string& output : outputs)
        m_ears.push_back(std::make_unique<Ear>(*this, output));
    m_thread = std::thread([this] { m_session.runUntil([this] { return m_isEnding.load(); }); });
}

SoundRecorder::~SoundRecorder() {
    m_isEnding = true;
    m_session.wake();
    m_thread.join();
}

std::string SoundRecorder::heard() const {
    const std::lock_guard lock(m_mutex);
    return m_heard;
}

std::string SoundRecorder::waitFor(const std::string& expected) const {
    (void)eventually([&] { return heard().size() >= expected.size(); });
    return heard();
}

bool SoundRecorder::isSounding() const {
    return std::ranges::any_of(m_ears, [](const auto& ear) { return ear->isSounding.load(); });
}

void SoundRecorder::note(const std::string& output) {
    const std::lock_guard lock(m_mutex);
    m_heard += (m_heard.empty() ? "" : " ") + output;
}
