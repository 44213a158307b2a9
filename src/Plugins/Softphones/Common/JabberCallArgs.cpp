#include "Plugins/Softphones/Common/JabberCallArgs.h"

#include "Base/TypeConverter.h"

#include <iterator>

namespace Jabber {
namespace {

template <size_t N>
void write(const std::wstring& text, wchar_t (&field)[N]) {
    Converter::ConvertToWString(utf8(text)).copy(field, N - 1);
}

template <size_t N>
std::wstring read(const wchar_t (&field)[N]) {
    return wide(utf8(boundedText(field)));
}

} // namespace

JabberCallArgs MakePipeArgs(const Message& message) {
    JabberCallArgs record{};
    record.messageType = message.messageType;
    record.callState = message.callState;
    record.deviceState = message.deviceState;
    record.callId = message.callId;
    write(message.devicePath, record.devicePath);
    write(message.contactName, record.contactName);
    write(message.phoneNumber, record.phoneNumber);
    message.optionName.copy(record.optionName, std::size(record.optionName));
    message.optionValue.copy(record.optionValue, std::size(record.optionValue));
    record.deviceIndex = message.deviceIndex;
    return record;
}

Message readPipeArgs(const JabberCallArgs& record) {
    return {.messageType = record.messageType,
            .callState = record.callState,
            .deviceState = record.deviceState,
            .callId = record.callId,
            .devicePath = read(record.devicePath),
            .contactName = read(record.contactName),
            .phoneNumber = read(record.phoneNumber),
            .optionName = boundedText(record.optionName),
            .optionValue = boundedText(record.optionValue),
            .deviceIndex = record.deviceIndex};
}

std::string GetCallState(const JabberCallArgs& record) {
    using enum JabberCallState;
    // clang-format off
    constexpr std::pair<JabberCallState, const char*> kNames[] = {
        {CallIdle,      "CallIdle"},
        {HookUndocked,  "HookUndocked"},
        {HookIdle,      "HookIdle"},
        {AcceptCall,    "AcceptCall"},
        {TerminateCall, "TerminateCall"},
        {CallEnded,     "CallEnded"},
        {HoldCall,      "HoldCall"},
        {ResumeCall,    "ResumeCall"},
        {MuteOn,        "MuteOn"},
        {MuteOff,       "MuteOff"},
        {DTMFKey,       "DTMFKey"},
        {RejectCall,    "RejectCall"},
    };
    // clang-format on
    for (const auto& [state, name] : kNames)
        if (state == record.callState) return name;
    return "Unknown";
}

} // namespace Jabber
