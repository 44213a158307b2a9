#include "Utility/Media/CvxITunesAPI.h"

#include "Base/Trace.h"
#include "Platform/MediaPlayer.h"
#include "Portico/Clock.h"

#include <chrono>
#include <memory>

namespace {

constexpr std::chrono::seconds kMuteDelay{2};

std::shared_ptr<CvxITunesAPI> instance;

} // namespace

std::shared_ptr<CvxITunesAPI> CvxITunesAPI::sharedInstance() {
    if (!instance) instance = std::make_shared<CvxITunesAPI>();
    return instance;
}

void CvxITunesAPI::releaseSharedInstance() {
    instance = nullptr;
}

void CvxITunesAPI::play() {
    LOG_DEBUG("CvxITunesAPI: play");
    Platform::startMediaPlayer();
}

void CvxITunesAPI::pause() {
    LOG_DEBUG("CvxITunesAPI: pause");
    Platform::pauseMediaPlayer();
}

void CvxITunesAPI::mute() {
    LOG_DEBUG("CvxITunesAPI: mute");
    runLater(&CvxITunesAPI::doMute);
}

void CvxITunesAPI::unmute() {
    LOG_DEBUG("CvxITunesAPI: unmute");
    runLater(&CvxITunesAPI::doUnmute);
}

void CvxITunesAPI::doMute() {
    LOG_DEBUG("CvxITunesAPI: doMute");
    if (!Platform::muteMediaPlayer()) LOG_DEBUG("CvxITunesAPI: doMute: failed");
}

void CvxITunesAPI::doUnmute() {
    LOG_DEBUG("CvxITunesAPI: doUnmute");
    if (!Platform::unmuteMediaPlayer()) LOG_DEBUG("CvxITunesAPI: doUnmute: failed");
}

int32_t CvxITunesAPI::getState() {
    LOG_DEBUG("CvxITunesAPI: getState");
    const Platform::MediaPlayerState player = Platform::mediaPlayerState();
    const int32_t state = player == Platform::MediaPlayerState::Playing   ? 1
                          : player == Platform::MediaPlayerState::Stopped ? 2
                                                                          : 3;
    LOG_DEBUG("CvxITunesAPI: iTunes state = %d", state);
    return state;
}

void CvxITunesAPI::runLater(void (CvxITunesAPI::*operation)()) {
    const Platform::TimePoint due = Platform::now() + kMuteDelay;
    const auto run = [self = shared_from_this(), operation, due] {
        Platform::sleepFor(due - Platform::now());
        (self.get()->*operation)();
    };
    CvxRLThread::asyncRunBlock(run, *m_thread.getRunLoop());
}
