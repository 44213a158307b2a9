#pragma once

#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

/// What the host commands of devices with a screen share. Signing on also switches the screen on, and puts
/// the HID pipe into the mode for the messages of `BaseDisplayDeviceListener`.
class BaseDisplayHostCommand : public BaseHostCommand, public IDisplayDeviceCommand {
public:
    using BaseHostCommand::BaseHostCommand;

    DMResult setAudioState(AudioState state) override;
    DMResult registerCommand(RegistrationType type) override;
    /// Returns DM_RESULT_FAIL for a buffer that is too small.
    DMResult getVersion(VersionType type, wchar_t* text, uint32_t length) const override;

    DMResult setHIDPipeMode(HIDPipeMode mode) override { return setHIDPipeModeBase(mode); }
    DMResult setEnableHIDPipeAck(bool on) override { return setEnableHIDPipeAckBase(on); }
    DMResult getEnableHIDPipeAck(bool& on) const override { return getEnableHIDPipeAckBase(on); }
    DMResult setEnableDisplay(bool on) override;
    DMResult getEnableDisplay(bool& on) const override;

protected:
    /// Runs after a successful sign-on. Its result becomes the result of the registration.
    virtual DMResult startDisplay() = 0;
};
