#pragma once

#include "Protocols/CxAudioHidLib/ICxAudioHidDev.h"

namespace CxAudio {

/// Implements `ICxAudioHidDev::EepromContentsOperation`. A save that fails leaves an older file as it was.
Status runEepromContentsOperation(ICxAudioHidDev& device, EepromContents operation, const char* path);

} // namespace CxAudio
