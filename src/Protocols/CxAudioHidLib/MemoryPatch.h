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

/// The work of `ICxAudioHidDev::MemoryPatch`. What was written before a failure stays written. A run that
/// writes fails on a difference; one that only verifies lists the differences in its feedback.
Status runMemoryPatch(const PatchTarget& target, uint32_t options, const SRecordSource& source,
                      void* feedback);

/// OtpAlreadyProgrammed when the data would change a programmed byte, other than by voiding an older patch.
/// It judges pieces of up to 4 bytes only.
Status OTPVerifyPatchData(ICxAudioHidDev& device, uint32_t address, std::span<const uint8_t> data);

} // namespace CxAudio
