// What the states of headsets, bases and mobile phones do to calls. Handled on the device-event thread with
// the main lock held.
#include "Api/Devices/InterfaceOf.h"
#include "CallManager/CallManager.h"

#include "Api/Devices/IATDCommand.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IHostCommand.h"
#include "Base/TypeConverter.h"
#include "CallManager/Handlers/DisplayDeviceCallHandler.h"
#include "CallManager/Handlers/ICallHandler.h"
#include "CallManager/Sessions/Session.h"
#include "CallManager/UserPreference.h"

#include <chrono>

using namespace std::chrono_literals;

namespace Corvex {

namespace {

constexpr auto kBeforeEndingResumedCall = 1s;

constexpr int32_t kInternationalKey = 25; ///< begins a number

/// Returns the text of a dial-pad key, or null for other keys.
const wchar_t* textOfKey(int32_t key) {
    static constexpr const wchar_t* texts[] = {L"0", L"1", L"2", L"3", L"4", L"5",
                                               L"6", L"7", L"8", L"9", L"#", L"*"};
    if (key == kInternationalKey) return L"+";
    return key >= 0 && key < static_cast<int32_t>(std::size(texts)) ? texts[key] : nullptr;
}

bool isPhoneNumber(const std::wstring& text) {
    return text.find_first_of(L"0123456789") != text.npos &&
           text.find_first_not_of(L"0123456789+*#()-./ ") == text.npos;
}

} // namespace

// --- Headset -----------------------------------------------------------------------------------------------

void CallManager::HeadsetStateChanged(const CMDeviceEvent& event) {
    FUNCLOG;
    DeviceInfo* const device = GetDeviceFromPath(event.devicePath);
    if (!device || !event.args) return;
    switch (const HeadsetStateChange change = event.args->headsetStateChange) {
    case HS_STATE_CHANGE_MONO_ON:
    case HS_STATE_CHANGE_MONO_OFF:
        device->m_lastAudioChange = change;
        device->m_mayBeOpen = change == HS_STATE_CHANGE_MONO_ON;
        muteHeadset(carriedCall(device)); // it may have lost its mute while it was out of range
        break;
    case HS_STATE_CHANGE_MUTE_ON:
    case HS_STATE_CHANGE_MUTE_OFF:
        HeadSetStateChangedMute(change == HS_STATE_CHANGE_MUTE_ON, device);
        break;
    case HS_STATE_CHANGE_OUT_OF_RANGE:
        if (m_userPreference) m_userPreference->setEscalateToVoiceSoftPhone(0);
        break;
    case HS_STATE_CHANGE_UNDOCKED:
        device->m_undocking = event.undocking;
        break;
    case HS_STATE_CHANGE_DON:
        if (IsIdle()) FireSMCallStateChangedEvent(DON, device->m_path);
        break;
    case HS_STATE_CHANGE_DOFF:
        if (IsIdle()) FireSMCallStateChangedEvent(DOFF, device->m_path);
        break;
    case HS_STATE_CHANGE_MOC_MUTE_OFF:
        ProcessMOCMuteClear(device);
        break;
    default:
        break;
    }
    if (device->m_callHandler) device->m_callHandler->HeadSetStateChanged(*event.args);
}

/// Docking ends the call on the headset.
void CallManager::ProcessDocked(DeviceInfo* device) {
    FUNCLOG;
    const ptCall active = TestAndGetActiveCall();
    if (!active) {
        endHeldCall(device);
    } else if (active->m_device == device && active->m_audioRoute == ToHeadset) {
        active->m_actionSource = ACTION_SOURCE_DOCKED;
        tearDown(active);
        ProcessDisplayDevice(active);
    }
}

/// Ends the oldest held call, if it is on the docked device.
void CallManager::endHeldCall(DeviceInfo* device) {
    const ptCall held = TakeHeldCall();
    if (!held) return;
    if (held->m_device != device || held->m_audioRoute != ToHeadset || IsOCSession(held->m_session.get())) {
        m_heldCalls.add(held);
        return;
    }
    // Softphones only end calls that are in progress, so resume the call first.
    held->m_skipAudioOn = true;
    resumeCall(held);
    held->m_skipAudioOn = false;
    Platform::sleepFor(kBeforeEndingResumedCall);
    held->m_actionSource = ACTION_SOURCE_DOCKED;
    tearDown(held);
    ProcessDisplayDevice(held);
}

/// Undocking answers, or brings the audio from the speaker to the headset.
void CallManager::ProcessUndocked(DeviceInfo* device) {
    FUNCLOG;
    ptCall active = TestAndGetActiveCall();
    if (active && active->m_device != device) active.reset();
    const ptCall ringing = canAnswer(device) ? TakeRingingCall() : nullptr;
    if (!ringing) {
        if (active) TransferToHeadset(active);
        return;
    }
    answerOn(device, ringing);
}

/// Mutes the headset again when the computer has cleared its mute while the call is still muted.
void CallManager::ProcessMOCMuteClear(DeviceInfo* device) {
    FUNCLOG;
    const ptCall active = TestAndGetActiveCall();
    if (!active) return;
    active->m_actionSource = ACTION_SOURCE_SOFTPHONE;
    if (IsOCSession(active->m_session.get()) || !m_softphoneMutes[active->m_session->getGuid()].isMuted)
        return;
    IDeviceListener* const listener = device->listener();
    if (!listener || !device->m_iDevice->isAttached()) return;
    LOG_INFO("MOC MUTE cleared the current muted call, mutting the device again");
    listener->setMute(true);
}

// --- Base --------------------------------------------------------------------------------------------------

void CallManager::BaseStateChanged(const CMDeviceEvent& event) {
    FUNCLOG;
    DeviceInfo* const device = GetDeviceFromPath(event.devicePath);
    if (!device || !event.args) return;
    const BaseStateChange change = event.args->baseStateChange;

    if (!device->m_isMarivo && !device->m_isGorvath && !IsDisplayDevice(device->m_iDevice.get())) {
        if (change == BASE_STATE_CHANGE_PSTN_LINK_DOWN) {
            FireSMCallStateChangedEvent(CALL_ENDED, device->m_path);
            if (IsIdle()) FireSMCallStateChangedEvent(CALL_IDLE, device->m_path);
        } else if (change == BASE_STATE_CHANGE_PSTN_LINK_ESTABLISHED) {
            FireSMCallStateChangedEvent(CALL_IN_PROGRESS, device->m_path);
        }
    }

    const bool connected = change == BASE_STATE_CHANGE_HEADSET_CONNECTED;
    if ((connected || change == BASE_STATE_CHANGE_HEADSET_DISCONNECTED) && m_userPreference &&
        m_userPreference->getSmartHold())
        performQDConnectDisconnect(connected, device);
    if (device->m_callHandler) device->m_callHandler->BaseStateChanged(*event.args, event.time);
}

/// Smart hold: pulling the headset off its cord holds the call, plugging it in again resumes it.
void CallManager::performQDConnectDisconnect(bool connected, DeviceInfo* device) {
    FUNCLOG;
    if (!device || incomingCall()) return;
    if (connected) {
        if (IsIdle()) {
            FireSMCallStateChangedEvent(FLASH, device->m_path);
            return;
        }
        const ptCall held = std::exchange(device->m_heldByCord, {}).lock();
        const bool isStillHeld =
            held && held->m_state == INTERNAL_CALL_STATE_HOLD && held->m_device == device;
        // The headset may be reported as connected although no disconnection was seen. A call is then active
        // already, and none is resumed.
        if (!TestAndGetActiveCall()) resumeCall(isStillHeld ? held : TakeOldestHeldCallIfOn(device));
    } else if (const ptCall active = TestAndGetActiveCall(); active && active->m_device == device) {
        if (IsCIPCSession(active->m_session.get())) TransferToHeadset(active);
        device->m_heldByCord = active;
        holdOthersThan(nullptr);
    }
    if (IsDisplayDevice(device->m_iDevice.get())) ProcessDisplayDevice(nullptr, device);
}

void CallManager::BaseButtonPressed(const CMDeviceEvent& event) {
    FUNCLOG;
    DeviceInfo* const device = GetDeviceFromPath(event.devicePath);
    if (!device || !event.args) return;
    IDeviceListener* const listener = device->listener();
    if (!listener) return;

    if (event.args->baseButton == BASE_BUTTON_DIAL_PAD) {
        const auto key = static_cast<int32_t>(event.args->dialedKey);
        const ptCall active = TestAndGetActiveCall();
        if (active && active->m_device == device) {
            FireCallStateChangedEventDTMF(active, DTMF_KEY, key);
        } else if (const wchar_t* const text = textOfKey(key)) {
            if (key == kInternationalKey) device->m_dialBuffer.clear();
            device->m_dialBuffer += text;
        }
    } else if (event.args->baseButton == BASE_BUTTON_MAKE_CALL_FROM_CALL_LOG) {
        if (auto* const display = interfaceOf<IDisplayDeviceListener>(listener))
            MakeCall(display->getMakeCallName(),
                     DisplayDeviceCallHandler::GetSoftphoneId(display->getSoftphoneID()));
    }
    if (device->m_callHandler) device->m_callHandler->BaseButtonPressed(*event.args);
}

void CallManager::MakeCall(const std::wstring& name, int32_t pluginId) {
    FUNCLOG;
    if (pluginId <= 0 || name.empty()) return;
    if (!m_userPreference || m_userPreference->getDefaultSoftphone() != pluginId) return;
    Contact contact;
    contact.setName(name.c_str());
    if (isPhoneNumber(name)) contact.setPhone(name.c_str());
    MakeCallOnDefaultSoftPhone(&contact);
}

// --- Mobile phone and media --------------------------------------------------------------------------------

void CallManager::ATDStateChanged(const CMDeviceEvent& event) {
    FUNCLOG;
    DeviceInfo* const device = GetDeviceFromPath(event.devicePath);
    if (!device || !event.args) return;
    if (!device->m_isMarivo) {
        switch (event.args->atdStateChange) {
        case ATD_STATE_CHANGE_MOBILE_CALL_ENDED:
            FireMobileSMCallStateChangedEventWithCallerId(MOBILE_CALL_ENDED, device->m_callerId,
                                                          device->m_path);
            device->m_callerId.clear();
            break;
        case ATD_STATE_CHANGE_MOBILE_INCOMING:
            FireSMCallStateChangedEvent(MOBILE_CALL_RINGING, device->m_path);
            break;
        case ATD_STATE_CHANGE_MOBILE_OUTGOING:
            FireSMCallStateChangedEvent(MOBILE_CALL_IN_PROGRESS, device->m_path);
            break;
        case ATD_STATE_CHANGE_MOBILE_ON_CALL:
            FireMobileSMCallStateChangedEventWithCallerId(MOBILE_CALL_IN_PROGRESS, device->m_callerId,
                                                          device->m_path);
            break;
        case ATD_STATE_CHANGE_MOBILE_CALLER_ID:
            if (const auto* const command = interfaceOf<IATDCommand>(device->hostCommand())) {
                const std::wstring callerId = command->getCallerId();
                if (!callerId.empty()) device->m_callerId = utf8(callerId);
            }
            break;
        default:
            break;
        }
    }
    if (device->m_callHandler) device->m_callHandler->ATDStateChanged(*event.args);
}

void CallManager::AVRCPPlayPause(CMDeviceEventType type, const std::wstring& devicePath) {
    FUNCLOG;
    if (!IsIdle()) return;
    if (type == CM_DEVICE_EVENT_PLAY) FireSMCallStateChangedEvent(PLAY, devicePath);
    if (type == CM_DEVICE_EVENT_PAUSE) FireSMCallStateChangedEvent(PAUSE, devicePath);
    if (type == CM_DEVICE_EVENT_STOP) FireSMCallStateChangedEvent(STOP, devicePath);
}

} // namespace Corvex
