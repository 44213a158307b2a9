#pragma once

#include "Plugins/Foxglove/CRestResponse.h"
#include "Plugins/Foxglove/Http/HttpServer.h"

/// One command of a service: the last part of its path, and what runs it. A static array of these ends with an
/// empty entry.
struct SubHandlers {
    const char* name;
    void (*handler)(const Http::Request& request, Http::Connection& connection);
};

/// A service of the web server: its path and its commands. Commands run on several server threads at once.
class CWebServiceHandler {
public:
    /// `resource` is the base path and the service's own path; `handlers` stays the caller's.
    CWebServiceHandler(std::string resource, const SubHandlers* handlers)
        : m_resource(std::move(resource)), m_handlers(handlers) {}

    /// Serves each command below the service's path. Preflight requests are answered for it.
    void addHandlerToServer(Http::Server& server) const;

    /// The value of a parameter, percent-decoded.
    static std::string parameter(const Http::Request& request, const char* name);
    static void sendResponse(const Http::Request& request, Http::Connection& connection, const std::string& text);
    static void sendJsonResponse(const Http::Request& request, Http::Connection& connection,
                                 const TextSerializablePtr& object);

private:
    const std::string m_resource;
    const SubHandlers* const m_handlers;
};
