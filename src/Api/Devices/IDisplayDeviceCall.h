#pragma once

#include "Api/Devices/DMResult.h"
#include "Api/Devices/IDisposable.h"

#include <cstdint>

/// A GUID, as its 16 bytes in memory order.
struct DM_GUID {
    uint8_t bytes[16] = {};

    bool operator==(const DM_GUID&) const = default;
};

/// Small number by which a display device knows a softphone; 0 is none.
using DDSoftphoneID = int32_t;
/// Presence as the display shows it; the call manager uses 0, 1 and 6.
using DDPresence = int32_t;

/// State of a call as a display device shows it.
enum DDCallState : int32_t {
    DD_CALL_STATE_UNKNOWN = 0,
    DD_CALL_STATE_IDLE = 1,
    DD_CALL_STATE_RINGING = 2,
    DD_CALL_STATE_CHANGING = 3,
    DD_CALL_STATE_CONNECTED = 4,
    DD_CALL_STATE_HELD = 5,
};

/// One call on the screen of a display device. Its owner ends it with `Release`.
/// The texts are never null and live until they are set again; setting always succeeds.
class IDisplayDeviceCall : public IDisposable {
public:
    virtual DM_GUID getSessionId() const = 0;
    virtual DMResult setSessionId(DM_GUID id) = 0;
    virtual int32_t getCallId() const = 0;
    virtual DMResult setCallId(int32_t id) = 0;
    virtual DDCallState getCallState() const = 0;
    virtual DMResult setCallState(DDCallState state) = 0;
    virtual DDSoftphoneID getSoftphoneID() const = 0;
    virtual DMResult setSoftphoneID(DDSoftphoneID id) = 0;
    virtual const wchar_t* getCallerId() const = 0;
    virtual DMResult setCallerId(const wchar_t* callerId) = 0;
    virtual const wchar_t* getFriendlyName() const = 0;
    virtual DMResult setFriendlyName(const wchar_t* name) = 0;
};
