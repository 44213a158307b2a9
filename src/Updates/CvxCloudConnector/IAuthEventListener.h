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
    /// The address of the token request; empty when stored tokens are reused. Show it only through
    /// `hideSecrets`.
    std::string sourceUrl;
};

/// All members are empty or 0 when the error was not caused by an answer of the server.
struct AuthError {
    int64_t curlCode = 0;
    int32_t httpCode = 0; ///< 0 without an answer
    int32_t status = 0;   ///< a `ResponseStatus`
    std::string message;
    std::string url; ///< show it only through `hideSecrets`
};

/// Both events may come any number of times and on any thread, including the requester's workers. A listener
/// must return quickly, and must never wait for a request.
class IAuthEventListener {
public:
    virtual void OnClientAuthenticated(const AuthArgs& args) = 0;
    virtual void OnAuthenticationError(const AuthError& error) = 0;
    virtual ~IAuthEventListener() = default;
};

} // namespace Cloud
