#pragma once

#include "Api/Sessions/ICallCommand.h"
#include "Api/Sessions/ICallEvents.h"
#include "Api/Sessions/ISession.h"
#include "Api/Sessions/ISessionManager.h"
#include "Plugins/Services/Foxglove/CJSONSerializer.h"
#include "Plugins/Services/Foxglove/EventQueue.h"
#include "Portico/Clock.h"

#include <atomic>
#include <memory>
#include <string>

/// One registered client: its session with the framework, and what the framework tells it until it polls. May
/// be used from any thread.
class CUserPlugin {
public:
    using CallCommandPtr = std::shared_ptr<ICallCommand>;

    /// Registers a session. When the framework refuses, `isRegistered` is false and the client's commands and
    /// polls fail.
    CUserPlugin(const std::wstring& name, ISessionManager& sessionManager);
    /// Ends the session and its calls.
    ~CUserPlugin();
    CUserPlugin(const CUserPlugin&) = delete;
    CUserPlugin& operator=(const CUserPlugin&) = delete;

    void touch() { m_lastActivity = Platform::now(); }
    Platform::TimePoint lastActivity() const { return m_lastActivity; }

    bool isRegistered() const { return m_session != nullptr; }
    SMResult setActive(bool active);
    /// Returns null when the client is not registered.
    CallCommandPtr getCallCommand();

    EventQueue<TextSerializablePtr>& callRequests() { return m_callEvents.requests; }
    EventQueue<TextSerializablePtr>& callEvents() { return m_callEvents.states; }
    /// The state of every call of the framework, not only of the client's own.
    EventQueue<int>& sessionManagerEvents() { return m_sessionManagerEvents.states; }

private:
    struct CallEvents : ICallEvents {
        bool OnCallStateChanged(const CallStateEventArgs& args) override;
        bool OnCallRequest(const CallRequestEventArgs& args) override;
        EventQueue<TextSerializablePtr> states;
        EventQueue<TextSerializablePtr> requests;
    };
    struct SMEvents : ISessionManagerEvents {
        bool OnCallStateChanged(const CallStateEventArgs& args) override;
        bool OnDeviceStateChanged(const DeviceStateEventArgs&) override { return true; }
        EventQueue<int> states;
    };

    void unregister();

    ISessionManager& m_sessionManager;
    ISession* m_session = nullptr;
    int32_t m_pluginId = -1;
    std::atomic<Platform::TimePoint> m_lastActivity{Platform::now()};
    CallEvents m_callEvents;
    SMEvents m_sessionManagerEvents;
};

using CUserPluginPtr = std::shared_ptr<CUserPlugin>;
