#pragma once

#include <atomic>
#include <string>

namespace Platform {

/// Plays an audio file on the output that the sound server knows by this name, and returns when it has been
/// heard or, within a quarter of a second, when another thread clears `isPlaying`. False when the file cannot
/// be read, or when the output is missing, goes away or takes no sound for some seconds.
bool playSound(const std::string& file, const std::string& output, const std::atomic<bool>& isPlaying);

} // namespace Platform
