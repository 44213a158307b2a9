#pragma once

#include "Api/Devices/IDisposable.h"

#include <cstdint>

/// One call as it was when the snapshot was taken.
class ICallInfo {
public:
    virtual int32_t getCallId() = 0; ///< the local id
    /// Writes the session's GUID as text. Returns false and writes nothing when the text and its terminator
    /// do not fit.
    virtual bool getSessionId(char* buffer, int32_t length) = 0;
    /// Writes the plug-in name of the session, cut to `length` - 1 characters.
    virtual bool getSource(wchar_t* buffer, int32_t length) = 0;
    virtual bool isActive() = 0; ///< it is the active call or shares that call's conference
    virtual ~ICallInfo() = default;
};

/// Further facts about a call. Every `ICallInfo` implements it too; reach it by a `dynamic_cast`.
class ICallInfoExt {
public:
    virtual bool getRingingDuration(double* seconds) = 0;
    virtual bool isAnsweredInSoftphone() = 0;
    virtual bool isIncoming() = 0;
    virtual bool getCallDuration(double* seconds) = 0;

protected:
    virtual ~ICallInfoExt() = default;
};

class ICallInfoGroup {
public:
    /// Returns a call that the group owns, or null when `index` is out of range.
    virtual ICallInfo* getCall(uint32_t index) = 0;
    virtual uint32_t numCalls() = 0;
    virtual ~ICallInfoGroup() = default;
};

/// A snapshot of the calls. It never changes; whoever received it ends it with `Release`.
class ICallManagerState : public IDisposable {
public:
    virtual bool HasActiveCall() = 0;
    virtual int32_t numberOfCallsOnHold() = 0;
    /// The group stays owned by the snapshot.
    virtual bool getCalls(ICallInfoGroup** group) = 0;
    virtual bool getCallById(int32_t id, ICallInfo** info) = 0;
};
