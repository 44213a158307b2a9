#pragma once

#include "DeviceManager/Families/Ostrel/IUpdateConfiguration.h"
#include "DeviceManager/Families/Ostrel/OstrelCommandBase.h"

#include <mutex>

/// The family's headsets.
class OstrelCommand final : public OstrelCommandBase, public IUpdateConfiguration {
public:
    using OstrelCommandBase::OstrelCommandBase;

    DMResult UpdateDeviceConfiguration(const DeviceSettings& settings) override;

    DMResult getVolumeControlOrientation(VolumeControlOrientation&) const override {
        return unsupported(__PRETTY_FUNCTION__);
    }
    DMResult setVolumeControlOrientation(VolumeControlOrientation) override {
        return unsupported(__PRETTY_FUNCTION__);
    }
    DMResult getA2DPEnabled(bool&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setA2DPEnabled(bool) override { return unsupported(__PRETTY_FUNCTION__); }

private:
    std::mutex m_configurationMutex; ///< one configuration is written after the other
};
