#include "Plugins/Services/Meadowsong/AudioPlayer.h"

#include "Base/Trace.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <stdexcept>
#include <string>

namespace Meadowsong {
namespace {

constexpr float kFirstVolume = 0.1F;
constexpr int kFadeSteps = 50;
constexpr float kFadeStep = 1.0F / kFadeSteps;
constexpr std::chrono::milliseconds kFadeStepTime{50};

} // namespace

void AudioPlayer::setPlaybackFile(const std::string& path) {
    FUNCLOG;
    try {
        m_sound.emplace(path).setVolume(kFirstVolume);
    } catch (const std::runtime_error& error) {
        LOG_ERROR("Faile dto initialized setPlaybackFile%s", error.what());
    }
}

bool AudioPlayer::Play() {
    FUNCLOG;
    if (!m_sound || !m_sound->play()) {
        LOG_ERROR("Failed to Play Audio");
        return false;
    }
    gradualVolumeChange(kFadeStep);
    return m_sound->isPlaying();
}

void AudioPlayer::Pause() {
    FUNCLOG;
    if (m_sound && m_sound->isPlaying()) gradualVolumeChange(-kFadeStep);
    Stop();
}

void AudioPlayer::Stop() {
    FUNCLOG;
    if (m_sound) m_sound->stop();
}

void AudioPlayer::endFades() {
    const std::lock_guard lock(m_mutex);
    m_areFadesEnded = true;
    m_fadesEnded.notify_all();
}

void AudioPlayer::gradualVolumeChange(float step) {
    std::unique_lock lock(m_mutex);
    for (int i = 0; i < kFadeSteps && !m_areFadesEnded; ++i) {
        m_sound->setVolume(std::clamp(m_sound->volume() + step, 0.0F, 1.0F));
        Platform::waitFor(m_fadesEnded, lock, kFadeStepTime, [this] { return m_areFadesEnded; });
    }
}

} // namespace Meadowsong
