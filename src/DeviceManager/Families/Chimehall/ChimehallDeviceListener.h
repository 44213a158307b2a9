#pragma once

#include "DeviceManager/FirstGeneration/BaseDeviceListener.h"

/// Mutes nothing: these devices have no microphone switch that the host could set.
class ChimehallDeviceListener final : public BaseDeviceListener {
public:
    using BaseDeviceListener::BaseDeviceListener;
    DMResult setMute(bool) override { return DM_RESULT_NOT_SUPPORTED; }
};
