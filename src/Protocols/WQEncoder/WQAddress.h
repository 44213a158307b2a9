#pragma once

#include "Protocols/WQEncoder/WQElement.h"

#include <memory>
#include <vector>

/// Names the device that a packet goes to or comes from.
class WQAddress : public wq_serializable {
public:
    void serialize(wq_deque& stream) const override;
    virtual void setAddress(std::vector<uint8_t> bytes) = 0;
    std::vector<uint8_t> getAddress() const { return m_bytes; }
    /// The caller owns the copy.
    virtual WQAddress* clone() const = 0;
    /// Returns false for null and for an address of the other class.
    bool isEqual(const WQAddress* other) const;
    /// Whether `other` is this device or lies behind it. Returns false for null and for an address of the
    /// other class.
    bool contains(const WQAddress* other) const;
    /// The Adler-32 checksum of the bytes.
    uint32_t hash() const;

    /// Whether this is one of the inner nodes of a base, whose coming and going is of no interest.
    static bool ignorableAddress(const std::vector<uint8_t>& bytes);
    /// Drops one leading zero nibble, which devices may put before a route. Fewer than four bytes stay as
    /// they are.
    static void adjustAddress(std::vector<uint8_t>& bytes);
    /// Returns an adjusted copy of an address, which must not be null.
    static std::shared_ptr<WQAddress> adjustAddress(const std::shared_ptr<WQAddress>& address);
    /// Forms the address of the device on `port` behind `address`. Returns false, and `out` is of no use,
    /// when the address is empty, malformed or full.
    static bool adjustAddressWithPort(const std::vector<uint8_t>& address, uint8_t port,
                                      std::vector<uint8_t>& out);

protected:
    std::vector<uint8_t> m_bytes;
};

/// A route of up to seven port numbers in four bytes, one port in each nibble, ending at the first zero.
/// 00 00 00 00 is the attached device; 21 00 00 00 is the device on port 1 of the device on its port 2.
class WQType1Address final : public WQAddress {
public:
    static constexpr int kLength = 4;

    WQType1Address() { m_bytes.resize(kLength); }
    explicit WQType1Address(std::vector<uint8_t> bytes) { m_bytes = std::move(bytes); }

    /// Leaves the fourth byte in the stream: its low nibble is the packet's message type.
    int deserialize(wq_deque& stream) override;
    int getLength() const override { return kLength; }
    void setAddress(std::vector<uint8_t> bytes) override { m_bytes = std::move(bytes); }
    WQAddress* clone() const override { return new WQType1Address(*this); }
};

/// The address of received packets of type 2. It has no bytes, so all such addresses are equal.
class WQType2Address final : public WQAddress {
public:
    /// Skips one byte.
    int deserialize(wq_deque& stream) override;
    int getLength() const override { return 0; }
    void setAddress(std::vector<uint8_t>) override {}
    WQAddress* clone() const override { return new WQType2Address; }
};
