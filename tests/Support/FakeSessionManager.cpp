#include "tests/Support/FakeSessionManager.h"

#include <memory>

void FakeSessionManager::add(int32_t pluginId, const Session& session) {
    const std::lock_guard lock(m_mutex);
    m_sessions[pluginId] = std::make_shared<Session>(session);
}

void FakeSessionManager::remove(int32_t pluginId) {
    const std::lock_guard lock(m_mutex);
    m_sessions.erase(pluginId);
}

SMResult FakeSessionManager::getActive(int32_t pluginId, bool& active) {
    const std::lock_guard lock(m_mutex);
    active = m_sessions.contains(pluginId);
    return SM_RESULT_SUCCESS;
}

SMResult FakeSessionManager::MakeCall(int32_t pluginId, IContact* contact) {
    std::shared_ptr<Session> session;
    {
        const std::lock_guard lock(m_mutex);
        const auto found = m_sessions.find(pluginId);
        if (found == m_sessions.end()) return SM_RESULT_NOT_FOUND;
        session = found->second;
    }
    return session->fireCallRequest(makeCallRequestEventArgs(contact)) ? SM_RESULT_SUCCESS : SM_RESULT_FAIL;
}
