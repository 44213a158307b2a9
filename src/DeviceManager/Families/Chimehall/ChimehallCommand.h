#pragma once

#include "DeviceManager/FirstGeneration/SimpleHostCommand.h"

/// A ringer with a talk button and an audio path.
class ChimehallCommand final : public SimpleHostCommand {
public:
    using SimpleHostCommand::SimpleHostCommand;

    DMResult setRing(bool on) override; ///< waits 100 ms before it starts to ring
    DMResult getAudioState(AudioState& state) const override;
    DMResult setAudioState(AudioState state) override;
    DMResult registerCommand(RegistrationType) override { return DM_RESULT_SUCCESS; }
    DMResult getVersion(VersionType type, wchar_t* text, uint32_t length) const override;
    bool isSupported(FeatureType feature) const override { return feature == FEATURE_TYPE_AUTO_ANSWER; }
};
