#pragma once

/// The media player that runs on the user's desktop: the one that plays, otherwise the first. It is asked
/// over the session bus; a player that does not answer counts as none. All functions may be called from any
/// thread.
namespace Platform {

enum class MediaPlayerState { None, Stopped, Other, Playing };

MediaPlayerState mediaPlayerState();

/// These return false when there is no player, or when it refused.
bool startMediaPlayer();
bool pauseMediaPlayer();
bool muteMediaPlayer();
/// Gives the muted players the volume back that they had; one that was not muted here is left alone.
bool unmuteMediaPlayer();

} // namespace Platform
