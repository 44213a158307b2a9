#pragma once

#include "Api/Devices/EventRecords.h"
#include "CallManager/DeviceInfo.h"
#include "Portico/Clock.h"

#include <cstdint>
#include <optional>
#include <string>

namespace Corvex {

enum CMDeviceEventType : int32_t {
    CM_DEVICE_EVENT_NONE = 0, ///< ends the device-event thread
    CM_DEVICE_EVENT_TALK = 1,
    CM_DEVICE_EVENT_BUTTON = 2,
    CM_DEVICE_EVENT_HEADSET_STATE = 3,
    CM_DEVICE_EVENT_BASE_BUTTON = 4,
    CM_DEVICE_EVENT_BASE_STATE = 5,
    CM_DEVICE_EVENT_ATD_STATE = 6,
    CM_DEVICE_EVENT_OTHER_BUTTON = 7, ///< a headset button without a use in calls; only logged
    CM_DEVICE_EVENT_PLAY = 8,
    CM_DEVICE_EVENT_PAUSE = 9,
    CM_DEVICE_EVENT_STOP = 10,
    CM_DEVICE_EVENT_REJECT = 11,
    CM_DEVICE_EVENT_DEVICE_ARRIVED = 12,
    CM_DEVICE_EVENT_ANSWERS_AGAIN = 13,
    CM_DEVICE_EVENT_MUTE_ANSWER_DUE = 14, ///< of no device
};

/// A device event on its way to the device-event thread.
struct CMDeviceEvent {
    CMDeviceEventType type = CM_DEVICE_EVENT_NONE;
    std::wstring devicePath;
    std::optional<DeviceListenerEventArgs> args; ///< empty for the last three types
    Platform::TimePoint time = Platform::now();
    UndockingSettings undocking; ///< asked of the device when its headset was undocked
};

} // namespace Corvex
