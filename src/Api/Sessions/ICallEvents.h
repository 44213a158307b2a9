#pragma once

#include "Api/Calls/CallStateEventArgs.h"

#include <cstdint>

class IContact;

/// A contact as a record of terminated texts.
struct ContactData {
    wchar_t name[128];
    wchar_t friendlyName[128];
    int32_t id;
    wchar_t sipUri[256];
    wchar_t phone[64];
    wchar_t workPhone[64];
    wchar_t mobilePhone[64];
    wchar_t homePhone[64];
    wchar_t email[64];
};

/// A request to dial this contact. The layout is fixed: plug-ins read it.
struct CallRequestEventArgs : ContactData {};

/// Copies the contact. Each text is cut to two characters less than the size of its array.
CallRequestEventArgs makeCallRequestEventArgs(IContact* contact);

/// Receives the events of a session's own calls. The callbacks run on the thread that made the change, with
/// the call manager's lock held: queue the event and return. Returning false ends the delivery of that event:
/// later subscribers and the session manager's listeners do not see it, and a request (answer, hold, resume)
/// counts as refused.
class ICallEvents {
public:
    virtual bool OnCallStateChanged(const CallStateEventArgs& args) = 0;
    virtual bool OnCallRequest(const CallRequestEventArgs& args) = 0;

protected:
    virtual ~ICallEvents() = default;
};
