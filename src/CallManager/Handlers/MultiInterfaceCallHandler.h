#pragma once

#include "Api/Calls/ICallManager.h"
#include "Api/Sessions/ICallEvents.h"
#include "CallManager/Handlers/CallHandler.h"
#include "CallManager/Sessions/CMAudioPlayerManager.h"

#include <atomic>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class Session;

namespace Corvex {

/// The handler of bases that join three lines: a desk phone (PSTN), this computer (VOIP) and a mobile phone.
///
/// The call manager only hears of calls from softphones. The calls of the other two lines live in the base
/// and the phone, so the handler reports them itself, as a client with a session of its own. When the user
/// opens the computer's line without a softphone call, it reports a placeholder there. A placeholder is
/// hidden from everybody but the call manager and goes when a softphone's call takes its place.
///
/// All operations come with the call manager's main lock held, which guards the members too; only the two
/// events of the player come on the player's threads. Some operations sleep for seconds, as the base needs.
///
/// The sources are split by subject. MultiInterfaceCallHandler.cpp has the lines, the calls and the life
/// cycle; …Buttons.cpp the keys of the base; …Headset.cpp the talk button, the cradle and the phones;
/// …Conference.cpp conferences, moves to other devices and the greeting; …States.cpp what the states of calls
/// do to the base.
class MultiInterfaceCallHandler : public HID20CallHandler,
                                  public ICallEvents,
                                  public CMAudioPlayerManagerEvents {
public:
    /// Adopts the calls that the base has already. `client` takes the commands of the handler's own session.
    MultiInterfaceCallHandler(ICallOperations* manager, ICallManager* client, DeviceInfo* deviceInfo);
    /// Ends the calls of the base. Not to be called with a lock held: it waits for the player.
    ~MultiInterfaceCallHandler() override;

    // ICallHandler
    void ATDStateChanged(const DeviceListenerEventArgs& args) override;
    void BaseButtonPressed(const DeviceListenerEventArgs& args) override;
    void BaseStateChanged(const DeviceListenerEventArgs& args, Platform::TimePoint time) override;
    void HeadSetStateChanged(const DeviceListenerEventArgs& args) override;
    bool FireCallStateChanged(ptCall call, eCallState state) override;
    bool PreProcessTalkPressed() override;
    bool HandleIdleTalkPressed() override;
    void EnterStateConnected(ptCall call) override;
    void EnterStateHold(ptCall call) override;
    void EnterStateIdle(ptCall call, bool lastCall, bool activeCallEnded) override;
    void EnterStateWaitRinging(ptCall call) override;
    void ExitStateHold(ptCall) override {}
    void ExitStateWaitRinging(ptCall call) override;
    bool OverrideOutgoingHold(ptCall newCall, ptCall activeCall, bool holdActive) override;
    void EnableAudio() override;
    void processOutgoingCallHook(ptCall call) override;
    void processWaitRingingHook(ptCall call) override;
    void TransferCallToDevice(ptCall call) override;
    void TransferCallFromDevice(ptCall call) override;
    void ShowCarriedCall(const ptCall& call) override;
    bool SettleLines(const LineStates& lines) override;
    bool IsTransferrable(ptCall call) override;
    bool CarriesPhoneCall() const override;
    void Exit() override;

    // ICallEvents: requests to the handler's own calls
    bool OnCallStateChanged(const CallStateEventArgs& args) override;
    bool OnCallRequest(const CallRequestEventArgs&) override { return false; }

    // CMAudioPlayerManagerEvents: the greeting
    bool OnPlayBegin(const CMAudioPlayerManagerEventArgs& args) override;
    bool OnPlayCompleted(const CMAudioPlayerManagerEventArgs& args) override;

private:
    struct Line {
        bool active = false;    ///< the base reported its link as open
        bool held = false;      ///< the base reported it as held
        bool isAwaited = false; ///< A key has begun a call here, and the link has not opened since.
        /// That call was removed, because the link had not opened. Until then it comes back with the link.
        Platform::TimePoint isLateUntil{};
        /// The ids of the calls that the base or this handler opened here, oldest first; not for VOIP. The
        /// first is the one that the base is handling now.
        std::deque<std::shared_ptr<CallID>> calls;
    };

    // Lines
    std::optional<LineState> GetLineState(::LineType line) const; ///< asks the base
    bool changeLine(::LineType line, LineState from, LineState to) override;
    void SetActive(::LineType line);
    void HoldLineType(::LineType line, bool hold);
    /// Works like `HoldLineType`, but first opens a closed line that is to be held, which takes up to 4.5
    /// seconds. Returns true when the line was closed.
    bool HoldLineTypeEx(::LineType line, bool hold);
    void HoldCallInLineTypeIfAny(::LineType line); ///< does nothing for the VOIP line
    bool IsHeadsetDocked() const;                  ///< true when the device cannot tell
    void adoptCalls();

    // These find a call of a line, and return null when there is none.
    ptCall callOn(::LineType line) const;      ///< any on this device
    ptCall currentCall(::LineType line) const; ///< the one that the base is handling
    /// `ringingCall`, `waitingCall` and `heldCall` leave the call in its queue. The first two also find the
    /// computer's calls on other devices, because those can come here.
    ptCall ringingCall(::LineType line) const;
    ptCall waitingCall(::LineType line) const;
    ptCall heldCall(::LineType line) const;      ///< the newest on this device
    ptCall connectedCall(::LineType line) const; ///< on this device
    ptCall GetCall(::LineType line) const;       ///< the one that the line's key acts on
    std::vector<ptCall> placeholdersOn(::LineType line) const;
    bool isHere(const ptCall& call) const { return call && call->m_device == m_deviceInfo; }
    bool isHere(const ptCall& call, ::LineType line) const {
        return isHere(call) && call->m_lineType == line;
    }

    // The handler's own calls
    bool IsSameCallID(ISession* session, ICall* known, ICall* other) const;
    bool IsDummyVOIP(const ptCall& call) const;
    std::shared_ptr<CallID> currentId(::LineType line) const;
    std::shared_ptr<CallID> addDeviceCall(::LineType line); ///< a new id for a call that the base reports
    void createOutgoingCall(::LineType line, bool inConference);
    bool awaitLine(::LineType line);
    bool createCallIfNeeded(::LineType line, bool inConference);
    /// Cleans up the line of a phone's call that the call manager has ended.
    void internalTerminateCall(ICall* callId);
    void replaceDummyCallWithCall(const ptCall& call);
    void processCallHook(const ptCall& call);
    void removeUnheard(const ptCall& call); ///< one of the handler's own, without a command to its line
    /// Closes the computer's line when the call for which it was held has gone. An open line stays for the
    /// call that rings.
    void closeLineHeldForNobody();
    bool TransferToHeadSet(const ptCall& call);
    bool TransferToHeadSetInConference(const ptCall& call);
    void BreakConference(const ptCall& call, bool holdMembers, int32_t conferenceId);

    // Keys of the base
    void processBaseButtonPSTNVoipMobile(::LineType line);
    void openVoipLine(const ptCall& active);
    bool processBaseButtonHoldIncoming(::LineType line, bool deskPhone = false);
    void processPSTNDeskphoneButton();
    void pullHeldCall(const ptCall& call);
    bool isAbandoned(const ptCall& call) const;
    void endAbandonedPlaceholders();
    void pstnLinkDown();
    /// Reports the state of the desk phone's current call, if it has one.
    void tellDeskPhoneState(eCallState state);

    // Headset and phones
    bool IsIdle() const; ///< whether this device has no call
    bool ShouldCheckMute() const;
    bool PullActiveOrHeldCallFromAnotherDevice();
    ::LineType defaultLine() const; ///< VOIP when the base does not tell
    bool openDefaultLine();
    bool resumeOneOfHeldLines();
    bool undocked(); ///< Handles undocking. Returns whether the listeners are to be told of it.
    void TerminateMobileCall();
    void CreateMobileWithAudioLocationCheck(bool report);
    bool mobileIsOnHeadset() const; ///< whether the sound of the mobile phone's call is on the headset
    void mobileRings();
    void startMobileCall();
    void endMobileCall();
    void mobileOnCall();
    void pstnRingOff();

    // Conference, moves and greeting
    void ProcessConferencing(::LineType first, ::LineType second, ::LineType other);
    bool ProcessForConference(::LineType line);
    std::wstring greetingFile() const; ///< empty when none is wanted or possible
    void prepareGreeting(const ptCall& call);
    bool mixGreeting(bool on); ///< Returns false when the base lacks the settings for it.
    void playGreeting();
    void endGreeting(const ptCall& call);

    // States
    bool isLineFree(::LineType line) const;
    void leaveLine(const ptCall& call, bool activeCallEnded);
    void TearDownCalls();

    void tellListeners(eCallState state) const; ///< Fires an event that belongs to no call.

    ICallManager* const m_client; ///< the call manager as softphones see it
    const std::unique_ptr<Session> m_session;
    Line m_lines[3]; ///< by LineType
    bool m_headsetDocked = true;
    // The last call ids handed out. Calls that the base reports get odd ids, those that this handler opens
    // get even ones.
    int32_t m_deviceCallIdCounter = 1;
    int32_t m_localCallIdCounter = 2;

    std::weak_ptr<Call> m_greetedCall; ///< the desk-phone call that was prepared for a greeting
    /// True while the headset is muted and the computer's sound is mixed in for the greeting.
    std::atomic<bool> m_greetingMixed = false;
    std::atomic<ICMAudioPlayerManager_Player*> m_currentPlay = nullptr; ///< while the greeting plays
    /// Declared last, because its destructor waits for events that use the other members.
    CMAudioPlayerManager m_audioPlayer;
};

} // namespace Corvex
