#pragma once

#include "Protocols/UsbDfu/UsbDevice.h"

#include <array>

/// The command channel of a BlueCore Bluetooth chip (BCCMD), and the keys of its persistent store. Every call
/// blocks, and tells a failure only by its result. Only one thread may use an object at a time.
namespace xj {

/// One packet: five words of header and the payload, all little-endian.
class BlueCoreCommand {
public:
    enum Type : uint16_t { kGetRequest, kGetResponse, kSetRequest };
    enum Variable : uint16_t { kPsSize = 0x3006, kPs = 0x7003 };
    static constexpr uint16_t kMinPayloadWords = 4;
    static constexpr uint16_t kMaxPayloadWords = 122;
    static constexpr size_t kHeaderWords = 5;
    static constexpr size_t kMaxBytes = 2 * (kHeaderWords + kMaxPayloadWords);

    /// Begins a packet with the object's next sequence number and a payload of zeros.
    void init(uint16_t type, uint16_t varid, uint16_t payloadWords);
    uint16_t allocSeqno() { return m_seqno = m_nextSeqno++; }
    /// `n` and `index` must be below kMaxPayloadWords. A short payload is filled up to kMinPayloadWords.
    uint16_t setPayloadLength(uint16_t n);
    void setPayload(uint16_t value, size_t index);
    void setType(uint16_t type) { m_type = type; }
    void setVarid(uint16_t varid) { m_varid = varid; }
    void setStatus(uint16_t status) { m_status = status; }

    uint16_t type() const { return m_type; }
    uint16_t seqno() const { return m_seqno; }
    uint16_t varid() const { return m_varid; }
    uint16_t status() const { return m_status; }
    uint16_t payloadLength() const { return m_payloadLength; }
    uint16_t payload(size_t index) const { return index < m_payload.size() ? m_payload[index] : 0; }

    /// Zeroes the buffer, and returns the number of bytes written: 0 when the packet does not fit.
    size_t encode(uint8_t* buffer, size_t capacity) const;
    /// Returns false unless the bytes are exactly one packet.
    bool decode(const uint8_t* bytes, size_t count);

private:
    uint16_t m_nextSeqno = 0;
    uint16_t m_type = 0;
    uint16_t m_seqno = 0;
    uint16_t m_varid = 0;
    uint16_t m_status = 0;
    uint16_t m_payloadLength = 0;
    std::array<uint16_t, kMaxPayloadWords> m_payload{};
};

/// Carries packets in HCI vendor commands and events. While it is open, the module is taken away from the
/// system's Bluetooth driver.
class BlueCoreCommandUsbTransport {
public:
    /// Returns false and stays closed unless the device has a Bluetooth interface with an interrupt endpoint.
    bool openLocation(uint32_t locationId);
    void close();

    bool send(const BlueCoreCommand& command, uint32_t timeoutMs);
    /// Drops the other HCI events that come before the packet.
    bool receive(BlueCoreCommand& command, uint32_t timeoutMs);

private:
    UsbDevice m_device;
    UsbInterface m_interface;
    uint8_t m_eventPipe = 0;
};

/// The value of one key. `stores` is the chip's mask of the stores to use.
class BlueCorePsKey {
public:
    static constexpr uint16_t kMaxWords = 117;

    /// A failure leaves the value as it was.
    bool read(uint16_t key, uint16_t stores, BlueCoreCommandUsbTransport& transport);
    bool write(uint16_t key, uint16_t stores, BlueCoreCommandUsbTransport& transport);
    /// Whether the chip has answered the last request, though it may have refused it.
    bool wasAnswered() const { return m_wasAnswered; }

    uint16_t word(size_t index) const { return index < words.size() ? words[index] : 0; }

    uint16_t wordCount = 0; ///< kMaxWords at most
    std::array<uint16_t, kMaxWords> words{};

private:
    void beginValueRequest(uint16_t type, uint16_t key, uint16_t length, uint16_t stores);
    bool exchange(BlueCoreCommandUsbTransport& transport);

    BlueCoreCommand m_request;
    BlueCoreCommand m_response;
    bool m_wasAnswered = false;
};

} // namespace xj
