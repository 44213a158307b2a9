#pragma once

#include "DeviceManager/FirstGeneration/SimpleDeviceEvents.h"

/// Decodes the input reports of a video device: each vendor button that is pressed is one button event, which
/// does not tell the button.
class VideoBaseDeviceEvents final : public SimpleDeviceEvents {
public:
    using SimpleDeviceEvents::SimpleDeviceEvents;

    DMResult setInputReport(const uint8_t* report, int32_t length) override;

private:
    void usageMade(USAGE) override { fireButton(HEADSET_BUTTON_UNKNOWN); }
};
