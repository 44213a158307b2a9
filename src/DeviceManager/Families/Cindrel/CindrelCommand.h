#pragma once

#include "DeviceManager/FirstGeneration/SimpleHostCommand.h"

#include <atomic>

/// A USB adapter for a headset.
class CindrelCommand final : public SimpleHostCommand {
public:
    using SimpleHostCommand::SimpleHostCommand;

    DMResult setRing(bool on) override;
    DMResult getAudioState(AudioState& state) const override;
    /// Also returns DM_RESULT_FAIL when the device is in that state already.
    DMResult setAudioState(AudioState state) override;
    DMResult registerCommand(RegistrationType type) override;
    DMResult getVersion(VersionType type, wchar_t* text, uint32_t length) const override;
    bool isSupported(FeatureType feature) const override { return feature == FEATURE_TYPE_DONGLE; }

    /// The device's events object calls this when the adapter reports the state of the link.
    void SetRFLinkState(bool up) { m_audioState = up ? AUDIO_STATE_MONOON : AUDIO_STATE_MONOOFF; }

private:
    mutable std::atomic<AudioState> m_audioState{AUDIO_STATE_UNKNOWN}; ///< the device's last known state
};
