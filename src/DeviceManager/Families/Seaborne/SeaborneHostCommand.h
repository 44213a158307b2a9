#pragma once

#include "DeviceManager/Families/Ostrel/OstrelCommandBase.h"

/// Headsets that must be switched to the text commands and that offer fewer settings.
class SeaborneHostCommand final : public OstrelCommandBase {
public:
    explicit SeaborneHostCommand(IDevice* device);
    void Release() override;

    /// After every successful registration, even a sign-off, it switches the text commands on.
    DMResult registerCommand(RegistrationType type) override;
    DMResult getVersion(VersionType type, wchar_t* text, uint32_t length) const override;
    bool isSupported(FeatureType feature) const override;

    DMResult getAntiStartleEnabled(bool& on) const override;
    DMResult setAntiStartleEnabled(bool on) override;
    DMResult getG616Enabled(bool& on) const override;
    DMResult setG616Enabled(bool on) override;
    DMResult getAudioLimit(AudioLimit& value) const override { return BaseHostCommand::getAudioLimit(value); }
    DMResult setAudioLimit(AudioLimit value) override { return BaseHostCommand::setAudioLimit(value); }

    using OstrelCommandBase::getBatteryInfo;
    DMResult getBatteryInfo(BTBatteryStatus*, int*, BTChargingStatus*) const override {
        return unsupported(__PRETTY_FUNCTION__);
    }
    DMResult getHeadsetProductName(wchar_t*, int) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult hold(LineType, bool) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getHoldState(LineType, bool&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getVOIPRingVolume(VolumeLevel&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setVOIPRingVolume(VolumeLevel) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getPSTNRingVolume(VolumeLevel&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setPSTNRingVolume(VolumeLevel) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getMobileRingVolume(VolumeLevel&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setMobileRingVolume(VolumeLevel) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getToneVolume(VolumeLevel&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setToneVolume(VolumeLevel) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getActiveCallRing(ActiveCallRing&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setActiveCallRing(ActiveCallRing) override { return unsupported(__PRETTY_FUNCTION__); }
};
