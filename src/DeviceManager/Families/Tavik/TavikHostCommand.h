#pragma once

#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

/// The host command of corded devices that are never signed on nor claimed: registering only asks them for
/// their version report.
class TavikHostCommand final : public BaseHostCommand {
public:
    using BaseHostCommand::BaseHostCommand;

    DMResult registerCommand(RegistrationType type) override;
    bool isSupported(FeatureType feature) const override {
        return feature == FEATURE_TYPE_DFU || feature == FEATURE_TYPE_CORDED;
    }
    DMResult corruptDevice() override;
    DMResult getDeviceExtendedVersion(); ///< only asks; the answer fills `IExtendedVersion`

    DMResult getVolumeControlOrientation(VolumeControlOrientation&) const override {
        return unsupported(__PRETTY_FUNCTION__);
    }
    DMResult setVolumeControlOrientation(VolumeControlOrientation) override {
        return unsupported(__PRETTY_FUNCTION__);
    }
    DMResult getA2DPEnabled(bool&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setA2DPEnabled(bool) override { return unsupported(__PRETTY_FUNCTION__); }
};
