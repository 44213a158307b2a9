#pragma once

#include "Api/Calls/CallStateEventArgs.h"
#include "Api/Calls/DeviceStateEventArgs.h"

/// Receives every change of a call's or a device's state. The callbacks run on the thread that made the
/// change, often with the call manager's lock held: never wait in them for another thread that uses the call
/// manager.
class ICallManagerCallback {
public:
    /// Results are ignored.
    virtual bool OnCallStateChanged(const CallStateEventArgs& args) = 0;
    virtual bool OnDeviceStateChanged(const DeviceStateEventArgs& args) = 0;

protected:
    virtual ~ICallManagerCallback() = default;
};
