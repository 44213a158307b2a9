#pragma once

#include "DeviceManager/FirstGeneration/SimpleDeviceEvents.h"

/// Decodes the input reports of a ringer with a talk button.
class ChimehallEvent final : public SimpleDeviceEvents {
public:
    using SimpleDeviceEvents::SimpleDeviceEvents;

private:
    void usageMade(USAGE usage) override;
    void usageBroken(USAGE usage) override;
    void RFLinkChanged(bool up);
    void MuteChanged();
};
