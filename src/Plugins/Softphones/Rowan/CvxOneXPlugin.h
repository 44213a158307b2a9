#pragma once

#include "Api/Sessions/ICallCommand.h"
#include "Api/Sessions/ICallEvents.h"
#include "Api/Sessions/IPlugin.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "Base/SerialQueue.h"
#include "Plugins/Softphones/Rowan/CvxOneXAPI.h"

#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>

namespace OneX {

/// The plug-in for Avaya one-X Communicator. While one-X is available it keeps a session, reports one-X's
/// calls there and carries the framework's commands back. Both sides only queue; the plug-in's thread does
/// the work.
class CvxOneXPlugin : public IPlugin, public ICallEvents, private CvxOneXNotificationListener {
public:
    static constexpr int32_t kId = 1000;

    CvxOneXPlugin() = default;
    ~CvxOneXPlugin() override;
    CvxOneXPlugin(const CvxOneXPlugin&) = delete;
    CvxOneXPlugin& operator=(const CvxOneXPlugin&) = delete;

    /// Succeeds without one-X and without a session bus. Returns -1 when its threads cannot start.
    int32_t init(ISessionManager* sessionManager, ISessionManagerInt* sessionManagerInt) override;
    int32_t exit() override;
    /// Writes nothing when the name does not fit with its terminator. Always returns 0.
    int32_t getPluginName(wchar_t* buffer, int32_t capacity) override;

    /// These return false only before `init` and from the start of `exit` on.
    bool OnCallStateChanged(const CallStateEventArgs& args) override;
    bool OnCallRequest(const CallRequestEventArgs& args) override;

private:
    void CvxOneXEventHandler(CvxOneXEvent event, const EventObject& object) override;
    /// `failure` begins the log line for an exception.
    bool post(const char* failure, std::function<void()> task);
    void stopEvents();

    // On the plug-in's thread.
    void onex_event_handler(CvxOneXEvent event, const EventObject& object);
    void RegisterInTesselkitEngine();
    void UnregisterFromTesselkitEngine();
    void InternalMuteSatus(bool muted);
    void InternalCallSatus(const CvxOneXCall& call);
    void ConnectCall(const CvxOneXCall& call);
    void RingCall(const CvxOneXCall& call);
    void ResumeCall(const CvxOneXCall& call);
    void HoldCall(const CvxOneXCall& call);
    void TerminateCall(const CvxOneXCall& call);
    void SaveOrInsertCall(const CvxOneXCall& call);

    void session_call_state_changed_handler(const CallStateEventArgs& args);
    void InternalHold(const CvxOneXCall& call);
    void InternalMute(bool muted);
    void InternalCallRequest(const std::wstring& phone);
    bool frameworkHasOneCall() const;

    ISessionManager* m_sessionManager = nullptr;
    ISessionManagerInt* m_sessionManagerInt = nullptr;

    std::mutex m_postMutex; ///< keeps `m_thread` alive during a post
    std::atomic<bool> m_isRunning = false;
    std::optional<Platform::SerialQueue> m_thread;
    std::optional<CvxOneXAPI> m_connection;

    // Only on the plug-in's thread.
    ISession* m_session = nullptr;
    ICallCommand* m_callCommand = nullptr; ///< set while the plug-in is registered
    bool m_muted = false;                  ///< as last reported or requested
    std::map<int32_t, CvxOneXCall> m_calls;
};

} // namespace OneX
