#pragma once

#include "Api/Devices/IAdvanceSettingsExt.h"

/// The settings that came with the second generation: a first-generation device is not asked for them, and
/// values that a caller hands in stay as they are. A family that has one overrides it.
class UnsupportedAdvanceSettings : public IAdvanceSettingsExt {
public:
    DMResult getMuteToneType(MuteTone&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setMuteToneType(MuteTone) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getMultiBandExpander(MBEX&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setMultiBandExpander(MBEX) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getDECTDensity(DECTDensity&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setDECTDensity(DECTDensity) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getActiveCallAudioOnDoff(ActiveCallAudio&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setActiveCallAudioOnDoff(ActiveCallAudio) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getSidetoneVolume(SidetoneVolume&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setSidetoneVolume(SidetoneVolume) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getNotificationTonesMode(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setNotificationTonesMode(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getNoiseBlock(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setNoiseBlock(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setVOIPRxToPSTNMix(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getVOIPRxToPSTNMix(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setVOIPSoftMute(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getVOIPSoftMute(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setVOIPAudioToPSTNMix(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getVOIPAudioToPSTNMix(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getConnectivityPromptMode(ConnectivityModeType&) const override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult setConnectivityPromptMode(ConnectivityModeType) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getCallAnnouncementPromptMode(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setCallAnnouncementPromptMode(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getVolumeChangePromptMode(VolumeChangeModeType&) const override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult setVolumeChangePromptMode(VolumeChangeModeType) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getPowerChangePromptMode(PowerChangeModeType&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setPowerChangePromptMode(PowerChangeModeType) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getCallOnHoldPromptMode(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setCallOnHoldPromptMode(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getIndependentVolumeControlEnabled(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setIndependentVolumeControlEnabled(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getBatteryInfoPrompt(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setBatteryInfoPrompt(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getBTConnectionIndicationPrompt(BTConnIndicationType&) const override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult setBTConnectionIndicationPrompt(BTConnIndicationType) override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult getSmartButtonBehavior(SmartButtonBehaviorType&) const override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult setSmartButtonBehavior(SmartButtonBehaviorType) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getDaisyChainAudio(DaisyChainAudioType&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setDaisyChainAudio(DaisyChainAudioType) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getMuteToneBehavior(MuteToneBehaviorType&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setMuteToneBehavior(MuteToneBehaviorType) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getMuteToneNewOnOff(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setMuteToneNewOnOff(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getSpkphMuteReminderMode(SpkphMuteReminderModeType&) const override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult setSpkphMuteReminderMode(SpkphMuteReminderModeType) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getSpeakerTracking(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setSpeakerTracking(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getSpeakerTrackingMode(SpeakerTrackingModeType&) const override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult setSpeakerTrackingMode(SpeakerTrackingModeType) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getBTPermission(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setBTPermission(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getBTPermissionMode(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setBTPermissionMode(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getBTSecureConnection(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setBTSecureConnection(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getClearTrustedDeviceList(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setClearTrustedDeviceList(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getEqualizer(EqualizerType&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setEqualizer(EqualizerType) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getTxAudioLevelMeter(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setTxAudioLevelMeter(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getBaseRingerVolume(RingerVolume&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setBaseRingerVolume(RingerVolume) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getReconnectDistance(ReconnectDistance&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setReconnectDistance(ReconnectDistance) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getStandbyDisconnectBluetooth(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setStandbyDisconnectBluetooth(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getAutoReconnectDaisyChain(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setAutoReconnectDaisyChain(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getAllCallAnnouncement(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setAllCallAnnouncement(bool) override { return DM_RESULT_NOT_SUPPORTED; }
};
