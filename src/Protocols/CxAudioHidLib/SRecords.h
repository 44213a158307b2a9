#pragma once

#include "Protocols/CxAudioHidLib/Types.h"

#include <functional>
#include <span>
#include <string>
#include <vector>

namespace CxAudio {

/// S-records come from a file or, without a path, from lines in memory.
struct SRecordSource {
    const char* path = nullptr;
    const char* const* lines = nullptr;
    uint32_t lineCount = 0;

    bool isValid() const { return lines ? lineCount != 0 : path != nullptr; }
};

/// An S3 record, which may have no data, or an S7 end record.
struct SRecord {
    bool isEnd = false;
    uint32_t address = 0;
    std::vector<uint8_t> data;
};

struct SRecordDialect {
    std::string name; ///< begins the log lines
    bool takesCrLf;   ///< otherwise a line ends with one character
};

/// Hands every record to `take` in order, and stops at the first failure of the reading or of `take`. A line
/// that is no S3 or S7 record, or has a wrong checksum, gives InvalidPatchFile.
Status readSRecords(const SRecordSource& source, const SRecordDialect& dialect,
                    const std::function<Status(const SRecord&)>& take);

/// Returns the line of an S3 record of 250 bytes at most, without a line end.
std::string formatSRecord(uint32_t address, std::span<const uint8_t> data);

#pragma pack(push, 4)
/// Bytes at consecutive addresses. The payload follows it, padded to 4 bytes, and then a sentinel.
struct MemoryChunk {
    MemoryChunk* Next;
    uint32_t Address;
    uint32_t PayloadSize;

    uint8_t* payload() { return reinterpret_cast<uint8_t*>(this + 1); }
};

struct ChunkImage {
    uint8_t* Buffer = nullptr; ///< begins with the first chunk; the caller frees it with `delete[]`
    uint8_t* Position = nullptr;
    uint32_t BufferSize = 0;
    uint32_t NextAddress = 0;
    uint32_t ChunkCount = 0;
    MemoryChunk* CurrentChunk = nullptr;
};
#pragma pack(pop)
static_assert(sizeof(ChunkImage) == 36);

/// Checks the records and, with PatchOption::kBuildChunks, joins them into chunks. More than 256 KiB of them
/// give InvalidPatchFile. A failure leaves `image` as it was.
Status HandleS37Records(uint32_t options, const SRecordSource& source, ChunkImage* image, uint32_t imageSize);

} // namespace CxAudio
