#pragma once

#include "Base/BlockingQueue.h"
#include "Plugins/Softphones/Bramble/CVXJabberCall.h"
#include "Plugins/Softphones/Common/MacCommonPipe.h"

#include <functional>
#include <memory>
#include <mutex>
#include <string>

namespace Jabber {

enum CVXJabberEventType : int32_t {
    STOP_THREAD_EVENT = 1,
    OUTGOING_CALL_EVENT = 2,
    INCOMING_CALL_EVENT = 3,
    CONNECTED_CALL_EVENT = 4,
    TERMINATED_CALL_EVENT = 5,
    MUTEON_CALL_EVENT = 6,
    MUTEOFF_CALL_EVENT = 7,
    TESSEL_CALL_EVENT = 8, ///< a request or a notice of the host; `state` tells which
    ON_HOLD_CALL_EVENT = 9,
    CVX_JABBER_MAKE_CALL_EVENT = 11,
    CALL_ENDS_DUE_EVENT = 12, ///< Jabber had time to end what it was asked to end
};

/// One item of work for the plug-in's worker, from Jabber or from the host.
struct CVXJabberEvent {
    CVXJabberEventType type = TESSEL_CALL_EVENT;
    int32_t callId = 0;
    JabberCallState state = JabberCallState::NoCallState;
    std::string devicePath{};
    std::string optionValue{}; ///< the DTMF keys, or the number to dial
};

/// Jabber's end of the link. It reports to the host, and turns the host's messages into events. Any thread
/// may report, connected or not; nobody learns whether a report arrived.
class CVXJabberTesselProxy {
public:
    using EventQueue = Corvex::BlockingQueue<CVXJabberEvent>;

    /// It lasts as long as the library, so that the host's active device is still known at the next start.
    static std::shared_ptr<CVXJabberTesselProxy> getInstance();

    /// Starts to listen. `deviceAdded` runs on the pipe's thread when the host names its active device, and
    /// returns whether Jabber may use that. The queue must last until `disconnectFromTessel`, which waits for
    /// that thread.
    void connectToTessel(EventQueue& queue, std::function<bool()> deviceAdded);
    void disconnectFromTessel();

    void performIncomingCall(CVXJabberCall& call) const;
    void performOutgoingCall(CVXJabberCall& call) const;
    void performInsertCall(CVXJabberCall& call) const;
    void performTerminateCall(ICall& call) const;
    void performAnsweredCall(CVXJabberCall& call) const;
    void performHoldCall(ICall& call) const;
    void performResumeCall(ICall& call) const;
    void performMuteCall(bool muted) const;

    /// Asks the host to make the product named by a text such as "pid_c01e" active, and then asks which
    /// device is active.
    void setActiveDevice(const std::string& product) const;
    /// Returns an empty path when the host has named no device, or has removed it.
    std::string getTesselActiveDevicePath() const;

private:
    void report(const char* what, JabberCallState state, ICall& call, const wchar_t* name = L"",
                const wchar_t* phone = L"") const;
    void notifyPluginAboutEvent(const Message& message);
    void deviceChanged(const Message& message);

    mutable std::mutex m_mutex; ///< guards the path
    std::string m_activeDevicePath;
    // Written only while the pipe is stopped.
    EventQueue* m_queue = nullptr;
    std::function<bool()> m_deviceAdded;
    MacCommonPipe m_pipe{MacCommonPipe::kJabberEnd,
                         [this](const Message& message) { notifyPluginAboutEvent(message); }};
};

/// The lower-case hexadecimal digits after the first "pid_" that has any; empty when there is none.
std::string hidal_get_pid(const std::string& text);

} // namespace Jabber
