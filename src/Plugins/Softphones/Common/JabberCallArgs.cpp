#include "Plugins/Softphones/Common/JabberCallArgs.h"

#include <iterator>

namespace Jabber {

JabberCallArgs MakePipeArgs(const Message& message) {
    JabberCallArgs record{};
    record.messageType = message.messageType;
    record.callState = message.callState;
    record.deviceState = message.deviceState;
    record.callId = message.callId;
    message.devicePath.copy(record.devicePath, std::size(record.devicePath) - 1);
    message.contactName.copy(record.contactName, std::size(record.contactName) - 1);
    message.phoneNumber.copy(record.phoneNumber, std::size(record.phoneNumber) - 1);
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
            .devicePath = boundedText(record.devicePath),
            .contactName = boundedText(record.contactName),
            .phoneNumber = boundedText(record.phoneNumber),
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
