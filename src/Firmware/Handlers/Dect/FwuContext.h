#pragma once

#include <array>
#include <cstdint>
#include <fstream>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace Dect {

using Bytes = std::vector<uint8_t>;
using ByteView = std::span<const uint8_t>;

/// Year within the century, month, day, hour and minute, in BCD.
using LinkDate = std::array<uint8_t, 5>;
using ApiGuidType = std::array<uint8_t, 16>;

/// Reads the little-endian fields of a mail or a file. Bytes past the end read as zero.
struct Fields {
    uint32_t number(size_t at, size_t width) const;
    uint8_t u8(size_t at) const { return at < bytes.size() ? bytes[at] : 0; }
    uint16_t u16(size_t at) const { return static_cast<uint16_t>(number(at, 2)); }
    uint32_t u32(size_t at) const { return number(at, 4); }
    /// Returns the text at `at`, which ends at the first zero byte or after `longest` characters.
    std::string text(size_t at, size_t longest) const;

    template <typename Array>
    Array array(size_t at) const {
        Array copy;
        for (uint8_t& byte : copy)
            byte = u8(at++);
        return copy;
    }

    ByteView bytes;
};

struct TimestampType {
    uint16_t year = 0;
    uint8_t month = 0, day = 0, hour = 0, minute = 0;

    bool operator==(const TimestampType&) const = default;
};

TimestampType GetTimestamp(const LinkDate& date);

/// The devices' own CRC, which is none of the common ones.
uint16_t Crc16(ByteView data);
/// CRC-32/JAMCRC.
uint32_t Crc32x(ByteView data);

/// A range of a device's flash, and the firmware in it.
struct FwuAreaInfoType {
    uint32_t deviceId = 0;
    uint32_t start = 0;
    uint32_t size = 0;
    LinkDate linkDate = {};
    uint32_t blockCount = 0;
};

struct FwuHeader {
    FwuAreaInfoType low;
    FwuAreaInfoType high;
};

struct FwuFileBlockType {
    uint32_t address = 0;
    uint32_t length = 0;
    uint64_t fileOffset = 0;
};

/// What identifies a stream image.
struct FwsFileInfoType {
    ApiGuidType guid = {};
    uint32_t number = 0;
    std::string name;
    TimestampType timestamp;
};

/// One image file, a firmware image (".fwu") or a stream image (".fws"), while it is examined or served.
/// Lengths that the file states are checked before they are used. Only one thread may use it at a time.
class FwuContext {
public:
    struct Block {
        uint32_t address = 0;
        uint32_t position = 0; ///< how many bytes of the image come before it
        Bytes data;
    };

    /// Opens the file in place of the previous one. Returns false when it cannot be opened or has 4 GiB or
    /// more.
    bool Open(const std::string& path);
    uint32_t fileSize() const { return m_fileSize; }
    /// Returns nothing unless all these bytes can be read.
    std::optional<Bytes> ReadFile(uint64_t offset, size_t length);

    /// Returns nothing when the magic or the checksum is wrong.
    std::optional<FwuHeader> GetFwuHeader();
    /// Selects the blocks of the high or the low area. Returns false and selects none when a block of either
    /// area reaches past the end of the file.
    bool ScanFwuBlocks(const FwuHeader& header, bool selectHigh);
    const std::vector<FwuFileBlockType>& blocks() const { return m_blocks; }
    /// Reads up to `length` bytes of one selected block. An address in a gap is moved to the start of the
    /// next block. Past the last block, the result has address 0 and no data. Returns nothing when the file
    /// cannot be read.
    std::optional<Block> GetFwuBlock(uint32_t address, uint32_t length);

    /// Returns nothing unless header, GUID, name and time are all there.
    std::optional<FwsFileInfoType> GetFwsInfo();

private:
    std::ifstream m_file;
    uint32_t m_fileSize = 0;
    std::vector<FwuFileBlockType> m_blocks;
};

} // namespace Dect
