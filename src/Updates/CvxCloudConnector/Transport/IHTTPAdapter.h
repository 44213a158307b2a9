#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace Cloud {

enum HTTP_METHOD : int32_t { GET = 0, POST = 1, PUT = 2 };

enum ContentEncoding : int32_t {
    CONTENT_PLAIN = 0,
    CONTENT_GZIP = 1, ///< the caller has compressed the body already
};

struct ServerRequest {
    std::string url;
    std::string body = {};
    std::vector<std::string> headers = {}; ///< "Name: value"
    HTTP_METHOD method = GET;
    ContentEncoding contentEncoding = CONTENT_PLAIN;
    bool logResponseBody = true;
    /// Is asked before the request is sent and then at least once a second; true ends it as a failure. May be
    /// empty.
    std::function<bool()> giveUp = {};
};

enum ResponseStatus : int32_t {
    RESPONSE_OK = 0, ///< the HTTP answers 200, 201 and 204
    RESPONSE_FAILED = 1,
    RESPONSE_NO_INTERNET = 4,
};

/// The class of the error that an answer's body names.
enum ServerReturnType : int32_t {
    RETURN_NONE = 0,
    RETURN_SERVER_ERROR = 1,
    RETURN_AUTH_ERROR = 2, ///< also when there is no internet
    RETURN_REJECTED = 4,
    RETURN_USER_LIMIT_EXCEEDED = 5,
    RETURN_CLIENT_PROFILE_LIMIT_EXCEEDED = 6,
    RETURN_DEVICE_LIMIT_EXCEEDED = 7,
};

constexpr int64_t kHttpNoContent = 204;

struct ServerResponse {
    ResponseStatus status = RESPONSE_OK;
    int64_t httpCode = 0; ///< 0 without an answer
    int64_t curlCode = 0;
    std::string body = {};
    ServerReturnType returnType = RETURN_NONE; ///< is set by the `ErrorHandler`
    std::string url = {};                      ///< empty when there is no internet
};

/// Makes one HTTP exchange at a time.
class IHTTPAdapter {
public:
    /// Blocks, and reports every failure through the response. Without `wait` the exchange is limited to one
    /// second, and running out of that time counts as success.
    virtual ServerResponse SendRequest(const ServerRequest& request, bool wait) = 0;
    virtual ~IHTTPAdapter() = default;
};

class IHTTPAdapterFactory {
public:
    /// The caller owns the adapter.
    virtual IHTTPAdapter* CreateHTTPAdapter() = 0;
    virtual ~IHTTPAdapterFactory() = default;
};

} // namespace Cloud
