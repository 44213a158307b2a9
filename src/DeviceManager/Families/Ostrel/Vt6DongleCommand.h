#pragma once

#include "DeviceManager/Families/Ostrel/OstrelCommandBase.h"

/// The dongle of the Vt6 headsets, which takes the same text commands as the Ostrel headsets.
class Vt6DongleCommand final : public OstrelCommandBase {
public:
    using OstrelCommandBase::OstrelCommandBase;

    DMResult getVoicePrompt(SensorControl&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setVoicePrompt(SensorControl) override { return DM_RESULT_NOT_SUPPORTED; }
};
