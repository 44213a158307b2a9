#include "Plugins/Softphones/Larkspur/AvayaRequests.h"

#include "Base/JsonSerializer.h"
#include "Base/TypeConverter.h"

#include <chrono>
#include <map>

namespace create_requests {
namespace {

constexpr char kOurName[] = "Corvex";

/// Microseconds since 1970. The client's answers are not matched against it.
std::string transactionId() {
    using namespace std::chrono;
    return std::to_string(duration_cast<microseconds>(system_clock::now().time_since_epoch()).count());
}

/// The only request whose members are not all texts.
struct MakeCallReq {
    std::string remotePartyNumber;

    static void serialize(JsonSerializer& json, const MakeCallReq& request) {
        json.setValue("remotePartyNumber", request.remotePartyNumber);
        json.setValue("video", false);
        json.setValue("subject", "");
        json.setValue("conferencePasscode", "");
        json.setValue("conferenceId", 0);
        json.setValue("lineAppearanceOwner", "");
        json.setValue("lineAppearanceId", 0);
        json.setValue("transactionId", transactionId());
    }
};

std::string request(const std::string& mediaType, std::map<std::string, std::string> members) {
    members["transactionId"] = transactionId();
    JsonSerializer json;
    json.setStringMap("vnd.avaya.clientresources." + mediaType, members);
    return json.serialize();
}

std::string textOf(bool value) {
    return value ? "true" : "false";
}

} // namespace

// clang-format off
std::string CreateRegisterRequest()                                     { return request("RegisterRequest.v1",       {{"applicationId", kOurName}}); }
std::string CreateUnregisterRequest()                                   { return request("UnregisterRequest.v1",     {{"applicationId", kOurName}}); }
std::string CreateAcceptRequest(const std::string& callId)              { return request("call.AcceptRequest.v1",    {{"callId", callId}}); }
std::string CreateTerminateRequest(const std::string& callId)           { return request("call.TerminateRequest.v1", {{"callId", callId}}); }
std::string CreateHoldRequest(bool held, const std::string& callId)     { return request("call.HoldRequest.v1",      {{"callId", callId}, {"held", textOf(held)}}); }
std::string CreateMuteRequest(bool muted, const std::string& callId)    { return request("call.MuteRequest.v1",      {{"callId", callId}, {"muted", textOf(muted)}}); }
std::string CreateDTMFRequest(const CallStateEventArgs& key, const std::string& callId) {
    return request("call.DTMFRequest.v1", {{"callId", callId}, {"dtmfstring", key.options[0].value}});
}
// clang-format on

std::string CreateMakeCallRequest(const CallRequestEventArgs& request) {
    JsonSerializer json;
    json.setValue("vnd.avaya.clientresources.call.CreateRequest.v1", MakeCallReq{utf8(request.phone)});
    return json.serialize();
}

} // namespace create_requests
