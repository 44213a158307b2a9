#pragma once

#include "DeviceManager/FirstGeneration/SimpleDeviceEvents.h"
#include "Portico/Clock.h"

class UloCommand;

/// Decodes the reports of devices that `UloCommand` commands, and keeps that object up to date.
/// The device's host command exists before this object.
class UloEvent final : public SimpleDeviceEvents {
public:
    explicit UloEvent(IDevice* device);

    DMResult setInputReport(const uint8_t* report, int32_t length) override;

private:
    void talkPressed(UloCommand& command, bool audioOn);
    /// A change that comes within a second of the last one is not reported, but undone on the device.
    void MuteChanged(UloCommand& command, bool mute);

    UloCommand* const m_command;          ///< null when the device has another host command
    Platform::TimePoint m_lastMuteChange; ///< for the report thread only
};
