#pragma once

#include "Plugins/Services/Foxglove/CWebServiceHandler.h"

#include <memory>
#include <string>

class CDeviceContainer;

/// The device session that the parameter "sess" names; fails the request when there is none.
std::shared_ptr<CDeviceContainer> findSession(const Http::Request& request);

/// Registering programs as clients.
struct CSessionManagerHandler : CWebServiceHandler {
    explicit CSessionManagerHandler(const std::string& basePath);
};
/// Call control for registered clients, as softphones have it.
struct CCallServicesHandler : CWebServiceHandler {
    explicit CCallServicesHandler(const std::string& basePath);
};
/// The active device: its identity, its events, ringing and audio.
struct CDeviceServicesHandler : CWebServiceHandler {
    explicit CDeviceServicesHandler(const std::string& basePath);
};
/// Which device events a session's polls hand out.
struct CEventManagerHandler : CWebServiceHandler {
    explicit CEventManagerHandler(const std::string& basePath);
};
/// The user's call preferences.
struct CUserPreferenceHandler : CWebServiceHandler {
    explicit CUserPreferenceHandler(const std::string& basePath);
};

/// Serves all of them below the base path.
inline void addServices(Http::Server& server, const std::string& basePath) {
    CDeviceServicesHandler(basePath).addHandlerToServer(server);
    CCallServicesHandler(basePath).addHandlerToServer(server);
    CSessionManagerHandler(basePath).addHandlerToServer(server);
    CEventManagerHandler(basePath).addHandlerToServer(server);
    CUserPreferenceHandler(basePath).addHandlerToServer(server);
}
