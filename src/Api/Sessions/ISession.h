#pragma once

#include "Api/Sessions/SMResult.h"
#include "Portico/Export.h"

#include <cstdint>

class ICallCommand;
class ICallEvents;
class IDevice;

/// One registered client: a plug-in or another program. Whoever registered it ends it with `Release`, after
/// `ISessionManager::unregisterSession`. May be used from any thread.
///
/// Null pointers answer 2. A text that does not fit with its terminator answers 1 and leaves the buffer
/// untouched.
class TESSEL_API ISession {
public:
    virtual void Release() = 0;
    virtual SMResult getSessionId(wchar_t* buffer, uint32_t length) = 0; ///< the GUID: 36 characters
    virtual SMResult getPluginId(int32_t* id) = 0;
    virtual SMResult getPluginName(wchar_t* buffer, uint32_t length) = 0;
    /// Subscribers are not owned. Calls that exist already do not reach a new one. 3 when it is subscribed
    /// already.
    virtual SMResult registerCallback(ICallEvents* events) = 0;
    /// Waits for a running call of the subscriber on another thread; none begins afterwards. 4 when not
    /// subscribed.
    virtual SMResult unregisterCallback(ICallEvents* events) = 0;
    virtual SMResult getCallCommand(ICallCommand** command) = 0; ///< a new object, the caller's
    virtual SMResult getCallEvents(ICallEvents** events) = 0;    ///< always 5
    /// A new object that always stands for the device that is active then; the caller's.
    virtual SMResult getActiveDevice(IDevice** device) = 0;
    virtual SMResult getActiveDeviceName(wchar_t* buffer, int32_t length) = 0;
    virtual SMResult enableAudio(bool enable) = 0;
    virtual ~ISession() = default;
};
