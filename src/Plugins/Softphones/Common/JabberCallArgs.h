#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

/// What the two halves of the Jabber link tell each other: `Thistle` in the host and `Bramble` inside Jabber.
namespace Jabber {

enum class MessageType : int32_t {
    CallMessage = 0,
    DialMessage = 1,    ///< to Jabber: place a call to `phoneNumber`
    DeviceMessage = 2,  ///< see DeviceState
    RestartMessage = 3, ///< to the host, which does nothing
};

enum class JabberCallState : int32_t {
    // To Jabber. TerminateCall, HoldCall, ResumeCall, MuteOn and MuteOff go both ways.
    CallIdle = 0,
    HookUndocked = 1,
    HookDocked = 2,
    HookIdle = 3,
    BaseEvent = 4,
    Hook = 5,
    AcceptCall = 6,
    TerminateCall = 7,
    CallEnded = 8,
    HoldCall = 9,
    ResumeCall = 10,
    MuteOn = 11,
    MuteOff = 12,
    DTMFKey = 13,
    RejectCall = 14,
    // To the host.
    IncomingCall = 15,
    OutgoingCall = 16,
    AnsweredCall = 17,
    InsertCall = 18,

    DeviceChanged = 19, ///< to Jabber
    NoCallState = 20,   ///< in dial and device messages
};

enum class DeviceState : int32_t {
    DeviceAdded = 0,       ///< to Jabber: a device became active; also the reply to the query
    DeviceRemoved = 1,     ///< to Jabber: the active device went away
    ActiveDeviceQuery = 2, ///< to the host
    ActiveDeviceSet = 3,   ///< to the host: make the device with the product id `deviceIndex` active
};

/// The `callId` of a notice that concerns no call.
inline constexpr int32_t kNoCall = -1;

/// A message as it travels. Another process fills it, so its texts need not be terminated. Each character of
/// a wide text holds one byte of UTF-8.
struct JabberCallArgs {
    MessageType messageType;
    JabberCallState callState;
    DeviceState deviceState;
    int32_t callId;
    wchar_t devicePath[128];
    wchar_t contactName[256];
    wchar_t phoneNumber[128];
    char optionName[64];
    char optionValue[64];
    uint32_t deviceIndex;
};
static_assert(sizeof(JabberCallArgs) == 2196);

/// A message as the code uses it.
struct Message {
    MessageType messageType = MessageType::CallMessage;
    JabberCallState callState = JabberCallState::NoCallState;
    DeviceState deviceState = DeviceState::DeviceAdded;
    int32_t callId = 0; ///< Jabber's own; in a dial message the contact's id
    std::wstring devicePath{};
    std::wstring contactName{};
    std::wstring phoneNumber{};
    std::string optionName{};
    std::string optionValue{};
    uint32_t deviceIndex = 0;

    bool operator==(const Message&) const = default;
};

/// Cuts a wide text to its field less the terminator, and a narrow one to its field. All other bytes are 0.
JabberCallArgs MakePipeArgs(const Message& message);
/// Reads each text up to its terminator or the end of its field.
Message readPipeArgs(const JabberCallArgs& record);

/// The name of the record's call state, or "Unknown" for one that has none in the log.
std::string GetCallState(const JabberCallArgs& record);

/// The text in a field that may lack the terminator.
template <typename Character, size_t N>
std::basic_string<Character> boundedText(const Character (&field)[N]) {
    const Character* const end = std::char_traits<Character>::find(field, N, Character());
    return {field, end ? end : field + N};
}

} // namespace Jabber
