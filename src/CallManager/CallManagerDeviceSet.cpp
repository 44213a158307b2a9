// The set of call-control devices: who joins it, which of them is the active one, who leaves.
#include "Api/Devices/InterfaceOf.h"
#include "CallManager/CallManager.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceExt.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/ISilence.h"
#include "Base/TypeConverter.h"
#include "CallManager/Handlers/GorvathCallHandler.h"
#include "CallManager/Handlers/MultiInterfaceCallHandler.h"
#include "CallManager/Sessions/CMAudioPlayerManager.h"

#include <algorithm>
#include <chrono>
#include <future>

using namespace std::chrono_literals;

namespace Corvex {

namespace {

constexpr auto kAfterArrival = 500ms; ///< Then a device takes calls over.
constexpr int kSignOnAttempts = 3;
constexpr auto kBetweenSignOns = 500ms;

std::wstring pathOf(IDevice* device) {
    return device ? DeviceDecorator(device).getDevicePath() : std::wstring();
}

bool isSilent(IDevice* device) {
    auto* const silence = interfaceOf<ISilence>(device);
    return silence && silence->isSilent();
}

std::string GetProductName(IDevice* device) {
    return utf8(DeviceDecorator(device).getProductName());
}

std::shared_ptr<ICallHandler> makeHandler(CallManager* manager, DeviceInfo* device) {
    switch (device->lineKind()) {
    case LineKind::Own:
        return std::make_shared<GorvathCallHandler>(manager, device);
    case LineKind::Several:
        return std::make_shared<MultiInterfaceCallHandler>(manager, manager, device);
    case LineKind::Computer:
        return std::make_shared<HID20CallHandler>(manager, device);
    case LineKind::AudioLink:
        break;
    }
    return std::make_shared<DefaultCallHandler>(manager, device);
}

} // namespace

// --- Joining and leaving the set ---------------------------------------------------------------------------

CallManager::SignOn CallManager::signOnToNewDevice(IDevice* device, int attempt) {
    FUNCLOG;
    const std::wstring path = pathOf(device);
    if (GetDeviceFromPath(path)) {
        LOG_INFO(GetProductName(device) + " takes part already.");
        return SignOn::Failed;
    }
    const SignOn result = RegisterAndAttachToDevice(device);
    if (result == SignOn::Done) return result;
    LOG_INFO("Failed to Add Device!!...");
    if (result == SignOn::Failed || attempt == kSignOnAttempts) return SignOn::Failed;
    m_refused.post([this, path, next = attempt + 1, due = Platform::now() + kBetweenSignOns] {
        if (!exitsWithin(due - Platform::now())) askAgain(path, next);
    });
    return SignOn::Refused;
}

void CallManager::askAgain(const std::wstring& path, int attempt) {
    FUNCLOG;
    std::vector<std::shared_ptr<IDevice>> devices; // released after the lock
    const std::lock_guard control(m_callControlMutex);
    if (!m_callControlEnabled || m_updatingFirmware) return; // All devices are attached later.
    devices = GetAllConnectedDevices();
    const auto isWanted = [&](const auto& device) { return pathOf(device.get()) == path; };
    const auto device = std::ranges::find_if(devices, isWanted);
    if (device != devices.end()) takeUp(*device, attempt);
}

DeviceInfo* CallManager::AddDeviceToSet(const std::shared_ptr<IDevice>& device) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    const std::wstring path = pathOf(device.get());
    const std::string name = GetProductName(device.get());
    // The listener is registered only now, because its events need the device's record.
    if (device->isAttached()) listenerOf(device.get())->registerCallback(this);
    InitDisplayDevice(device.get());
    LOG_INFO("Attached to device..." + name);

    auto record = std::make_unique<DeviceInfo>(device);
    // If an ended call left the computer's line open, close it first. The base's handler would mistake the
    // open line for a call of the base's own.
    if (record->m_isHid2 && record->m_isMultiInterface &&
        GetCallsFromSource(LINE_TYPE_VOIP, nullptr).empty() && m_leftInCall.erase(path) > 0) {
        if (IDeviceListener* const listener = record->listener()) listener->inCall(false);
        record->closeLine(LINE_TYPE_VOIP);
    }
    record->m_callHandler = makeHandler(this, record.get());

    AudioState audio = AUDIO_STATE_MONOOFF;
    if (const IHostCommand* const command = record->hostCommand()) {
        audio = AUDIO_STATE_UNKNOWN;
        command->getAudioState(audio);
        record->m_mayBeOpen = audio != AUDIO_STATE_MONOOFF && !command->isSupported(FEATURE_TYPE_CORDED);
    }
    record->m_audioOff = audio == AUDIO_STATE_MONOOFF;
    record->m_lastAudioSwitch = Platform::now();

    DeviceInfo* const added = m_deviceSet.emplace_back(std::move(record)).get();
    m_shares.update(m_deviceSet, m_activeDevice);
    m_deviceAdded.notify_all();
    m_arrivals.post([this, path, due = Platform::now() + kAfterArrival] { queueArrival(path, due); });
    LOG_INFO("Found Device!!..." + name + " Device Path : " + utf8(path));
    return added;
}

void CallManager::queueArrival(const std::wstring& path, Platform::TimePoint due) {
    if (exitsWithin(due - Platform::now())) return;
    m_deviceEventQueue.Enqueue(std::make_shared<CMDeviceEvent>(
        CMDeviceEvent{.type = CM_DEVICE_EVENT_DEVICE_ARRIVED, .devicePath = path}));
}

CallManager::SignOn CallManager::RegisterAndAttachToDevice(IDevice* device) {
    FUNCLOG;
    IDeviceManager* const manager = device ? device->getDeviceManager() : nullptr;
    if (!manager) return SignOn::Failed;
    manager->getDeviceExtension(device, true);

    device->registerCallback(static_cast<IDeviceCallback*>(this));
    device->attach();
    if (device->isAttached()) {
        IHostCommand* const command = hostCommandOf(device);
        if (!command) {
            LOG_ERROR("Unable to get HostCommand for device ");
            return SignOn::Failed;
        }
        const DMResult result = command->registerCommand(REGISTRATION_EXSIGNCM);
        if (result == DM_RESULT_NOT_SUPPORTED) {
            LOG_INFO("The device has no sign-on, so it takes no part in calls.");
            return SignOn::Failed;
        }
        // One that is only busy counts as signed on: it is signed on again when it answers.
        if (result != DM_RESULT_SUCCESS && !isSilent(device)) {
            LOG_ERROR("Unable to register with device");
            return SignOn::Refused;
        }
        if (!listenerOf(device)) {
            LOG_ERROR("Unable to get DeviceListener");
            return SignOn::Failed;
        }
    }
    return SignOn::Done;
}

bool CallManager::UnregisterAndDetachDevice(IDevice* device) {
    FUNCLOG;
    if (!device) return false;
    if (isOstrelDevice(device)) FireSMCallStateChangedEvent(DOFF, pathOf(device));
    if (IDeviceListener* const listener = listenerOf(device)) listener->unregisterCallback(this);
    device->unregisterCallback(static_cast<IDeviceCallback*>(this));
    device->detach();

    IHostCommand* command = nullptr;
    const DMResult result = device->getHostCommand(&command);
    if (result != DM_RESULT_SUCCESS || !command) {
        LOG_ERROR("Unable to get HostCommand DMResult:%d", result);
        return false;
    }
    command->registerCommand(REGISTRATION_SIGNOFF);
    return true;
}

bool CallManager::RemoveDeviceFromSet(DeviceInfo* device, bool unregister) {
    FUNCLOG;
    if (!device) return false;
    if (!unregister) {
        const std::lock_guard lock(m_mutex);
        if (device != m_activeDevice) return true;
        StepDownDevice(device);
        letConnectedDevicesGo(device);
        return true;
    }

    // This runs without the main lock, because it waits until the device's report thread has returned from
    // all its listeners, including those of other components.
    FireSMCallStateChangedEvent(DEVICE_REMOVED, device->m_path);
    {
        const std::lock_guard lock(m_mutex);
        stopRinging(device); // The device may stay plugged in, and nobody else would stop its ring.
        device->m_callHandler->Exit();
    }
    const bool unregistered = UnregisterAndDetachDevice(device->m_iDevice.get());

    std::unique_ptr<DeviceInfo> removed;
    {
        const std::lock_guard lock(m_mutex);
        stopRinging(device); // a call may have come meanwhile
        for (const auto& [key, call] : m_calls) {
            if (call->m_device != device) continue;
            if (call->m_lineType == LINE_TYPE_VOIP && (!isUnanswered(call->m_state) || m_hadActiveCall))
                m_leftInCall.insert(device->m_path);
            call->m_lostDevice = device->known();
            call->m_device = nullptr;
            call->m_devicePath.clear();
        }
        const auto place = std::ranges::find(m_deviceSet, device, &std::unique_ptr<DeviceInfo>::get);
        removed = std::move(*place);
        m_deviceSet.erase(place);
        if (device == m_activeDevice) StepDownDevice(device);
        m_shares.update(m_deviceSet, m_activeDevice);
    }
    if (IDeviceExt* const extension = extensionOf(removed->m_iDevice.get()))
        extension->unregisterCallback(this); // others may keep the device
    removed->m_callHandler.reset();          // The handler uses the device until it is destroyed.
    return unregistered;
}

void CallManager::stopRinging(DeviceInfo* device) {
    if (!std::exchange(device->m_toldToRing, false)) return;
    if (IDeviceListener* const listener = device->listener()) listener->ring(false);
}

bool CallManager::RemoveDeviceFromSet(const std::wstring& path) {
    return RemoveDeviceFromSet(GetDeviceFromPath(path), true);
}

// --- The active device -------------------------------------------------------------------------------------

DeviceInfo* CallManager::findAgain(const KnownDevice& known) {
    DeviceInfo* moved = nullptr;
    for (const auto& device : m_deviceSet) {
        if (device->m_identity != known.identity) continue;
        if (device->m_path == known.path) return device.get();
        moved = device.get();
    }
    return moved;
}

bool CallManager::StepUpDevice(DeviceInfo* device) {
    FUNCLOG;
    if (!device || !device->m_iDevice) return false;
    const std::lock_guard lock(m_mutex);
    LOG_INFO("Making device as primary");
    m_activeDevice = device;
    m_shares.update(m_deviceSet, m_activeDevice);

    AudioState audio = AUDIO_STATE_UNKNOWN;
    if (const IHostCommand* const command = device->hostCommand()) command->getAudioState(audio);
    device->m_audioOff = audio == AUDIO_STATE_MONOOFF;

    if (IDeviceExt* const extension = extensionOf(device->m_iDevice.get())) {
        extension->registerCallback(this);
        askForConnectedDevices(*device);
    }
    if (const ptCall ringing = GetRingingCall()) ringOnNewDevice(ringing, device);
    return true;
}

void CallManager::StepDownDevice(DeviceInfo* device) {
    FUNCLOG;
    if (!device || !device->m_iDevice) return;
    const std::lock_guard lock(m_mutex);
    m_audioPlayerManager->Stop();
    const std::string name = GetProductName(device->m_iDevice.get());
    LOG_INFO("Stepping down device" + name + "from primary");
    if (m_activeDevice && m_activeDevice->m_iDevice == device->m_iDevice) {
        m_activeDevice = nullptr;
        m_shares.update(m_deviceSet, m_activeDevice);
    }
    LOG_INFO("Made device " + name + "as secondary device");
}

// --- Attaching what is there -------------------------------------------------------------------------------

bool CallManager::AttachToAllConnectedDevices() {
    FUNCLOG;
    const std::vector<std::shared_ptr<IDevice>> devices = GetAllConnectedDevices();
    // They sign on side by side, because a silent one takes its time.
    std::vector<std::future<SignOn>> signOns;
    for (const auto& device : devices)
        signOns.push_back(
            std::async(std::launch::async, [this, &device] { return signOnToNewDevice(device.get()); }));
    bool anyAdded = false;
    for (size_t i = 0; i < devices.size(); ++i) {
        if (signOns[i].get() != SignOn::Done) continue;
        AddDeviceToSet(devices[i]);
        anyAdded = true;
    }
    return anyAdded;
}

bool CallManager::AttachToAnyDevice() {
    FUNCLOG;
    if (!AttachToAllConnectedDevices()) return false;
    std::wstring path;
    {
        const std::lock_guard lock(m_mutex);
        if (const DeviceInfo* const active = GetADeviceFromDeviceSet()) path = active->m_path;
    }
    if (!path.empty()) tellDeviceState(DEVICE_STATE_ACTIVE, path);
    return true;
}

bool CallManager::DetachFromAllConnectedDevices() {
    FUNCLOG;
    std::vector<DeviceInfo*> devices;
    {
        const std::lock_guard lock(m_mutex);
        for (const auto& device : m_deviceSet)
            devices.push_back(device.get());
    }
    bool anyRemoved = false;
    for (DeviceInfo* const device : devices)
        if (RemoveDeviceFromSet(device, true)) anyRemoved = true;
    return anyRemoved;
}

std::vector<std::shared_ptr<IDevice>> CallManager::GetAllConnectedDevices() {
    FUNCLOG;
    std::vector<std::shared_ptr<IDevice>> devices;
    IDeviceGroup* group = nullptr;
    if (!m_deviceManager || m_deviceManager->getDevices(kCorvexVendorId, &group) != DM_RESULT_SUCCESS ||
        !group)
        return devices;
    while (IDevice* const next = group->getDevice()) {
        std::shared_ptr<IDevice> device(next, IDisposableDeleter());
        if (!takesNoPartInCalls(next)) devices.push_back(std::move(device));
    }
    group->Release();
    return devices;
}

std::shared_ptr<IDevice> CallManager::GetFirstDevice() {
    FUNCLOG;
    const auto devices = GetAllConnectedDevices();
    return devices.empty() ? nullptr : devices.front();
}

// --- Look-ups ----------------------------------------------------------------------------------------------

DeviceInfo* CallManager::GetDeviceFromPath(const std::wstring& path) {
    if (path.empty()) return nullptr;
    const std::lock_guard lock(m_mutex);
    for (const auto& device : m_deviceSet) {
        if (device->m_path != path) continue;
        LOG_INFO("Found a match for DevicePath " + utf8(path));
        return device.get();
    }
    LOG_INFO("Unable to find a match for DevicePath " + utf8(path));
    return nullptr;
}

IDevice* CallManager::GetDevice() {
    const std::lock_guard lock(m_mutex);
    IDevice* const device = m_activeDevice ? m_activeDevice->m_iDevice.get() : nullptr;
    return device && device->isAttached() ? device : nullptr;
}

std::shared_ptr<IDevice> CallManager::shareDevice(const std::wstring& path) {
    if (!path.empty()) return m_shares.at(path);
    const std::shared_ptr<IDevice> active = m_shares.active();
    return active && active->isAttached() ? active : nullptr;
}

} // namespace Corvex
