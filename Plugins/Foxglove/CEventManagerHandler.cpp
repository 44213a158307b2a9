#include "Plugins/Foxglove/CPluginInterface.h"
#include "Plugins/Foxglove/Services.h"
#include "Utility/Trace.h"

#include <boost/lexical_cast.hpp>

namespace {

/// One command: its numbers and what they do to the session's container, which gives the answer.
struct RegistryCommand {
    const char* name;
    const char* label;
    const char* description;
    bool hasQueue;
    const char* number; ///< a further parameter of at least 1, or null
    int (*run)(CDeviceContainer& container, int queue, int number);
};

constexpr int kAll = CDeviceContainer::kAllQueues;
constexpr char kRegistered[] = "Queue's Currently Registered";

// clang-format off
constexpr RegistryCommand kCommands[] = {
    {"GetRegistry",    "Get Registry",    kRegistered,           false, nullptr, [](CDeviceContainer& container, int, int)       { return container.getRegistry(); }},
    {"SetRegistry",    "Set Registry",    kRegistered,           true,  nullptr, [](CDeviceContainer& container, int queue, int) { container.setRegistry(queue); return queue; }},
    {"AddRegistry",    "Add Registry",    kRegistered,           true,  nullptr, [](CDeviceContainer& container, int queue, int) { return container.addRegistry(queue); }},
    {"RemoveRegistry", "Remove Registry", kRegistered,           true,  nullptr, [](CDeviceContainer& container, int queue, int) { return container.removeRegistry(queue); }},
    {"GlobalTTL",      "GlobalTTL",       "Current TTL",           false, "ttl", [](CDeviceContainer& container, int, int ttl)       { container.updateEventTTL(kAll, ttl); return ttl; }},
    {"GlobalMaxCount", "GlobalMaxCount",  "Current Max Events",    false, "max", [](CDeviceContainer& container, int, int max)       { container.updateEventMaxCount(kAll, max); return max; }},
    {"TTL",            "TTL",             "Current TTL Per Queue", true,  "ttl", [](CDeviceContainer& container, int queue, int ttl) { container.updateEventTTL(queue, ttl); return ttl; }},
    {"MaxCount",       "MaxCount",        "Max Events Per Queue",  true,  "max", [](CDeviceContainer& container, int queue, int max) { container.updateEventMaxCount(queue, max); return max; }},
};
// clang-format on

int readNumber(const Http::Request& request, const RegistryCommand& command, const char* name, int lowest) {
    const std::string text = formDecoded(request, name);
    int number = 0;
    if (!boost::conversion::try_lexical_convert(text, number) || number < lowest)
        failRequest(CRestError::REST_ERROR_COMMAND, "Invalid parameters", 0,
                    std::string(command.name) + ": Invalid parameters: " + text);
    return number;
}

TextSerializablePtr runCommand(const RegistryCommand& command, const Http::Request& request) {
    const auto container = findSession(formDecoded(request, "sess"));
    constexpr int kAny = std::numeric_limits<int>::min();
    const int queue = command.hasQueue ? readNumber(request, command, "queue", kAny) : 0;
    const int number = command.number ? readNumber(request, command, command.number, 1) : 0;
    container->touch();
    return makeResponse(REST_TYPE_INTEGER, command.run(*container, queue, number), command.description);
}

std::vector<SubHandlers> subHandlers() {
    std::vector<SubHandlers> handlers;
    for (const RegistryCommand& command : kCommands) {
        handlers.push_back({command.name, command.label,
                            [&command](const Http::Request& request) { return runCommand(command, request); }});
    }
    return handlers;
}

} // namespace

CEventManagerHandler::CEventManagerHandler(const std::string& basePath)
    : CWebServiceHandler(basePath + "/EventManager", subHandlers()) {}
