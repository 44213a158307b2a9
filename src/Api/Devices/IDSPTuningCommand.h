#pragma once

#include "Api/Devices/DMResult.h"

#include <cstdint>

/// Tuning of a second-generation device's signal processor. Reach it by a `dynamic_cast` from `IHostCommand`,
/// whose thread rules apply here too.
class IDSPTuningCommand {
public:
    /// Sends the request and waits for the answer that begins with the same two bytes. `answerLength` is the
    /// room in `answer` on entry, and the number of bytes received on return. Returns DM_RESULT_FAIL for a
    /// request of less than two bytes and when no answer comes in time, and DM_RESULT_BUFFER_TOO_SMALL when
    /// the answer does not fit.
    virtual DMResult setDspTuningCommand(const uint8_t* request, uint32_t requestLength, uint8_t* answer,
                                         uint32_t& answerLength, uint32_t timeoutMs) = 0;
    /// Returns DM_RESULT_NOT_SUPPORTED when the device has no such lock.
    virtual DMResult setDFULock(bool lock) = 0;

protected:
    virtual ~IDSPTuningCommand() = default;
};
