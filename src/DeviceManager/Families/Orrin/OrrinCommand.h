#pragma once

#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

#include <string>

/// The host command of base stations that tell a version for each of their parts, and that have neither a
/// desk phone's nor a mobile phone's settings.
class OrrinCommand final : public BaseHostCommand {
public:
    using BaseHostCommand::BaseHostCommand;

    DMResult getAudioState(AudioState& state) const override;
    DMResult setAudioState(AudioState state) override;
    DMResult registerCommand(RegistrationType type) override { return registerWithPauses(type); }
    /// Returns DM_RESULT_FAIL for a buffer that is too small. A part that does not answer has an empty
    /// version.
    DMResult getVersion(VersionType type, wchar_t* text, uint32_t length) const override;
    bool isSupported(FeatureType feature) const override;

    DMResult getVOIPRing(eDeviceRingTone& value) const override;
    DMResult setVOIPRing(eDeviceRingTone value) override;
    /// This family sends the settings password in a report of its own.
    DMResult setData(CustomData kind, const uint8_t* data, int32_t length) override;
    DMResult getAntiStartleEnabled(bool& on) const override;
    DMResult setAntiStartleEnabled(bool on) override;
    DMResult getG616Enabled(bool& on) const override;
    DMResult setG616Enabled(bool on) override;
    DMResult setTWAPeriod(TWAPeriod value) override;

    DMResult getPSTNBandwidth(AudioBandwidth&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setPSTNBandwidth(AudioBandwidth) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getPSTNRing(eDeviceRingTone&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setPSTNRing(eDeviceRingTone) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getPSTNRingVolume(VolumeLevel&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setPSTNRingVolume(VolumeLevel) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getMobileBandwidth(AudioBandwidth&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setMobileBandwidth(AudioBandwidth) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getMobileRing(eDeviceRingTone&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setMobileRing(eDeviceRingTone) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getMobileRingVolume(VolumeLevel&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setMobileRingVolume(VolumeLevel) override { return unsupported(__PRETTY_FUNCTION__); }

private:
    std::wstring getFirmwareVersion(VersionType type) const;
    DMResult SetPassword(const uint8_t* data, int32_t length);
};
