#include "DeviceManager/Common/HidPipe/HidPipeDataDecode.h"

#include "Base/TypeConverter.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string>

namespace {

constexpr size_t kNamedCallSize = sizeof(DM_GUID) + 4; // session id and call id in front of a name
constexpr size_t kCallRecordSize = 1 + kNamedCallSize + 1;

void readCallId(const uint8_t* bytes, DisplayDeviceCallData& call) {
    std::memcpy(call.sessionId.bytes, bytes, sizeof call.sessionId.bytes);
    call.callId = BitConverter::ToInt32(bytes, sizeof call.sessionId.bytes);
}

MOCDisplayEventArgs decodeCallStates(const std::vector<uint8_t>& payload) {
    MOCDisplayEventArgs args{.type = MOC_DISPLAY_CALL_STATES};
    if (payload.empty()) return args;
    const size_t received = (payload.size() - 1) / kCallRecordSize;
    args.count = static_cast<int32_t>(std::min({size_t{payload[0]}, received, std::size(args.calls)}));
    for (int32_t i = 0; i < args.count; ++i) {
        const uint8_t* const record = payload.data() + 1 + static_cast<size_t>(i) * kCallRecordSize;
        args.calls[i].callState = static_cast<DDCallState>(record[0]);
        readCallId(record + 1, args.calls[i]);
        args.calls[i].softphoneId = record[1 + kNamedCallSize];
    }
    return args;
}

MOCDisplayEventArgs decodeName(const std::vector<uint8_t>& payload, MOCDisplayEventType type) {
    MOCDisplayEventArgs args{.type = type, .count = 1};
    DisplayDeviceCallData& call = args.calls[0];
    readCallId(payload.data(), call);
    auto& name = type == MOC_DISPLAY_CALLER_NAME ? call.callerName : call.friendlyName;
    const std::wstring text =
        HidPipe::readText(payload.data() + kNamedCallSize, payload.size() - kNamedCallSize);
    text.copy(name, std::size(name) - 1);
    return args;
}

} // namespace

void HidPipeDataDecode::setHidPipeInputReport(const uint8_t* report, int32_t length) {
    if (length < HidPipe::kNextHeader) return;
    const auto size = static_cast<size_t>(length);
    switch (static_cast<HIDPipeCommand>(report[3])) {
    case HIDPipeCommand::MultiCallState:
    case HIDPipeCommand::CallerName:
    case HIDPipeCommand::FriendlyName:
        return firstReport(report, size);
    case HIDPipeCommand::Continuation:
        return nextReport(report, size);
    default:
        return;
    }
}

void HidPipeDataDecode::firstReport(const uint8_t* report, size_t length) {
    m_message.reset();
    if (length < HidPipe::kFirstHeader) return;
    const auto message = static_cast<HIDPipeCommand>(report[3]);
    m_total = report[5] | report[6] << 8;
    m_payload.assign(report + HidPipe::kFirstHeader, report + length);
    if (m_payload.size() >= m_total) return deliver(message);
    // A caller name that does not fit into one report is not delivered.
    if (message == HIDPipeCommand::CallerName) return;
    m_message = message;
    m_sequence = report[2];
}

void HidPipeDataDecode::nextReport(const uint8_t* report, size_t length) {
    if (!m_message) return;
    if (report[2] != ++m_sequence) {
        m_message.reset();
        return;
    }
    m_payload.insert(m_payload.end(), report + HidPipe::kNextHeader, report + length);
    if (m_payload.size() < m_total) return;
    const HIDPipeCommand message = *m_message;
    m_message.reset();
    deliver(message);
}

void HidPipeDataDecode::deliver(HIDPipeCommand message) {
    if (message == HIDPipeCommand::MultiCallState)
        return m_callbacks.fire(&IMOCEventsExtCallback::onMOCDisplayData, decodeCallStates(m_payload));
    m_payload.resize(m_total); // without the padding of the last report
    if (m_total < kNamedCallSize) return;
    const auto type =
        message == HIDPipeCommand::CallerName ? MOC_DISPLAY_CALLER_NAME : MOC_DISPLAY_FRIENDLY_NAME;
    m_callbacks.fire(&IMOCEventsExtCallback::onMOCDisplayData, decodeName(m_payload, type));
}

DMResult HidPipeDataDecode::regCbMOCEventsExt(IMOCEventsExtCallback* callback) {
    return m_callbacks.subscribe(callback);
}

DMResult HidPipeDataDecode::unregCbMOCEventsExt(IMOCEventsExtCallback* callback) {
    return m_callbacks.cancel_subscription(callback);
}
