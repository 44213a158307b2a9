#pragma once

#include "Api/Calls/CallTypes.h"
#include "Api/Devices/DMResult.h"
#include "Api/Sessions/SMResult.h"

#include <cstdint>
#include <string>

class ICallManager;
class IDevice;
class IDeviceGroup;

SMResult CMtoSMResult(CMResult result); ///< CM_RESULT_NO_DEVICE counts as success
SMResult DMtoSMResult(DMResult result);

/// What the session manager answers about devices; see ISessionManager and ISessionManagerInt. May be called
/// from any thread; none throws. `callManager` may be null.
namespace SessionDevices {

/// Hands out a new ActiveDeviceProxy, which the caller owns.
SMResult getActiveDevice(ICallManager* callManager, IDevice** out);
/// When there is no such device yet, it still hands out an object but returns SM_RESULT_FAIL.
SMResult getDeviceForPath(ICallManager* callManager, const wchar_t* path, IDevice** out);

SMResult getDevices(IDeviceGroup** out);
SMResult getDevice(const wchar_t* path, IDevice** out);
SMResult getHIDDevices(uint16_t usagePage, IDeviceGroup** out);

SMResult SetActiveDevice(ICallManager* callManager, const std::wstring& path);
/// Makes the first Corvex device with this product id the active one.
SMResult SetActiveDevice(ICallManager* callManager, int32_t productId);

} // namespace SessionDevices
