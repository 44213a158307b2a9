#pragma once

#include "Api/Calls/CallStateEventArgs.h"
#include "CallManager/Call.h"
#include "CallManager/DeviceLines.h"
#include "Portico/Clock.h"

struct DeviceListenerEventArgs;

namespace Corvex {

/// What a device family does differently when calls change or its buttons are pressed. Every device record
/// has one.
///
/// The call manager calls it with its main lock held, from its own threads and from the softphones'. A
/// handler may call the call manager's queries and transitions on the same thread. Where a bool is the
/// answer, true means that the handler has dealt with the matter and the call manager does nothing further.
class ICallHandler {
public:
    virtual void ATDStateChanged(const DeviceListenerEventArgs& args) = 0;
    virtual void BaseButtonPressed(const DeviceListenerEventArgs& args) = 0;
    /// `time` is when the device reported the change, which may be a while ago.
    virtual void BaseStateChanged(const DeviceListenerEventArgs& args, Platform::TimePoint time) = 0;
    virtual void HeadSetStateChanged(const DeviceListenerEventArgs& args) = 0;
    virtual bool PreProcessDeviceMonoOn() = 0; ///< before the device's audio link is opened
    /// Runs before the session and the listeners hear of a new state of a call on this device.
    virtual bool FireCallStateChanged(ptCall call, eCallState state) = 0;
    virtual bool PreProcessTalkPressed() = 0;
    virtual bool HandleIdleTalkPressed() = 0; ///< a talk press while no call exists

    virtual void EnterStateConnected(ptCall call) = 0;
    virtual void EnterStateHold(ptCall call) = 0;
    /// `activeCallEnded` says that a connected or held call has ended while other calls remain. It is false
    /// whenever `lastCall` is true.
    virtual void EnterStateIdle(ptCall call, bool lastCall, bool activeCallEnded) = 0;
    virtual void EnterStateRinging(ptCall call) = 0;
    virtual void EnterStateWaitRinging(ptCall call) = 0;
    virtual void ExitStateConnected(ptCall call) = 0;
    virtual void ExitStateHold(ptCall call) = 0;
    virtual void ExitStateIdle(ptCall call) = 0;
    virtual void ExitStateRinging(ptCall call) = 0;
    virtual void ExitStateWaitRinging(ptCall call) = 0;

    /// Whether the other calls are held when `newCall` starts; `holdActive` is the call manager's proposal.
    virtual bool OverrideOutgoingHold(ptCall newCall, ptCall activeCall, bool holdActive) = 0;
    virtual void EnableAudio() = 0; ///< a session opened the headset's audio outside a call
    virtual void processOutgoingCallHook(ptCall call) = 0;
    virtual void processWaitRingingHook(ptCall call) = 0;
    // A call has come from another device, or is about to leave for one.
    virtual void TransferCallToDevice(ptCall call) = 0;
    virtual void TransferCallFromDevice(ptCall call) = 0;
    /// Sets the computer's line to what `call` needs, which is connected, held or null.
    virtual void ShowCarriedCall(const ptCall& call) = 0;
    /// Compares the device's lines with its calls, and corrects the first that does not fit. Returns false
    /// when they are to be compared again.
    virtual bool SettleLines(const LineStates& lines) = 0;
    virtual bool IsTransferrable(ptCall call) = 0; ///< false keeps the call on this device
    /// Whether a desk phone's or mobile phone's call is connected or held on this device. No other call may
    /// unmute the device then.
    virtual bool CarriesPhoneCall() const = 0;
    virtual void Exit() = 0; ///< the device is about to be let go: the last chance to send it something
    virtual ~ICallHandler() = default;
};

} // namespace Corvex
