#include "Plugins/Services/Foxglove/CWebServiceHandler.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"

#include <strings.h>

#include <memory>
#include <string>

namespace {

void answer(const SubHandlers& command, const Http::Request& request, Http::Connection& connection) {
    TextSerializablePtr response;
    try {
        response = command.handler(request);
    } catch (const RestFailure& failure) {
        response = makeResponse(REST_TYPE_ERROR, "", "", failure.error);
    }
    CJSONSerializer serializer;
    response->serialize(serializer);
    CWebServiceHandler::sendResponse(request, connection, serializer.write());
}

void handle(const SubHandlers& command, const Http::Request& request, Http::Connection& connection) {
    if (request.method == "OPTIONS") return CWebServiceHandler::sendResponse(request, connection, "");
    try {
        answer(command, request, connection);
    } catch (const std::exception& error) {
        LOG_ERROR("Error occurred while handling %s response: %s", command.label, error.what());
    } catch (...) {
        LOG_FATAL("Unexpected error while handling %s response", command.label);
    }
}

} // namespace

void failRequest(CRestError::RestErrorType type, const std::string& description, int errorCode,
                 const std::string& logText) {
    LOG_ERROR(logText.empty() ? description : logText);
    throw RestFailure{std::make_shared<CRestError>(type, description, errorCode)};
}

void logSuccess(const std::string& label) {
    LOG_INFO(label + ": Successful");
}

void CWebServiceHandler::addHandlerToServer(Http::Server& server) const {
    for (const SubHandlers& command : m_handlers) {
        const std::string path = m_resource + "/" + command.name;
        server.addResource(path, [path, command](const Http::Request& request, Http::Connection& connection) {
            const funclog guard(path.c_str()); // tells which command the lines in between belong to
            handle(command, request, connection);
        });
    }
}

std::wstring wideParameter(const Http::Request& request, const char* name) {
    return wide(request.parameter(name));
}

bool isTrue(const std::string& text) {
    return strcasecmp(text.c_str(), "true") == 0;
}

void CWebServiceHandler::sendResponse(const Http::Request& request, Http::Connection& connection,
                                      const std::string& text) {
    Http::Response response;
    const auto addHeader = [&](const char* name, const std::string& value) {
        response.headers.emplace_back(name, value);
    };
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

    const std::string callback = request.parameter("callback");
    response.body = callback.empty() ? text : callback + "(" + text + ")";
    connection.answer(std::move(response));
}
