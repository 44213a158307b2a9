#include "tests/Support/SessionClient.h"

#include "Api/Calls/CallID.h"

SessionClient::SessionClient(SessionManager& manager, const wchar_t* name, std::optional<int32_t> pluginId)
    : m_manager(manager) {
    registered = pluginId ? manager.registerSession(name, *pluginId, &session)
                          : manager.registerSession(name, &session);
    if (!session) return;
    session->registerCallback(this);
    session->getCallCommand(&commands);
    session->getPluginId(&id);
}

SessionClient::~SessionClient() {
    if (!session) return;
    session->unregisterCallback(this);
    m_manager.unregisterSession(session);
    commands->Release();
    session->Release();
}

bool SessionClient::OnCallRequest(const CallRequestEventArgs& args) {
    ++dialled;
    dialledName = args.name;
    Corvex::CallID call(77); // dials at once
    commands->outgoingCall(&call, nullptr, ToHeadset);
    commands->terminateCall(&call);
    return true;
}
