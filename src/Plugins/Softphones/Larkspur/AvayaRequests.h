#pragma once

#include "Api/Calls/CallStateEventArgs.h"
#include "Api/Sessions/ICallEvents.h"

#include <string>

/// The requests to the Avaya client, each as the JSON text that is sent. `callId` is the client's own.
namespace create_requests {

std::string CreateRegisterRequest();
std::string CreateUnregisterRequest();
std::string CreateAcceptRequest(const std::string& callId);
std::string CreateTerminateRequest(const std::string& callId);
std::string CreateHoldRequest(bool held, const std::string& callId);
std::string CreateMuteRequest(bool muted, const std::string& callId);
std::string CreateMakeCallRequest(const CallRequestEventArgs& request);
/// `key` is a DTMF_KEY event.
std::string CreateDTMFRequest(const CallStateEventArgs& key, const std::string& callId);

} // namespace create_requests
