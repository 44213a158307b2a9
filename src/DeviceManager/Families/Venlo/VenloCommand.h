#pragma once

#include "DeviceManager/FirstGeneration/BaseDisplayHostCommand.h"

/// The host command of corded devices with a screen, without a desk phone's settings.
class VenloCommand final : public BaseDisplayHostCommand {
public:
    using BaseDisplayHostCommand::BaseDisplayHostCommand;

    bool isSupported(FeatureType feature) const override;

    DMResult getPSTNRing(eDeviceRingTone&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setPSTNRing(eDeviceRingTone) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getPSTNBandwidth(AudioBandwidth&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setPSTNBandwidth(AudioBandwidth) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getPSTNRingVolume(VolumeLevel&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setPSTNRingVolume(VolumeLevel) override { return DM_RESULT_NOT_SUPPORTED; }

private:
    DMResult startDisplay() override; ///< a device whose screen fails is signed on all the same
};
