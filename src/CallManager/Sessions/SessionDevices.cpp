#include "CallManager/Sessions/SessionDevices.h"

#include "Api/Calls/ICallManager.h"
#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Devices/OwnedDeviceDecorator.h"
#include "Base/TypeConverter.h"
#include "CallManager/Sessions/ActiveDeviceProxy.h"

namespace {

/// Runs an operation of the device manager and converts its result. Without a device manager it converts the
/// error of `getDeviceManager`.
template <typename... Parameters, typename... Arguments>
SMResult ask(DMResult (IDeviceManager::*operation)(Parameters...), Arguments... arguments) {
    return xcptnet(SM_RESULT_FAIL, [&] {
        IDeviceManager* manager = nullptr;
        const DMResult found = getDeviceManager(&manager);
        return DMtoSMResult(found == DM_RESULT_SUCCESS ? (manager->*operation)(arguments...) : found);
    });
}

} // namespace

SMResult CMtoSMResult(CMResult result) {
    switch (result) {
    case CM_RESULT_SUCCESS:
    case CM_RESULT_NO_DEVICE:
        return SM_RESULT_SUCCESS;
    case CM_RESULT_INVALID_ARGUMENT:
        return SM_RESULT_INVALID_ARGUMENT;
    default:
        return SM_RESULT_FAIL;
    }
}

SMResult DMtoSMResult(DMResult result) {
    switch (result) {
    case DM_RESULT_SUCCESS:
        return SM_RESULT_SUCCESS;
    case DM_RESULT_BUFFER_TOO_SMALL:
    case DM_RESULT_ILLEGAL_ARGUMENT:
        return SM_RESULT_INVALID_ARGUMENT;
    case DM_RESULT_NOT_FOUND:
        return SM_RESULT_NOT_FOUND;
    case DM_RESULT_NOT_SUPPORTED:
        return SM_RESULT_NOT_SUPPORTED;
    default:
        return SM_RESULT_FAIL;
    }
}

namespace SessionDevices {

SMResult getActiveDevice(ICallManager* callManager, IDevice** out) {
    FUNCLOG;
    if (!out) return SM_RESULT_INVALID_ARGUMENT;
    return xcptnet(SM_RESULT_FAIL, [&] {
        *out = new ActiveDeviceProxy(callManager, L"");
        return SM_RESULT_SUCCESS;
    });
}

SMResult getDeviceForPath(ICallManager* callManager, const wchar_t* path, IDevice** out) {
    FUNCLOG;
    if (!path || !out) return SM_RESULT_INVALID_ARGUMENT;
    if (!callManager) return SM_RESULT_FAIL;
    return xcptnet(SM_RESULT_FAIL, [&] {
        IDevice* known = nullptr;
        const bool isKnown = callManager->getDevice(path, &known);
        *out = new ActiveDeviceProxy(callManager, path);
        return isKnown ? SM_RESULT_SUCCESS : SM_RESULT_FAIL;
    });
}

SMResult getDevices(IDeviceGroup** out) {
    FUNCLOG;
    return ask<IDeviceGroup**>(&IDeviceManager::getDevices, out);
}

SMResult getDevice(const wchar_t* path, IDevice** out) {
    FUNCLOG;
    return ask<const wchar_t*, IDevice**>(&IDeviceManager::getDevice, path, out);
}

SMResult getHIDDevices(uint16_t usagePage, IDeviceGroup** out) {
    FUNCLOG;
    return ask(&IDeviceManager::getHIDDevices, usagePage, out);
}

SMResult SetActiveDevice(ICallManager* callManager, const std::wstring& path) {
    FUNCLOG;
    return xcptnet(SM_RESULT_FAIL, [&] {
        if (!callManager) {
            LOG_ERROR("SessionManager::SetActiveDevice, Unable to get Call manager");
            return SM_RESULT_FAIL;
        }
        LOG_INFO("SessionManager::SetActiveDevice, Changing active device to: " + utf8(path));
        return CMtoSMResult(callManager->setActiveDevice(path.c_str()));
    });
}

SMResult SetActiveDevice(ICallManager* callManager, int32_t productId) {
    FUNCLOG;
    return xcptnet(SM_RESULT_FAIL, [&] {
        const OwnedDeviceDecorator device(static_cast<eProductID>(productId));
        return SetActiveDevice(callManager, device.getDevicePath());
    });
}

} // namespace SessionDevices
