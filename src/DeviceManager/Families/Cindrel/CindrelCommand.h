#pragma once

#include "DeviceManager/FirstGeneration/SimpleHostCommand.h"

#include <atomic>

/// A USB adapter for a headset.
class CindrelCommand final : public SimpleHostCommand {
public:
    using SimpleHostCommand::SimpleHostCommand;

    DMResult setRing(bool on) override;
    DMResult getAudioState(AudioState& state) const override;
    /// DM_RESULT_FAIL also when that is the state already.
    DMResult setAudioState(AudioState state) override;
    DMResult registerCommand(RegistrationType type) override;
    DMResult getVersion(VersionType type, wchar_t* text, uint32_t length) const override;
    bool isSupported(FeatureType feature) const override { return feature == FEATURE_TYPE_DONGLE; }

    /// For the device's events object: the adapter reported it.
    void SetRFLinkState(bool up) { m_audioState = up ? AUDIO_STATE_MONOON : AUDIO_STATE_MONOOFF; }

private:
    mutable std::atomic<AudioState> m_audioState{AUDIO_STATE_UNKNOWN}; ///< what the device had last
};
