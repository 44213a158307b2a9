#pragma once

#include <cstdint>

/// Result of the call manager's commands.
enum CMResult : int32_t {
    CM_RESULT_SUCCESS = 0,
    CM_RESULT_FAIL = 1,             ///< an exception was caught or a device call failed
    CM_RESULT_INVALID_ARGUMENT = 2, ///< a null session, call or contact
    CM_RESULT_CALL_ACTIVE = 3,      ///< `makeCall` during a call
    CM_RESULT_NO_ACTIVE_DEVICE = 4, ///< `enableAudio` without an active device
    CM_RESULT_DEVICE_OWNS_LINK = 5, ///< `enableAudio` on a device that opens its audio link itself
    CM_RESULT_NOT_VOIP = 6,         ///< `setAudioRoute` on a call that is not a VOIP call
    CM_RESULT_NOT_SUPPORTED = 7,
    CM_RESULT_NO_DEVICE = 8, ///< `setCallControl` is on, but found no device to attach
};

/// Where a call's audio is.
enum eAudioRoute : int32_t {
    ToHeadset = 0,
    ToSpeaker = 1,
    ToHandset = 2, ///< only mobile calls that went to the phone itself
};

/// `incomingCall` takes a ring tone but does not use it. Softphones pass RING_TONE_UNKNOWN.
enum RingTone : int32_t { RING_TONE_UNKNOWN = 0 };
