#pragma once

#include "Updates/CvxCloudConnector/IAuthEventListener.h"
#include "Updates/CvxCloudConnector/Notificator.h"

#include <functional>
#include <mutex>
#include <vector>

namespace Cloud {

/// Keeps requests that the cloud has not looked at, also across `Exit` and `Init`, and runs each once after
/// the next authentication, or when `RepeatOldest` comes to it before. May be used from any thread.
class RequestRepeater final : public IAuthEventListener {
public:
    explicit RequestRepeater(Registrator<IAuthEventListener> registrator) : m_registrator(registrator) {}

    void Init() { m_registrator.RegisterListener(this); }
    void Exit() { m_registrator.UnregisterListener(this); }

    /// `request` runs inside the authentication event, so it must do no more than queue the request.
    void AddRequest(std::function<void()> request);
    /// Hands over all stored requests, oldest first.
    std::vector<std::function<void()>> GetRequestFunctions();
    /// Runs the oldest stored request, if there is one, on the calling thread, and forgets it.
    void RepeatOldest();

    void OnClientAuthenticated(const AuthArgs&) override;
    void OnAuthenticationError(const AuthError&) override {}

private:
    std::vector<std::function<void()>> m_requests;
    std::mutex m_requestsLock;
    const Registrator<IAuthEventListener> m_registrator;
};

} // namespace Cloud
