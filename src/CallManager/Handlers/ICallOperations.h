#pragma once

#include "Api/Calls/CallStateEventArgs.h"
#include "CallManager/Call.h"

#include <memory>
#include <string>
#include <vector>

namespace Corvex {

struct DeviceInfo;

/// What the call handlers of the devices ask of the call manager, and what they let it do to calls. They use
/// it on the threads on which the call manager calls them, with its main lock held.
class ICallOperations {
public:
    // Calls. A search returns null when it finds no call, and leaves the call in its queue.

    virtual ptCall TestAndGetActiveCall() = 0;
    virtual ptCall GetRingingCall() = 0;
    /// Clears the ringing call and returns it, so that the next waiting call may ring.
    virtual ptCall TakeRingingCall() = 0;
    /// The newest call that waits to ring, on any device when `device` is null.
    virtual ptCall GetWaitRinging(::LineType line, const DeviceInfo* device = nullptr) = 0;
    virtual ptCall PeekHeldCall() = 0;                                   ///< the oldest held call
    virtual ptCall GetHeldCall(::LineType line, DeviceInfo* device) = 0; ///< the newest
    /// Returns the softphones' call that the device carries: a connected one, else a held one, else null.
    virtual ptCall carriedCall(const DeviceInfo* device) = 0;
    virtual ptCall GetCallFromSource(::LineType line, DeviceInfo* device) = 0;
    /// Returns the line's calls on the device, or on all devices when `device` is null.
    virtual std::vector<ptCall> GetCallsFromSource(::LineType line, DeviceInfo* device) = 0;
    /// Whether the line has no call left on the device, or on any device when `device` is null. It is asked
    /// after a call has ended.
    virtual bool IsLastCall(::LineType line, DeviceInfo* device = nullptr) = 0;
    virtual bool IsSingleCallLeft() = 0;
    virtual bool IsIdle() = 0; ///< there is no call at all
    virtual int32_t GetSoftphoneCallId(ISession* session, int32_t localId) = 0;
    virtual bool devicePresent() = 0;

    // Transitions. Those with a result return false when the softphone refuses.

    /// These two report a call that begins on a line of a device. `dummy` marks a placeholder.
    virtual void incomingCall(ISession* session, std::shared_ptr<CallID> callId, ::LineType line,
                              DeviceInfo* device) = 0;
    virtual void outgoingCall(ISession* session, std::shared_ptr<CallID> callId, ::LineType line,
                              DeviceInfo* device, bool dummy) = 0;
    virtual bool answerCall(ptCall call) = 0;
    virtual void answerWaitRinging(ptCall call, bool notifySoftphone, bool requeueRinging) = 0;
    virtual bool holdCall(ptCall call) = 0; ///< Holds and resumes its conference partners, too.
    virtual bool resumeCall(ptCall call) = 0;
    virtual bool tearDown(ptCall call) = 0;
    virtual void call_Terminate(ptCall call) = 0; ///< without asking the softphone
    /// Ends the call when it is Idle, WaitRinging or Ringing. Returns false in any other state.
    virtual bool terminateRingingCall(ISession* session, ICall* call) = 0;
    /// Drops a placeholder call without any event or handler call.
    virtual void removeSpecialCall(ptCall call) = 0;
    virtual bool SetActiveCall(ptCall call) = 0; ///< Returns false when there is an active call already.
    /// Holds every connected call but `call` and those in a conference with it, because the user talks on one
    /// call at a time. Answering and resuming do this first. A null `call` holds all.
    virtual void holdOthersThan(const ptCall& call) = 0;
    /// Joins the two calls. Returns false when one of them is refused; the other one goes on alone.
    virtual bool ConferenceIn(ptCall first, ptCall second, DeviceInfo* device) = 0;
    /// Moves the call to the device, with its mute. The call has no device afterwards when `device` is null
    /// or the softphone refuses.
    virtual void UpdateDeviceInfo(ptCall call, DeviceInfo* device) = 0;

    // The device

    virtual void HandleIdleTalkPressed(DeviceInfo* device) = 0; ///< Opens or closes the headset's audio.
    virtual void ProcessDocked(DeviceInfo* device) = 0;         ///< Ends the call on the headset.
    virtual void ProcessUndocked(DeviceInfo* device) = 0;       ///< Answers, or leaves the speaker.
    virtual void MonoOnOff(DeviceInfo* device, bool on) = 0;    ///< Opens or closes the headset's audio link.

    // Events

    /// Passes the event to the handler, then the session, then the listeners. Returns true when it was
    /// delivered or the handler consumed it. Returns false when the session refused it, in which case the
    /// listeners do not get it, or when the session's plug-in name cannot be read.
    virtual bool FireCallStateChangedEvent(ptCall call, eCallState state, bool withoutSession = false) = 0;
    /// Fires an event that belongs to no call.
    virtual void FireSMCallStateChangedEvent(eCallState state, const std::wstring& devicePath) = 0;
    /// These two fire an event of a base's desk-phone line.
    virtual void FirePSTNSMCallStateChangedEvent(eCallState state, const std::wstring& devicePath) = 0;
    virtual void FirePSTNSMCallStateChangedEvent(eCallState state, ICall* call,
                                                 const std::wstring& devicePath, ISession* session) = 0;

protected:
    virtual ~ICallOperations() = default;
};

} // namespace Corvex
