#pragma once

#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

#include <atomic>

/// The later USB adapter, with the whole first-generation protocol. Its volumes are off or low: the standard
/// level is written and read as low.
class Cindrel5Command final : public BaseHostCommand {
public:
    using BaseHostCommand::BaseHostCommand;

    DMResult getVersion(VersionType type, wchar_t* text, uint32_t length) const override;
    bool isSupported(FeatureType feature) const override;
    DMResult setRing(bool on) override;
    /// Returns true also while a call rings. The talk button answers it then, and gives no dial tone.
    bool checkCallActive() const override;

    // The setters return DM_RESULT_FAIL whenever the present value cannot be read.
    DMResult getVOIPBandwidth(AudioBandwidth& value) const override;
    DMResult setVOIPBandwidth(AudioBandwidth value) override;
    DMResult setVOIPRing(eDeviceRingTone value) override;
    DMResult setMobileRing(eDeviceRingTone value) override;
    DMResult getVOIPRingVolume(VolumeLevel& value) const override;
    DMResult setVOIPRingVolume(VolumeLevel value) override;
    DMResult getMuteToneVolume(VolumeLevel& value) const override;
    DMResult setMuteToneVolume(VolumeLevel value) override;
    DMResult getMobileRingVolume(VolumeLevel& value) const override;
    DMResult setMobileRingVolume(VolumeLevel value) override;

    DMResult getPSTNBandwidth(AudioBandwidth&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setPSTNBandwidth(AudioBandwidth) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getPSTNRing(eDeviceRingTone&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setPSTNRing(eDeviceRingTone) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getPSTNRingVolume(VolumeLevel&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setPSTNRingVolume(VolumeLevel) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getAudioLimit(AudioLimit&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setAudioLimit(AudioLimit) override { return DM_RESULT_NOT_SUPPORTED; }

private:
    /// Changes a feature value: keeps the bits in the mask `kept`, clears the others, and then sets `bits`.
    DMResult writeBits(uint16_t usage, uint32_t kept, uint32_t bits);

    std::atomic<bool> m_isRinging = false;
};
