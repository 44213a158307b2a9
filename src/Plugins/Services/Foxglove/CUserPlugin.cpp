#include "Plugins/Services/Foxglove/CUserPlugin.h"

#include "Base/Trace.h"
#include "Plugins/Services/Foxglove/RestCallRecords.h"

CUserPlugin::CUserPlugin(const std::wstring& name, ISessionManager& sessionManager)
    : m_sessionManager(sessionManager) {
    if (const SMResult result = m_sessionManager.registerSession(name.c_str(), &m_session)) {
        LOG_ERROR("Failed to retrieve SessionManager instance from Tesselkit. Returned error code: %d",
                  result);
        m_session = nullptr;
        return;
    }
    try {
        m_session->getPluginId(&m_pluginId);
        m_sessionManager.registerCallback(&m_sessionManagerEvents);
        m_session->registerCallback(&m_callEvents);
    } catch (...) {
        LOG_FATAL("Unexpected error while getting SessionManager from Tesselkit.");
        unregister();
    }
}

CUserPlugin::~CUserPlugin() {
    unregister();
}

void CUserPlugin::unregister() {
    if (!m_session) return;
    m_sessionManager.unregisterCallback(&m_sessionManagerEvents);
    m_session->unregisterCallback(&m_callEvents);
    m_sessionManager.unregisterSession(m_session);
    m_session->Release();
    m_session = nullptr;
}

SMResult CUserPlugin::setActive(bool active) {
    return m_sessionManager.setPluginStatus(m_pluginId, active ? PLUGIN_STATE_ACTIVE : PLUGIN_STATE_INACTIVE);
}

CUserPlugin::CallCommandPtr CUserPlugin::getCallCommand() {
    if (!m_session) return nullptr;
    ICallCommand* command = nullptr;
    const SMResult result = m_session->getCallCommand(&command);
    const auto release = [](ICallCommand* object) {
        if (object) object->Release();
    };
    CallCommandPtr owned(command, release);
    if (result == SM_RESULT_SUCCESS) return owned;
    LOG_ERROR("Failed to get CallCommand from plug-in's session. Returned error code: %d", result);
    return nullptr;
}

bool CUserPlugin::CallEvents::OnCallStateChanged(const CallStateEventArgs& args) {
    states.push(std::make_shared<CRestCallState>(args));
    return true;
}

bool CUserPlugin::CallEvents::OnCallRequest(const CallRequestEventArgs& args) {
    requests.push(std::make_shared<CRestContact>(args));
    return true;
}

bool CUserPlugin::SMEvents::OnCallStateChanged(const CallStateEventArgs& args) {
    states.push(args.callState);
    return true;
}
