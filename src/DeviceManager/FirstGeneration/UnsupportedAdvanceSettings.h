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
    DMResult getPowerChangePromptMode(PowerChangeModeType&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setPowerChangePromptMode(PowerChangeModeType) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getCallOnHoldPromptMode(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setCallOnHoldPromptMode(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getMuteToneBehavior(MuteToneBehaviorType&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setMuteToneBehavior(MuteToneBehaviorType) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getBaseRingerVolume(RingerVolume&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setBaseRingerVolume(RingerVolume) override { return DM_RESULT_NOT_SUPPORTED; }
};
