#pragma once

#include <string>

namespace Platform {

/// Returns the "host:port" of the proxy that the desktop's settings, their script or the environment name for
/// this address. The text is empty for a direct connection, and for a proxy of a kind other than http or
/// https. It blocks while a script is fetched, and may be called from any thread.
std::string httpProxyFor(const std::string& url);

} // namespace Platform
