#pragma once

#include "DeviceManager/FirstGeneration/SimpleDeviceEvents.h"

/// Decodes the input reports of a ringer with a talk button.
class ChimehallEvent final : public SimpleDeviceEvents {
public:
    using SimpleDeviceEvents::SimpleDeviceEvents;

private:
    struct Row;
    static const Row kMade[];

    void usageMade(USAGE usage) override;
    void usageBroken(USAGE usage) override;
    void RFLinkChanged(bool up);
    void MuteChanged();
    /// The general button event, then one of its own.
    void press(HeadsetButton button, void (IDeviceEventsCallback::*event)(const DeviceEventArgs&));
};
