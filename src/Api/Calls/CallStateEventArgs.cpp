#include "Api/Calls/CallStateEventArgs.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

/// The index is the state's value. A state without a name has a null entry.
constexpr const char* kStateNames[] = {
    "UNKNOWN",
    "ACCEPT_CALL",
    "TERMINATE_CALL",
    "HOLD_CALL",
    "RESUME_CALL",
    "FLASH",
    "CALL_IN_PROGRESS",
    "CALL_RINGING",
    "CALL_ENDED",
    "TRANSFER_TO_HEADSET",
    "TRANSFER_TO_SPEAKER",
    "MUTEON",
    "MUTEOFF",
    "MOBILE_CALL_RINGING",
    "MOBILE_CALL_IN_PROGRESS",
    "MOBILE_CALL_ENDED",
    "DON",
    "DOFF",
    "CALL_IDLE",
    "PLAY",
    "PAUSE",
    "STOP",
    "DTMF_KEY",
    "REJECT_CALL",
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    "ANSWERED_AND_ENDED",
    "UNANSWERED_AND_ENDED",
};

template <size_t N>
void copyText(char (&target)[N], const std::string& text) {
    const size_t length = std::min(text.size(), N - 1);
    std::memcpy(target, text.data(), length);
    std::memset(target + length, 0, N - length);
}

} // namespace

void setEventArgsOption(CallStateEventArgs& args, size_t index, const std::string& key,
                        const std::string& value) {
    if (index >= CallStateEventArgs::kMaxOptions) return;
    copyText(args.options[index].key, key);
    copyText(args.options[index].value, value);
}

std::string CallState2String(eCallState state) {
    const auto index = static_cast<size_t>(state);
    if (index < std::size(kStateNames) && kStateNames[index]) return kStateNames[index];
    return "<undefined>=" + std::to_string(state);
}
