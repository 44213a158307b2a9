#pragma once

#include "Api/Devices/IDisplayDeviceCommand.h"

#include <cstdint>

enum BTPowerLevel : int32_t {
    BT_POWER_LEVEL_UNKNOWN = 0,
    BT_POWER_LEVEL_1 = 1,
    BT_POWER_LEVEL_2 = 2,
    BT_POWER_LEVEL_3 = 3,
};

/// Headsets that pair with a mobile phone: their radio and the paired phone's audio.
class IOstrelCommand {
public:
    virtual DMResult Alert(bool on) = 0;
    virtual BTPowerLevel getBTPowerLevel() const = 0;
    virtual DMResult setBTPowerMode(BTPowerLevel level) = 0;
    virtual DMResult GetProducts() = 0;
    virtual DMResult GetDeviceInterface() = 0;
    virtual int32_t getVolumeStepLevel() const = 0;
    virtual DMResult setVolumeStepLevel(int level) = 0;
    virtual DMResult setHIDPipeMode(HIDPipeMode mode) = 0;
    virtual DMResult SetData(uint8_t* data, int length) = 0;
    virtual DMResult getATDMute(bool& muted) const = 0;
    virtual DMResult setATDMute(bool mute) = 0;
    virtual bool getHeadsetMute() const = 0;
    virtual DMResult setHeadsetMute(bool mute) = 0;
    virtual int32_t getATDVolumeLevel() const = 0;
    virtual DMResult setATDVolumeLevel(int level) = 0;
    virtual DMResult ATDRejectCall(bool on) = 0;
    virtual DMResult CallHandOff(bool on, int index) = 0;

protected:
    virtual ~IOstrelCommand() = default;
};
