#pragma once

#include "Api/Calls/CallID.h"
#include "Api/Sessions/ICallCommand.h"
#include "Api/Sessions/ICallEvents.h"
#include "Api/Sessions/ISession.h"
#include "CallManager/Sessions/SessionManager.h"

#include <atomic>
#include <optional>
#include <string>

/// Test helper: a registered program with its session.
class SessionClient : public ICallEvents {
public:
    SessionClient(SessionManager& manager, const wchar_t* name, std::optional<int32_t> pluginId = {})
        : m_manager(manager) {
        registered = pluginId ? manager.registerSession(name, *pluginId, &session)
                              : manager.registerSession(name, &session);
        if (!session) return;
        session->registerCallback(this);
        session->getCallCommand(&commands);
        session->getPluginId(&id);
    }
    ~SessionClient() override {
        if (!session) return;
        session->unregisterCallback(this);
        m_manager.unregisterSession(session);
        commands->Release();
        session->Release();
    }

    bool OnCallStateChanged(const CallStateEventArgs&) override { return true; }
    bool OnCallRequest(const CallRequestEventArgs& args) override {
        ++dialled;
        dialledName = args.name;
        Corvex::CallID call(77); // dials at once
        commands->outgoingCall(&call, nullptr, ToHeadset);
        commands->terminateCall(&call);
        return true;
    }

    SMResult registered;
    ISession* session = nullptr;
    ICallCommand* commands = nullptr;
    int32_t id = 0;
    std::atomic<int> dialled = 0;
    std::wstring dialledName;

private:
    SessionManager& m_manager;
};
