#pragma once

#include "Api/Calls/CallStateEventArgs.h"
#include "Api/Calls/DeviceStateEventArgs.h"
#include "Api/Calls/ICallManager.h"
#include "Api/Devices/IConnectedDevice.h"
#include "Api/Devices/IDeviceListener.h"
#include "Base/BlockingQueue.h"
#include "Base/FairRecursiveMutex.h"
#include "Base/SerialQueue.h"
#include "CallManager/CMDeviceEvent.h"
#include "CallManager/Call.h"
#include "CallManager/CallIdMap.h"
#include "CallManager/DeviceInfo.h"
#include "CallManager/IDeviceSource.h"

#include <condition_variable>
#include <functional>
#include <future>
#include <list>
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

/// "Call( ID: <…> ConfID: <…> InConf: <…> ) " and "Contact( Name: <…> Phone: <…> ) ", for the log.
std::string PrintCall(ICall* call);
std::string PrintContact(IContact* contact);

namespace Corvex {

class DMCallbackReceiver;
class ICallHandler;

/// The one object in which softphones' calls and attached headsets meet: it keeps the calls and their states,
/// the devices with the active one among them, and turns each side's events into the other's commands. Owned
/// by the session manager until `Exit`.
///
/// Its sources are split by subject; the groups below name them.
///
/// ## Locks, in the order in which they may be taken
/// 1. `m_callControlMutex`: which devices take part at all. Held for a whole arrival, removal,
///    `setActiveDevice` or `setCallControl`; never on the device-event or the ringing thread.
/// 2. `m_mutex`, the main lock (recursive): calls, call ids, device records, the active device, and every
///    state transition from its first exit action to its last event. Softphones, listeners and device
///    commands are called under it, so none of them may wait for a thread that needs the call manager.
/// 3. `m_activeCallMutex`, `m_ringingMutex`, `m_callbacksMutex`, `m_sharesMutex` and the queues' own: leaf
///    locks, held only while the value they guard is read or replaced. Nothing is called under them.
///
/// The callbacks of devices take none of the first two: they copy the event and queue it, because removing a
/// device waits for its report thread.
class CallManager : public ICallManager,
                    public IDeviceListenerCallback,
                    public IConnectedDeviceCallback,
                    public IDeviceSource {
public:
    using CallKey = CallIdMap::Key; ///< session GUID and local call id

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

    // IConnectedDeviceCallback: devices behind a base
    void onConnected(IConnectedDeviceAddress* const& address) override;
    void onDisconnected(IConnectedDeviceAddress* const& address) override;
    void onHeadsetStateChanged(const HeadsetStateEventArgs&) override {}
    void onBaseEventReceived(const BaseEventArgs&) override {}
    void onBatteryLevelChanged(const BatteryLevelEventArgs&) override {}
    void onConnectedDeviceSettingsChanged(const ConnectedDeviceSettingsChangedEventArgs&) override {}

    // IDeviceListenerCallback: on the devices' report threads; they only copy and queue
    // (CallManagerListener.cpp)
    void onHeadsetButtonPressed(const DeviceListenerEventArgs& args) override;
    void onHeadsetStateChanged(const DeviceListenerEventArgs& args) override;
    void onBaseButtonPressed(const DeviceListenerEventArgs& args) override;
    void onBaseStateChanged(const DeviceListenerEventArgs& args) override;
    void onATDStateChanged(const DeviceListenerEventArgs& args) override;

    /// Drops a placeholder call without any event or handler call.
    void removeSpecialCall(ptCall call);
    /// Ends the call when it is Idle, WaitRinging or Ringing. Returns false in any other state.
    bool terminateRingingCall(ISession* session, ICall* call);

    // IDeviceSource
    std::shared_ptr<IDevice> shareDevice(const std::wstring& path) override;

    // Telling the world about a change: CallManagerEvents.cpp

    bool devicePresent();
    /// Passes the event to the handler, then the session, then the listeners. Returns true when it was
    /// delivered or the handler consumed it. Returns false when the session refused it, in which case the
    /// listeners do not get it, or when the session's plug-in name cannot be read.
    bool FireCallStateChangedEvent(ptCall call, eCallState state, bool withoutSession = false);
    void FireCallStateChangedEventDTMF(ptCall call, eCallState state, int32_t key);
    bool FireDeviceChangedEvent(ptCall call, DeviceInfo* device);
    void FireSMCallStateChangedEvent(eCallState state,
                                     const std::wstring& devicePath); ///< belongs to no call
    void FireMobileSMCallStateChangedEventWithCallerId(eCallState state, const std::string& callerId,
                                                       const std::wstring& devicePath);
    void FirePSTNSMCallStateChangedEvent(eCallState state, const std::wstring& devicePath);
    void FirePSTNSMCallStateChangedEvent(eCallState state, ICall* call, const std::wstring& devicePath,
                                         ISession* session);
    void FireCallNotificationOnSessionRemoved(ptCall call, eCallState state);

    // What softphones report, and what it does to a call: CallManagerCommands.cpp

    /// Returns the call with the softphone's id, and makes it when it is new. Returns null when that fails.
    ptCall CreateCall(ISession* session, ICall* call, IContact* contact, eAudioRoute route, bool incoming);
    void processIncomingCall(ptCall call);
    void processOutgoingCall(ptCall call);
    /// Calls that begin on a line of a device; made by the multi-interface handlers. `dummy` marks a
    /// placeholder.
    void incomingCall(ISession* session, std::shared_ptr<CallID> callId, ::LineType line, DeviceInfo* device);
    void outgoingCall(ISession* session, std::shared_ptr<CallID> callId, ::LineType line, DeviceInfo* device,
                      bool dummy);
    void call_Terminate(ptCall call);
    bool call_Answered(ptCall call);
    void call_Resume(ptCall call);
    /// These hold and resume the call with its conference partners. They return false when the softphone
    /// refuses.
    bool holdCall(ptCall call);
    bool resumeCall(ptCall call);
    bool rollbackState(ptCall call);
    void SetUpDeviceForCall(ptCall call, DeviceInfo* device, bool update);
    DeviceInfo* GetADeviceFromDeviceSet(); ///< the active device, or the oldest one after making it active
    bool IsOCSession(ISession* session);   ///< of Skype for Business or Teams
    bool isSameSession(ISession* first, ISession* second);

    // The state machine: CallManagerStates.cpp

    /// A transition is: exit actions, new state, enter actions. False: the softphone refused.
    bool Fire_ExitActions(ptCall call);
    bool Fire_EnterActions(ptCall call);
    bool answerCall(ptCall call);
    bool processWaitRinging(ptCall call);
    bool tearDown(ptCall call);
    void RingDevices(ptCall call, bool on);
    void RingAllNonAttachedAudioDevices(int32_t vendorId, int32_t productId);
    /// Moves the call to the device, or off all devices for null.
    void UpdateDeviceInfo(ptCall call, DeviceInfo* device);
    int32_t HoldQueueCount();
    bool LastActiveOrHeldCall();
    ptCall GetNextConnectedCall(DeviceInfo* device = nullptr); ///< the last in key order; null: on any device
    bool IsCIPCSession(ISession* session);
    bool IsNECSession(ISession* session);

    // The two threads and the call that rings now: CallManagerThreads.cpp

    void setWaitRinging(ptCall call);
    void notifyWaitRinging(ptCall call); ///< lets the ringing thread go on, if it waits for this call
    void blockWaitRinging();
    bool incomingCall(); ///< whether a call rings
    /// These three return null when no call rings.
    ptCall GetRingingCall();
    ptCall GetRingingCall(::LineType line); ///< null also when it is of another line
    ptCall TakeRingingCall();               ///< from now on the next waiting call may ring
    /// Takes the ringing call on the device-event thread. The next call may ring when the event has been
    /// handled.
    ptCall takeRingingCallForEvent();

    // What the handlers ask: CallManagerQueries.cpp. Null when there is no such call.

    ptCall TestAndGetActiveCall();
    ptCall GetHeldCall(::LineType line, DeviceInfo* device); ///< the newest; it stays in the queue
    ptCall GetWaitRinging(::LineType line);                  ///< it stays in the queue
    ptCall GetCallFromSource(::LineType line, DeviceInfo* device);
    std::vector<ptCall> GetCallsFromSource(::LineType line, DeviceInfo* device); ///< null: on any device
    int32_t GetSoftphoneCallId(ISession* session, int32_t localId);
    bool HasCallWithState(eInternalCallState state, ::LineType line);
    /// No call of the line is left, on any device for null. Asked for one that has ended.
    bool IsLastCall(::LineType line, DeviceInfo* device = nullptr);
    bool SetActiveCall(ptCall call); ///< false when there is one
    void answerWaitRinging(ptCall call, bool notifySoftphone, bool requeueRinging);
    void ConferenceIn(ptCall first, ptCall second, DeviceInfo* device);
    void MonoOnOff(DeviceInfo* device, bool on);

    // Audio and sessions: CallManagerAudio.cpp

    bool MakeCallOnDefaultSoftPhone(IContact* contact);
    void pluginActive(int32_t pluginId, bool active);
    void DeviceMonoOn(DeviceInfo* device) { MonoOnOff(device, true); }
    void DeviceMonoOff(DeviceInfo* device) { MonoOnOff(device, false); }
    bool IsIdle(); ///< there is no call at all

    // The device set and the choice of handlers: CallManagerDeviceSet.cpp
    //
    // Records come and go only while `m_callControlMutex` is held, too: its holder may use one without the
    // main lock. What waits for a device's report thread is done so.

    /// False when the device is in the set already or cannot be used. Not under the main lock: a device that
    /// does not answer takes many seconds, and the calls on others go on.
    bool signOnToNewDevice(IDevice* device);
    /// Call it after `signOnToNewDevice`. Do not hold a lock while the last pointer to the device is
    /// released.
    DeviceInfo* AddDeviceToSet(const std::shared_ptr<IDevice>& device);
    bool RegisterAndAttachToDevice(IDevice* device);
    bool UnregisterAndDetachDevice(IDevice* device);
    DeviceInfo* GetDeviceFromPath(const std::wstring& path);
    bool RemoveDeviceFromSet(DeviceInfo* device, bool unregister);
    bool RemoveDeviceFromSet(const std::wstring& path);
    bool StepUpDevice(DeviceInfo* device);
    void StepDownDevice(DeviceInfo* device);
    void UnregisterForConnectedDevices(IDevice* device);
    IDevice* GetDevice(); ///< borrowed under the main lock
    /// Each call of this and of `GetAllConnectedDevices` makes new device objects.
    std::shared_ptr<IDevice> GetFirstDevice();
    std::vector<std::shared_ptr<IDevice>> GetAllConnectedDevices();
    bool AttachToAllConnectedDevices();
    bool AttachToAnyDevice();
    bool DetachFromAllConnectedDevices();
    static std::string GetProductName(IDevice* device);
    static bool isGorvathDevice(IDevice* device);
    static bool isOstrelDevice(IDevice* device);
    static bool isVt6Device(IDevice* device);
    static bool isOrrinDevice(IDevice* device);
    static bool isMarivoDevice(IDevice* device);
    static bool isHID2Device(IDevice* device);
    static bool isMultiInterfaceDevice(IDevice* device);
    static bool isHeadset(IDevice* device); ///< a headset without call control

    // Devices come, go and take calls over: CallManagerDevices.cpp. The first six come from
    // DMCallbackReceiver.

    void onDeviceAdded(IDevice* device, const wchar_t* path); ///< owns the device
    void onDeviceRemoved(const wchar_t* path);
    void onSystemSuspending();
    void onSystemResuming();
    void onFirmwareUpdateStarting();
    void onFirmwareUpdateEnded();
    bool TransferCallsUsingOldDeviceToNewDevice(DeviceInfo* oldDevice, const std::wstring& newPath);
    bool TransferCallToDevice(ptCall call, DeviceInfo* device);
    void ResetAllOtherDevicesExceptCurrentDevice(ptCall call, DeviceInfo* keep);
    void ResetThisDevice(ptCall call, DeviceInfo* device);
    void DoConnectDisconnectForWQConnectedDevices(IConnectedDeviceAddress* address,
                                                  bool connect); ///< owns it

    // Which device's buttons count: CallManagerListener.cpp

    bool isActiveDevice(const wchar_t* path);
    bool IsMultiDeviceAllowed(const wchar_t* path);
    bool IsMultiDeviceSupportingSoftphoneCall(ptCall call);
    static bool IsSessionPluginSame(ISession* session, const std::wstring& name);
    bool IsSingleCallLeft();
    ptCall PeekHeldCall(); ///< the oldest; null when there is none

    // Buttons: CallManagerButtons.cpp

    bool HandleMakeCall(DeviceInfo* device);
    void HandleNormalTalkPressed(ptCall call, DeviceInfo* device);
    void HandleIdleTalkPressed(DeviceInfo* device);
    void performFlash(DeviceInfo* device);
    void rejectCall(ptCall call, const std::wstring& devicePath);
    /// The call that a talk press means; taken out of its queue. A call on another device moves here instead.
    ptCall TakeNextCall(DeviceInfo* device);
    /// Both return the oldest held call, or null when there is none.
    ptCall TakeHeldCall();
    ptCall TakeHeldCall(DeviceInfo* device); ///< the oldest on the device
    void AddHeldCall(ptCall call);
    bool TransferToHeadset(ptCall call);
    bool HoldActiveCallIfPresent(ptCall call); ///< whether connected calls must be held before `call` goes on
    void holdActiveCalls(ptCall except);

    // Headset, base and mobile-phone states: CallManagerDeviceStates.cpp

    void HeadSetStateChangedMute(bool muted, DeviceInfo* device);
    void ProcessDocked(DeviceInfo* device);
    void ProcessUndocked(DeviceInfo* device);
    void ProcessMOCMuteClear(DeviceInfo* device);
    void performQDConnectDisconnect(bool connected, DeviceInfo* device);
    void MakeCall(const std::wstring& name, int32_t pluginId);

    // Devices with a screen: CallManagerDisplay.cpp

    bool IsDisplayDevice(IDevice* device);
    std::vector<DeviceInfo*> getAvailableDisplayDevices(ptCall call);
    void SetDevicePresence(int32_t pluginId, bool active);
    void UpdateDefaultSoftphone(int32_t pluginId, int32_t previousPluginId);
    void InitDisplayDevice(IDevice* device);
    /// How a screen shows the call that changed; it always gets the whole list of calls.
    enum class ShownAs { ItIs, Changing, Ended };
    void ProcessDisplayDevice(ptCall call);
    /// With a null device, shows the call on all screens that it concerns.
    void ProcessDisplayDevice(ptCall call, DeviceInfo* device, ShownAs shownAs = ShownAs::ItIs);
    void UpdateDisplayDevice(ptCall call); ///< as changing for half a second, then as it is

private:
    // CallManagerThreads.cpp
    void RingingQueueListenerStart(BlockingQueue<ptCall>& queue);
    void DeviceEventProcessorStart(BlockingQueue<std::shared_ptr<CMDeviceEvent>>& queue);
    void ringWhenPossible(const ptCall& call); ///< waits, without limit, for a device
    void dispatch(const CMDeviceEvent& event);

    // The handlers of device events, on the device-event thread with the main lock held
    /// CallManagerListener.cpp: a button counts when it comes from the active device or that of the active
    /// call (without one, of a held call), or the multi-device rule lets it in. Writes the line that tells
    /// what became of it. Called for buttons only, just before their dispatch.
    bool acceptButton(const CMDeviceEvent& event);
    void talkPressed(const CMDeviceEvent& event);
    void buttonPressed(const CMDeviceEvent& event);
    void rejectPressed(const CMDeviceEvent& event);
    void HeadsetStateChanged(const CMDeviceEvent& event);
    void BaseStateChanged(const CMDeviceEvent& event);
    void ATDStateChanged(const CMDeviceEvent& event);
    void BaseButtonPressed(const CMDeviceEvent& event);
    void AVRCPPlayPause(CMDeviceEventType type, const std::wstring& devicePath);
    void DeviceArrived(const std::wstring& path);

    /// Log texts of a softphone command; without `info` the command writes no line of its own.
    struct CommandTexts {
        const char* nullArgument;
        const char* info;
        const char* exception;
    };
    using LogDetails = std::function<std::string()>; ///< what the command's line tells besides the call
    /// The frame of every softphone command (CallManagerCommands.cpp): refuses null arguments, logs, holds
    /// the main lock for the whole of `work` and turns every exception into CM_RESULT_FAIL.
    CMResult runCommand(const CommandTexts& texts, ISession* session, ICall* call, const LogDetails& details,
                        const std::function<CMResult()>& work);
    /// Runs a command on an existing call as `runCommand` does. For an unknown call it returns success and
    /// does not run `work`.
    CMResult runCallCommand(const CommandTexts& texts, ISession* session, ICall* call,
                            const LogDetails& details, const std::function<CMResult(const ptCall&)>& work);
    ptCall findCall(ISession* session, ICall* call); ///< by the softphone's id; null when it is not known
    void keepInHoldQueue(const ptCall& call);        ///< appends a held call that is in no queue
    /// Only notes the device in the call. With a null device the call keeps its device path.
    void putOnDevice(const ptCall& call, DeviceInfo* device);

    // CallManagerStates.cpp
    struct StateActions {
        bool (CallManager::*enter)(ptCall call);
        bool (CallManager::*exit)(ptCall call);
    };
    static const StateActions kStateActions[]; ///< by eInternalCallState
    static const StateActions* actionsOf(eInternalCallState state);
    static std::shared_ptr<ICallHandler> handlerOf(const ptCall& call); ///< of its device; null without one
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
    /// The enter or exit operation of the handler of the call's device, or of all devices when it has none.
    void tellHandlers(const ptCall& call, void (ICallHandler::*operation)(ptCall));
    /// What the end of a call, which has left the map and the queues, does to its device and its conference.
    /// Answers whether no call is left. Also for the calls of a removed session.
    bool releaseEndedCall(const ptCall& call);

    // CallManagerDeviceSet.cpp
    /// To be called whenever `m_deviceSet` or `m_activeDevice` changed, with the main lock held, so that
    /// `shareDevice` sees the change.
    void updateShares();
    std::shared_ptr<IDevice> shareOf(IDevice* device); ///< null when it is not in the set
    void stopRinging(DeviceInfo* device); ///< with the main lock held; nothing when it does not ring

    // CallManagerAudio.cpp
    /// In the order in which their end is told: active, ringing, held, waiting, others.
    std::vector<ptCall> callsOf(ISession* session);
    /// Ends them without any event. `wasRinging`: the ringing thread still waits for a notification.
    std::vector<ptCall> takeCallsOf(ISession* session, bool& wasRinging);

    // CallManagerButtons.cpp
    void followFlash(const ptCall& active, const ptCall& held, DeviceInfo* device);
    void answerOn(DeviceInfo* device, const ptCall& call); ///< a ringing call; it moves there
    void forgetDialledDigits(); ///< when a call connects, or a talk press for it would dial them
    /// The oldest of all held calls; null, and it stays in the queue, when it is on another device.
    ptCall TakeOldestHeldCallIfOn(DeviceInfo* device);

    void endHeldCall(DeviceInfo* device); ///< CallManagerDeviceStates.cpp

    void showCalls(const ptCall& call, DeviceInfo* device, ShownAs shownAs); ///< CallManagerDisplay.cpp

    // CallManagerEvents.cpp
    /// Calls `tell` for each listener, without a lock of the list. What one throws does not reach the others.
    void tellListeners(const char* event, const std::function<void(ICallManagerCallback&)>& tell);
    void OnCallStateChanged(const CallStateEventArgs& args);              ///< to the listeners
    bool OnCallStateChanged(ptCall call, const CallStateEventArgs& args); ///< to the owning session
    /// As the call's session gets it, with the softphone's own id. None when the plug-in name cannot be read;
    /// the log tells for which operation.
    std::optional<CallStateEventArgs> makeCallEvent(const ptCall& call, eCallState state,
                                                    const char* operation);

    // CallManagerDevices.cpp
    void tellDeviceState(eDeviceState state, const std::wstring& path, bool requested = false);
    /// Attaches what is there, unless call control is off.
    void attachWhenEnabled();
    /// Lets every device go, then waits until one has been there for five seconds. Returns false when there
    /// is none.
    bool waitForDevices();
    std::shared_ptr<IDevice> findCallControlDevice(const wchar_t* path); ///< a new object; null without one
    void ringOnNewDevice(const ptCall& call, DeviceInfo* device); ///< it arrived, or became the active one
    // What a device that was plugged in during a call does with it.
    void talkOnArrivedDevice(const ptCall& call, DeviceInfo* device);
    void holdOnArrivedDevice(const ptCall& call, DeviceInfo* device);
    void endForgottenCall(DeviceInfo* device);
    bool isNeededWithout(const ptCall& call, DeviceInfo* device); ///< by other calls

    // Members are destroyed in reverse order: the queues go last.
    BlockingQueue<ptCall> m_waitRingingQueue; ///< calls for the ringing thread, oldest first
    BlockingQueue<ptCall> m_holdQueue;        ///< held calls, oldest first
    BlockingQueue<std::shared_ptr<CMDeviceEvent>> m_deviceEventQueue;

    std::map<CallKey, ptCall> m_calls;              ///< main lock
    std::vector<ICallManagerCallback*> m_callbacks; ///< `m_callbacksMutex`; fire over a copy
    CallIdMap m_callIdMap;                          ///< main lock
    ptCall m_ringingCall;                ///< `m_ringingMutex`; the ringing thread waits while it is set
    bool m_eventTookRingingCall = false; ///< on the device-event thread
    const ptCall m_exitSentinelCall;     ///< ends the ringing thread
    ptCall m_activeCall;                 ///< `m_activeCallMutex`; read it with `TestAndGetActiveCall`

    DeviceInfo* m_activeDevice = nullptr;                 ///< main lock; one of the set
    std::vector<std::unique_ptr<DeviceInfo>> m_deviceSet; ///< main lock; in order of arrival
    std::set<std::wstring> m_leftInCall; ///< main lock; paths of devices that were let go during a call
    IDeviceManager* const m_deviceManager;
    ISessionManager* const m_sessionManager;
    bool m_audioEnabled = false;  ///< main lock; `enableAudio` opened the headset's audio outside a call
    bool m_hadActiveCall = false; ///< main lock; a connected or held call ended while others remain

    std::thread m_ringingThread;
    std::future<void> m_ringingThreadEnded;
    std::thread m_deviceEventThread;

    FairRecursiveMutex m_mutex; ///< whoever asks all the time must not keep a button press waiting
    std::recursive_mutex m_ringingMutex;
    std::recursive_mutex m_activeCallMutex;
    std::mutex m_callbacksMutex;
    std::condition_variable_any m_ringingCallCleared; ///< with `m_ringingMutex`
    std::condition_variable_any m_deviceAdded;        ///< with the main lock
    std::mutex m_callControlMutex;

    struct DeviceShare {
        std::wstring path;
        std::shared_ptr<IDevice> device;
    };
    std::mutex m_sharesMutex;
    std::vector<DeviceShare> m_shares;      ///< `m_sharesMutex`; mirrors the device set
    std::shared_ptr<IDevice> m_activeShare; ///< `m_sharesMutex`; mirrors the active device

    std::shared_ptr<DMCallbackReceiver> m_dmCallbackReceiver;
    std::shared_ptr<UserPreference> m_userPreference;           ///< made by `Init`
    bool m_exiting = false;                                     ///< main lock
    bool m_callControlEnabled = true;                           ///< `m_callControlMutex`
    bool m_updatingFirmware = false;                            ///< `m_callControlMutex`; nothing attaches
    std::unique_ptr<CMAudioPlayerManager> m_audioPlayerManager; ///< plays the ring on the computer
    INotificationManagerInt* const m_notificationManager;
    Platform::SerialQueue m_worker{"ChildDevices"}; ///< connects and disconnects devices behind a base
};

} // namespace Corvex
