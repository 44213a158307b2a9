#pragma once

#include "Base/CvxRLThread.h"

#include <cstdint>
#include <memory>

/// Controls the media player on the user's desktop. The operations may be called from any thread, but
/// `sharedInstance` and `releaseSharedInstance` only from one thread at a time.
class CvxITunesAPI : public std::enable_shared_from_this<CvxITunesAPI> {
public:
    static std::shared_ptr<CvxITunesAPI> sharedInstance();
    /// The next `sharedInstance` makes a new one. A mute that is still to come keeps the old one alive.
    static void releaseSharedInstance();

    void play();
    void pause();
    /// `mute` and `unmute` take effect 2 seconds later, in the order of the calls.
    void mute();
    void unmute();
    /// Returns 1 while the player plays, 2 when it is stopped, and 3 in any other state or without a player.
    int32_t getState();

private:
    void doMute();
    void doUnmute();
    void runLater(void (CvxITunesAPI::*operation)());

    CvxRLThread m_thread{"MediaPlayer"};
};
