#pragma once

#include <string>

namespace Platform {

/// The "host:port" of the proxy that the desktop's settings, their script or the environment name for this
/// address. Empty for a direct connection, and for a proxy of another kind than http or https. It blocks
/// while a script is fetched, and may be called from any thread.
std::string httpProxyFor(const std::string& url);

} // namespace Platform
