#include "Base/Trace.h"
#include "Plugins/Services/Foxglove/CPluginInterface.h"
#include "Plugins/Services/Foxglove/Services.h"

#include <boost/lexical_cast.hpp>

#include <string>
#include <vector>

namespace {

/// One command: its numeric parameters, and the operation on the session's container whose result is the
/// answer.
struct RegistryCommand {
    const char* name;
    const char* label;
    const char* description;
    bool hasQueue;
    const char* number; ///< a further parameter of at least 1, or null
    // These begin the log line for a parameter that is not a number, and for a number that is too small.
    const char* malformed;
    const char* tooSmall;
    int (*run)(CDeviceContainer& container, int queue, int number);
};

constexpr int kAll = CDeviceContainer::kAllQueues;
constexpr char kRegistered[] = "Queue's Currently Registered";

// clang-format off
constexpr RegistryCommand kCommands[] = {
    {"GetRegistry",    "Get Registry",    kRegistered,           false, nullptr, nullptr,                 nullptr,            [](CDeviceContainer& container, int, int)       { return container.getRegistry(); }},
    {"SetRegistry",    "Set Registry",    kRegistered,           true,  nullptr, "SetRegistry: Queue",    nullptr,            [](CDeviceContainer& container, int queue, int) { container.setRegistry(queue); return queue; }},
    {"AddRegistry",    "Add Registry",    kRegistered,           true,  nullptr, "AddRegistry: Queue",    nullptr,            [](CDeviceContainer& container, int queue, int) { return container.addRegistry(queue); }},
    {"RemoveRegistry", "Remove Registry", kRegistered,           true,  nullptr, "RemoveRegistry: Queue", nullptr,            [](CDeviceContainer& container, int queue, int) { return container.removeRegistry(queue); }},
    {"GlobalTTL",      "GlobalTTL",       "Current TTL",           false, "ttl",   "Global TTL",            "Global TTL",       [](CDeviceContainer& container, int, int ttl)       { container.updateEventTTL(kAll, ttl); return ttl; }},
    {"GlobalMaxCount", "GlobalMaxCount",  "Current Max Events",    false, "max",   "Global Max Count",      "Global Max Count", [](CDeviceContainer& container, int, int max)       { container.updateEventMaxCount(kAll, max); return max; }},
    {"TTL",            "TTL",             "Current TTL Per Queue", true,  "ttl",   "HandleTTL",             "TTL",              [](CDeviceContainer& container, int queue, int ttl) { container.updateEventTTL(queue, ttl); return ttl; }},
    {"MaxCount",       "MaxCount",        "Max Events Per Queue",  true,  "max",   "HandleMaxCount",        "Max Count",        [](CDeviceContainer& container, int queue, int max) { container.updateEventMaxCount(queue, max); return max; }},
};
// clang-format on

[[noreturn]] void refuse(const char* what, const std::string& why) {
    failRequest(CRestError::REST_ERROR_COMMAND, "Invalid parameters", 0,
                std::string(what) + ": Invalid parameters: " + why);
}

int readNumber(const Http::Request& request, const RegistryCommand& command, const char* name) {
    try {
        return boost::lexical_cast<int>(request.parameter(name));
    } catch (const boost::bad_lexical_cast& error) {
        refuse(command.malformed, error.what());
    }
}

void logAccepted(const RegistryCommand& command, int queue, int number) {
    if (command.hasQueue && command.number)
        LOG_DEBUG("Queue: %d, %s: %d", queue, command.name, number);
    else if (command.hasQueue)
        LOG_DEBUG("Registry Queue: %d", queue);
    else if (command.number)
        LOG_DEBUG("%s: %d", command.tooSmall, number);
}

TextSerializablePtr runCommand(const RegistryCommand& command, const Http::Request& request) {
    const auto container = findSession(request);
    const int queue = command.hasQueue ? readNumber(request, command, "queue") : 0;
    const int number = command.number ? readNumber(request, command, command.number) : 0;
    if (command.number && number < 1) refuse(command.tooSmall, std::to_string(number));
    logAccepted(command, queue, number);
    container->touch();
    return makeResponse(REST_TYPE_INTEGER, command.run(*container, queue, number), command.description);
}

std::vector<SubHandlers> subHandlers() {
    std::vector<SubHandlers> handlers;
    for (const RegistryCommand& command : kCommands) {
        handlers.push_back({command.name, command.label, [&command](const Http::Request& request) {
                                return runCommand(command, request);
                            }});
    }
    return handlers;
}

} // namespace

CEventManagerHandler::CEventManagerHandler(const std::string& basePath)
    : CWebServiceHandler(basePath + "/EventManager", subHandlers()) {}
