#include "Firmware/Handlers/HexImage.h"

#include <algorithm>
#include <charconv>
#include <numeric>

namespace {

constexpr uint32_t kDefaultBaseAddress = 0x08040000;
constexpr size_t kLongestLine = 255;
constexpr size_t kLongestRecord = 67;
constexpr size_t kFieldBytes = 4; ///< count, address and type
enum RecordType : uint8_t { Data = 0, ExtendedLinearAddress = 4, LastKnown = 5 };

/// Returns the record's fields and as many data bytes as its count says, or no bytes when the line lacks any
/// of them.
std::vector<uint8_t> bytesOf(std::string_view line) {
    std::vector<uint8_t> bytes;
    for (size_t column = 1; bytes.empty() || bytes.size() < kFieldBytes + bytes[0]; column += 2) {
        if (column + 2 > line.size()) return {};
        const char* const end = line.data() + column + 2;
        uint8_t byte = 0;
        if (std::from_chars(end - 2, end, byte, 16).ptr != end) return {};
        bytes.push_back(byte);
    }
    return bytes;
}

uint32_t getUINTChecksum(uint32_t value) {
    return (value & 0xFF) + (value >> 8 & 0xFF) + (value >> 16 & 0xFF) + (value >> 24);
}

HexImage::IMAGE_HEADER headerOf(const std::vector<HexImage::FLASH_LINE>& lines) {
    HexImage::IMAGE_HEADER header;
    for (const HexImage::FLASH_LINE& line : lines) {
        if (header.startAddress == 0) header.startAddress = line.address;
        header.length += static_cast<uint32_t>(line.data.size());
        header.dataSum = std::accumulate(line.data.begin(), line.data.end(), header.dataSum);
    }
    for (const uint32_t field : {header.magic, header.startAddress, header.length, header.dataSum})
        header.checksum += getUINTChecksum(field);
    return header;
}

} // namespace

std::optional<HexImage> HexImage::parse(std::string_view text) {
    HexImage image;
    uint32_t baseAddress = kDefaultBaseAddress;
    for (size_t start = 0; start < text.size();) {
        const size_t end = std::min(text.find('\n', start), text.size());
        const std::string_view line = text.substr(start, end - start);
        start = std::min(end + 1, text.size());
        image.lineEnds.push_back(start);
        if (line.find_first_not_of(" \t\r") == std::string_view::npos) continue;

        const std::vector<uint8_t> bytes = bytesOf(line);
        if (line.size() > kLongestLine || bytes.empty() || bytes[3] > LastKnown) return std::nullopt;
        std::vector<uint8_t> data(bytes.begin() + kFieldBytes, bytes.end());
        if (bytes[3] == ExtendedLinearAddress) {
            if (data.size() < 2) return std::nullopt;
            baseAddress = uint32_t{data[0]} << 24 | uint32_t{data[1]} << 16;
        } else if (bytes[3] == Data) {
            if (data.size() > kLongestRecord) return std::nullopt;
            image.lines.push_back({baseAddress + (uint32_t{bytes[1]} << 8 | bytes[2]), std::move(data)});
        }
    }
    image.header = headerOf(image.lines);
    return image.header.length != 0 ? std::optional(std::move(image)) : std::nullopt;
}
