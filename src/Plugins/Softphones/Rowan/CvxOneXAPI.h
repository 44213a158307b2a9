#pragma once

#include "Platform/BusPeer.h"

#include <functional>
#include <string>
#include <vector>

namespace OneX {

struct CvxOneXCall {
    enum State { Unknown = -1, NotConnected = 0, Active = 1, OnHold = 2, Ended = 3 };

    int32_t callId = 0;   ///< one-X takes no requests for 0
    std::string callerId; ///< UTF-8
    State callState = Unknown;
    bool isOutgoing = false;
};

enum CvxOneXEvent {
    ONEX_EVENT_RUNNING = 1,
    ONEX_EVENT_ACTIVE = 2,
    ONEX_EVENT_NOT_ACTIVE = 3,
    ONEX_EVENT_MUTE_CHANGED = 4,        ///< with the new state
    ONEX_EVENT_CALL_STATUS_CHANGED = 5, ///< with the call
};
using EventObject = std::variant<std::monostate, bool, CvxOneXCall>;

class CvxOneXNotificationListener {
public:
    /// Comes on the connection's thread.
    virtual void CvxOneXEventHandler(CvxOneXEvent event, const EventObject& object) = 0;

protected:
    virtual ~CvxOneXNotificationListener() = default;
};

/// The connection to Avaya one-X Communicator. It finds one-X whenever that runs, and reports what it tells.
/// Requests may come from any thread; they are queued for the connection's own, and dropped while one-X is
/// away.
class CvxOneXAPI {
public:
    explicit CvxOneXAPI(CvxOneXNotificationListener& delegate);
    /// Afterwards nothing is reported or sent any more. Never call it from the listener.
    void stop() { m_peer.stop(); }

    /// Reports each call that one-X has.
    void handleCurrentCalls();
    void makeCallWithContactPhoneNumber(const std::string& number);
    /// Only a call that is not connected yet is answered.
    void acceptCall(const CvxOneXCall& call);
    void terminateCall(const CvxOneXCall& call);
    /// One-X gets the request half a second later.
    void holdCall(const CvxOneXCall& call);
    void resumeCall(const CvxOneXCall& call);
    /// Sends nothing when one-X has this state already.
    void mute(bool muted, const CvxOneXCall& call);
    void sendDTMFToneWithKey(const std::string& key, const CvxOneXCall& call);

private:
    using Dictionary = Platform::BusPeer::Dictionary;

    void postFor(const CvxOneXCall& call, std::function<void(int32_t callId)> request,
                 Platform::Duration delay = {});

    // On the connection's thread.
    void oneXDidFound();
    void connectionDidDie();
    void handleIncomingEvent(const std::string& name, const Dictionary& information);
    void setOneXMuted(bool muted);
    void notifyOneXStatus(CvxOneXEvent event) { m_delegate.CvxOneXEventHandler(event, {}); }
    std::vector<Dictionary> findActiveCallIds();

    CvxOneXNotificationListener& m_delegate;
    bool m_oneXMuted = false; ///< as last seen or requested
    Platform::BusPeer m_peer; ///< last, because its thread uses the other members
};

} // namespace OneX
