#pragma once

#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

#include <string>

/// The host command of headsets that tell their base version only when asked.
class Vt6HostCommand final : public BaseHostCommand {
public:
    using BaseHostCommand::BaseHostCommand;

    /// The base version takes up to 300 ms and comes in an input report: never ask for it on the device's
    /// report thread. When the device does not answer, the text is empty and the result is DM_RESULT_SUCCESS.
    DMResult getVersion(VersionType type, wchar_t* text, uint32_t length) const override;
    bool isSupported(FeatureType feature) const override;

    DMResult getVolumeControlOrientation(VolumeControlOrientation&) const override {
        return unsupported(__PRETTY_FUNCTION__);
    }
    DMResult setVolumeControlOrientation(VolumeControlOrientation) override {
        return unsupported(__PRETTY_FUNCTION__);
    }
    DMResult getA2DPEnabled(bool&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setA2DPEnabled(bool) override { return unsupported(__PRETTY_FUNCTION__); }

private:
    std::wstring storedBaseVersion() const; ///< empty when the device has not told it
    std::wstring awaitBaseVersion() const;
};
