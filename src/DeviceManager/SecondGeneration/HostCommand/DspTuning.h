#pragma once

#include "Api/Devices/DMResult.h"

#include <cstdint>
#include <string>

class IWQCommands;

/// The small protocol of a device's signal processor, which travels inside one WQ command. Every request and
/// reply begins with a 16-bit id, and all numbers are little-endian.
namespace DspTuning {

struct FileVersion {
    std::wstring text; ///< the version of each tuning file, such as "3.12.0"
    bool isComplete = true;
};

/// Asks the device, with two exchanges to count the files and one for each file. A file that does not answer
/// is left out, and three of them in a row end the reading. Returns DM_RESULT_FAIL when no file has answered.
DMResult getTuningFileVersion(IWQCommands& device, FileVersion& version);

/// Whether the request may change the tuning files.
bool changesFiles(const uint8_t* request, uint32_t length);

} // namespace DspTuning
