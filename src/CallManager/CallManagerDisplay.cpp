// Devices with a screen: which calls and softphones they show.
#include "Api/Devices/InterfaceOf.h"
#include "CallManager/CallManager.h"

#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/ProductIds.h"
#include "Api/Sessions/ISessionManager.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "Base/Guarded.h"
#include "CallManager/Handlers/DisplayDeviceCallHandler.h"
#include "CallManager/UserPreference.h"
#include "Platform/Machine.h"
#include "Utility/Computer/SystemInfo.h"

#include <algorithm>
#include <chrono>
#include <ctime>
#include <set>

using namespace std::chrono_literals;

namespace Corvex {

namespace {

using DisplayCall = std::unique_ptr<DisplayDeviceCall, IDisposableDeleter>;
using DisplayCalls = std::vector<DisplayCall>;

constexpr auto kBetweenRegistrations = 90ms;
constexpr auto kTransition = 500ms;

enum Presence : DDPresence {
    PRESENCE_ACTIVE = 0,
    PRESENCE_ACTIVE_WITH_STATUS = 1, ///< for softphones that report the user's status themselves
    PRESENCE_NONE = 6,
};

/// Returns the presence that a display shows for a running softphone.
Presence activePresenceOf(DDSoftphoneID softphone) {
    const bool hasStatus = softphone == 1 || softphone == 12 || softphone == 19;
    return hasStatus ? PRESENCE_ACTIVE_WITH_STATUS : PRESENCE_ACTIVE;
}

/// The order in which the softphones' names are sent to a display.
constexpr DDSoftphoneID kNamedSoftphones[] = {5,  4,  3,  2,  9,  10, 1,  8,  6,  11, 12, 13,
                                              14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24};

IDisplayDeviceListener* displayOf(IDevice* device) {
    return interfaceOf<IDisplayDeviceListener>(listenerOf(device));
}

/// Logs a failure. The caller goes on with its next step all the same.
void check(DMResult result, const char* failure) {
    if (result != DM_RESULT_SUCCESS) LOG_ERROR(std::string(failure));
}

bool isActive(ISessionManager* sessionManager, int32_t pluginId) {
    bool active = false;
    return sessionManager && sessionManager->getActive(pluginId, active) == SM_RESULT_SUCCESS && active;
}

DM_DateTime localTimeNow() {
    const std::tm local = Platform::localTime(std::time(nullptr));
    DM_DateTime time;
    time.year = static_cast<uint16_t>(local.tm_year + 1900);
    time.month = static_cast<uint8_t>(local.tm_mon + 1);
    time.day = static_cast<uint8_t>(local.tm_mday);
    time.hour = static_cast<uint8_t>(local.tm_hour);
    time.minute = static_cast<uint8_t>(local.tm_min);
    time.second = static_cast<uint8_t>(local.tm_sec);
    return time;
}

/// Whether every display shows the call, not only that of the call's device.
bool concernsAllDisplays(const Call& call) {
    return isUnanswered(call.m_state) ||
           (call.m_state == INTERNAL_CALL_STATE_IDLE && isUnanswered(call.m_prevState));
}

/// The calls in the order of the screen. States that displays do not know are dropped.
DisplayCalls inDisplayOrder(DisplayCalls calls) {
    DisplayCalls ordered;
    const auto take = [&](DDCallState state) {
        for (DisplayCall& call : calls)
            if (call && call->getCallState() == state) ordered.push_back(std::move(call));
    };
    const auto isOnly = [&](DDCallState state) {
        return std::ranges::count(calls, state, [](const auto& call) { return call->getCallState(); }) == 1;
    };
    if (calls.size() == 2 && isOnly(DD_CALL_STATE_HELD) && isOnly(DD_CALL_STATE_RINGING))
        take(DD_CALL_STATE_HELD);
    for (const DDCallState state : {DD_CALL_STATE_CONNECTED, DD_CALL_STATE_RINGING, DD_CALL_STATE_CHANGING,
                                    DD_CALL_STATE_HELD, DD_CALL_STATE_IDLE})
        take(state);
    return ordered;
}

} // namespace

// --- Which devices -----------------------------------------------------------------------------------------

bool CallManager::IsDisplayDevice(IDevice* device) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    const IHostCommand* const command = hostCommandOf(device);
    return command && command->isSupported(FEATURE_TYPE_DISPLAY_DEVICE);
}

std::vector<DeviceInfo*> CallManager::getAvailableDisplayDevices(ptCall call) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    const bool all = IsMultiDeviceSupportingSoftphoneCall(call);
    std::vector<DeviceInfo*> displays;
    for (const auto& device : m_deviceSet)
        if ((all || device.get() == m_activeDevice) && IsDisplayDevice(device->m_iDevice.get()))
            displays.push_back(device.get());
    return displays;
}

// --- Softphones --------------------------------------------------------------------------------------------

void CallManager::SetDevicePresence(int32_t pluginId, bool active) {
    FUNCLOG;
    LOG_INFO("Setting plugin presence to device. Pluginid: %d active: %d", pluginId, active);
    const std::shared_ptr<IDevice> device = shareDevice({});
    IDisplayDeviceListener* const display = displayOf(device.get());
    if (!display) return;
    const DDSoftphoneID softphone = DisplayDeviceCallHandler::GetDDSoftphoneId(pluginId);
    if (active) {
        check(display->setDefaultSoftphone(softphone), "Failed to set default softphone");
        check(display->setPresence(softphone, activePresenceOf(softphone)), "Failed to set presence");
    } else {
        check(display->setPresence(softphone, PRESENCE_NONE), "Failed to set presence");
        check(display->setDefaultSoftphone(0), "Failed to set default softphone");
    }
}

void CallManager::UpdateDefaultSoftphone(int32_t pluginId, int32_t previousPluginId) {
    FUNCLOG;
    const std::shared_ptr<IDevice> device = shareDevice({});
    IDisplayDeviceListener* const display = displayOf(device.get());
    if (!display) return;
    const DDSoftphoneID softphone = DisplayDeviceCallHandler::GetDDSoftphoneId(pluginId);
    const DDSoftphoneID previous = DisplayDeviceCallHandler::GetDDSoftphoneId(previousPluginId);
    if (previous != 0) check(display->setPresence(previous, PRESENCE_NONE), "Failed to set presence");
    if (!isActive(m_sessionManager, pluginId)) {
        check(display->setPresence(softphone, PRESENCE_NONE), "Failed to set presence");
        return;
    }
    check(display->setDefaultSoftphone(softphone), "Failed to set default softphone");
    check(display->setPresence(softphone, activePresenceOf(softphone)), "Failed to set presence");
}

void CallManager::InitDisplayDevice(IDevice* device) {
    FUNCLOG;
    guarded("Exception in Initializing Display Device : ", [&] {
        IDisplayDeviceListener* const display = displayOf(device);
        if (!display) return;

        const int32_t pluginId = m_userPreference ? m_userPreference->getDefaultSoftphone() : 0;
        const bool hasDefault = pluginId >= 1;
        const DDSoftphoneID softphone = hasDefault ? DisplayDeviceCallHandler::GetDDSoftphoneId(pluginId) : 0;
        const bool active = hasDefault && isActive(m_sessionManager, pluginId);
        check(display->setPresence(softphone, PRESENCE_NONE), "Failed to set presence");
        check(display->setDefaultSoftphone(softphone), "Failed to set default softphone");
        check(display->setPresence(softphone, active ? PRESENCE_ACTIVE : PRESENCE_NONE),
              "Failed to set presence");

        const uint32_t locale = SystemInfo::getLocaleID();
        check(display->setDateTimeFormat(locale), "Failed to set date & time format");
        check(display->setLocale(locale), "Failed to set locale");
        check(display->setDateTime(localTimeNow()), "Failed to set date & time");
        for (const DDSoftphoneID named : kNamedSoftphones) {
            const std::wstring& name = corvexPlugins.at(DisplayDeviceCallHandler::GetSoftphoneId(named));
            check(display->setSoftphoneName(named, name.c_str()), "Failed to set softphone name");
        }

        IHostCommand* const command = hostCommandOf(device);
        if (!command || !isIn(ProductSet::kNeedSecondRegistration, device->getProductID())) return;
        Platform::sleepFor(kBetweenRegistrations);
        check(command->registerCommand(REGISTRATION_SIGNOFF),
              "Failed to unregister from device (even if we don't really need to at this point)");
        Platform::sleepFor(kBetweenRegistrations);
        check(command->registerCommand(REGISTRATION_EXSIGNCM),
              "Failed to register to device (even if we don't really need to at this point)");
    });
}

// --- Calls -------------------------------------------------------------------------------------------------

void CallManager::ProcessDisplayDevice(ptCall call, DeviceInfo* device, bool isChanging) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    std::vector<DeviceInfo*> devices;
    if (device)
        devices = {device};
    else if (call && call->m_device && !concernsAllDisplays(*call))
        devices = {call->m_device};
    else
        devices = getAvailableDisplayDevices(call);
    // Whoever was shown the call hears what became of it.
    for (const auto& each : m_deviceSet)
        if (!device && each->m_shownCalls.contains(call) &&
            std::ranges::find(devices, each.get()) == devices.end())
            devices.push_back(each.get());
    for (DeviceInfo* const target : devices)
        showCalls(target, isChanging ? call : nullptr);
}

void CallManager::showCalls(DeviceInfo* device, const ptCall& changing) {
    IDisplayDeviceListener* const display = displayOf(device->m_iDevice.get());
    if (!display) return;
    guarded("Set Display Device MultiCallState failed, Exception : ", [&] {
        DisplayCalls calls;
        std::set<ptCall> shownCalls;
        for (const auto& [key, call] : m_calls) {
            DisplayCall shown(DisplayDeviceCallHandler::getDisplayCall(call, device));
            if (!shown) continue;
            if (call == changing) shown->setCallState(DD_CALL_STATE_CHANGING);
            calls.push_back(std::move(shown));
            shownCalls.insert(call);
        }
        for (const ptCall& call : device->m_shownCalls) {
            if (shownCalls.contains(call)) continue;
            calls.emplace_back(DisplayDeviceCallHandler::getDisplayCallFromCall(call));
            calls.back()->setCallState(DD_CALL_STATE_IDLE);
        }
        device->m_shownCalls = std::move(shownCalls);

        const DisplayCalls ordered = inDisplayOrder(std::move(calls));
        if (ordered.empty()) return;
        std::vector<IDisplayDeviceCall*> list;
        for (const DisplayCall& shown : ordered)
            list.push_back(shown.get());
        check(display->setMultiCallState(static_cast<int32_t>(list.size()), list.data()),
              "Failed to set multi-call state");
    });
}

void CallManager::UpdateDisplayDevice(ptCall call) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    ProcessDisplayDevice(call, nullptr, true);
    if (call && call->m_device && displayOf(call->m_device->m_iDevice.get())) Platform::sleepFor(kTransition);
    ProcessDisplayDevice(call);
}

} // namespace Corvex
