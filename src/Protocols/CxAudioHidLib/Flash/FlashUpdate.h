#pragma once

#include "Protocols/CxAudioHidLib/Flash/SpiFlash.h"

#include <functional>

/// The two ways in which new firmware gets into a flash chip.
namespace CxAudio {

/// Receives the number of bytes done so far, and returns whether to go on.
using UpdateProgress = std::function<bool(uint32_t bytesDone)>;

/// Whether the file's own name marks it as one that the chip's firmware takes in by itself.
bool isHidFile(const char* path);

/// Hands a ".hid" file to the firmware. The last bytes that make no whole word are not sent.
Status updateFromHidFile(CommandChannel& channel, const char* path, const UpdateProgress& progress);

/// Writes an image, verifies it, or both, as `GenerateUpgradeInfo` plans it. In a run that only verifies, the
/// blocks that differ are no failure: the feedback counts them as its failed bytes. Whatever the outcome, the
/// flash is closed afterwards, and protected after a run that writes.
Status updateFromImage(ICxAudioHidDev& chip, SpiFlash& flash, uint32_t options, const char* path,
                       void* feedback, const UpdateProgress& progress);

} // namespace CxAudio
