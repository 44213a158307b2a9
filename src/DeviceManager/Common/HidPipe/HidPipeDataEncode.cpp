#include "DeviceManager/Common/HidPipe/HidPipeDataEncode.h"

#include "Api/Devices/IDeviceSettings.h"
#include "Base/TypeConverter.h"

#include <algorithm>
#include <cstdio>
#include <cwchar>

namespace {

using Bytes = std::vector<uint8_t>;

constexpr size_t kMaxPayload = 0xFFFF;

/// A display takes one 16-bit unit for each character, so it is shown the replacement character for one that
/// needs two, such as an emoji.
void append(Bytes& bytes, const std::wstring& text) {
    constexpr char32_t kLargest = 0xFFFF, kReplacement = 0xFFFD;
    for (const wchar_t character : text) {
        const auto codePoint = static_cast<char32_t>(character);
        const char32_t unit = codePoint > kLargest ? kReplacement : codePoint;
        bytes.push_back(static_cast<uint8_t>(unit));
        bytes.push_back(static_cast<uint8_t>(unit >> 8));
    }
}

void appendCallId(Bytes& bytes, const DM_GUID& sessionId, int32_t callId) {
    bytes.insert(bytes.end(), std::begin(sessionId.bytes), std::end(sessionId.bytes));
    for (int shift = 0; shift < 32; shift += 8)
        bytes.push_back(static_cast<uint8_t>(callId >> shift));
}

Bytes packnam(const DM_GUID& sessionId, int32_t callId, const std::wstring& name) {
    Bytes payload;
    appendCallId(payload, sessionId, callId);
    append(payload, name);
    return payload;
}

} // namespace

HidPipeDataEncode::HidPipeDataEncode(IDeviceSettings* settings, int32_t reportSize, uint8_t reportId)
    : m_settings(settings), m_reportSize(reportSize), m_reportId(reportId) {}

DMResult HidPipeDataEncode::SetLocale(int32_t locale) {
    return send(HIDPipeCommand::Locale, {static_cast<uint8_t>(locale), static_cast<uint8_t>(locale >> 8)});
}

DMResult HidPipeDataEncode::SetDateTime(const DM_DateTime& dateTime) {
    wchar_t text[32];
    std::swprintf(text, std::size(text), L"%04d%02d%02d%02d%02d%02d", dateTime.year, dateTime.month,
                  dateTime.day, dateTime.hour, dateTime.minute, dateTime.second);
    Bytes payload;
    append(payload, text);
    return send(HIDPipeCommand::DateTime, payload);
}

DMResult HidPipeDataEncode::SetPresence(DDSoftphoneID softphone, DDPresence presence) {
    return send(HIDPipeCommand::Presence, {static_cast<uint8_t>(softphone), static_cast<uint8_t>(presence)});
}

DMResult HidPipeDataEncode::SetDefaultSoftphone(DDSoftphoneID softphone) {
    return send(HIDPipeCommand::DefaultSoftphone, {static_cast<uint8_t>(softphone)});
}

DMResult HidPipeDataEncode::SetDateTimeFormat(uint32_t format) {
    Bytes payload;
    append(payload, GetShortDateFormat(format) + L" " + GetShortTimeFormat(format));
    return send(HIDPipeCommand::DateTimeFormat, payload);
}

DMResult HidPipeDataEncode::SetSoftphoneName(DDSoftphoneID softphone, const std::wstring& name) {
    Bytes payload{static_cast<uint8_t>(softphone)};
    append(payload, name);
    return send(HIDPipeCommand::SoftphoneName, payload);
}

DMResult HidPipeDataEncode::SetMultiCallState(int32_t count, IDisplayDeviceCall** calls) {
    Bytes payload{static_cast<uint8_t>(count)};
    for (int32_t i = 0; i < count; ++i) {
        payload.push_back(static_cast<uint8_t>(calls[i]->getCallState()));
        appendCallId(payload, calls[i]->getSessionId(), calls[i]->getCallId());
        payload.push_back(static_cast<uint8_t>(calls[i]->getSoftphoneID()));
    }
    const std::lock_guard lock(m_mutex);
    DMResult result = sendmsg(HIDPipeCommand::MultiCallState, payload);
    for (int32_t i = 0; i < count && result == DM_RESULT_SUCCESS; ++i)
        result = SendCallerName(calls[i]);
    for (int32_t i = 0; i < count && result == DM_RESULT_SUCCESS; ++i)
        result = SendFriendlyName(calls[i]);
    return result;
}

DMResult HidPipeDataEncode::SetDfuData(const uint8_t* data, unsigned long length) {
    if (length > kMaxPayload) return DM_RESULT_ILLEGAL_ARGUMENT;
    return send(HIDPipeCommand::DfuData, Bytes(data, data + length));
}

DMResult HidPipeDataEncode::SendCallerName(IDisplayDeviceCall* call) {
    return sendmsg(HIDPipeCommand::CallerName,
                   packnam(call->getSessionId(), call->getCallId(), call->getCallerId()));
}

DMResult HidPipeDataEncode::SendFriendlyName(IDisplayDeviceCall* call) {
    return sendmsg(HIDPipeCommand::FriendlyName,
                   packnam(call->getSessionId(), call->getCallId(), call->getFriendlyName()));
}

DMResult HidPipeDataEncode::send(HIDPipeCommand command, const Bytes& payload) {
    const std::lock_guard lock(m_mutex);
    return sendmsg(command, payload);
}

DMResult HidPipeDataEncode::sendmsg(HIDPipeCommand command, const Bytes& payload) {
    if (!m_settings) return DM_RESULT_NOT_SUPPORTED;
    if (m_reportSize <= HidPipe::kFirstHeader) return DM_RESULT_FAIL;
    if (payload.size() > kMaxPayload) return DM_RESULT_ILLEGAL_ARGUMENT;

    const auto reportSize = static_cast<size_t>(m_reportSize);
    const size_t total = payload.size();
    size_t sent = 0;
    const auto write = [&](Bytes report) {
        const size_t part = std::min(reportSize - report.size(), total - sent);
        report.insert(report.end(), payload.begin() + sent, payload.begin() + sent + part);
        report.resize(reportSize);
        sent += part;
        return m_settings->setData(CUSTOM_DATA_RAW_WRITE, report.data(), m_reportSize);
    };

    const size_t first = std::min(reportSize - HidPipe::kFirstHeader, total);
    DMResult result = write({m_reportId, 0xFF, 1, static_cast<uint8_t>(command), 1,
                             static_cast<uint8_t>(total), static_cast<uint8_t>(total >> 8),
                             static_cast<uint8_t>(first), static_cast<uint8_t>(first >> 8)});
    for (uint8_t sequence = 2; result == DM_RESULT_SUCCESS && sent < total; ++sequence)
        result = write({m_reportId, 0xFF, sequence, static_cast<uint8_t>(HIDPipeCommand::Continuation)});
    return result;
}
