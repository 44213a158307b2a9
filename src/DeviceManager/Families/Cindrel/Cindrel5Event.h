#pragma once

#include "DeviceManager/FirstGeneration/BaseDeviceEvents.h"

class BaseHostCommand;

/// Decodes the input reports of the later USB adapter: its mute usage is the mute state, and its buttons
/// leave the computer's sound alone.
class Cindrel5Event final : public BaseDeviceEvents {
public:
    using BaseDeviceEvents::BaseDeviceEvents;

    DMResult setInputReport(const uint8_t* report, int32_t length) override;

private:
    void callStateReceived(const uint8_t* report, int32_t length);
    void process_Events(const UsageChanges& changes, const BaseHostCommand& command);
    void usageMade(USAGE usage);
    /// Handles the usages whose release counts as well. Returns false for any other.
    bool usageChanged(USAGE usage, bool on);
    /// Returns false when the rest of the report is to be ignored.
    bool talkPressed(const BaseHostCommand& command);
    void muteStateChanged(bool muted);
    void conferenceChanged();
};
