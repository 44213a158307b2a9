#pragma once

#include "DeviceManager/Families/Selvane/UnsupportedDeviceSettings.h"
#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

/// The host command of headsets with a wearing sensor and voice prompts.
class SelvaneCommand final : public BaseHostCommand, public UnsupportedDeviceSettings {
public:
    using BaseHostCommand::BaseHostCommand;

    // IAdvanceSettings
    /// Stores SENSOR_CONTROL_UNDEFINED when the headset has not been given a value yet.
    DMResult getAutoPause(SensorControl& value) const override;
    /// Every value but SENSOR_CONTROL_ENABLED switches it off.
    DMResult setAutoPause(SensorControl value) override;

    // IDeviceSettingsExt
    DMResult getWearingSensorEnabled(bool& on) const override;
    DMResult setWearingSensorEnabled(bool on) override;
    DMResult getMuteOffVoicePrompt(bool& on) const override;
    DMResult setMuteOffVoicePrompt(bool on) override;
    DMResult getSCOTone(bool& on) const override;
    DMResult setSCOTone(bool on) override;
    /// The headset counts whole minutes, so the setter rounds down.
    DMResult getMutePromptInterval(uint16_t& seconds) const override;
    DMResult setMutePromptInterval(uint16_t seconds) override;
    DMResult getLanguage(uint16_t& languageId) const override;

    virtual DMResult setDefaultFeature() { return DM_RESULT_NOT_SUPPORTED; }

private:
    DMResult writeDeclared(uint16_t usage, bool on); ///< DM_RESULT_NOT_SUPPORTED for an absent button
};
