// The two threads of the call manager.
//
// The ringing thread rings one incoming call at a time: it waits until `RingingCall` has none. The
// device-event thread handles what the devices' callbacks queued. Both threads survive errors and end only
// with `Exit`.
#include "Api/Devices/InterfaceOf.h"
#include "CallManager/CallManager.h"

#include "Api/Devices/IAdvanceSettings.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IHostCommand.h"
#include "Base/Guarded.h"
#include "CallManager/Handlers/ICallHandler.h"

namespace Corvex {

namespace {

bool isUndocking(const CMDeviceEvent& event) {
    return event.type == CM_DEVICE_EVENT_HEADSET_STATE && event.args &&
           event.args->headsetStateChange == HS_STATE_CHANGE_UNDOCKED;
}

UndockingSettings askAboutUndocking(IDevice* device, bool isIdle) {
    const IDeviceListener* const listener = listenerOf(device);
    bool answers = false;
    if (!listener || listener->getDeskrest(answers) != DM_RESULT_SUCCESS || !answers) return {};

    const auto* const settings = interfaceOf<IAdvanceSettings>(hostCommandOf(device));
    bool dialTone = false;
    if (isIdle && hasPhoneLines(device) && settings) settings->getDialTone(dialTone);
    return {.answers = true, .dialTone = dialTone};
}

/// Whether more has happened than that a device has told of its lines or its mute.
bool isNews(const CMDeviceEvent& event) {
    if (event.type == CM_DEVICE_EVENT_HEADSET_STATE)
        return event.args && event.args->headsetStateChange == HS_STATE_CHANGE_IN_RANGE;
    return event.type != CM_DEVICE_EVENT_BASE_STATE && event.type != CM_DEVICE_EVENT_MUTE_ANSWER_DUE;
}

/// The device may have missed its sign-on.
void signOnAgain(const std::shared_ptr<IDevice>& device) {
    if (IHostCommand* const command = hostCommandOf(device.get()))
        command->registerCommand(REGISTRATION_EXSIGNCM);
}

} // namespace

void CallManager::RingingQueueListenerStart(BlockingQueue<ptCall>& queue) {
    Platform::setThreadName("CallRinging");
    LOG_INFO("In QueueListener");
    LOG_INFO("Ringing queue Event processor thread started");
    for (;;) {
        m_ringingCall.waitUntilNone();
        LOG_INFO("Going to block on q");
        queue.WaitForItem();
        LOG_INFO("Found Call c");
        // The recursive lock must be held only once here, because the wait releases only one level.
        std::unique_lock lock(m_mutex);
        if (m_deviceSet.empty()) LOG_INFO("CorvexURE No device found. Waiting for device...");
        m_deviceAdded.wait(lock, [this] { return !m_deviceSet.empty() || m_exiting; });
        if (m_exiting) {
            LOG_INFO(m_deviceSet.empty() ? "Exiting RingingQueueListener, No Device"
                                         : "Exiting RingingQueueListener");
            return;
        }
        ringNextCall();
    }
}

void CallManager::ringNextCall(Platform::TimePoint latest) {
    const auto waiting = m_waitRingingQueue.GetItems();
    if (m_exiting || m_deviceSet.empty() || GetRingingCall() || waiting.empty()) return;
    const ptCall call = waiting.front();
    if (call->isNewerThan(latest)) return;
    m_waitRingingQueue.Remove(call);
    const bool isDone = guarded("Exception in Ringing Queue Listener: ", [&] {
        if (call->m_incoming)
            processWaitRinging(call);
        else
            processOutgoingCall(call);
    });
    if (!isDone) m_ringingCall.clear(call);
}

void CallManager::DeviceEventProcessorStart(BlockingQueue<std::shared_ptr<CMDeviceEvent>>& queue) {
    Platform::setThreadName("CallDevices");
    LOG_INFO("Device Event processor thread started");
    for (;;) {
        std::shared_ptr<CMDeviceEvent> event;
        queue.Dequeue(event);
        if (event->type == CM_DEVICE_EVENT_NONE) break;
        guarded("DeviceEventProcessorStart exception: ", [&] {
            // Ask before taking the main lock: a silent device takes seconds to time out, and calls must not
            // wait for it.
            if (isUndocking(*event))
                event->undocking = askAboutUndocking(shareDevice(event->devicePath).get(), IsIdle());
            if (event->type == CM_DEVICE_EVENT_ANSWERS_AGAIN) signOnAgain(shareDevice(event->devicePath));
            const std::lock_guard lock(m_mutex);
            ringNextCall(event->time); // The softphone or a base may ring already, and the user answers that.
            dispatch(*event);
            watchLines(isNews(*event));
        });
        // Wake the ringing thread only now. Earlier it would only compete for the main lock and delay the
        // answer.
        if (std::exchange(m_eventTookRingingCall, false)) m_ringingCall.letNextRing();
    }
    LOG_INFO("CM Received Exit Device Event.");
}

void CallManager::dispatch(const CMDeviceEvent& event) {
    switch (event.type) {
    case CM_DEVICE_EVENT_HEADSET_STATE:
        HeadsetStateChanged(event);
        return;
    case CM_DEVICE_EVENT_BASE_STATE:
        BaseStateChanged(event);
        return;
    case CM_DEVICE_EVENT_ATD_STATE:
        ATDStateChanged(event);
        return;
    case CM_DEVICE_EVENT_DEVICE_ARRIVED:
        DeviceArrived(event.devicePath);
        return;
    case CM_DEVICE_EVENT_ANSWERS_AGAIN:
        deviceAnswersAgain(event.devicePath);
        return;
    case CM_DEVICE_EVENT_MUTE_ANSWER_DUE:
        giveUpMuteAnswers();
        return;
    default:
        break;
    }

    if (!acceptButton(event)) return;
    switch (event.type) {
    case CM_DEVICE_EVENT_TALK:
        talkPressed(event);
        return;
    case CM_DEVICE_EVENT_BUTTON:
        buttonPressed(event);
        return;
    case CM_DEVICE_EVENT_REJECT:
        rejectPressed(event);
        return;
    case CM_DEVICE_EVENT_BASE_BUTTON:
        BaseButtonPressed(event);
        return;
    case CM_DEVICE_EVENT_PLAY:
    case CM_DEVICE_EVENT_PAUSE:
    case CM_DEVICE_EVENT_STOP:
        AVRCPPlayPause(event.type, event.devicePath);
        return;
    default:
        return;
    }
}

ptCall CallManager::takeRingingCallForEvent() {
    ptCall call = m_ringingCall.takeForNow();
    m_eventTookRingingCall = call != nullptr;
    return call;
}

} // namespace Corvex
