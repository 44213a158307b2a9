#pragma once

#include "Base/Timer.h"
#include "Plugins/Softphones/Bramble/CVXJabberTesselProxy.h"
#include "Plugins/Softphones/Bramble/JabberClient.h"

#include <atomic>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace Jabber {

/// Keeps Jabber's calls, its mute state and its active device. It reports their changes to the host, and
/// carries out the host's requests in Jabber. `handle` is for the plug-in's worker; any thread may call the
/// other operations. No lock is held while Jabber or the host is called.
class CallBridge {
public:
    /// All three must outlast the bridge. `events` is the worker's queue.
    CallBridge(const JabberClient& jabber, const CVXJabberTesselProxy& host,
               CVXJabberTesselProxy::EventQueue& events)
        : m_jabber(jabber), m_host(host), m_events(events) {}

    /// Returns false, and changes nothing, when a call with this id is listed.
    bool addCall(CVXJabberCall call);
    void handle(const CVXJabberEvent& event);
    /// Reports the calls for a headset that became active in the host. Returns false, and reports nothing,
    /// while Jabber uses another maker's device.
    bool hostDeviceAdded();

    /// Jabber has chosen another device.
    void changeTesselActiveDevice(const std::string& device);
    /// The host has chosen another device. An empty path keeps the one that is known.
    void takeHostDevice(const std::string& path);

private:
    struct activeDevice {
        std::string path; ///< Jabber's text for it, or the host's path
        std::string pid;  ///< such as "pid_c01e"
        bool isMakerDevice = false;
    };

    // What Jabber tells.
    void callBegan(const CVXJabberEvent& event);
    void callConnected(int32_t callId);
    void callHeld(int32_t callId);
    void callEnded(int32_t callId);
    void muteChanged(bool muted);
    void TerminateAllCalls();

    // What the host asks.
    void hostAsked(const CVXJabberEvent& event);
    void ProcessTesselEvent(const CVXJabberEvent& event);
    /// Reports all calls but those that ring to the host again, and the mute state if Jabber has told it
    /// during them.
    void insertCallIntoCM();
    void insert(CVXJabberCall& call) const;
    void endCall(const CVXJabberEvent& event);
    /// Reports the calls that Jabber should have ended and has not.
    void showSurvivingCalls();
    void sendKeys(const CVXJabberEvent& event);
    void setJabberForeground();
    void changeActiveJabberDevice(const std::string& device);

    // These return copies.
    std::vector<CVXJabberCall> calls() const;
    std::optional<CVXJabberCall> GetCallById(int32_t callId) const;
    std::optional<CVXJabberCall> FindFirstActiveOrHeldCall() const;
    activeDevice device() const;
    void setState(int32_t callId, CVXJabberCallState state);
    void setEnding(int32_t callId, bool isEnding);

    const JabberClient& m_jabber;
    const CVXJabberTesselProxy& m_host;
    CVXJabberTesselProxy::EventQueue& m_events;
    std::atomic<bool> m_muted = false; ///< as last reported to the host
    /// False between calls, in which Jabber and the headset may change, and while the host waits for Jabber's
    /// answer. The next mute is then reported in any case.
    std::atomic<bool> m_isMuteCurrent = false;

    mutable std::mutex m_mutex;         ///< guards m_calls and m_device
    std::vector<CVXJabberCall> m_calls; ///< in the order of their first report
    activeDevice m_device;
    Corvex::Timer m_callEnds{"JabberCallEnds"}; ///< used by the worker; its callback only queues an event
};

} // namespace Jabber
