#pragma once

#include <cstdint>
#include <string>

namespace Cloud {

struct AuthArgs {
    std::string accessToken;
    std::string refreshToken; ///< may be empty
    std::string endUserEndpoint;
    std::string loggingEndpoint;
    std::string apiEndpoint;
    /// Of the token request; empty when stored tokens are reused. Show it only through `hideSecrets`.
    std::string sourceUrl;
};

/// Is empty where no answer of the server caused the error.
struct AuthError {
    int64_t curlCode = 0;
    int32_t httpCode = 0; ///< 0 without an answer
    int32_t status = 0;   ///< a `ResponseStatus`
    std::string message;
    std::string url; ///< show it only through `hideSecrets`
};

/// Both come again and again, on any thread, also on the requester's workers. They must be short, and never
/// wait for a request.
class IAuthEventListener {
public:
    virtual void OnClientAuthenticated(const AuthArgs& args) = 0;
    virtual void OnAuthenticationError(const AuthError& error) = 0;
    virtual ~IAuthEventListener() = default;
};

} // namespace Cloud
