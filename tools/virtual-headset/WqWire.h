#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// The WQ protocol as a device sees it. It shares no code with the product's codec, so that each checks the
/// other.
namespace VirtualWq {

using Bytes = std::vector<uint8_t>;

/// The ports that lead to a device, one in each nibble from the highest down: 0x23000000 is the device on
/// port 3 of the device on port 2. The lowest nibble is always 0.
using Address = uint32_t;
constexpr Address kRoot = 0;

/// The address of the device on a port of `parent`.
Address childOf(Address parent, uint8_t port);
/// The device on whose port `child` hangs, and that port.
Address parentOf(Address child);
uint8_t portOf(Address child);

enum MessageType : uint8_t {
    HostVersion = 1,
    GetSetting = 2,
    SettingValue = 3,
    SettingRefused = 4,
    PerformCommand = 5,
    CommandDone = 6,
    CommandRefused = 7,
    DeviceVersion = 8,
    Metadata = 9,
    Event = 10,
    CloseSession = 11,
    VersionRefused = 12,
};

struct Packet {
    Address address = kRoot;
    uint8_t type = 0; ///< a MessageType; 0 or 1 in a file transfer
    Bytes payload;
    bool isFileTransfer = false;

    /// The first two bytes of the payload: a setting, command or event id, or a file-transfer code.
    uint16_t id() const;
    /// The payload behind the id.
    Bytes arguments() const;
    /// The whole packet, without fragment headers.
    Bytes bytes() const;

    /// Nothing when the bytes are fewer than their header says. What follows the packet is ignored.
    static std::optional<Packet> parse(const Bytes& bytes);
};

/// Cuts a packet into reports of `reportLength` bytes, each with its id, index and count in front.
std::vector<Bytes> fragments(const Bytes& packet, uint8_t reportId, size_t reportLength);

// The elements of a payload. A bool or a uint8 is the byte itself.
Bytes u16(uint16_t value);
Bytes u32(uint32_t value);
Bytes byteArray(const Bytes& values);
Bytes byteArray(std::string_view characters);
Bytes wordArray(const std::vector<uint16_t>& values);
Bytes text(std::string_view characters);
Bytes join(std::initializer_list<Bytes> parts);

/// The number of `size` bytes at `offset`, the most significant first. Missing bytes count as 0.
uint32_t numberAt(const Bytes& bytes, size_t offset, size_t size);
/// The text element at `offset`, as far as its bytes are there.
std::string textAt(const Bytes& bytes, size_t offset);

/// Reads and writes bytes in the form "10 07 00".
Bytes fromHex(std::string_view digits);
std::string toHex(const Bytes& bytes);

} // namespace VirtualWq
