#pragma once

#include "Api/Devices/IDisplayDeviceCall.h"

#include <cstdint>

/// One call that a display device reports.
struct DisplayDeviceCallData {
    DM_GUID sessionId;
    int32_t callId = 0;
    DDCallState callState{};
    DDSoftphoneID softphoneId = 0;
    wchar_t callerName[128] = {};   ///< terminated
    wchar_t friendlyName[128] = {}; ///< terminated
};

enum MOCDisplayEventType : int32_t {
    MOC_DISPLAY_CALL_STATES = 1,
    MOC_DISPLAY_CALLER_NAME = 2,
    MOC_DISPLAY_FRIENDLY_NAME = 3,
};

struct MOCDisplayEventArgs {
    MOCDisplayEventType type{};
    int32_t count = 0; ///< valid entries of `calls`
    DisplayDeviceCallData calls[4];
};
