#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Plugins/Services/Foxglove/CPluginInterface.h"
#include "Plugins/Services/Foxglove/RestCallRecords.h"
#include "Plugins/Services/Foxglove/Services.h"

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace {

// What registered clients report or ask

/// What a command needs of the request, filled before it runs.
struct Arguments {
    CRestCall call;
    CRestContact contact;
    eAudioRoute route = ToHeadset;
    bool muted = false;
};

enum Needs : unsigned { NeedsCall = 1, NeedsContact = 2, NeedsRoute = 4, NeedsTone = 8 };

struct CallCommand {
    const char* name;
    const char* label;       ///< in log lines and error texts
    const char* description; ///< of the success answer
    unsigned needs;
    CMResult (*run)(ICallCommand& command, Arguments& with);
};

// clang-format off
constexpr CallCommand kCallCommands[] = {
    {"IncomingCall",    "Incoming Call",    "Incoming Call",     NeedsCall | NeedsContact | NeedsRoute | NeedsTone, [](ICallCommand& command, Arguments& with) { return command.incomingCall(&with.call, &with.contact, RING_TONE_UNKNOWN, with.route); }},
    {"OutgoingCall",    "Outgoing Call",    "Outgoing Call",     NeedsCall | NeedsContact | NeedsRoute,             [](ICallCommand& command, Arguments& with) { return command.outgoingCall(&with.call, &with.contact, with.route); }},
    {"TerminateCall",   "Terminate Call",   "Terminate Call",    NeedsCall,                                         [](ICallCommand& command, Arguments& with) { return command.terminateCall(&with.call); }},
    {"AnswerCall",      "Answered Call",    "Answered Call",     NeedsCall,                                         [](ICallCommand& command, Arguments& with) { return command.answeredCall(&with.call); }},
    {"HoldCall",        "Hold Call",        "Hold Call",         NeedsCall,                                         [](ICallCommand& command, Arguments& with) { return command.holdCall(&with.call); }},
    {"ResumeCall",      "Resume Call",      "Resume Call",       NeedsCall,                                         [](ICallCommand& command, Arguments& with) { return command.resumeCall(&with.call); }},
    {"MuteCall",        "Mute Call",        "Mute Call",         0,                                                 [](ICallCommand& command, Arguments& with) { return command.muteCall(with.muted); }},
    {"InsertCall",      "Insert Call",      "Insert Call",       NeedsCall | NeedsContact,                          [](ICallCommand& command, Arguments& with) { return command.insertCall(&with.call, &with.contact); }},
    {"SetAudioRoute",   "Set Audio Route",  "Set Audio Route",   NeedsCall | NeedsRoute,                            [](ICallCommand& command, Arguments& with) { return command.setAudioRoute(&with.call, with.route); }},
    {"SetConferenceId", "Set ConferenceId", "Set Conference Id", NeedsCall,                                         [](ICallCommand& command, Arguments& with) { return command.setConferenceId(&with.call); }},
    {"MakeCall",        "Make Call",        "Make Call",         NeedsContact,                                      [](ICallCommand& command, Arguments& with) { return command.makeCall(&with.contact); }},
};
// clang-format on

[[noreturn]] void refuseParameters(const std::string& logText) {
    failRequest(CRestError::REST_ERROR_COMMAND, "Invalid parameters", 0, logText);
}

eAudioRoute getAudioRoute(const std::string& text) {
    if (text == "ToHeadset") return ToHeadset;
    if (text == "ToSpeaker") return ToSpeaker;
    refuseParameters("Audio Route: Invalid parameter: " + text);
}

void checkRingTone(const std::string& text) {
    if (text != "Unknown") refuseParameters("Ring Tone: Invalid parameter: " + text);
}

void readArguments(const Http::Request& request, const CallCommand& command, Arguments& arguments) {
    const std::string failure = command.label + std::string(": Fail to populate ");
    if (command.needs & NeedsCall) {
        if (const int result = arguments.call.populateCallFromJsonString(request.parameter("callID")))
            refuseParameters(failure + "call from Json string: " + std::to_string(result));
    }
    if (command.needs & NeedsContact) {
        if (const int result = arguments.contact.populateContactFromJsonString(request.parameter("contact")))
            refuseParameters(failure + "contact from Json string: " + std::to_string(result));
    }
    if (command.needs & NeedsRoute) arguments.route = getAudioRoute(request.parameter("route"));
    if (command.needs & NeedsTone) checkRingTone(request.parameter("tones"));
    arguments.muted = isTrue(request.parameter("muted"));
}

/// Returns the client that the request names, or fails the request. `blank` goes before the name in the error
/// text, because clients expect no space there for some commands.
CUserPluginPtr findClient(const Http::Request& request, const char* blank = " ") {
    const std::wstring wideName = wideParameter(request, "name");
    if (CUserPluginPtr client = plugin().getPluginByName(wideName)) return client;
    const std::string name = utf8(wideName);
    const std::string text = "Couldn't find plugin with the given name of:";
    failRequest(CRestError::REST_ERROR_ARGUMENT, text + blank + name, 0, text + " " + name);
}

TextSerializablePtr runCallCommand(const CallCommand& command, const Http::Request& request) {
    const CUserPluginPtr client = findClient(request);
    const CUserPlugin::CallCommandPtr callCommand = client->getCallCommand();
    const std::string label = command.label;
    if (!callCommand) {
        const std::string text = "Internal Error(CallCommand): CallCommand is NULL";
        // Clients expect the misspelt text for this command.
        const bool isMute = command.name == std::string_view("MuteCall");
        failRequest(CRestError::REST_ERROR_COMMAND,
                    isMute ? "Internal Error(CallCommand): CallComand is NULL" : text, -1,
                    label + ": " + text);
    }
    Arguments arguments;
    readArguments(request, command, arguments);
    if (const CMResult result = command.run(*callCommand, arguments)) {
        const std::string code = std::to_string(result);
        failRequest(CRestError::REST_ERROR_COMMAND,
                    "Executing " + label + " command returned error code: " + code, result,
                    label + ": Executing command returned error code: " + code);
    }
    logSuccess(label);
    return makeResponse(REST_TYPE_BOOL, true, command.description);
}

// Events from the framework

TextSerializablePtr handleCallManagerState(const Http::Request&) {
    ICallManagerState* object = nullptr;
    ISessionManager* const sessions = plugin().sessionManager();
    const SMResult result = sessions ? sessions->getCallManagerState(&object) : SM_RESULT_NO_SESSION_MANAGER;
    const std::unique_ptr<ICallManagerState, IDisposableDeleter> state(object);
    if (result != SM_RESULT_SUCCESS) {
        const std::string text =
            " get CallManagerState from Tesselkit. Returned error code: " + std::to_string(result);
        failRequest(CRestError::REST_ERROR_COMMAND, "Failed to" + text, result,
                    "Call Manager State: Couldn't" + text);
    }
    if (!state)
        failRequest(CRestError::REST_ERROR_COMMAND,
                    "Internal Error(CallManagerState): CallManagerState is NULL", -1);
    return succeed(REST_TYPE_CALL_MANAGER_STATE,
                   TextSerializablePtr(std::make_shared<CRestCallManagerState>(*state)),
                   "Call Manager State");
}

TextSerializablePtr handleEvents(const Http::Request&) {
    return succeed(REST_TYPE_STRING_ARRAY, plugin().callStates().takeAll(), "Session Events");
}

/// A client that the framework refused has no queues.
template <typename T>
std::vector<T> takeEvents(const CUserPluginPtr& client, EventQueue<T>& (CUserPlugin::*queue)(),
                          const char* what) {
    if (!client->isRegistered()) {
        const std::string text = " get " + std::string(what) + " from Tesselkit. Returned error code: 1";
        failRequest(CRestError::REST_ERROR_COMMAND, "Failed to" + text, 1, "Couldn't" + text);
    }
    return ((*client).*queue)().takeAll();
}

TextSerializablePtr handleSMCallEvents(const Http::Request& request) {
    return succeed(REST_TYPE_STRING_ARRAY,
                   takeEvents(findClient(request), &CUserPlugin::sessionManagerEvents, "SessionCallEvents"),
                   "Session Call Events");
}

TextSerializablePtr handleCallEvents(const Http::Request& request) {
    return succeed(REST_TYPE_CALL_STATE_ARRAY,
                   takeEvents(findClient(request, ""), &CUserPlugin::callEvents, "CallEvents"),
                   "Call Events");
}

TextSerializablePtr handleCallRequests(const Http::Request& request) {
    return succeed(REST_TYPE_CONTACT_ARRAY,
                   takeEvents(findClient(request, ""), &CUserPlugin::callRequests, "CallRequests"),
                   "Call Requests");
}

std::vector<SubHandlers> subHandlers() {
    // clang-format off
    std::vector<SubHandlers> handlers = {
        {"CallManagerState",         "Call Manager State",  handleCallManagerState},
        {"Events",                   "Session Events",      handleEvents},
        {"SessionManagerCallEvents", "Session Call Events", handleSMCallEvents},
        {"CallEvents",               "Call Events",         handleCallEvents},
        {"CallRequests",             "Call Requests",       handleCallRequests},
    };
    // clang-format on
    for (const CallCommand& command : kCallCommands) {
        handlers.push_back({command.name, command.label, [&command](const Http::Request& request) {
                                return runCallCommand(command, request);
                            }});
    }
    return handlers;
}

} // namespace

CCallServicesHandler::CCallServicesHandler(const std::string& basePath)
    : CWebServiceHandler(basePath + "/CallServices", subHandlers()) {}
