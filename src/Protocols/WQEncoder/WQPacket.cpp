#include "Protocols/WQEncoder/WQPacket.h"

#include "Base/Trace.h"
#include "Protocols/WQEncoder/VoskarPayload.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

namespace {

/// The texts are indexed by message type.
constexpr const char* kDebugTexts[] = {
    "D->H: Raw Engine Message",
    "H->D: Host protocol version",
    "H->D: Get setting. ID = ",
    "D->H: Setting success. ID = ",
    "D->H: Setting exception. ID = ",
    "H_>D: Perform command. ID = ",
    "D->H: Command success. ID = ",
    "D->H: Command exception. ID = ",
    "D->H: Protocol version",
    "D->H: Metadata ",
    "D->H: Event",
    "Close session",
    "D->H: Protocol rejection",
};

std::shared_ptr<WQAddress> addressFor(int packetType) {
    if (packetType == WQ_PACKET_TYPE2_ADDRESS) return std::make_shared<WQType2Address>();
    if (packetType == WQ_PACKET_TYPE1_ADDRESS || packetType == WQ_PACKET_FILE_TRANSFER)
        return std::make_shared<WQType1Address>();
    return nullptr;
}

} // namespace

WQPacket::WQPacket(const std::shared_ptr<WQAddress>& address)
    : m_address(std::make_shared<WQType1Address>()) {
    if (!address) return;
    std::vector<uint8_t> bytes = address->getAddress();
    bytes.resize(WQType1Address::kLength);
    m_address->setAddress(std::move(bytes));
}

WQPacket::WQPacket(const std::shared_ptr<WQAddress>& address, WQMessageType messageType, uint16_t id)
    : WQPacket(address) {
    setMessageType(messageType);
    addPayloadElement(pWQUInt16(id));
}

void WQPacket::serialize(wq_deque& stream) const {
    const int length = getLength() - kHeaderLength;
    stream.push_back(static_cast<uint8_t>(m_packetType << 4 | (length >> 8 & 0x0F)));
    stream.push_back(static_cast<uint8_t>(length));
    m_address->serialize(stream);
    stream.back() = static_cast<uint8_t>(stream.back() + (m_messageType & 0x0F));
    if (m_payload) m_payload->serialize(stream);
}

int WQPacket::deserialize(wq_deque& stream) try {
    if (stream.size() <= kHeaderLength) return kUnreadable;
    const uint8_t packetType = stream.front() >> 4;
    const size_t length = (stream[0] & 0x0F) << 8 | stream[1];
    stream.erase(stream.begin(), stream.begin() + kHeaderLength);
    const size_t padding = stream.size() - std::min(length, stream.size());
    const std::shared_ptr<WQAddress> address = addressFor(packetType);
    if (!address) return kUnreadable;
    address->deserialize(stream);
    if (stream.empty()) return kUnreadable;

    m_packetType = packetType;
    m_address = address;
    m_messageType = stream.front() & 0x0F;
    stream.pop_front();
    m_payload = VoskarPayload::forReading(m_packetType, m_messageType);

    // The zeros that fill the last report must not pass for values that the device did not send.
    const auto end = stream.end() - static_cast<std::ptrdiff_t>(std::min(padding, stream.size()));
    wq_deque payload(stream.begin(), end);
    stream.erase(stream.begin(), end);
    return m_payload->deserialize(payload);
} catch (const std::exception&) {
    LOG_ERROR("Deserialization failed");
    return kUnreadable;
}

int WQPacket::getLength() const {
    return kHeaderLength + m_address->getLength() + (m_payload ? m_payload->getLength() : 0);
}

void WQPacket::addPayloadElement(const WQElementPtr& element) {
    if (!m_payload) m_payload = std::make_shared<VoskarPayload>();
    m_payload->addPayloadElement(element);
}

WQElementPtr WQPacket::getPayloadElement(int index) const {
    return m_payload ? m_payload->getPayloadElement(static_cast<unsigned>(index)) : nullptr;
}

int WQPacket::getElementCount() const {
    return m_payload ? m_payload->getElementCount() : 0;
}

std::string WQPacket::WQStringForDebugging() const {
    if (m_messageType >= std::size(kDebugTexts)) return "Unknown packet";
    const bool namesId = m_messageType >= WQ_GET_SETTING && m_messageType <= WQ_COMMAND_EXCEPTION;
    return kDebugTexts[m_messageType] + (namesId ? std::to_string(getId()) : "");
}
