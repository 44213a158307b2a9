// Devices come, go and take calls over.
#include "CallManager/CallManager.h"

#include "Api/Calls/ICallManagerCallback.h"
#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "Base/TypeConverter.h"
#include "CallManager/DMCallbackReceiver.h"
#include "CallManager/Handlers/ICallHandler.h"
#include "CallManager/Sessions/Session.h"
#include "CallManager/UserPreference.h"

#include <algorithm>
#include <chrono>

using namespace std::chrono_literals;

namespace Corvex {

namespace {

/// After waking or a firmware update, devices may disappear once more. They are attached only when a device
/// was present at each of these checks.
constexpr int kPresenceChecks = 5;
constexpr auto kPresenceInterval = 1s;
constexpr auto kAllAreBack = 30s; ///< after waking; a device that arrives later was plugged in

/// Owns what the device manager hands out. Declare it before the locks, so that it is released after them.
std::shared_ptr<IDevice> owned(IDevice* device) {
    return {device, IDisposableDeleter()};
}

} // namespace

void CallManager::tellDeviceState(eDeviceState state, const std::wstring& path, bool requested) {
    FUNCLOG;
    DeviceStateEventArgsExt args;
    args.state = state;
    args.devicePath[path.copy(args.devicePath, std::size(args.devicePath) - 1)] = L'\0';
    args.requested = requested;
    tellListeners("device-state",
                  [&](ICallManagerCallback& callback) { callback.OnDeviceStateChanged(args); });
}

// --- Plugged and unplugged ---------------------------------------------------------------------------------

void CallManager::onDeviceAdded(IDevice* device) {
    FUNCLOG;
    if (!device) return;
    const std::shared_ptr<IDevice> arrived = owned(device);
    const std::lock_guard control(m_callControlMutex);
    if (!m_callControlEnabled) {
        LOG_INFO("Call control is disabled, ignore attached device");
        return;
    }
    if (m_updatingFirmware) return; // attached at the end of the update
    takeUp(arrived);
}

void CallManager::takeUp(const std::shared_ptr<IDevice>& device, int attempt) {
    FUNCLOG;
    const SignOn signOn =
        takesNoPartInCalls(device.get()) ? SignOn::Failed : signOnToNewDevice(device.get(), attempt);
    if (signOn == SignOn::Refused) return;
    const bool joins = signOn == SignOn::Done;
    const std::wstring path = DeviceDecorator(device.get()).getDevicePath();
    std::wstring former;
    {
        const std::lock_guard lock(m_mutex);
        const bool first = m_deviceSet.empty();
        DeviceInfo* const record = joins ? AddDeviceToSet(device) : nullptr;
        if (record && m_activeDevice && findAgain(m_chosenDevice) == record) {
            // Calls stay where they are.
            former = m_activeDevice->m_path;
            stopRinging(m_activeDevice);
            RemoveDeviceFromSet(m_activeDevice, false);
        }
        if (GetDevice()) {
            LOG_INFO("Device already attached returning..");
            return;
        }
        // The first device is announced even when it takes no part in calls.
        if (!first && (!record || m_activeDevice)) return;
        if (record && !StepUpDevice(record)) {
            LOG_ERROR("Error while trying to attach to active device");
            return;
        }
    }
    if (!former.empty()) tellDeviceState(DEVICE_STATE_INACTIVE, former);
    tellDeviceState(DEVICE_STATE_ACTIVE, path);
}

void CallManager::onDeviceRemoved(const wchar_t* path) {
    FUNCLOG;
    const std::wstring removed = path ? path : L"";
    const std::lock_guard control(m_callControlMutex);
    if (!m_callControlEnabled) {
        LOG_INFO("Call control is disabled, ignore removed device event");
        return;
    }

    std::wstring active;
    {
        const std::lock_guard lock(m_mutex);
        if (m_activeDevice) active = m_activeDevice->m_path;
    }
    const bool countsAsActive = !active.empty() && (active == removed || !GetFirstDevice());
    if (RemoveDeviceFromSet(removed) && countsAsActive) tellDeviceState(DEVICE_STATE_INACTIVE, removed);
    if (!active.empty() && active != removed) return;

    // The oldest of the others takes over. A call may have made it the active device already.
    std::wstring next;
    {
        const std::lock_guard lock(m_mutex);
        if (const DeviceInfo* const device = GetADeviceFromDeviceSet()) next = device->m_path;
    }
    if (!next.empty()) tellDeviceState(DEVICE_STATE_ACTIVE, next);
}

// --- Sleep and firmware updates ----------------------------------------------------------------------------

void CallManager::onSystemSuspending() {
    FUNCLOG;
    LOG_DEBUG("Suspending system detaching from current device...");
}

void CallManager::onSystemResuming() {
    FUNCLOG;
    // The caller also tells everybody which devices come and go, so it must not wait.
    m_waking.post([this, woke = (m_wokeAt = Platform::now())] {
        if (woke == m_wokeAt.load() && waitForDevices()) attachWhenEnabled();
    });
}

void CallManager::onFirmwareUpdateStarting() {
    FUNCLOG;
    if (m_deviceManager) m_deviceManager->unregisterCallback(m_dmCallbackReceiver.get());
    const std::lock_guard control(m_callControlMutex);
    m_updatingFirmware = true;
    DetachFromAllConnectedDevices();
}

void CallManager::onFirmwareUpdateEnded() {
    FUNCLOG;
    const bool present = waitForDevices();
    {
        const std::lock_guard control(m_callControlMutex);
        m_updatingFirmware = false;
    }
    // Register before attaching, so that no device that comes or goes meanwhile is missed.
    if (m_deviceManager) m_deviceManager->registerCallback(m_dmCallbackReceiver.get());
    if (present) attachWhenEnabled();
}

bool CallManager::waitForDevices() {
    {
        const std::lock_guard control(m_callControlMutex);
        DetachFromAllConnectedDevices();
    }
    for (int check = 0; check < kPresenceChecks; ++check)
        if (exitsWithin(kPresenceInterval) || !GetFirstDevice()) return false;
    LOG_DEBUG("Resuming system, attaching to device...");
    return true;
}

bool CallManager::exitsWithin(Platform::Duration time) {
    std::unique_lock lock(m_mutex); // released while it waits
    return m_deviceAdded.wait_for(lock, Platform::realDuration(time), [this] { return m_exiting; });
}

void CallManager::attachWhenEnabled() {
    const std::lock_guard control(m_callControlMutex);
    if (m_callControlEnabled && !m_updatingFirmware) AttachToAnyDevice();
}

// --- Requests ----------------------------------------------------------------------------------------------

CMResult CallManager::setCallControl(bool enable) {
    FUNCLOG;
    const std::lock_guard control(m_callControlMutex);
    if (enable == m_callControlEnabled) return CM_RESULT_SUCCESS;
    LOG_INFO(enable ? "Setting call control: true" : "Setting call control: false");

    CMResult result = CM_RESULT_SUCCESS;
    if (enable) {
        if (!m_updatingFirmware && !AttachToAnyDevice()) result = CM_RESULT_NO_DEVICE;
    } else {
        std::wstring active;
        {
            const std::lock_guard lock(m_mutex);
            if (m_activeDevice) active = m_activeDevice->m_path;
        }
        if (!active.empty()) tellDeviceState(DEVICE_STATE_INACTIVE, active);
        DetachFromAllConnectedDevices();
    }
    m_callControlEnabled = enable;
    return result;
}

CMResult CallManager::setActiveDevice(const wchar_t* path) {
    FUNCLOG;
    const std::wstring newPath = path ? path : L"";
    std::shared_ptr<IDevice> device; // released after the locks
    const std::lock_guard control(m_callControlMutex);
    LOG_INFO("Setting active device. path" + utf8(newPath));
    if (!m_callControlEnabled) {
        LOG_INFO("Call control is disabled, ignore command to change active device.");
        return CM_RESULT_FAIL;
    }
    if (m_updatingFirmware) {
        LOG_INFO("A firmware update is running, ignore command to change active device.");
        return CM_RESULT_FAIL;
    }
    device = findCallControlDevice(path);
    if (!device) return CM_RESULT_FAIL;
    const bool isKnown = GetDeviceFromPath(newPath) != nullptr;
    if (!isKnown && signOnToNewDevice(device.get()) != SignOn::Done)
        return CM_RESULT_FAIL; // the present one stays

    std::unique_lock lock(m_mutex);
    DeviceInfo* const old = m_activeDevice;
    if (old && old->m_path == newPath && old->m_iDevice->isAttached()) {
        LOG_INFO("Device is already active");
        m_chosenDevice = old->known();
        return CM_RESULT_SUCCESS;
    }
    if (old) {
        LOG_INFO("Detach from current device");
        IDeviceListener* const listener = old->listener();
        if (listener && !IsMultiDeviceAllowed(old->m_path.c_str())) {
            listener->ring(false);
            old->m_toldToRing = false;
        }
        lock.unlock();
        tellDeviceState(DEVICE_STATE_INACTIVE, old->m_path, true);
        lock.lock();
        RemoveDeviceFromSet(old, false);
    }

    // The new device steps up under the same lock as the old one stepped down. Otherwise a call that arrives
    // in between would make the old device active again.
    DeviceInfo* const record = isKnown ? GetDeviceFromPath(newPath) : AddDeviceToSet(device);
    if (!StepUpDevice(record)) {
        LOG_ERROR("Unable to make device as primary device");
        return CM_RESULT_FAIL;
    }
    LOG_INFO("Successfully attached to device ");
    m_chosenDevice = record->known();
    lock.unlock();
    tellDeviceState(DEVICE_STATE_ACTIVE, newPath, true);
    const bool isThere = TransferCallsUsingOldDeviceToNewDevice(old, newPath);
    watchLines(true);
    return isThere ? CM_RESULT_SUCCESS : CM_RESULT_FAIL;
}

std::shared_ptr<IDevice> CallManager::findCallControlDevice(const wchar_t* path) {
    IDevice* device = nullptr;
    if (!m_deviceManager || m_deviceManager->getDevice(path, &device) != DM_RESULT_SUCCESS || !device) {
        LOG_ERROR("Could not get new active device");
        return nullptr;
    }
    std::shared_ptr<IDevice> found = owned(device);
    if (!takesNoPartInCalls(device)) return found;
    LOG_ERROR("Device is BT headset, skipping active device detach");
    return nullptr;
}

// --- Calls change their device -----------------------------------------------------------------------------

bool CallManager::TransferCallsUsingOldDeviceToNewDevice(DeviceInfo* oldDevice, const std::wstring& newPath) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    DeviceInfo* const device = GetDeviceFromPath(newPath);
    if (!device) return false;
    const auto calls = m_calls; // softphones hear of each move and may end calls
    for (const auto& [key, call] : calls)
        if (call->m_device == oldDevice && call->m_lineType == LINE_TYPE_VOIP &&
            !IsOCSession(call->m_session.get()))
            UpdateDeviceInfo(call, device);
    return true;
}

void CallManager::UpdateDeviceInfo(ptCall call, DeviceInfo* device) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    DeviceInfo* const old = call->m_device;
    const auto handler = handlerOf(call);
    // The calls of a base's own lines cannot leave it. Those of a Marivo base are not announced anew either.
    if (handler && !handler->IsTransferrable(call) && (old->m_isMarivo || old != device)) return;
    const bool isAnswered = !isUnanswered(call->m_state);
    if (handler && old != device) handler->TransferCallFromDevice(call);
    call->m_device = device;
    if (!device) return;

    for (const auto& other : m_deviceSet) {
        if (other.get() == device) continue;
        // A headset that carries nothing may still be open, because its talk button was pressed between
        // calls. The others are left alone: a silent one would delay the answer.
        const bool hasLeft = isAnswered && other.get() == old;
        const bool isFree = !carriedCall(other.get()) && !other->m_callHandler->CarriesPhoneCall();
        if (hasLeft || (other->mayHaveOpenLink() && isFree)) showCarriedCall(other.get());
    }
    const bool isAccepted = FireDeviceChangedEvent(call, device);
    if (old == device) return;
    // The softphone may also have ended the call inside that event.
    if (!isAccepted || call->m_state == INTERNAL_CALL_STATE_IDLE) {
        call->m_device = nullptr;
        return;
    }
    call->m_devicePath = device->m_path;
    device->m_callHandler->TransferCallToDevice(call);
    if (isAnswered) {
        showCarriedCall(device);
        if (old && old->isMuted() && !carriedCall(old) && !old->m_callHandler->CarriesPhoneCall()) {
            old->listener()->setMute(false); // The next call there begins open.
            old->m_wasMuted = false;
        }
        if (call->m_state == INTERNAL_CALL_STATE_CONNECTED) agreeOnMute(call);
    }
    ProcessDisplayDevice(call);
}

ptCall CallManager::carriedCall(const DeviceInfo* device) {
    ptCall held;
    for (const auto& [key, call] : m_calls) {
        if (call->m_device != device || call->m_lineType != LINE_TYPE_VOIP) continue;
        if (call->m_state == INTERNAL_CALL_STATE_CONNECTED) return call;
        if (call->m_state == INTERNAL_CALL_STATE_HOLD) held = call;
    }
    return held;
}

void CallManager::showCarriedCall(DeviceInfo* device) {
    FUNCLOG;
    IDeviceListener* const listener = device->listener();
    if (!listener) return;
    const ptCall call = carriedCall(device);
    const auto& handler = device->m_callHandler;
    if (call) device->overruleOthers();
    listener->inCall(call != nullptr);
    if (handler) handler->ShowCarriedCall(call);

    const bool hasLinkOfItsOwn = !device->m_isHid2 && !device->m_isMarivo;
    const bool keepsLinkUp = m_userPreference && m_userPreference->getKeepLinkUp() && IsIdle();
    const bool mayStayOpen = (handler && handler->CarriesPhoneCall()) || keepsLinkUp;
    if (hasLinkOfItsOwn && (call || !mayStayOpen)) MonoOnOff(device, call != nullptr);
    device->m_mustClose = !call && !keepsLinkUp;
}

void CallManager::closeKeptLinks() {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    for (const auto& device : m_deviceSet) {
        const bool isWanted = carriedCall(device.get()) || device->audioWishOfOthers() == true ||
                              (m_audioEnabled && device.get() == m_activeDevice);
        if (device->mayHaveOpenLink() && !isWanted) showCarriedCall(device.get());
    }
    watchLines(true);
}

void CallManager::deviceAnswersAgain(const std::wstring& path) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    DeviceInfo* const device = GetDeviceFromPath(path);
    if (!device) return;
    if (device == m_activeDevice) askForConnectedDevices(*device);
    IDeviceListener* const listener = device->listener();
    if (listener) {
        listener->refreshMute();
        listener->ring(device->m_toldToRing);
    }
    if (carriedCall(device) || device->m_mustClose)
        showCarriedCall(device);
    else if (listener)
        listener->inCall(false); // An open line belongs to the user or to another program.
    if (!IsDisplayDevice(device->m_iDevice.get())) return;
    InitDisplayDevice(device->m_iDevice.get());
    ProcessDisplayDevice(nullptr, device);
}

void CallManager::DeviceArrived(const std::wstring& path) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    DeviceInfo* const device = GetDeviceFromPath(path);
    if (!device) return;
    FireSMCallStateChangedEvent(DEVICE_ADDED, path);

    const ptCall ringing = GetRingingCall();
    if (ringing) ringOnNewDevice(ringing, device);
    const ptCall active = TestAndGetActiveCall();
    const ptCall held = device->m_isHid2 ? PeekHeldCall() : nullptr;
    if (active && (!ringing || !active->m_device))
        talkOnArrivedDevice(active, device);
    else if (held && !active && !ringing && !waitsForItsOwnDevice(held, device))
        UpdateDeviceInfo(held, device);
    // The keys of a base with several lines resume only the calls that are there.
    if (device->lineKind() == LineKind::Several && (!active || active->m_device == device))
        for (const ptCall& each : m_heldCalls.all())
            if (!each->m_device && !waitsForItsOwnDevice(each, device)) UpdateDeviceInfo(each, device);
    // The call that it had when it was let go may have ended meanwhile.
    if (m_leftInCall.erase(path) > 0 && !carriedCall(device)) showCarriedCall(device);
}

void CallManager::ringOnNewDevice(const ptCall& call, DeviceInfo* device) {
    IDeviceListener* const listener = device->listener();
    if (listener && call->m_lineType == LINE_TYPE_VOIP && !std::exchange(device->m_toldToRing, true))
        listener->ring(true);
    if (!call->m_device) putOnDevice(call, device);
    ProcessDisplayDevice(call, device);
}

/// After a sleep all devices arrive anew. The user has not plugged them in, so none of them takes over the
/// call of another.
bool CallManager::waitsForItsOwnDevice(const ptCall& call, const DeviceInfo* arrived) {
    if (Platform::now() > m_wokeAt.load() + kAllAreBack) return false;
    return call->m_device ||
           (!call->m_lostDevice.identity.empty() && findAgain(call->m_lostDevice) != arrived);
}

void CallManager::talkOnArrivedDevice(const ptCall& call, DeviceInfo* device) {
    if (waitsForItsOwnDevice(call, device)) return;
    const bool isAtHome = call->m_device && call->m_device == GetDeviceFromPath(call->m_devicePath);
    if (isAtHome && !IsSessionPluginSame(call->m_session.get(), PluginName::CiscoJabber)) return;
    if (!call->m_device) holdOthersThan(call); // A softphone may have refused that without a headset.
    UpdateDeviceInfo(call, device);
    if (call->m_device == device) UpdateDisplayDevice(call); // Otherwise the move was refused.
}

} // namespace Corvex
