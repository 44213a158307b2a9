#include "tools/virtual-headset/WqWire.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <sstream>

namespace VirtualWq {

namespace {

constexpr size_t kHeaderLength = 2;
constexpr size_t kAddressLength = 4;
constexpr size_t kFragmentHeaderLength = 3;
constexpr int kOrdinary = 1;
constexpr int kFileTransfer = 3;

/// The position of the last hop's lowest bit; 32 for the root.
int lastHop(Address address) {
    return std::countr_zero(address) / 4 * 4;
}

Bytes slice(const Bytes& bytes, size_t from, size_t to) {
    return {bytes.data() + std::min(from, bytes.size()), bytes.data() + std::min(to, bytes.size())};
}

} // namespace

Address childOf(Address parent, uint8_t port) {
    return parent | Address{port} << (lastHop(parent) - 4);
}

Address parentOf(Address child) {
    return child == kRoot ? kRoot : child & ~(0xFU << lastHop(child));
}

uint8_t portOf(Address child) {
    return child == kRoot ? 0 : static_cast<uint8_t>(child >> lastHop(child) & 0xF);
}

uint16_t Packet::id() const {
    return static_cast<uint16_t>(numberAt(payload, 0, 2));
}

Bytes Packet::arguments() const {
    return slice(payload, 2, payload.size());
}

Bytes Packet::bytes() const {
    const size_t kind = isFileTransfer ? kFileTransfer : kOrdinary;
    const auto header = static_cast<uint16_t>(kind << 12 | (kAddressLength + payload.size()));
    return join({u16(header), u32(address | type), payload});
}

std::optional<Packet> Packet::parse(const Bytes& bytes) {
    const uint32_t header = numberAt(bytes, 0, kHeaderLength);
    const size_t length = header & 0xFFF;
    const uint32_t kind = header >> 12;
    if (length < kAddressLength || bytes.size() < kHeaderLength + length) return {};
    if (kind != kOrdinary && kind != kFileTransfer) return {};
    const uint32_t route = numberAt(bytes, kHeaderLength, kAddressLength);
    return Packet{route & ~0xFU, static_cast<uint8_t>(route & 0xF),
                  slice(bytes, kHeaderLength + kAddressLength, kHeaderLength + length),
                  kind == kFileTransfer};
}

std::vector<Bytes> fragments(const Bytes& packet, uint8_t reportId, size_t reportLength) {
    const size_t room = reportLength - kFragmentHeaderLength;
    const size_t count = std::max<size_t>(1, (packet.size() + room - 1) / room);
    std::vector<Bytes> reports;
    for (size_t i = 0; i < count; ++i) {
        const Bytes header{reportId, static_cast<uint8_t>(i + 1), static_cast<uint8_t>(count)};
        reports.push_back(join({header, slice(packet, i * room, (i + 1) * room)}));
        reports.back().resize(reportLength);
    }
    return reports;
}

Bytes u16(uint16_t value) {
    return {static_cast<uint8_t>(value >> 8), static_cast<uint8_t>(value)};
}

Bytes u32(uint32_t value) {
    return join({u16(static_cast<uint16_t>(value >> 16)), u16(static_cast<uint16_t>(value))});
}

Bytes byteArray(const Bytes& values) {
    return join({u16(static_cast<uint16_t>(values.size())), values});
}

Bytes byteArray(std::string_view characters) {
    return byteArray(Bytes(characters.begin(), characters.end()));
}

Bytes wordArray(const std::vector<uint16_t>& values) {
    Bytes bytes = u16(static_cast<uint16_t>(values.size()));
    for (const uint16_t value : values)
        bytes = join({bytes, u16(value)});
    return bytes;
}

Bytes text(std::string_view characters) {
    std::vector<uint16_t> units;
    for (const char character : characters)
        units.push_back(static_cast<uint16_t>(static_cast<signed char>(character)));
    return wordArray(units);
}

Bytes join(std::initializer_list<Bytes> parts) {
    Bytes bytes;
    for (const Bytes& part : parts)
        bytes.insert(bytes.end(), part.begin(), part.end());
    return bytes;
}

uint32_t numberAt(const Bytes& bytes, size_t offset, size_t size) {
    uint32_t number = 0;
    for (size_t i = offset; i < offset + size; ++i)
        number = number << 8 | (i < bytes.size() ? bytes[i] : 0U);
    return number;
}

std::string textAt(const Bytes& bytes, size_t offset) {
    const size_t count = numberAt(bytes, offset, 2);
    std::string characters;
    for (size_t i = offset + 3; i < bytes.size() && characters.size() < count; i += 2)
        characters += static_cast<char>(bytes[i]);
    return characters;
}

Bytes fromHex(std::string_view digits) {
    std::istringstream words{std::string(digits)};
    Bytes bytes;
    for (unsigned byte = 0; words >> std::hex >> byte;)
        bytes.push_back(static_cast<uint8_t>(byte));
    return bytes;
}

std::string toHex(const Bytes& bytes) {
    std::string digits;
    for (const uint8_t byte : bytes) {
        char pair[4];
        std::snprintf(pair, sizeof(pair), digits.empty() ? "%02X" : " %02X", byte);
        digits += pair;
    }
    return digits;
}

} // namespace VirtualWq
