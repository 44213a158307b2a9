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

void RequestRepeater::RepeatRequests() {
    FUNCLOG;
    for (const auto& request : GetRequestFunctions())
        if (request) request();
}

} // namespace Cloud
