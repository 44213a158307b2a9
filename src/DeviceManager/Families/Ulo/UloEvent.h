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
    /// Opening the microphone within a second of the last change is not reported, but undone on the device. A
    /// mute always counts.
    void MuteChanged(UloCommand& command, bool mute);

    UloCommand* const m_command; ///< null when the device has another host command

    // For the report thread only.
    Platform::TimePoint m_lastMuteChange;
    bool m_isMuted = false; ///< as last reported
};
