#pragma once

#include <string>

namespace Platform {

/// Returns the "host:port" of the proxy that the desktop's settings, their script or the environment name for
/// this address. The text is empty for a direct connection, and for a proxy of a kind other than http or
/// https. It blocks while a script is fetched, for 10 seconds at most, and may be called from any thread. A
/// script that has not come by then names no proxy.
std::string httpProxyFor(const std::string& url);

} // namespace Platform
