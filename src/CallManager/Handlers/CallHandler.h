#pragma once

#include "CallManager/DeviceInfo.h"
#include "CallManager/Handlers/ICallHandler.h"
#include "CallManager/Handlers/ICallOperations.h"

#include <string>

class IDeviceListener;
class IHostCommand;

namespace Corvex {

/// The handler of devices that need no special treatment, and the base class of all other handlers. It owns
/// neither the call manager nor the device record; the record owns the handler.
class DefaultCallHandler : public ICallHandler {
public:
    DefaultCallHandler(ICallOperations* manager, DeviceInfo* deviceInfo)
        : m_manager(manager), m_deviceInfo(deviceInfo) {}

    void ATDStateChanged(const DeviceListenerEventArgs&) override {}
    void BaseButtonPressed(const DeviceListenerEventArgs&) override {}
    void BaseStateChanged(const DeviceListenerEventArgs&, Platform::TimePoint) override {}
    void HeadSetStateChanged(const DeviceListenerEventArgs& args) override;
    bool PreProcessDeviceMonoOn() override { return false; }
    bool FireCallStateChanged(ptCall, eCallState) override { return false; }
    bool PreProcessTalkPressed() override { return false; }
    bool HandleIdleTalkPressed() override { return false; }

    void EnterStateConnected(ptCall call) override;
    void EnterStateHold(ptCall call) override;
    void EnterStateIdle(ptCall call, bool lastCall, bool activeCallEnded) override;
    void EnterStateRinging(ptCall) override {}
    void EnterStateWaitRinging(ptCall) override {}
    void ExitStateConnected(ptCall) override {}
    void ExitStateHold(ptCall call) override;
    void ExitStateIdle(ptCall) override {}
    void ExitStateRinging(ptCall) override {}
    void ExitStateWaitRinging(ptCall) override {}

    bool OverrideOutgoingHold(ptCall newCall, ptCall activeCall, bool holdActive) override;
    void EnableAudio() override {}
    void processOutgoingCallHook(ptCall) override {}
    void processWaitRingingHook(ptCall) override {}
    void TransferCallToDevice(ptCall) override {}
    void TransferCallFromDevice(ptCall) override {}
    void ShowCarriedCall(const ptCall& call) override;
    bool SettleLines(const LineStates& lines) override;
    bool IsTransferrable(ptCall) override { return true; }
    bool CarriesPhoneCall() const override { return false; }
    void Exit() override {}

    /// Returns null when the record has no device or the device has no listener.
    IDeviceListener* getDeviceListener() const;
    IHostCommand* getHostCommand() const;
    std::wstring getDevicePath() const; ///< empty without a device
    /// Puts the device's VOIP line on hold and closes its link, or the reverse.
    void SetDeviceHold(bool hold);
    /// Moves a VOIP call, or a call without a device, to this device. Returns false for a null call and for a
    /// phone's call on another device.
    bool updateDeviceInfoIfNecessary(ptCall call);

protected:
    bool isOwnEvent(const DeviceListenerEventArgs& args) const;
    /// Answers the ringing call on this device, with its sound on the headset unless it has `m_skipAudioOn`.
    /// Returns false when no call rings, or when the call belongs to a line of another device, where it then
    /// rings on.
    bool answerRingingCall();
    /// Whether another of the computer's calls is connected on this device. In a conference of a softphone,
    /// all calls share the line.
    bool talksBeside(const ptCall& call) const;
    /// Whether the call is marked with kHeldWithoutLine, so that holding it must leave the device's line
    /// alone. Clears the mark.
    static bool takeHeldWithoutLine(const ptCall& call);
    /// Brings a line from one state to another. Returns false when the device does not need that.
    virtual bool changeLine(::LineType line, LineState from, LineState to);

    ICallOperations* const m_manager;
    DeviceInfo* const m_deviceInfo;
};

/// Second-generation headsets: the VOIP link is open while a call is connected.
class HID20CallHandler : public DefaultCallHandler {
public:
    using DefaultCallHandler::DefaultCallHandler;

    void EnterStateConnected(ptCall call) override;
    void EnterStateIdle(ptCall call, bool lastCall, bool activeCallEnded) override;
    void ExitStateConnected(ptCall call) override;

    /// Does nothing on multi-interface devices, whose lines have a handler of their own.
    void SetDeviceVOIPLineActive(bool active);

protected:
    bool changeLine(::LineType line, LineState from, LineState to) override;
};

} // namespace Corvex
