#pragma once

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
    SessionClient(SessionManager& manager, const wchar_t* name, std::optional<int32_t> pluginId = {});
    ~SessionClient() override;

    bool OnCallStateChanged(const CallStateEventArgs&) override { return true; }
    bool OnCallRequest(const CallRequestEventArgs& args) override;

    SMResult registered;
    ISession* session = nullptr;
    ICallCommand* commands = nullptr;
    int32_t id = 0;
    std::atomic<int> dialled = 0;
    std::wstring dialledName;

private:
    SessionManager& m_manager;
};
