#pragma once

#include "Protocols/CxAudioHidLib/ICxAudioHidDev.h"
#include "Protocols/CxAudioHidLib/PatchFile.h"

namespace CxAudio {

struct PatchTarget {
    ICxAudioHidDev& device;
    MemoryType memory;
    bool isOtpGuarded; ///< every write must pass `OTPVerifyPatchData`
    ProgressCallback callback;
    void* context;
};

/// Implements `ICxAudioHidDev::MemoryPatch`. What was written before a failure stays written. A run that
/// writes fails on a difference; one that only verifies lists the differences in its feedback.
Status runMemoryPatch(const PatchTarget& target, uint32_t options, const SRecordSource& source,
                      void* feedback);

/// Returns OtpAlreadyProgrammed when the data would change a programmed byte, other than by voiding an older
/// patch. Data of more than 4 bytes passes unchecked.
Status OTPVerifyPatchData(ICxAudioHidDev& device, uint32_t address, std::span<const uint8_t> data);

} // namespace CxAudio
