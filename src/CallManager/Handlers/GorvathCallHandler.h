#pragma once

#include "CallManager/Handlers/CallHandler.h"

namespace Corvex {

/// The handler of wireless DECT bases with a desk-phone line, a computer line and one talk key for each. The
/// base switches and mixes its lines itself and reports how in its mixer state; the handler decides from that
/// whether a key, the cradle or the talk button concerns the computer's calls at all.
class GorvathCallHandler : public DefaultCallHandler {
public:
    GorvathCallHandler(ICallOperations* manager, DeviceInfo* deviceInfo);

    void ATDStateChanged(const DeviceListenerEventArgs& args) override;
    void BaseButtonPressed(const DeviceListenerEventArgs& args) override;
    void BaseStateChanged(const DeviceListenerEventArgs& args, Platform::TimePoint time) override;
    void HeadSetStateChanged(const DeviceListenerEventArgs& args) override;
    bool PreProcessTalkPressed() override;
    bool HandleIdleTalkPressed() override;
    void EnterStateHold(ptCall call) override;
    void EnterStateIdle(ptCall call, bool lastCall, bool activeCallEnded) override;
    void ShowCarriedCall(const ptCall& call) override;
    bool CarriesPhoneCall() const override { return m_pstnLinked; }

private:
    void readMixer();
    /// Each line has two bits in the mixer state: 0 means open, 1 muted and 3 on hold. When all three fields
    /// are open, the base is in a conference.
    int32_t voipField() const { return m_mixer & 3; }
    int32_t pstnField() const { return m_mixer >> 2 & 3; }
    bool IsVOIPMuted() const { return voipField() == 1; }
    bool IsPSTNVOIPMuted() const;
    bool IsGorvathInConference() const;
    /// Whether the base handles the talk button itself, so that the computer must ignore it.
    bool GorvathAnswers() const;
    void HoldVOIP() const { holdLine(0x03); }
    void HoldPSTN() const;
    /// Puts the line with this bit mask on hold. The base then reports its new mixer state.
    void holdLine(int32_t field) const;
    bool TransferToHeadSet(const ptCall& call);
    void ProcessBaseButtonVoipTalk();
    void ProcessPSTNTalkAndVOIPTalkHeld();

    // Guarded by the call manager's main lock, with which every operation is called.
    bool m_pstnRinging = false;
    bool m_pstnLinked = false;
    int32_t m_mixer = 0x3F;          ///< as the base last told it
    Platform::TimePoint m_mixerRead; ///< when the base was asked for it, and answered
};

} // namespace Corvex
