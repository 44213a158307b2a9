#include "Plugins/Foxglove/CWebServiceHandler.h"

#include "Utility/Trace.h"
#include "Utility/UriTools.h"

namespace {

/// Answers a preflight in the handler's place.
void handleOptions(const SubHandlers& entry, const Http::Request& request, Http::Connection& connection) {
    if (request.method == "OPTIONS")
        CWebServiceHandler::sendResponse(request, connection, "");
    else
        entry.handler(request, connection);
}

} // namespace

void CWebServiceHandler::addHandlerToServer(Http::Server& server) const {
    for (const SubHandlers* entry = m_handlers; entry->handler; ++entry) {
        server.addResource(m_resource + "/" + entry->name,
                           [entry](const Http::Request& request, Http::Connection& connection) {
                               handleOptions(*entry, request, connection);
                           });
    }
}

std::string CWebServiceHandler::parameter(const Http::Request& request, const char* name) {
    return Corvex::UriTools::UriDecode(request.parameter(name));
}

void CWebServiceHandler::sendResponse(const Http::Request& request, Http::Connection& connection,
                                      const std::string& text) {
    Http::Response response;
    const auto addHeader = [&](const char* name, const std::string& value) { response.headers.emplace_back(name, value); };
    const bool isPreflight = request.method == "OPTIONS";
    if (isPreflight) {
        response.status = 204;
        response.reason = "No Content";
    } else {
        addHeader("Content-Type", "application/json; charset=utf-8");
    }
    addHeader("Access-Control-Allow-Origin", request.header("Origin"));
    if (isPreflight) {
        addHeader("Access-Control-Allow-Methods", "*");
        addHeader("Access-Control-Allow-Headers", "*");
    }
    addHeader("Access-Control-Allow-Credentials", "true");
    addHeader("Access-Control-Allow-Private-Network", "true");

    const std::string callback = parameter(request, "callback");
    response.body = callback.empty() ? text : callback + "(" + text + ")";
    connection.answer(std::move(response));
}

void CWebServiceHandler::sendJsonResponse(const Http::Request& request, Http::Connection& connection,
                                          const TextSerializablePtr& object) {
    try {
        CJSONSerializer serializer;
        object->serialize(serializer);
        sendResponse(request, connection, serializer.write());
    } catch (const std::exception& error) {
        LOG_ERROR("Error occurred while handling response: " + std::string(error.what()));
    } catch (...) {
        LOG_FATAL("Unexpected error while handling response");
    }
}
