#pragma once

#include "Api/Calls/CallStateEventArgs.h"
#include "Api/Calls/DeviceStateEventArgs.h"
#include "Api/Calls/ICallManager.h"
#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDeviceCallback.h"
#include "Api/Devices/IDeviceListener.h"
#include "Base/BlockingQueue.h"
#include "Base/FairRecursiveMutex.h"
#include "Base/SerialQueue.h"
#include "Base/Timer.h"
#include "CallManager/ActiveCall.h"
#include "CallManager/CMDeviceEvent.h"
#include "CallManager/Call.h"
#include "CallManager/CallIdMap.h"
#include "CallManager/DeviceInfo.h"
#include "CallManager/DeviceShares.h"
#include "CallManager/Handlers/ICallOperations.h"
#include "CallManager/HeldCalls.h"
#include "CallManager/IDeviceSource.h"
#include "CallManager/RingingCall.h"
#include "CallManager/SoftphoneMute.h"

#include <atomic>
#include <condition_variable>
#include <functional>
#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <thread>
#include <utility>
#include <vector>

class CMAudioPlayerManager;
class IDeviceManager;
class INotificationManagerInt;
class UserPreference;

/// These describe a call or a contact for the log, as "Call( ID: <…> ConfID: <…> InConf: <…> ) " and
/// "Contact( Name: <…> Phone: <…> ) ".
std::string PrintCall(ICall* call);
std::string PrintContact(IContact* contact);

namespace Corvex {

class DMCallbackReceiver;
class ICallHandler;

/// The one object in which softphones' calls and attached headsets meet: it keeps the calls and their states,
/// the devices with the active one among them, and turns each side's events into the other's commands. Owned
/// by the session manager until `Exit`.
///
/// Its sources are split by subject; the groups of private operations name them.
///
/// ## Locks, in the order in which they may be taken
/// 1. `m_callControlMutex`: which devices take part at all. Held for a whole arrival, removal,
///    `setActiveDevice` or `setCallControl`; never on the device-event or the ringing thread.
/// 2. `m_mutex`, the main lock (recursive): calls, call ids, device records, the active device, and every
///    state transition from its first exit action to its last event. Softphones, listeners and device
///    commands are called under it, so none of them may wait for a thread that needs the call manager.
/// 3. `m_callbacksMutex` and the own locks of the queues, `ActiveCall`, `RingingCall`, `HeldCalls` and
///    `DeviceShares`: leaf locks, held only while the value they guard is read or replaced. Nothing is called
///    under them.
///
/// The callbacks of devices take none of the first two: they copy the event and queue it, because removing a
/// device waits for its report thread.
class CallManager : public ICallManager,
                    public IDeviceListenerCallback,
                    public IConnectedDeviceCallback,
                    public IDeviceCallback,
                    public IDeviceAnswerCallback,
                    public IDeviceSource,
                    public ICallOperations {
public:
    /// None of the three is owned; each may be null.
    CallManager(IDeviceManager* deviceManager, ISessionManager* sessionManager,
                INotificationManagerInt* notificationManager);
    ~CallManager() override;

    // ICallManager
    CMResult incomingCall(ISession* session, ICall* call, IContact* contact, RingTone tone,
                          eAudioRoute route) override;
    CMResult outgoingCall(ISession* session, ICall* call, IContact* contact, eAudioRoute route) override;
    CMResult terminateCall(ISession* session, ICall* call) override;
    CMResult answeredCall(ISession* session, ICall* call) override;
    CMResult holdCall(ISession* session, ICall* call) override;
    CMResult resumeCall(ISession* session, ICall* call) override;
    CMResult insertCall(ISession* session, ICall* call, IContact* contact) override;
    CMResult muteCall(ISession* session, bool mute) override;
    CMResult setAudioRoute(ISession* session, ICall* call, eAudioRoute route) override;
    CMResult enableAudio(ISession* session, bool enable) override;
    CMResult makeCall(ISession* session, IContact* contact) override;
    CMResult setConferenceId(ISession* session, ICall* call) override;
    CMResult eventActionFailed(ISession* session, ICall* call) override;
    CMResult setCallControl(bool enable) override;
    CMResult setActiveDevice(const wchar_t* path) override;
    bool registerCallback(ICallManagerCallback* callback) override;
    bool unregisterCallback(ICallManagerCallback* callback) override;
    bool getDevice(IDevice** out) override;
    bool getDevice(const wchar_t* path, IDevice** out) override;
    IUserPreference* getUserPreference() override;
    void Exit() override;
    void sessionRemoved(ISession* session) override;
    ICallManagerState* getState() override;
    void setOption(eSessionMgrOption option, int32_t value) override;
    void Init(ISessionManager* sessionManager) override;

    // IDeviceSource
    std::shared_ptr<IDevice> shareDevice(const std::wstring& path) override;

    // ICallOperations, for the handlers of device families
    ptCall TestAndGetActiveCall() override;
    ptCall GetRingingCall() override { return m_ringingCall.get(); }
    ptCall TakeRingingCall() override { return m_ringingCall.take(); }
    ptCall GetWaitRinging(::LineType line, const DeviceInfo* device = nullptr) override;
    ptCall PeekHeldCall() override { return m_heldCalls.oldest(); }
    ptCall GetHeldCall(::LineType line, DeviceInfo* device) override;
    ptCall carriedCall(const DeviceInfo* device) override;
    ptCall GetCallFromSource(::LineType line, DeviceInfo* device) override;
    std::vector<ptCall> GetCallsFromSource(::LineType line, DeviceInfo* device) override;
    bool IsLastCall(::LineType line, DeviceInfo* device = nullptr) override;
    bool IsSingleCallLeft() override;
    bool IsIdle() override;
    int32_t GetSoftphoneCallId(ISession* session, int32_t localId) override;
    bool devicePresent() override;
    void incomingCall(ISession* session, std::shared_ptr<CallID> callId, ::LineType line,
                      DeviceInfo* device) override;
    void outgoingCall(ISession* session, std::shared_ptr<CallID> callId, ::LineType line, DeviceInfo* device,
                      bool dummy) override;
    bool answerCall(ptCall call) override;
    void answerWaitRinging(ptCall call, bool notifySoftphone, bool requeueRinging) override;
    bool holdCall(ptCall call) override;
    bool resumeCall(ptCall call) override;
    bool tearDown(ptCall call) override;
    void call_Terminate(ptCall call) override;
    bool terminateRingingCall(ISession* session, ICall* call) override;
    void removeSpecialCall(ptCall call) override;
    bool SetActiveCall(ptCall call) override;
    void holdOthersThan(const ptCall& call) override;
    bool ConferenceIn(ptCall first, ptCall second, DeviceInfo* device) override;
    void UpdateDeviceInfo(ptCall call, DeviceInfo* device) override;
    void HandleIdleTalkPressed(DeviceInfo* device) override;
    void ProcessDocked(DeviceInfo* device) override;
    void ProcessUndocked(DeviceInfo* device) override;
    void MonoOnOff(DeviceInfo* device, bool on) override;
    bool FireCallStateChangedEvent(ptCall call, eCallState state, bool withoutSession = false) override;
    void FireSMCallStateChangedEvent(eCallState state, const std::wstring& devicePath) override;
    void FirePSTNSMCallStateChangedEvent(eCallState state, const std::wstring& devicePath) override;
    void FirePSTNSMCallStateChangedEvent(eCallState state, ICall* call, const std::wstring& devicePath,
                                         ISession* session) override;

    // What DMCallbackReceiver reports: CallManagerDevices.cpp

    void onDeviceAdded(IDevice* device); ///< takes ownership of `device`
    void onDeviceRemoved(const wchar_t* path);
    void onSystemSuspending();
    void onSystemResuming();
    void onFirmwareUpdateStarting();
    void onFirmwareUpdateEnded();

    // What the session manager and the user's preferences report

    void pluginActive(int32_t pluginId, bool active);
    void UpdateDefaultSoftphone(int32_t pluginId, int32_t previousPluginId);
    void closeKeptLinks(); ///< Closes the audio links that no call uses and nobody else has opened.

    // Further events and queries
    void FireCallStateChangedEventDTMF(ptCall call, eCallState state, int32_t key);
    void FireMobileSMCallStateChangedEventWithCallerId(eCallState state, const std::string& callerId,
                                                       const std::wstring& devicePath);
    bool incomingCall() { return GetRingingCall() != nullptr; } ///< whether a call rings
    int32_t HoldQueueCount() { return m_heldCalls.count(); }
    ptCall TakeHeldCall() { return m_heldCalls.takeOldest(); }
    bool HasCallWithState(eInternalCallState state, ::LineType line);
    DeviceInfo* GetDeviceFromPath(const std::wstring& path);
    bool isActiveDevice(const wchar_t* path);
    bool IsMultiDeviceAllowed(const wchar_t* path);

private:
    using CallKey = CallIdMap::Key; ///< session GUID and local call id

    // IConnectedDeviceCallback: devices behind a base
    void onConnected(IConnectedDeviceAddress* const& address) override;
    void onDisconnected(IConnectedDeviceAddress* const& address) override;
    void onHeadsetStateChanged(const HeadsetStateEventArgs&) override {}
    void onBaseEventReceived(const BaseEventArgs&) override {}
    void onBatteryLevelChanged(const BatteryLevelEventArgs&) override {}
    void onConnectedDeviceSettingsChanged(const ConnectedDeviceSettingsChangedEventArgs&) override {}

    // IDeviceListenerCallback, IDeviceCallback and IDeviceAnswerCallback: on the devices' report threads;
    // they only copy and queue (CallManagerListener.cpp)
    void onHeadsetButtonPressed(const DeviceListenerEventArgs& args) override;
    void onHeadsetStateChanged(const DeviceListenerEventArgs& args) override;
    void onBaseButtonPressed(const DeviceListenerEventArgs& args) override;
    void onBaseStateChanged(const DeviceListenerEventArgs& args) override;
    void onATDStateChanged(const DeviceListenerEventArgs& args) override;
    void onDataReceived(const ReportDataEventArgs&) override {}
    void onAnswersAgain(const std::wstring& path) override;

    // What softphones report, and what it does to a call: CallManagerCommands.cpp

    /// Log texts of a softphone command; without `info` the command writes no line of its own.
    struct CommandTexts {
        const char* nullArgument;
        const char* info;
        const char* exception;
    };
    using LogDetails = std::function<std::string()>; ///< what the command's line tells besides the call
    /// The frame of every softphone command: refuses null arguments, logs, holds the main lock for the whole
    /// of `work` and turns every exception into CM_RESULT_FAIL.
    CMResult runCommand(const CommandTexts& texts, ISession* session, ICall* call, const LogDetails& details,
                        const std::function<CMResult()>& work);
    /// Runs a command on an existing call as `runCommand` does. For an unknown call it returns success and
    /// does not run `work`.
    CMResult runCallCommand(const CommandTexts& texts, ISession* session, ICall* call,
                            const LogDetails& details, const std::function<CMResult(const ptCall&)>& work);
    ptCall findCall(ISession* session, ICall* call); ///< by the softphone's id; null when it is not known
    /// Returns the call with the softphone's id, and makes it when it is new. Returns null when that fails.
    ptCall CreateCall(ISession* session, ICall* call, IContact* contact, eAudioRoute route, bool incoming);
    void processIncomingCall(ptCall call);
    void processOutgoingCall(ptCall call);
    /// Runs when a softphone reports that a call is connected. It may not have been ready for a mute or a
    /// hold before, so it is asked again: for the hold only when it answers late, while the user talks on
    /// another call. Returns whether it was asked to hold.
    bool repeatRequests(const ptCall& call);
    bool call_Answered(ptCall call);
    void call_Resume(ptCall call);
    bool resumeBesideOthers(const ptCall& call); ///< leaves the other calls connected
    bool rollbackState(ptCall call);
    /// Returns the active device. If there is none, the oldest device becomes active. Returns null when the
    /// set is empty.
    DeviceInfo* GetADeviceFromDeviceSet();
    /// Records the device in the call and sends nothing to it. With a null device the call keeps its device
    /// path.
    void putOnDevice(const ptCall& call, DeviceInfo* device);

    // Whose session it is

    static bool isSameSession(ISession* first, ISession* second);
    static bool IsSessionPluginSame(ISession* session, const std::wstring& name);
    static bool IsOCSession(ISession* session); ///< Skype for Business (also under Citrix) or Teams
    static bool IsCIPCSession(ISession* session);
    static bool IsNECSession(ISession* session);
    static bool IsMultiDeviceSupportingSoftphoneCall(const ptCall& call);

    // The state machine: CallManagerStates.cpp

    struct StateActions {
        bool (CallManager::*enter)(ptCall call);
        bool (CallManager::*exit)(ptCall call);
    };
    static const StateActions kStateActions[]; ///< by eInternalCallState
    static const StateActions* actionsOf(eInternalCallState state);
    /// A transition runs the exit actions, stores the new state and runs the enter actions. These return
    /// false when the softphone refuses.
    bool Fire_ExitActions(ptCall call);
    bool Fire_EnterActions(ptCall call);
    bool Callback_EnterStateIdle(ptCall call);
    bool Callback_EnterStateWaitRinging(ptCall call);
    bool Callback_EnterStateRinging(ptCall call);
    bool Callback_EnterStateConnected(ptCall call);
    bool Callback_EnterStateHold(ptCall call);
    bool Callback_ExitStateIdle(ptCall call);
    bool Callback_ExitStateWaitRinging(ptCall call);
    bool Callback_ExitStateRinging(ptCall call);
    bool Callback_ExitStateConnected(ptCall call);
    bool Callback_ExitStateHold(ptCall call);
    /// Returns the handler of the call's device, or null when the call has no device.
    static std::shared_ptr<ICallHandler> handlerOf(const ptCall& call);
    /// Runs an enter or exit operation on the handler of the call's device, or on the handlers of all devices
    /// when the call has no device.
    void tellHandlers(const ptCall& call, void (ICallHandler::*operation)(ptCall));
    /// Updates the device and the conference of a call that has ended and has left the map and the queues.
    /// Returns true when no call is left. It also runs for the calls of a removed session.
    bool releaseEndedCall(const ptCall& call);
    /// The calls that a softphone has joined with this one itself. The user resumes all of them at once, and
    /// hangs up on all of them at once.
    std::vector<ptCall> othersInConferenceOfSoftphone(const ptCall& call);
    bool processWaitRinging(ptCall call);
    void RingDevices(ptCall call, bool on);
    void RingAllNonAttachedAudioDevices(int32_t vendorId, int32_t productId);
    bool LastActiveOrHeldCall();
    /// Returns the active call if it is connected on the device and no placeholder, or else the connected one
    /// with the highest key there. A null `device` stands for any.
    ptCall GetNextConnectedCall(DeviceInfo* device = nullptr);

    // The two threads: CallManagerThreads.cpp

    void RingingQueueListenerStart(BlockingQueue<ptCall>& queue);
    /// Rings the oldest waiting call, unless another one rings or it has come after `latest`. Needs the main
    /// lock.
    void ringNextCall(Platform::TimePoint latest = Platform::TimePoint::max());
    void DeviceEventProcessorStart(BlockingQueue<std::shared_ptr<CMDeviceEvent>>& queue);
    void queueEvent(CMDeviceEvent event); ///< any thread may call it
    void dispatch(const CMDeviceEvent& event);
    /// Whether a button press counts (CallManagerListener.cpp). It does when it comes from the active device,
    /// from a device that rings, from the device of the active call or, while no call is active, of a held
    /// call, or when `IsMultiDeviceAllowed` permits it. Logs the outcome. It is called just before a button
    /// is dispatched.
    bool acceptButton(const CMDeviceEvent& event);
    /// Whether the press would open a line or answer a call that came after it, because the user has not
    /// noticed yet that the last call is over.
    bool isForEndedCall(const CMDeviceEvent& event);

    // Buttons: CallManagerButtons.cpp. Like the handlers of all device events, the first three run on the
    // device-event thread with the main lock held.

    void talkPressed(const CMDeviceEvent& event);
    void buttonPressed(const CMDeviceEvent& event);
    void rejectPressed(const CMDeviceEvent& event);
    bool HandleMakeCall(DeviceInfo* device);
    void HandleNormalTalkPressed(ptCall call, DeviceInfo* device);
    void performFlash(DeviceInfo* device);
    void followFlash(const ptCall& active, const ptCall& held, DeviceInfo* device);
    void rejectCall(ptCall call, const std::wstring& devicePath);
    /// Returns the call that a talk press on the device acts on, and takes it out of its queue. If the only
    /// candidate is on another device, it is moved to this one and null is returned. A held call whose
    /// headset was unplugged is moved and returned.
    ptCall TakeNextCall(DeviceInfo* device);
    /// Returns the call of a phone that rings at this base while the call manager rings another one, or null.
    ptCall GetPhoneCallBehindAnother(const DeviceInfo* device);
    /// Takes the oldest held call on the device out of the queue and returns it, or null when there is none.
    ptCall TakeHeldCall(DeviceInfo* device);
    /// Takes the oldest held call out of the queue if it is on this device. Otherwise it returns null and
    /// leaves the queue alone.
    ptCall TakeOldestHeldCallIfOn(DeviceInfo* device);
    /// Takes the ringing call. The next call may ring when the device event has been handled.
    ptCall takeRingingCallForEvent();
    bool TransferToHeadset(ptCall call);
    std::vector<ptCall> othersToHold(const ptCall& call);
    bool talksWith(const ptCall& call, const ptCall& other);
    /// Whether a call rings that the device can answer. A phone's call cannot leave its base.
    bool canAnswer(DeviceInfo* device);
    /// Moves a ringing call to the device and answers it.
    void answerOn(DeviceInfo* device, const ptCall& call);
    /// Runs when a call connects. Otherwise a later talk press would dial the old digits.
    void forgetDialledDigits();

    // Headset, base and mobile-phone states: CallManagerDeviceStates.cpp

    void HeadsetStateChanged(const CMDeviceEvent& event);
    void BaseStateChanged(const CMDeviceEvent& event);
    void ATDStateChanged(const CMDeviceEvent& event);
    void BaseButtonPressed(const CMDeviceEvent& event);
    void AVRCPPlayPause(CMDeviceEventType type, const std::wstring& devicePath);
    void endHeldCall(DeviceInfo* device);
    void ProcessMOCMuteClear(DeviceInfo* device);
    void performQDConnectDisconnect(bool connected, DeviceInfo* device);
    void MakeCall(const std::wstring& name, int32_t pluginId);

    // Devices come, go and take calls over: CallManagerDevices.cpp

    /// Adds a device that was plugged in to the set and chooses the active one, with `m_callControlMutex`
    /// held. `attempt` counts the sign-ons.
    void takeUp(const std::shared_ptr<IDevice>& device, int attempt = 1);
    void DeviceArrived(const std::wstring& path);
    /// Tells a device that was silent for a while what is true now.
    void deviceAnswersAgain(const std::wstring& path);
    void tellDeviceState(eDeviceState state, const std::wstring& path, bool requested = false);
    /// Attaches what is there, unless call control is off.
    void attachWhenEnabled();
    /// Lets every device go, then waits until one has been there for five seconds. Returns false when there
    /// is none.
    bool waitForDevices();
    /// Waits so long, without the main lock, or until `Exit` begins. Returns true in that case.
    bool exitsWithin(Platform::Duration time);
    /// Returns a new device object for the path, or null when there is no such device or it has no call
    /// control.
    std::shared_ptr<IDevice> findCallControlDevice(const wchar_t* path);
    bool TransferCallsUsingOldDeviceToNewDevice(DeviceInfo* oldDevice, const std::wstring& newPath);
    /// Rings a device that arrived, or became the active one, while the call was ringing.
    void ringOnNewDevice(const ptCall& call, DeviceInfo* device);
    /// Whether the call stays away from a device that has come back with others after a sleep.
    bool waitsForItsOwnDevice(const ptCall& call, const DeviceInfo* arrived);
    /// Decides whether a device that was plugged in during a call takes it over.
    void talkOnArrivedDevice(const ptCall& call, DeviceInfo* device);
    /// Sets the device's in-call state, line, hold and audio to what its carried call needs. Every move of a
    /// call ends here, for both devices. The transitions of a call on its device send their commands
    /// themselves.
    void showCarriedCall(DeviceInfo* device);

    // Lines settle: CallManagerLines.cpp

    /// Runs after everything that may change a line or what it needs. Once nothing more has happened for a
    /// second, the devices are asked for their lines. What does not fit is corrected, three times at most:
    /// only news begins to count anew, not what a device reports of its lines.
    void watchLines(bool isNews);
    /// `change` numbers the last thing that had happened. When there is a later one, the devices' answers are
    /// dropped.
    void settleLines(int change);

    // Devices behind a base: CallManagerConnectedDevices.cpp

    /// Takes ownership of `address`.
    void DoConnectDisconnectForWQConnectedDevices(IConnectedDeviceAddress* address, bool connect);
    void askForConnectedDevices(const DeviceInfo& device);
    void UnregisterForConnectedDevices(IDevice* device);
    /// Releases the headsets and phones behind a device that is not the active one. While a phone has a call,
    /// it stays known, or the end of that call would never be heard.
    void letConnectedDevicesGo(DeviceInfo* device);

    // The device set and the choice of handlers: CallManagerDeviceSet.cpp
    //
    // Records are added and removed only while `m_callControlMutex` is held as well, so its holder may use a
    // record without the main lock. Operations that wait for a device's report thread rely on that.

    enum class SignOn {
        Done,
        Refused, ///< for now
        Failed,  ///< The device cannot be used, or is in the set already.
    };
    /// A device that was plugged in just now may refuse at first. After Refused it is asked again later, so
    /// that nobody waits for it. Call it without the main lock: a device that does not answer takes many
    /// seconds, and calls on other devices must go on.
    SignOn signOnToNewDevice(IDevice* device, int attempt = 1);
    /// Takes the device up if it is still there, or there again.
    void askAgain(const std::wstring& path, int attempt);
    /// Call it after `signOnToNewDevice`. Do not hold a lock while the last pointer to the device is
    /// released.
    DeviceInfo* AddDeviceToSet(const std::shared_ptr<IDevice>& device);
    /// Lets the device-event thread handle the device's arrival when it is due. Neither that thread nor the
    /// main lock waits for it.
    void queueArrival(const std::wstring& path, Platform::TimePoint due);
    SignOn RegisterAndAttachToDevice(IDevice* device);
    bool UnregisterAndDetachDevice(IDevice* device);
    bool RemoveDeviceFromSet(DeviceInfo* device, bool unregister);
    bool RemoveDeviceFromSet(const std::wstring& path);
    /// Stops the device's ring, if it rings. Call it with the main lock held.
    void stopRinging(DeviceInfo* device);
    bool StepUpDevice(DeviceInfo* device);
    void StepDownDevice(DeviceInfo* device);
    /// Returns null while the device is not there. Needs the main lock.
    DeviceInfo* findAgain(const KnownDevice& known);
    /// The active device, if it is attached. The pointer is valid only while the main lock is held.
    IDevice* GetDevice();
    /// Each call of this and of `GetAllConnectedDevices` makes new device objects.
    std::shared_ptr<IDevice> GetFirstDevice();
    std::vector<std::shared_ptr<IDevice>> GetAllConnectedDevices();
    bool AttachToAllConnectedDevices();
    bool AttachToAnyDevice();
    bool DetachFromAllConnectedDevices();

    // Mute, audio, dialling and the end of sessions: CallManagerAudio.cpp

    /// Runs when a call has begun, was answered, resumed or moved. Only the user opens a microphone, so when
    /// the softphone or the headset is muted, both are muted now. Some headsets cannot be.
    void agreeOnMute(const ptCall& call);
    /// Mutes the headset of a connected call whose user wants that. `call` may be null.
    void muteHeadset(const ptCall& call);
    /// Tells the softphone of a connected call what its user wants, if it shows something else.
    void keepInStep(const ptCall& call);
    /// Lets `giveUpMuteAnswers` run when the next answer of a softphone is due.
    void awaitMuteAnswers();
    void giveUpMuteAnswers();
    void HeadSetStateChangedMute(bool muted, DeviceInfo* device);
    /// Tells the listeners and the softphone.
    void tellMute(const ptCall& call, bool muted, bool tellSoftphone = true);
    /// Runs when a softphone reports that a call is connected. If it was asked for that, it may not have been
    /// ready for the mute before. Some softphones report the same with every change.
    void repeatMute(const ptCall& call);
    void DeviceMonoOn(DeviceInfo* device) { MonoOnOff(device, true); }
    void DeviceMonoOff(DeviceInfo* device) { MonoOnOff(device, false); }
    bool MakeCallOnDefaultSoftPhone(IContact* contact);
    /// Returns the session's calls in the order in which their end is reported: active, ringing, held,
    /// waiting, others.
    std::vector<ptCall> callsOf(ISession* session);
    /// Ends the session's calls without any event and returns them. Sets `wasRinging` when one of them was
    /// ringing; the caller must then wake the ringing thread.
    std::vector<ptCall> takeCallsOf(ISession* session, bool& wasRinging);

    // Devices with a screen: CallManagerDisplay.cpp

    bool IsDisplayDevice(IDevice* device);
    std::vector<DeviceInfo*> getAvailableDisplayDevices(ptCall call);
    void SetDevicePresence(int32_t pluginId, bool active);
    void InitDisplayDevice(IDevice* device);
    /// Sends the whole list of calls to the device or, when that is null, to all screens that `call`
    /// concerns.
    void ProcessDisplayDevice(ptCall call, DeviceInfo* device = nullptr, bool isChanging = false);
    void showCalls(DeviceInfo* device, const ptCall& changing);
    /// Shows the call as changing for half a second, then in its real state.
    void UpdateDisplayDevice(ptCall call);

    // Telling the world about a change: CallManagerEvents.cpp

    /// Calls `tell` for each listener without holding the list's lock. A listener that throws does not keep
    /// the event from the others.
    void tellListeners(const char* event, const std::function<void(ICallManagerCallback&)>& tell);
    void OnCallStateChanged(const CallStateEventArgs& args);              ///< to the listeners
    bool OnCallStateChanged(ptCall call, const CallStateEventArgs& args); ///< to the owning session
    /// Builds the event as the call's session gets it, with the softphone's own call id. When the plug-in
    /// name cannot be read, it logs that under the name `operation` and returns nothing.
    std::optional<CallStateEventArgs> makeCallEvent(const ptCall& call, eCallState state,
                                                    const char* operation);
    bool FireDeviceChangedEvent(ptCall call, DeviceInfo* device);
    void FireCallNotificationOnSessionRemoved(ptCall call, eCallState state);

    // Members are destroyed in reverse order: the queues go last.
    BlockingQueue<ptCall> m_waitRingingQueue; ///< calls for the ringing thread, oldest first
    BlockingQueue<std::shared_ptr<CMDeviceEvent>> m_deviceEventQueue;

    std::map<CallKey, ptCall> m_calls;                            ///< main lock
    std::vector<ICallManagerCallback*> m_callbacks;               ///< `m_callbacksMutex`; fire over a copy
    CallIdMap m_callIdMap;                                        ///< main lock
    std::map<boost::uuids::uuid, SoftphoneMute> m_softphoneMutes; ///< main lock; by the session's GUID
    RingingCall m_ringingCall;
    HeldCalls m_heldCalls;
    ActiveCall m_activeCall;             ///< read it with `TestAndGetActiveCall`
    bool m_eventTookRingingCall = false; ///< on the device-event thread
    const ptCall m_exitSentinelCall;     ///< queued to wake the ringing thread, which then ends

    DeviceInfo* m_activeDevice = nullptr;                 ///< main lock; one of the set
    std::vector<std::unique_ptr<DeviceInfo>> m_deviceSet; ///< main lock; in order of arrival
    KnownDevice m_chosenDevice;                           ///< main lock; set by `setActiveDevice`
    DeviceShares m_shares;                                ///< mirrors the two above
    std::set<std::wstring> m_leftInCall; ///< main lock; paths of devices that were let go during a call
    IDeviceManager* const m_deviceManager;
    ISessionManager* const m_sessionManager;
    bool m_audioEnabled = false; ///< main lock; `enableAudio` opened the headset's audio outside a call
    Platform::TimePoint m_lastCallEnd{};    ///< main lock
    ::LineType m_lastLine = LINE_TYPE_VOIP; ///< main lock; of the call that ended then
    bool m_hadActiveCall = false;           ///< main lock; a connected or held call ended while others remain

    std::thread m_ringingThread;
    std::future<void> m_ringingThreadEnded;
    std::thread m_deviceEventThread;

    /// The main lock. It is fair, so that a client that polls all the time cannot keep a button press
    /// waiting.
    FairRecursiveMutex m_mutex;
    std::mutex m_callbacksMutex;
    std::condition_variable_any m_deviceAdded; ///< with the main lock
    std::mutex m_callControlMutex;

    std::shared_ptr<DMCallbackReceiver> m_dmCallbackReceiver;
    std::shared_ptr<UserPreference> m_userPreference; ///< made by `Init`
    bool m_exiting = false;                           ///< main lock
    bool m_callControlEnabled = true;                 ///< `m_callControlMutex`
    bool m_updatingFirmware = false; ///< `m_callControlMutex`; no device is attached meanwhile
    std::unique_ptr<CMAudioPlayerManager> m_audioPlayerManager; ///< plays the ring on the computer
    INotificationManagerInt* const m_notificationManager;
    Timer m_muteAnswers{"MuteAnswers"}; ///< main lock; its callback only queues an event
    Platform::SerialQueue m_arrivals{"CallArrivals"};
    Platform::SerialQueue m_refused{"CallSignOns"}; ///< asks devices again that have refused their sign-on
    Platform::SerialQueue m_lines{"CallLines"};     ///< asks the devices for their lines
    std::atomic<int> m_changes = 0;                 ///< that may concern a line
    int m_lineCorrections = 0;                      ///< main lock; since the last news
    std::atomic<Platform::TimePoint> m_wokeAt = Platform::TimePoint::min();
    Platform::SerialQueue m_waking{"CallWaking"};   ///< attaches what is there after the computer has woken
    Platform::SerialQueue m_worker{"ChildDevices"}; ///< connects and disconnects devices behind a base
};

} // namespace Corvex
