#pragma once

#include "Updates/CvxCloudConnector/Transport/IHTTPAdapter.h"

#include <string>
#include <vector>

namespace Cloud {

/// Returns an address, header lines or an answer as they may be logged or shown: "***" stands for the value
/// of every authorization header and of the parameter "refresh_token". A JSON answer stays one.
std::string hideSecrets(std::string text);

/// Returns the tokens that the request's header lines and its address hold. Servers often quote the one that
/// they refuse.
std::vector<std::string> secretsOf(const ServerRequest& request);

} // namespace Cloud
