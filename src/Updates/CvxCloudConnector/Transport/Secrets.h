#pragma once

#include <string>

namespace Cloud {

/// Returns an address or header lines as they may be logged or shown: "***" stands for the value of every
/// authorization header and of the parameter "refresh_token".
std::string hideSecrets(std::string text);

} // namespace Cloud
