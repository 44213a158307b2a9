#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

/// The change that a call-state event reports, or the request that it makes.
enum eCallState : int32_t {
    UNKNOWN = 0,
    ACCEPT_CALL = 1,    ///< asks the softphone to answer the call
    TERMINATE_CALL = 2, ///< asks the softphone to end the call
    HOLD_CALL = 3,      ///< asks the softphone to hold the call
    RESUME_CALL = 4,    ///< asks the softphone to resume the call
    FLASH = 5,
    CALL_IN_PROGRESS = 6,
    CALL_RINGING = 7,
    CALL_ENDED = 8,
    TRANSFER_TO_HEADSET = 9,
    TRANSFER_TO_SPEAKER = 10,
    MUTEON = 11,
    MUTEOFF = 12,
    MOBILE_CALL_RINGING = 13,
    MOBILE_CALL_IN_PROGRESS = 14,
    MOBILE_CALL_ENDED = 15,
    DON = 16,
    DOFF = 17,
    CALL_IDLE = 18, ///< no call is left
    PLAY = 19,
    PAUSE = 20,
    STOP = 21,
    DTMF_KEY = 22,
    REJECT_CALL = 23, ///< asks the softphone to reject the ringing call
    MAKE_CALL = 24,
    TALK_PRESS = 25,
    IDLE_AUDIO_ON = 26, ///< the talk button opened the headset's audio without a call
    DOCKED = 27,
    UNDOCKED = 28,
    BASE_EVENT = 29,
    ANSWERED_AND_ENDED = 30,
    UNANSWERED_AND_ENDED = 31,
    DEVICE_CHANGED = 32, ///< a call moved to another device, or talk was pressed without a call
    DEVICE_ADDED = 33,
    DEVICE_REMOVED = 34,
};

/// What caused an event.
enum eActionSource : int32_t {
    ACTION_SOURCE_DOCKED = 1,
    ACTION_SOURCE_UNDOCKED = 2,
    ACTION_SOURCE_TALK_BUTTON = 3,
    ACTION_SOURCE_SOFTPHONE = 4, ///< the softphone or the framework itself
    ACTION_SOURCE_NO_DEVICE = 5, ///< no call-control device is attached
    ACTION_SOURCE_BASE_BUTTON = 6,
    ACTION_SOURCE_IDLE_TALK_BUTTON = 7,
};

/// Keys and values of the options of an event.
namespace Corvex::Options {
inline constexpr char DTMF_KEY[] = "DTMFKey";
inline constexpr char CONTACT_PHONE[] = "ContactPhone";
inline constexpr char CONTACT_NAME[] = "ContactName";
inline constexpr char CONTACT_FRIENDLY_NAME[] = "ContactFriendlyName";
inline constexpr char LINETYPE[] = "LineType";
inline constexpr char DIRECTION[] = "Direction";
inline constexpr char DURATION[] = "Duration";
inline constexpr char ANSWERED_IN_SOFTPHONE[] = "AnsweredInSoftphone";
inline constexpr char PLUGIN_ID[] = "PluginId";
inline constexpr char SESSION_GUID[] = "SessionGUID";
} // namespace Corvex::Options
namespace Corvex::Direction {
inline constexpr char UNKNOWN[] = "Unknown";
inline constexpr char INBOUND[] = "Inbound";
inline constexpr char OUTBOUND[] = "Outbound";
} // namespace Corvex::Direction
/// The values of the option LINETYPE. The namespace is not named LineType, so that the enumeration of that
/// name stays usable inside `Corvex`.
namespace Corvex::LineTypeText {
inline constexpr char PSTN[] = "LINE_TYPE_PSTN";
inline constexpr char VOIP[] = "LINE_TYPE_VOIP";
inline constexpr char MOBILE[] = "LINE_TYPE_MOBILE";
} // namespace Corvex::LineTypeText

/// One call-state event. Plug-ins built as libraries of their own read it, so its layout is fixed. It is
/// delivered synchronously: receivers copy what they keep. All texts are terminated.
struct CallStateEventArgs {
    struct Option {
        char key[64];
        char value[64];
    };
    static constexpr size_t kMaxOptions = 32;

    eCallState callState = UNKNOWN;
    int32_t actionSource = 0; ///< eActionSource
    int32_t optionCount = 0;  ///< the number of filled entries at the start of `options`
    Option options[kMaxOptions] = {};
    /// The session that owns the call gets the softphone's own id, and all other receivers get the call
    /// manager's local id. It is -1 for an event without a call.
    int32_t callId = 0;
    int32_t conferenceId = 0;
    bool inConference = false;
    void* context = nullptr; ///< always null
    wchar_t pluginName[128] = {};
    wchar_t contactName[128] = {};
    wchar_t devicePath[256] = {};
    double duration = 0; ///< the length of the call in seconds, set with CALL_ENDED
};

/// Fills one option; each text is cut to 63 bytes. An index above 31 changes nothing. Leaves `optionCount` to
/// the caller.
void setEventArgsOption(CallStateEventArgs& args, size_t index, const std::string& key,
                        const std::string& value);

/// Returns the name of a state up to REJECT_CALL, of ANSWERED_AND_ENDED and of UNANSWERED_AND_ENDED. For any
/// other state it returns "<undefined>=" followed by the number.
std::string CallState2String(eCallState state);
