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
/// Operations return SM_RESULT_INVALID_ARGUMENT for a null pointer. When a text and its terminator do not
/// fit, they return SM_RESULT_FAIL and leave the buffer unchanged.
class TESSEL_API ISession {
public:
    virtual void Release() = 0;
    virtual SMResult getSessionId(wchar_t* buffer, uint32_t length) = 0; ///< the GUID: 36 characters
    virtual SMResult getPluginId(int32_t* id) = 0;
    virtual SMResult getPluginName(wchar_t* buffer, uint32_t length) = 0;
    /// Adds a subscriber, which the session does not own. It gets no events of calls that already exist.
    /// Returns SM_RESULT_ALREADY_REGISTERED when it is already subscribed.
    virtual SMResult registerCallback(ICallEvents* events) = 0;
    /// Removes a subscriber and waits for a callback that is running on another thread, for 2 seconds at
    /// most; none begins afterwards. Returns SM_RESULT_NOT_FOUND when it is not subscribed.
    virtual SMResult unregisterCallback(ICallEvents* events) = 0;
    /// Creates a command object, which the caller owns.
    virtual SMResult getCallCommand(ICallCommand** command) = 0;
    /// Always returns SM_RESULT_NOT_SUPPORTED.
    virtual SMResult getCallEvents(ICallEvents** events) = 0;
    /// Creates an object that always forwards to whichever device is active. The caller owns it.
    virtual SMResult getActiveDevice(IDevice** device) = 0;
    virtual SMResult getActiveDeviceName(wchar_t* buffer, int32_t length) = 0;
    virtual SMResult enableAudio(bool enable) = 0;
    virtual ~ISession() = default;
};
