#pragma once

#include "Api/Calls/CallID.h"
#include "Api/Calls/CallTypes.h"
#include "Api/Calls/Contact.h"
#include "Api/Devices/DeviceEnums.h"
#include "CallManager/KnownDevice.h"
#include "Portico/Clock.h"

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <set>
#include <string>

class ISession;
class Session;

/// The state of a call inside the call manager.
enum eInternalCallState : int32_t {
    INTERNAL_CALL_STATE_IDLE = 0,         ///< new or ended
    INTERNAL_CALL_STATE_WAIT_RINGING = 1, ///< incoming, waits for the ringing thread
    INTERNAL_CALL_STATE_RINGING = 2,
    INTERNAL_CALL_STATE_CONNECTED = 3,
    INTERNAL_CALL_STATE_HOLD = 4,
};

/// The call rings or waits to ring.
constexpr bool isUnanswered(eInternalCallState state) {
    return state == INTERNAL_CALL_STATE_WAIT_RINGING || state == INTERNAL_CALL_STATE_RINGING;
}

namespace Corvex {

class Call;
struct DeviceInfo;

using ptCall = std::shared_ptr<Call>;

/// Durations of calls are reported in whole seconds.
inline double wholeSeconds(Platform::Duration duration) {
    return static_cast<double>(std::chrono::duration_cast<std::chrono::seconds>(duration).count());
}

/// The call manager's record of one call; shared, never copied. All members but the two states and the
/// conference set are changed under the call manager's main lock only.
class Call {
public:
    /// Copies what it needs of the softphone's objects; any of them may be null. A session that is not a
    /// `Session` throws std::bad_cast.
    Call(ISession* session, ICall* call, IContact* contact, bool incoming);
    virtual ~Call();
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;

    void AddConferenceCall(ptCall other);
    void RemoveConferenceCall(ptCall other);
    std::set<ptCall> GetConferenceCalls() const; ///< a copy
    bool sharesConferenceWith(const Call& other) const;

    /// Whether it only stands for the computer's line, which the user opened on a base without a softphone's
    /// call. Nobody outside the call manager knows of it.
    bool isPlaceholder() const { return m_dummy && m_lineType == LINE_TYPE_VOIP; }

    /// Whether a softphone has reported the unanswered call after this press. A phone's call and the presses
    /// are handled in their order anyway.
    bool isNewerThan(Platform::TimePoint press) const {
        return m_lineType == LINE_TYPE_VOIP && m_startTime > press;
    }

    /// To be called when the call is answered, before `m_startTime` becomes the answer time.
    void UpdateRingingDuration();

    std::shared_ptr<Session> m_session;  ///< the call's own copy; null only in what ends the ringing thread
    std::shared_ptr<CallIDExt> m_callId; ///< the local id
    std::unique_ptr<Contact> m_contact;  ///< may be null
    bool m_incoming;
    /// Whether the next entry into Connected asks the softphone to answer. That entry sets it back to true.
    bool m_reportAnswer = true;
    /// Set during a transition that the softphone reported, so that it is not asked to make it again.
    bool m_fromSoftphone = false;
    bool m_isAsked = false; ///< The softphone was asked to connect the call and has not reported that yet.
    bool m_isMuted = false; ///< in its softphone, as far as that is known
    /// When the softphone was last asked to answer or to resume the call, and to hold it.
    Platform::TimePoint m_askedToConnect{}, m_askedToHold{};
    bool m_isEnding = false; ///< Leaving Hold does not open the device's line then.
    bool m_inserted = false; ///< Set by `insertCall`. The next answer, hold or resume then starts from Idle.
    /// Whether the next entry into Connected leaves the device's audio alone. That entry clears it.
    bool m_skipAudioOn = false;
    bool m_ringingOnPC = false;
    bool m_deviceRinging = false; ///< a device handler rang its device for this call
    bool m_answeredInSoftphone = false;
    bool m_dummy = false; ///< placeholder for a call that began on a device
    std::atomic<eInternalCallState> m_state = INTERNAL_CALL_STATE_IDLE;
    std::atomic<eInternalCallState> m_prevState = INTERNAL_CALL_STATE_IDLE;
    int32_t m_actionSource; ///< an eActionSource, sent with the call's events
    eAudioRoute m_audioRoute = ToHeadset;
    ::LineType m_lineType = LINE_TYPE_VOIP;
    std::wstring m_devicePath;
    DeviceInfo* m_device = nullptr;    ///< a record of the device set; cleared before the record goes
    KnownDevice m_lostDevice;          ///< that it was on when the device went
    Platform::TimePoint m_startTime{}; ///< when the call began; once it is answered, when that was
    double m_duration = 0;             ///< seconds of talk
    double m_ringingDuration = 0;      ///< seconds

private:
    mutable std::recursive_mutex m_conferenceMutex;
    std::set<ptCall> m_conferenceCalls;
};

} // namespace Corvex
