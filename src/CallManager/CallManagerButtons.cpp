// Talk, flash and reject: which call a press acts on, and what it does to it.
//
// Presses are handled with the main lock held, so no call starts or stops ringing meanwhile.
#include "CallManager/CallManager.h"

#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IHostCommand.h"
#include "CallManager/Handlers/ICallHandler.h"
#include "CallManager/Sessions/Session.h"
#include "CallManager/UserPreference.h"

#include <algorithm>

namespace Corvex {

// --- Talk --------------------------------------------------------------------------------------------------

void CallManager::talkPressed(const CMDeviceEvent& event) {
    FUNCLOG;
    DeviceInfo* const device = GetDeviceFromPath(event.devicePath);
    if (!device || HandleMakeCall(device)) return;
    if (device->m_callHandler && device->m_callHandler->PreProcessTalkPressed()) return;
    if (const ptCall call = TakeNextCall(device))
        HandleNormalTalkPressed(call, device);
    else
        HandleIdleTalkPressed(device);
}

bool CallManager::HandleMakeCall(DeviceInfo* device) {
    FUNCLOG;
    if (!IsDisplayDevice(device->m_iDevice.get()) || device->m_dialBuffer.empty()) return false;
    if (TestAndGetActiveCall() || incomingCall()) return false;
    Contact contact;
    contact.setName(device->m_dialBuffer.c_str());
    contact.setPhone(device->m_dialBuffer.c_str());
    MakeCallOnDefaultSoftPhone(&contact);
    LOG_INFO("Make Call From dialed digits.." + PrintContact(&contact));
    device->m_dialBuffer.clear();
    return true;
}

void CallManager::forgetDialledDigits() {
    for (const auto& device : m_deviceSet)
        device->m_dialBuffer.clear();
}

ptCall CallManager::TakeNextCall(DeviceInfo* device) {
    FUNCLOG;
    if (const ptCall connected = GetNextConnectedCall(device)) return connected;
    if (const ptCall waiting = GetPhoneCallBehindAnother(device)) return waiting;
    if (canAnswer(device)) return takeRingingCallForEvent();
    if (const ptCall held = TakeHeldCall(device)) return held;

    ptCall elsewhere = TestAndGetActiveCall();
    if (elsewhere && elsewhere->m_device == device) return elsewhere;
    if (!elsewhere) elsewhere = PeekHeldCall();
    if (!elsewhere) return nullptr;
    const bool hasLostItsHeadset = !elsewhere->m_device;
    UpdateDeviceInfo(elsewhere, device);
    return hasLostItsHeadset ? TakeHeldCall(device) : nullptr;
}

ptCall CallManager::GetPhoneCallBehindAnother(const DeviceInfo* device) {
    const ptCall ringing = GetRingingCall();
    if (!device || !ringing || ringing->m_device == device || device->m_toldToRing) return nullptr;
    const auto waiting = m_waitRingingQueue.GetItems();
    const auto found = std::ranges::find_if(waiting, [=](const ptCall& call) {
        return call->m_device == device && call->m_lineType != LINE_TYPE_VOIP;
    });
    return found == waiting.end() ? nullptr : *found;
}

void CallManager::HandleNormalTalkPressed(ptCall call, DeviceInfo* device) {
    FUNCLOG;
    LOG_INFO("Handle normal talk press, current state: %d", static_cast<int>(call->m_state.load()));
    call->m_actionSource = ACTION_SOURCE_TALK_BUTTON;
    switch (call->m_state) {
    case INTERNAL_CALL_STATE_WAIT_RINGING:
        call->m_audioRoute = ToHeadset;
        answerWaitRinging(call, true, false);
        return;
    case INTERNAL_CALL_STATE_RINGING:
        answerOn(device, call);
        return;
    case INTERNAL_CALL_STATE_CONNECTED:
        if (call->m_device != device || TransferToHeadset(call)) return;
        tearDown(call);
        ProcessDisplayDevice(call);
        return;
    case INTERNAL_CALL_STATE_HOLD:
        if (call->m_device != device) return;
        resumeCall(call);
        ProcessDisplayDevice(call);
        return;
    default:
        return;
    }
}

/// Opens or closes the headset's audio.
void CallManager::HandleIdleTalkPressed(DeviceInfo* device) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    if (!m_calls.empty() || m_deviceSet.empty() || !device->m_iDevice) return;
    FireSMCallStateChangedEvent(DEVICE_CHANGED, device->m_path);

    IDeviceListener* const listener = device->listener();
    const IHostCommand* const command = device->hostCommand();
    if (command && command->isSupported(FEATURE_TYPE_CORDED)) {
        if (listener) listener->inCall(false);
        FireSMCallStateChangedEvent(IDLE_AUDIO_ON, device->m_path);
        return;
    }
    if (device->m_callHandler && device->m_callHandler->HandleIdleTalkPressed()) return;

    const bool close = device->m_isOrrin || device->m_isVt6
                           ? device->m_mayBeOpen || !device->m_audioOff
                           : device->m_lastAudioChange == HS_STATE_CHANGE_MONO_ON && m_userPreference &&
                                 !m_userPreference->getKeepLinkUp();
    if (close) {
        if (listener) listener->inCall(false);
        DeviceMonoOff(device);
    } else {
        DeviceMonoOn(device);
        FireSMCallStateChangedEvent(IDLE_AUDIO_ON, device->m_path);
    }
}

bool CallManager::TransferToHeadset(ptCall call) {
    FUNCLOG;
    if (call->m_audioRoute != ToSpeaker) return false;
    if (call->m_device && call->m_device->m_iDevice) DeviceMonoOn(call->m_device);
    FireCallStateChangedEvent(call, TRANSFER_TO_HEADSET);
    call->m_audioRoute = ToHeadset;
    return true;
}

// --- Flash -------------------------------------------------------------------------------------------------

void CallManager::buttonPressed(const CMDeviceEvent& event) {
    FUNCLOG;
    if (!event.args || event.args->headsetButton != HEADSET_BUTTON_VOLUME_UP_HELD) return;
    if (DeviceInfo* const device = GetDeviceFromPath(event.devicePath)) performFlash(device);
}

/// Swaps the active call with the ringing or the held one.
void CallManager::performFlash(DeviceInfo* device) {
    FUNCLOG;
    if (IsIdle()) {
        FireSMCallStateChangedEvent(FLASH, device->m_path);
        return;
    }

    ptCall active = TestAndGetActiveCall();
    if (active && active->m_device != device) active.reset();
    // Flash answers a ringing call only when there is an active call to swap it with.
    const ptCall ringing = active && canAnswer(device) ? TakeRingingCall() : nullptr;
    if (const ptCall oldest = PeekHeldCall(); oldest && !oldest->m_device && !ringing)
        UpdateDeviceInfo(oldest, device); // It has lost its headset.
    const ptCall held = ringing ? nullptr : TakeOldestHeldCallIfOn(device);
    const ptCall next = ringing ? ringing : held;

    if (active && next && IsOCSession(active->m_session.get()) && IsOCSession(next->m_session.get())) {
        if (ringing) {
            holdCall(active);
            answerOn(device, ringing);
        } else {
            followFlash(active, held, device);
        }
        return;
    }

    if (active) {
        if (IsCIPCSession(active->m_session.get())) TransferToHeadset(active);
        holdOthersThan(next);
    }
    if (ringing) answerOn(device, ringing);
    if (!held) return;
    resumeCall(held);
    ProcessDisplayDevice(held);
}

/// For softphones that swap the calls themselves when they hear of the flash.
void CallManager::followFlash(const ptCall& active, const ptCall& held, DeviceInfo* device) {
    FireSMCallStateChangedEvent(FLASH, device->m_path);
    active->m_fromSoftphone = true;
    holdOthersThan(held);
    active->m_fromSoftphone = false;
    held->m_fromSoftphone = true;
    resumeCall(held);
    held->m_fromSoftphone = false;
}

bool CallManager::canAnswer(DeviceInfo* device) {
    const ptCall ringing = GetRingingCall();
    return ringing &&
           (ringing->m_lineType == LINE_TYPE_VOIP || !ringing->m_device || ringing->m_device == device);
}

void CallManager::answerOn(DeviceInfo* device, const ptCall& call) {
    UpdateDeviceInfo(call, device);
    call->m_audioRoute = ToHeadset; // Set the route before answering, or the audio stays closed.
    answerCall(call);
}

// --- Reject ------------------------------------------------------------------------------------------------

void CallManager::rejectPressed(const CMDeviceEvent& event) {
    FUNCLOG;
    if (const ptCall call = GetRingingCall()) rejectCall(call, event.devicePath);
}

/// The call rings on until the softphone ends it.
void CallManager::rejectCall(ptCall call, const std::wstring& devicePath) {
    FUNCLOG;
    if (call->m_state != INTERNAL_CALL_STATE_RINGING) return;
    const std::wstring formerPath = std::exchange(call->m_devicePath, devicePath);
    FireCallStateChangedEvent(call, REJECT_CALL);
    call->m_devicePath = formerPath;
}

// --- Calls of a device, and the hold queue -----------------------------------------------------------------

ptCall CallManager::TakeHeldCall(DeviceInfo* device) {
    const std::vector<ptCall> held = m_heldCalls.all();
    const auto found = std::ranges::find(held, device, [](const ptCall& call) { return call->m_device; });
    if (found == held.end()) return nullptr;
    m_heldCalls.remove(*found);
    return *found;
}

ptCall CallManager::TakeOldestHeldCallIfOn(DeviceInfo* device) {
    ptCall held = PeekHeldCall();
    if (!held || held->m_device != device) return nullptr;
    m_heldCalls.remove(held);
    return held;
}

std::vector<ptCall> CallManager::othersToHold(const ptCall& call) {
    const std::lock_guard lock(m_mutex);
    std::vector<ptCall> others;
    for (const auto& [key, other] : m_calls)
        if (other != call && other->m_state == INTERNAL_CALL_STATE_CONNECTED && !talksWith(call, other))
            others.push_back(other);
    // Open lines without a call come last. In a conference they have nothing to hold once the calls are held.
    std::ranges::stable_partition(others, [](const ptCall& other) { return !other->isPlaceholder(); });
    return others;
}

/// Whether the two calls are in one conference, or about to be.
bool CallManager::talksWith(const ptCall& call, const ptCall& other) {
    if (!call || !call->m_callId->getInConference()) return false;
    if (call->m_callId->getConferenceID() != kOwnConference)
        return isSameSession(call->m_session.get(), other->m_session.get());
    return call->m_device == other->m_device && other->m_callId->getInConference() &&
           other->m_callId->getConferenceID() == kOwnConference;
}

void CallManager::holdOthersThan(const ptCall& call) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    for (const ptCall& other : othersToHold(call)) {
        // An open line without a call has nothing to hold. It only goes with the user to another device.
        const bool isLineOnly = other->isPlaceholder() && other->GetConferenceCalls().empty();
        if (isLineOnly && call && call->m_device != other->m_device)
            tearDown(other);
        else
            holdCall(other);
        ProcessDisplayDevice(other);
    }
}

} // namespace Corvex
