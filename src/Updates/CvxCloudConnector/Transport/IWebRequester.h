#pragma once

#include "Updates/CvxCloudConnector/Transport/IHTTPAdapter.h"

#include <functional>
#include <future>
#include <map>
#include <string>
#include <vector>

namespace Cloud {

/// The numbers are the keys of "retries.json". The paths stand in WebRequester.cpp.
enum SERVER_REQUEST_TYPE : int32_t {
    NO_REQUEST = 0,
    ACOUSTIC_EVENTS = 1,
    AUTH_TOKEN = 2,
    CALL_EVENTS = 3,
    CLIENT_EVENTS = 4,
    CLIENT_INSTANCES = 5,
    CLIENT_PROFILE_PLUGINS = 6,
    CLIENT_PROFILE = 7,
    CONVERSATION_EVENTS = 8,
    DEVICES = 9,
    DEVICE_EVENTS = 11,
    DEVICE_SETTINGS = 13,
    HOST_PROFILE = 14,
    LINK_QUALITY_EVENTS = 15,
    CLIENT_POLICY = 16,
    DEVICE_POLICY = 17,
    FIRMWARE_UPDATES = 18,
    ALL_UPDATES = 19,
    DEVICE_SETTINGS_UPDATES = 20,
    UPDATE_EVENTS = 21,
    CLIENT_PROFILE_PREFERENCES = 22,
    NON_CVX_DEVICES = 23,
    NON_CVX_DEVICE_EVENTS = 24,
    TENANT_STREAMS = 25,
    CLIENT_PROFILE_THIRD_PARTY_APPS = 26,
    TENANT_CONFIG_UPDATES = 27,
    TENANT_CONFIG = 28,
    CLIENT_PROFILE_LDAP = 29,
    SOFTWARE_SETTINGS_UPDATES = 30,
    SOFTWARE_UPDATES = 31,
    SOUNDSCAPE_THEME_UPDATES = 32,
};

/// The parameters go into the address as they are, so encode the values with `UriTools::UriEncode`.
using UrlQueryParams = std::map<std::string, std::string>;

struct WebRequesterOptions {
    ContentEncoding contentEncoding = CONTENT_PLAIN;
    /// The answers that hold tokens, passwords or the addresses of packages are never logged.
    bool logResponseBody = true;
    std::string urlSuffix = {}; ///< goes between the path and the parameters
};

/// Runs on a worker of the requester, beside other callbacks. It must not wait for another request.
using ResponseCallback = std::function<void(const ServerResponse&)>;

/// The only access to the cloud's REST API. Requests may be sent from any thread; `Init` and `Exit` are
/// called by one thread at a time, and never from a callback.
///
/// `SendRequest` only queues. Its future is ready once the callback has returned. The callback never runs
/// - before `Init` and from the beginning of `Exit`: the future then has no state (`valid()` is false);
/// - when an authentication error drops the queued request: the future's `get` then throws;
/// - for a request that is queued while terminating.
class IWebRequester {
public:
    virtual void Init() = 0;
    /// Returns when the queued requests have been dealt with.
    virtual void Exit() = 0;

    /// Sends a GET request with the bearer token.
    virtual std::future<void> SendRequest(SERVER_REQUEST_TYPE type, const UrlQueryParams& parameters,
                                          ResponseCallback callback, WebRequesterOptions options) = 0;
    /// Sends a request with the bearer token.
    virtual std::future<void> SendRequest(SERVER_REQUEST_TYPE type, const UrlQueryParams& parameters,
                                          const std::string& body, HTTP_METHOD method,
                                          ResponseCallback callback, WebRequesterOptions options) = 0;
    /// Sends a request with these header lines in place of the bearer token's.
    virtual std::future<void> SendRequest(SERVER_REQUEST_TYPE type, const UrlQueryParams& parameters,
                                          const std::string& body, const std::vector<std::string>& headers,
                                          HTTP_METHOD method, ResponseCallback callback,
                                          WebRequesterOptions options) = 0;

    virtual void SetEndpoints(const std::string& endUserEndpoint, const std::string& loggingEndpoint,
                              const std::string& apiEndpoint) = 0;
    /// Requests that are queued while terminating get one second each. After 10 seconds all transfers are
    /// aborted, and what is still queued fails unsent.
    virtual void SetIsTerminating(bool terminating) = 0;
    virtual bool GetIsTerminating() const = 0;
    virtual ~IWebRequester() = default;
};

} // namespace Cloud
