#pragma once

#include "Api/Devices/DeviceEnums.h"

/// Settings of the dial tone and of the wearing sensor. For threads and results see `IHostCommand`.
class IAdvanceSettings {
public:
    virtual DMResult getDialTone(bool& on) const = 0;
    virtual DMResult setDialTone(bool on) = 0;
    virtual DMResult getAudioSensing(bool& on) const = 0;
    virtual DMResult setAudioSensing(bool on) = 0;
    virtual DMResult getDialToneActive(bool& on) const = 0;
    virtual DMResult getAnswerOnDon(bool& on) const = 0;
    virtual DMResult setAnswerOnDon(bool on) = 0;
    virtual DMResult getAutoTransfer(SensorControl& value) const = 0;
    virtual DMResult setAutoTransfer(SensorControl value) = 0;
    virtual DMResult getAutoDisconnect(SensorControl& value) const = 0;
    virtual DMResult setAutoDisconnect(SensorControl value) = 0;
    virtual DMResult getAutoReject(SensorControl& value) const = 0;
    virtual DMResult setAutoReject(SensorControl value) = 0;
    virtual DMResult getLockHookswitch(SensorControl& value) const = 0;
    virtual DMResult setLockHookswitch(SensorControl value) = 0;
    virtual DMResult getAutoPause(SensorControl& value) const = 0;
    virtual DMResult setAutoPause(SensorControl value) = 0;
    virtual DMResult getVoicePrompt(SensorControl& value) const = 0;
    virtual DMResult setVoicePrompt(SensorControl value) = 0;

protected:
    virtual ~IAdvanceSettings() = default;
};
