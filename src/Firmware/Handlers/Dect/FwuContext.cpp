#include "Firmware/Handlers/Dect/FwuContext.h"

#include "Firmware/Handlers/Dect/FwuLog.h"

#include <algorithm>
#include <filesystem>
#include <set>
#include <zlib.h>

namespace Dect {

namespace {

constexpr size_t kHeaderSize = 64;
constexpr size_t kHeaderCrcAt = 60;
constexpr size_t kBlockHeadSize = 8;
constexpr size_t kRecordSize = 108;
constexpr size_t kLongestStreamName = 20;

enum StreamRecord { Header = 1, Guid = 2, Name = 3, Time = 4, FirstOfBody = 6, LastOfBody = 9, Number = 14 };

/// The table of the CRC that shifts to the left, although `Crc16` shifts to the right.
constexpr auto kCrcTable = [] {
    std::array<uint16_t, 256> table{};
    for (unsigned byte = 0; byte < table.size(); ++byte) {
        unsigned crc = byte << 8;
        for (int bit = 0; bit < 8; ++bit)
            crc = crc & 0x8000 ? crc << 1 ^ 0x1021 : crc << 1;
        table[byte] = static_cast<uint16_t>(crc);
    }
    return table;
}();

FwuAreaInfoType areaAt(Fields header, size_t at) {
    return {.deviceId = header.u32(at + 12),
            .start = header.u32(at + 4),
            .size = header.u32(at + 8),
            .linkDate = header.array<LinkDate>(at + 16),
            .blockCount = header.u32(at + 24)};
}

bool isStreamHeader(Fields record) {
    return record.text(4, 3) == "FWS" && record.u8(7) >= 1 && record.u8(7) <= 4;
}

} // namespace

uint32_t Fields::number(size_t at, size_t width) const {
    uint32_t value = 0;
    while (width-- > 0)
        value = value << 8 | u8(at + width);
    return value;
}

std::string Fields::text(size_t at, size_t longest) const {
    std::string text;
    while (text.size() < longest && u8(at) != 0)
        text += static_cast<char>(u8(at++));
    return text;
}

TimestampType GetTimestamp(const LinkDate& date) {
    const auto part = [&](size_t at) {
        return static_cast<uint8_t>((date[at] >> 4) * 10 + (date[at] & 0x0F));
    };
    return {static_cast<uint16_t>(2000 + part(0)), part(1), part(2), part(3), part(4)};
}

uint16_t Crc16(ByteView data) {
    uint16_t crc = 0xFFFF;
    for (const uint8_t byte : data)
        crc = crc >> 8 ^ kCrcTable[(crc ^ byte) & 0xFF];
    return crc;
}

uint32_t Crc32x(ByteView data) {
    return ~static_cast<uint32_t>(crc32_z(0, data.data(), data.size()));
}

bool FwuContext::Open(const std::string& path) {
    *this = {};
    std::error_code error;
    const uintmax_t size = std::filesystem::file_size(path, error);
    if (error || size > UINT32_MAX) return false;
    m_fileSize = static_cast<uint32_t>(size);
    m_file.open(path, std::ios::binary);
    return m_file.is_open();
}

std::optional<Bytes> FwuContext::ReadFile(uint64_t offset, size_t length) {
    Bytes data(length);
    m_file.clear();
    m_file.seekg(static_cast<std::streamoff>(offset));
    if (!m_file.read(reinterpret_cast<char*>(data.data()), static_cast<std::streamsize>(length))) return {};
    return data;
}

std::optional<FwuHeader> FwuContext::GetFwuHeader() {
    const std::optional<Bytes> bytes = ReadFile(0, kHeaderSize);
    if (!bytes) {
        logPrintf(kErrorLog, "error NO fwu header found\n");
        return {};
    }
    const Fields header{*bytes};
    if (header.text(0, 3) != "FWU") return {};
    const uint16_t crc = Crc16(header.bytes.first(kHeaderCrcAt));
    if (crc == header.u16(kHeaderCrcAt)) return FwuHeader{areaAt(header, 4), areaAt(header, 32)};
    logPrintf(kErrorLog, "error fwu header CRC found=0x%x  calculated=0x%x\n", header.u16(kHeaderCrcAt), crc);
    return {};
}

bool FwuContext::ScanFwuBlocks(const FwuHeader& header, bool selectHigh) {
    m_blocks.clear();
    std::vector<FwuFileBlockType> selected;
    uint64_t offset = kHeaderSize;
    for (uint64_t index = 0; index < uint64_t{header.low.blockCount} + header.high.blockCount; ++index) {
        const std::optional<Bytes> head = ReadFile(offset, kBlockHeadSize);
        if (!head) return false;
        const FwuFileBlockType block{Fields{*head}.u32(0), Fields{*head}.u32(4), offset + kBlockHeadSize};
        if (block.fileOffset + block.length > m_fileSize) return false;
        if ((index >= header.low.blockCount) == selectHigh) selected.push_back(block);
        // The format skips the remainder itself, not the padding up to a multiple of 4.
        offset = block.fileOffset + block.length + block.length % 4 + 4;
    }
    m_blocks = std::move(selected);
    return true;
}

std::optional<FwuContext::Block> FwuContext::GetFwuBlock(uint32_t address, uint32_t length) {
    uint32_t before = 0;
    for (const FwuFileBlockType& block : m_blocks) {
        const uint32_t skipped = address > block.address ? address - block.address : 0;
        if (skipped != 0 && skipped >= block.length) {
            before += block.length;
            continue;
        }
        auto data = ReadFile(block.fileOffset + skipped, std::min(length, block.length - skipped));
        if (!data) return {};
        return Block{block.address + skipped, before + skipped, std::move(*data)};
    }
    return Block{0, before, {}};
}

std::optional<FwsFileInfoType> FwuContext::GetFwsInfo() {
    FwsFileInfoType info;
    std::set<int> missing{Header, Guid, Name, Time};
    for (uint64_t offset = 0; const std::optional<Bytes> bytes = ReadFile(offset, kRecordSize);) {
        const Fields record{*bytes};
        const uint16_t length = record.u16(0), type = record.u16(2);
        if (length == 0 || (type >= FirstOfBody && type <= LastOfBody)) break;
        if (type == Header && !isStreamHeader(record)) break;
        if (type == Guid) info.guid = record.array<ApiGuidType>(4);
        if (type == Name) info.name = record.text(4, kLongestStreamName);
        if (type == Time)
            info.timestamp = {record.u16(4), record.u8(6), record.u8(7), record.u8(8), record.u8(9)};
        if (type == Number) info.number = record.u32(4);
        missing.erase(type);
        offset += length;
    }
    if (!missing.empty()) return {};
    return info;
}

} // namespace Dect
