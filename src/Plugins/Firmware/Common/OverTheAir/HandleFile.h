#pragma once

#include "Api/Devices/DMResult.h"

#include <cstdint>
#include <string>

/// "handle.json" tells the next run that a transfer was cut off, and which file the headset may still hold
/// open. Each headset that tells a serial number has a file of its own, such as "handle-1234.json". While
/// there is none, "handle.json" counts for it too. All operations return DM_RESULT_FAIL when they fail.
namespace HandleFile {

DMResult GetMarkerFileLocation(const std::wstring& serialNumber, std::string& path);
/// A failure is only logged: the transfer can go on without the file.
void SaveHandle(const std::wstring& serialNumber, uint32_t fileHandle, uint32_t crc);
/// Fails when there is no file or a member is not a 32-bit number. A missing member reads as 0.
DMResult RestoreHandle(const std::wstring& serialNumber, uint32_t& fileHandle, uint32_t& crc);
/// Fails also when there is no file.
DMResult RemoveHandle(const std::wstring& serialNumber);

} // namespace HandleFile
