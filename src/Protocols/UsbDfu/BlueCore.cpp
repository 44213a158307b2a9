#include "Protocols/UsbDfu/BlueCore.h"

#include "Portico/Clock.h"
#include "Protocols/UsbDfu/Endian.h"

#include <algorithm>
#include <cassert>
#include <chrono>

using std::chrono::milliseconds;

namespace xj {
namespace {

constexpr uint8_t kWirelessClass = 0xE0;
constexpr uint8_t kRadioSubClass = 1;
constexpr uint8_t kBluetoothProtocol = 1;
constexpr uint8_t kClassRequestToDevice = 0x20;
constexpr uint16_t kVendorOpcode = 0xFC00;
constexpr uint8_t kVendorEvent = 0xFF;
constexpr uint8_t kCommandChannel = 0xC2; ///< with the bits of a first and a last fragment
constexpr size_t kCommandHeaderBytes = 4;
constexpr size_t kEventHeaderBytes = 3;
constexpr uint32_t kShortestTimeoutMs = 10;
constexpr uint32_t kKeyTimeoutMs = 2000;
constexpr int kMostAnswers = 8; ///< the number of answers that one request reads before it gives up

/// The indexes of the words in a key's payload.
enum : uint16_t { kKeyAt, kLengthAt, kStoresAt, kValueAt };

} // namespace

void BlueCoreCommand::init(uint16_t type, uint16_t varid, uint16_t payloadWords) {
    setType(type);
    setPayloadLength(payloadWords);
    allocSeqno();
    setVarid(varid);
    setStatus(0);
    m_payload = {};
}

uint16_t BlueCoreCommand::setPayloadLength(uint16_t n) {
    assert(n < kMaxPayloadWords);
    return m_payloadLength = std::clamp(n, kMinPayloadWords, kMaxPayloadWords);
}

void BlueCoreCommand::setPayload(uint16_t value, size_t index) {
    m_payload.at(index) = value;
}

size_t BlueCoreCommand::encode(uint8_t* buffer, size_t capacity) const {
    std::fill_n(buffer, capacity, 0);
    const auto length = static_cast<uint16_t>(kHeaderWords + m_payloadLength);
    if (capacity < 2U * length) return 0;
    assert(m_payloadLength >= kMinPayloadWords);
    const uint16_t header[kHeaderWords] = {m_type, length, m_seqno, m_varid, m_status};
    for (size_t i = 0; i < length; ++i)
        xj_EndianWriteLittleU16(buffer, 2 * i, i < kHeaderWords ? header[i] : m_payload[i - kHeaderWords]);
    return 2U * length;
}

bool BlueCoreCommand::decode(const uint8_t* bytes, size_t count) {
    const auto word = [bytes](size_t index) { return xj_EndianReadLittleU16(bytes, 2 * index); };
    if (count < 2 * (kHeaderWords + kMinPayloadWords) || count > kMaxBytes || 2U * word(1) != count)
        return false;
    m_type = word(0);
    m_seqno = word(2);
    m_varid = word(3);
    m_status = word(4);
    m_payloadLength = static_cast<uint16_t>(word(1) - kHeaderWords);
    for (size_t i = 0; i < m_payload.size(); ++i)
        m_payload[i] = i < m_payloadLength ? word(kHeaderWords + i) : 0;
    return true;
}

// --- BlueCoreCommandUsbTransport ---------------------------------------------------------------------------

bool BlueCoreCommandUsbTransport::openLocation(uint32_t locationId) {
    close();
    if (m_device.openLocation(locationId) != kIOReturnSuccess) return false;
    if (!m_device.isConfigured()) m_device.SetConfiguration(1);
    if (m_interface.open(m_device, -1, kWirelessClass, kRadioSubClass, kBluetoothProtocol) ==
        kIOReturnSuccess) {
        const auto& endpoints = m_interface.info().endpoints;
        const auto found = std::ranges::find(endpoints, Platform::UsbEndpointInfo::kInterrupt,
                                             &Platform::UsbEndpointInfo::transferType);
        if (found != endpoints.end()) m_eventPipe = static_cast<uint8_t>(found - endpoints.begin() + 1);
    }
    if (m_eventPipe == 0) close();
    return m_eventPipe != 0;
}

void BlueCoreCommandUsbTransport::close() {
    m_interface.close();
    m_device.close();
    m_eventPipe = 0;
}

bool BlueCoreCommandUsbTransport::send(const BlueCoreCommand& command, uint32_t timeoutMs) {
    uint8_t frame[kCommandHeaderBytes + BlueCoreCommand::kMaxBytes];
    const size_t length = command.encode(frame + kCommandHeaderBytes, BlueCoreCommand::kMaxBytes);
    if (m_eventPipe == 0 || length == 0) return false;
    xj_EndianWriteLittleU16(frame, 0, kVendorOpcode);
    frame[2] = static_cast<uint8_t>(length + 1);
    frame[3] = kCommandChannel;
    return m_device.DeviceRequestTO({kClassRequestToDevice, 0, 0, m_interface.info().number},
                                    {frame, kCommandHeaderBytes + length}, timeoutMs) == kIOReturnSuccess;
}

bool BlueCoreCommandUsbTransport::receive(BlueCoreCommand& command, uint32_t timeoutMs) {
    const auto deadline = Platform::deadlineAfter(milliseconds(std::max(timeoutMs, kShortestTimeoutMs)));
    for (;;) {
        const auto remaining = std::chrono::ceil<milliseconds>(deadline - Platform::now()).count();
        uint8_t event[258];
        uint32_t size = sizeof(event);
        if (remaining < 0 || m_interface.ReadPipe(m_eventPipe, event, &size,
                                                  static_cast<uint32_t>(remaining)) != kIOReturnSuccess)
            return false;
        if (size >= kEventHeaderBytes && event[0] == kVendorEvent && event[1] == size - 2 &&
            event[2] == kCommandChannel)
            return command.decode(event + kEventHeaderBytes, size - kEventHeaderBytes);
    }
}

// --- BlueCorePsKey -----------------------------------------------------------------------------------------

bool BlueCorePsKey::read(uint16_t key, uint16_t stores, BlueCoreCommandUsbTransport& transport) {
    m_request.init(BlueCoreCommand::kGetRequest, BlueCoreCommand::kPsSize, 2);
    m_request.setPayload(key, kKeyAt);
    if (!exchange(transport)) return false;
    uint16_t length = m_response.payload(kLengthAt);
    if (length > kMaxWords) return false;

    if (length != 0) {
        beginValueRequest(BlueCoreCommand::kGetRequest, key, length, stores);
        if (!exchange(transport)) return false;
        length = m_response.payload(kLengthAt);
        if (length > kMaxWords || m_response.payloadLength() < kValueAt + length) return false;
    }
    wordCount = length;
    for (size_t i = 0; i < length; ++i)
        words[i] = m_response.payload(kValueAt + i);
    return true;
}

bool BlueCorePsKey::write(uint16_t key, uint16_t stores, BlueCoreCommandUsbTransport& transport) {
    if (wordCount > kMaxWords) return false;
    beginValueRequest(BlueCoreCommand::kSetRequest, key, wordCount, stores);
    for (size_t i = 0; i < wordCount; ++i)
        m_request.setPayload(words[i], kValueAt + i);
    return exchange(transport);
}

void BlueCorePsKey::beginValueRequest(uint16_t type, uint16_t key, uint16_t length, uint16_t stores) {
    m_request.init(type, BlueCoreCommand::kPs, static_cast<uint16_t>(kValueAt + length));
    m_request.setPayload(key, kKeyAt);
    m_request.setPayload(length, kLengthAt);
    m_request.setPayload(stores, kStoresAt);
}

bool BlueCorePsKey::exchange(BlueCoreCommandUsbTransport& transport) {
    m_wasAnswered = false;
    if (!transport.send(m_request, kKeyTimeoutMs)) return false;
    // A late answer to an earlier request is dropped. Otherwise every later answer would be one behind.
    int answersLeft = kMostAnswers;
    do {
        if (answersLeft-- == 0 || !transport.receive(m_response, kKeyTimeoutMs)) return false;
    } while (m_response.seqno() != m_request.seqno());
    m_wasAnswered = true;
    return m_response.type() == BlueCoreCommand::kGetResponse && m_response.varid() == m_request.varid() &&
           m_response.status() == 0 && m_response.payload(kKeyAt) == m_request.payload(kKeyAt);
}

} // namespace xj
