#pragma once

#include "Api/Devices/IDisplayDeviceCall.h"
#include "CallManager/Call.h"

#include <string>

/// One call as a display device shows it; a copy of the call's values.
class DisplayDeviceCall : public IDisplayDeviceCall {
public:
    // clang-format off
    void           Release() override                              { delete this; }
    DM_GUID        getSessionId() const override                   { return m_sessionId; }
    DMResult       setSessionId(DM_GUID id) override               { m_sessionId = id; return DM_RESULT_SUCCESS; }
    int32_t        getCallId() const override                      { return m_callId; }
    DMResult       setCallId(int32_t id) override                  { m_callId = id; return DM_RESULT_SUCCESS; }
    DDCallState    getCallState() const override                   { return m_callState; }
    DMResult       setCallState(DDCallState state) override        { m_callState = state; return DM_RESULT_SUCCESS; }
    DDSoftphoneID  getSoftphoneID() const override                 { return m_softphoneId; }
    DMResult       setSoftphoneID(DDSoftphoneID id) override       { m_softphoneId = id; return DM_RESULT_SUCCESS; }
    const wchar_t* getCallerId() const override                    { return m_callerId.c_str(); }
    DMResult       setCallerId(const wchar_t* callerId) override   { m_callerId = callerId; return DM_RESULT_SUCCESS; }
    const wchar_t* getFriendlyName() const override                { return m_friendlyName.c_str(); }
    DMResult       setFriendlyName(const wchar_t* name) override   { m_friendlyName = name; return DM_RESULT_SUCCESS; }
    // clang-format on

private:
    DM_GUID m_sessionId{};
    int32_t m_callId = 0;
    DDCallState m_callState = DD_CALL_STATE_UNKNOWN;
    DDSoftphoneID m_softphoneId = 0;
    std::wstring m_callerId;
    std::wstring m_friendlyName;
};

/// Turns calls and plug-ins into what display devices know.
class DisplayDeviceCallHandler {
public:
    /// Returns a new entry that the caller owns, or null when the device does not show the call. A device
    /// shows its own calls, all unanswered calls, and those that ended unanswered.
    static DisplayDeviceCall* getDisplayCall(Corvex::ptCall call, Corvex::DeviceInfo* device);
    static DisplayDeviceCall* getDisplayCallFromCall(Corvex::ptCall call); ///< always a new entry
    static DDCallState GetDDCallState(eInternalCallState state);
    static DDSoftphoneID GetDDSoftphoneId(int32_t pluginId); ///< 0 when displays do not know the plug-in
    static int32_t GetSoftphoneId(DDSoftphoneID softphone);  ///< 0 when no plug-in has this id
};
