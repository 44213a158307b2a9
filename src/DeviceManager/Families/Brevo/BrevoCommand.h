#pragma once

#include "DeviceManager/FirstGeneration/BaseDisplayHostCommand.h"

/// The host command of devices with a screen that dial.
class BrevoCommand final : public BaseDisplayHostCommand {
public:
    using BaseDisplayHostCommand::BaseDisplayHostCommand;

    bool isSupported(FeatureType feature) const override;
    DMResult SendDTMFKey(int key) override;

private:
    DMResult startDisplay() override; ///< stops at the first step that fails
};
