#include "Updates/CvxCloudConnector/Transport/RequestRepeater.h"

#include <utility>

namespace Cloud {

void RequestRepeater::AddRequest(std::function<void()> request) {
    const std::lock_guard lock(m_requestsLock);
    m_requests.push_back(std::move(request));
}

std::vector<std::function<void()>> RequestRepeater::GetRequestFunctions() {
    const std::lock_guard lock(m_requestsLock);
    return std::exchange(m_requests, {});
}

void RequestRepeater::RepeatOldest() {
    std::function<void()> request;
    {
        const std::lock_guard lock(m_requestsLock);
        if (m_requests.empty()) return;
        request = std::move(m_requests.front());
        m_requests.erase(m_requests.begin());
    }
    if (request) request();
}

void RequestRepeater::OnClientAuthenticated(const AuthArgs&) {
    FUNCLOG;
    for (const auto& request : GetRequestFunctions())
        if (request) request();
}

} // namespace Cloud
