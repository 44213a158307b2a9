#pragma once

#include "DeviceManager/FirstGeneration/BaseDeviceEvents.h"

/// These headsets change their own volume: their volume buttons leave the computer's sound alone.
class MarivoEvent final : public BaseDeviceEvents {
public:
    using BaseDeviceEvents::BaseDeviceEvents;

    void AudioMixerIncreaseVolume() override {}
    void AudioMixerDecreaseVolume() override {}
};
