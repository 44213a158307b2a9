#pragma once

#include "Plugins/Services/Foxglove/CRestResponse.h"
#include "Plugins/Services/Foxglove/Http/HttpServer.h"

#include <functional>
#include <string>
#include <vector>

/// One command of a service.
struct SubHandlers {
    const char* name;  ///< the last part of its path
    const char* label; ///< names it in the log when it ends by an exception
    /// Makes the answer, or throws a `RestFailure`. After any other exception no answer is sent.
    std::function<TextSerializablePtr(const Http::Request&)> handler;
};

/// Ends a command with an error answer.
struct RestFailure {
    RestErrorPtr error;
};

/// Logs the failure and throws a `RestFailure`. A `logText` that is not empty is logged in place of
/// `description`.
[[noreturn]] void failRequest(CRestError::RestErrorType type, const std::string& description,
                              int errorCode = 0, const std::string& logText = "");

void logSuccess(const std::string& label);

/// Logs the command's success and makes its answer.
template <typename T>
TextSerializablePtr succeed(RestResponseType type, T result, const char* description) {
    logSuccess(description);
    return makeResponse(type, std::move(result), description);
}

/// The parameter's text without what is not UTF-8, which would make an answer invalid JSON.
std::wstring wideParameter(const Http::Request& request, const char* name);
/// Whether the text is "true", in any letter case.
bool isTrue(const std::string& text);

/// A service of the web server: its path and its commands. Commands run on several server threads at once, so
/// services keep no state of their own.
class CWebServiceHandler {
public:
    /// Serves each command below the service's path. The service need not outlive this call.
    void addHandlerToServer(Http::Server& server) const;

    static void sendResponse(const Http::Request& request, Http::Connection& connection,
                             const std::string& text);

protected:
    /// `resource` is the base path and the service's own path.
    CWebServiceHandler(std::string resource, std::vector<SubHandlers> handlers)
        : m_resource(std::move(resource)), m_handlers(std::move(handlers)) {}

private:
    const std::string m_resource;
    const std::vector<SubHandlers> m_handlers;
};
