#pragma once

#include "Base/Observable.h"
#include "Updates/CvxCloudConnector/Transport/IHTTPAdapter.h"

#include <array>
#include <string>

class JsonDeSerializer;

namespace Cloud {

struct ServerError {
    std::string errorId;
    std::string message;
    std::string retryAfterMinutes;

    static ServerError deserialize(JsonDeSerializer& reader);
};

/// The body of an error answer. Any other text reads as empty members.
struct ServerErrorResponse {
    ServerError error;

    static ServerErrorResponse deserialize(const std::string& text);
};

class ErrorHandlerListener {
public:
    virtual ~ErrorHandlerListener() = default;
    /// Runs on a worker of the requester, on several at once, before the request's own callback.
    virtual void OnServerError(const ServerResponse& response) = 0;
};

/// Sorts the cloud's answers into classes of errors. May be used from any thread.
class ErrorHandler {
public:
    /// Sets `returnType` and, unless that is RETURN_NONE, tells the listeners of the class.
    void Handle(ServerResponse& response);
    void Subscribe(ServerReturnType type, ErrorHandlerListener* listener);
    /// Waits for a call of the listener that runs on another thread.
    void CancelSubscription(ServerReturnType type, ErrorHandlerListener* listener);

private:
    std::array<Observable<ErrorHandlerListener>, RETURN_DEVICE_LIMIT_EXCEEDED + 1> m_listeners;
};

} // namespace Cloud
