#pragma once

#include "Api/Devices/DMResult.h"

#include <cstdint>
#include <string>

/// "handle.json" tells the next run that a transfer was cut off, and which file the device may still hold
/// open. There is one for each user, with one record. All operations return DM_RESULT_FAIL when they fail.
namespace HandleFile {

DMResult GetMarkerFileLocation(std::string& path);
/// A failure is only logged: the transfer can go on without the file.
void SaveHandle(uint32_t fileHandle, uint32_t crc);
/// Fails when there is no file or a member is not a 32-bit number. A missing member reads as 0.
DMResult RestoreHandle(uint32_t& fileHandle, uint32_t& crc);
/// Fails also when there is no file.
DMResult RemoveHandle();

} // namespace HandleFile
