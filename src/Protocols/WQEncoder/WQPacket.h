#pragma once

#include "Protocols/WQEncoder/WQAddress.h"
#include "Protocols/WQEncoder/WQElement.h"

#include <memory>
#include <string>

enum WQPacketType : uint8_t {
    WQ_PACKET_TYPE1_ADDRESS = 1,
    WQ_PACKET_TYPE2_ADDRESS = 2, ///< only received
    WQ_PACKET_FILE_TRANSFER = 3, ///< element 0 is the file-transfer code, whatever the message type
};

/// Element 0 of the types from WQ_GET_SETTING to WQ_COMMAND_EXCEPTION, and of WQ_EVENT, is a uint16 id.
enum WQMessageType : uint8_t {
    WQ_RAW_ENGINE_MESSAGE = 0,
    WQ_HOST_PROTOCOL_VERSION = 1,
    WQ_GET_SETTING = 2,
    WQ_SETTING_SUCCESS = 3,
    WQ_SETTING_EXCEPTION = 4,
    WQ_PERFORM_COMMAND = 5,
    WQ_COMMAND_SUCCESS = 6,
    WQ_COMMAND_EXCEPTION = 7,
    WQ_DEVICE_PROTOCOL_VERSION = 8, ///< two uint8: the lowest and the highest version
    WQ_METADATA = 9,                ///< uint16 arrays of commands, settings and events, then a byte array
    WQ_EVENT = 10,
    WQ_CLOSE_SESSION = 11,
    WQ_PROTOCOL_REJECTION = 12,
};

class VoskarPayload;

/// One message: two bytes of packet type and length, the address, the message type in the address's last
/// nibble, and the elements. A copy shares the address and the elements with the original.
class WQPacket final : public wq_serializable {
public:
    static constexpr int kHeaderLength = 2;
    /// The most that the header can count. `serialize` does not check it; whoever sends does.
    static constexpr int kMaxLength = 4095;

    /// A packet of WQ_PACKET_TYPE1_ADDRESS for the attached device, without elements.
    WQPacket() : WQPacket(nullptr) {}
    /// A packet of WQ_PACKET_TYPE1_ADDRESS without elements, for a copy of this address. Null means the
    /// attached device.
    explicit WQPacket(const std::shared_ptr<WQAddress>& address);
    /// A request: the id is element 0.
    WQPacket(const std::shared_ptr<WQAddress>& address, WQMessageType messageType, uint16_t id);

    void serialize(wq_deque& stream) const override;
    /// Takes as many bytes as the header counts, and reads from them the elements that the id tables name.
    /// An element that they are too short for is missing, and so are those behind it. Returns kUnreadable
    /// only for an unknown packet type and for a stream that ends before the message type.
    int deserialize(wq_deque& stream) override;
    /// Returns the length in bytes, including the header.
    int getLength() const override;

    int getPacketType() const { return m_packetType; }
    void setPacketType(int type) { m_packetType = static_cast<uint8_t>(type); }
    int getMessageType() const { return m_messageType; }
    void setMessageType(int type) { m_messageType = static_cast<uint8_t>(type); }
    /// The result is never null.
    std::shared_ptr<WQAddress> getAddress() const { return m_address; }

    void addPayloadElement(const WQElementPtr& element);
    /// Returns an empty pointer for an index outside the payload.
    WQElementPtr getPayloadElement(int index) const;
    int getElementCount() const;
    /// Returns element 0, or 0 when that is no uint16.
    uint16_t getId() const { return WQConvert::getUint16Value(getPayloadElement(0)); }

    /// Returns the direction, the message type and the id, for the log.
    std::string WQStringForDebugging() const;

private:
    uint8_t m_packetType = WQ_PACKET_TYPE1_ADDRESS;
    uint8_t m_messageType = WQ_RAW_ENGINE_MESSAGE;
    std::shared_ptr<WQAddress> m_address;
    std::shared_ptr<VoskarPayload> m_payload;
};
