#pragma once

#include "Api/Devices/IConnectedDeviceSettings.h"

/// Test helper: the settings of a connected device that has none. Derive and override what a test needs.
class UnsupportedConnectedDeviceSettings : public IConnectedDeviceSettings {
public:
    void Release() override {}
    bool isSupported(FeatureType) override { return false; }
    DMResult getWearingSensorEnabled(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setWearingSensorEnabled(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getAnswerOnDon(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setAnswerOnDon(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getAutoPause(SensorControl&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setAutoPause(SensorControl) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getLockHookswitch(SensorControl&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setLockHookswitch(SensorControl) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getMuteOffVoicePrompt(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setMuteOffVoicePrompt(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getMutePromptInterval(uint16_t&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setMutePromptInterval(uint16_t) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getCallerNameAnnouncement(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setCallerNameAnnouncement(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getA2DPEnabled(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setA2DPEnabled(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getPSTNBandwidth(AudioBandwidth&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setPSTNBandwidth(AudioBandwidth) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getMobileBandwidth(AudioBandwidth&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setMobileBandwidth(AudioBandwidth) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getVOIPBandwidth(AudioBandwidth&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setVOIPBandwidth(AudioBandwidth) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getVOIPRing(eDeviceRingTone&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setVOIPRing(eDeviceRingTone) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getVOIPRingVolume(VolumeLevel&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setVOIPRingVolume(VolumeLevel) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getMobileRing(eDeviceRingTone&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setMobileRing(eDeviceRingTone) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getMobileRingVolume(VolumeLevel&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setMobileRingVolume(VolumeLevel) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getPSTNRing(eDeviceRingTone&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setPSTNRing(eDeviceRingTone) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getPSTNRingVolume(VolumeLevel&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setPSTNRingVolume(VolumeLevel) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getActiveCallRing(ActiveCallRing&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setActiveCallRing(ActiveCallRing) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getDialTone(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setDialTone(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getData(CustomData) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setData(CustomData, const uint8_t*, int) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getMuteToneVolume(VolumeLevel&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setMuteToneVolume(VolumeLevel) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getTattooSerialNumber(uint8_t*, int&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getTattooBuildCode(uint8_t*, int&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getProximity() override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult enableProximity(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getLanguage(uint16_t&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setLanguage(uint16_t) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getSupportedLanguages(uint16_t*, uint32_t&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setAutoMuteCall(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getAutoMuteCall(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setMuteAlert(MuteAlertValues) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getMuteAlert(MuteAlertValues&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setOLIEnable(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getOLIEnable(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getAudioLimit(AudioLimit&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setAudioLimit(AudioLimit) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getTWAPeriod(TWAPeriod&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setTWAPeriod(TWAPeriod) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getG616Enabled(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setG616Enabled(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getExtendedRangeModeEnabled(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setExtendedRangeModeEnabled(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult restoreDefaultSettings() override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getHeadsetState(HeadsetState&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult clearDeviceList() override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getBatteryInfo(BTBatteryStatus*, int*, BTChargingStatus*, BatteryLevel*, int*, int*) override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult getBatteryInfo(BTBatteryStatus*, int*, BTChargingStatus*, BatteryLevel*) override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult getBatteryInfo(BTBatteryStatus*, int*, BTChargingStatus*) override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult getBatteryLevel(BatteryLevel&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getHeadsetCallStatus() override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getAcousticsReporting(AcousticsReportType, bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setAcousticsReporting(AcousticsReportType, bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getAALReportingThreshold(AALReportingThreshold&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setAALReportingThreshold(AALReportingThreshold) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getTWAReportingPeriod(uint32_t&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setTWAReportingPeriod(uint32_t) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getConversationDynamicsPeriod(uint16_t&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setConversationDynamicsPeriod(uint16_t) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getVoicePrompt(SensorControl&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setVoicePrompt(SensorControl) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getSCOTone(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setSCOTone(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getAutoTransfer(SensorControl&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setAutoTransfer(SensorControl) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getMuteTone(MuteTone&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setMuteTone(MuteTone) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getActiveCallAudioOnDoff(ActiveCallAudio&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setActiveCallAudioOnDoff(ActiveCallAudio) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getVolumeTone(VolumeTone&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setVolumeTone(VolumeTone) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getSidetoneVolume(SidetoneVolume&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setSidetoneVolume(SidetoneVolume) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getPartitionInfo(uint16_t&, uint16_t&, uint16_t&, uint16_t&) override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult removePartition(const uint16_t&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setTargetPartition(const uint16_t&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult mountPartition(const uint16_t&, const uint16_t&, const uint16_t&) override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult ResetFileSystem() override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult OpenFileForWrite(char*, uint32_t, uint32_t, uint32_t&) override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult OpenUloFileForWrite(char*, uint32_t, uint32_t, uint32_t&) override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult OpenUloFileForRead(char*, uint32_t, uint32_t, uint32_t&) override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult WriteNextBlock(uint32_t, uint32_t, uint8_t*, uint32_t) override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult WriteNextUloBlock(uint32_t, uint32_t, uint8_t*, uint32_t) override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult WriteNextBlockNoAck(uint32_t, uint32_t, uint8_t*, uint32_t) override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult ChecksumFile(uint32_t, uint32_t&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult CloseFile(uint32_t) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult CloseFileWithCRC(uint32_t, uint32_t) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult CloseUloFile(uint32_t) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getDevicePowerState(const uint8_t&, uint16_t&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setDevicePowerState(const uint8_t&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getStackVersion(uint8_t&, uint16_t&, uint16_t&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setSingleRemoteLock(const bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getOTADFUReady(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getLinkQualityEnable(SerNumDevType, bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setLinkQualityEnable(SerNumDevType, bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getLinkQualityPeriod(SerNumDevType, uint16_t&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setLinkQualityPeriod(SerNumDevType, uint16_t) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setVibrateOnRing(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getVibrateOnRing(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setVibrateOnCharge(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getVibrateOnCharge(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setANCTimeout(AncTimeout) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getANCTimeout(AncTimeout&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getAnswerIgnoreVoiceCommand(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setAnswerIgnoreVoiceCommand(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getCallOnHold(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setCallOnHold(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getAudioPersistenceMode(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setAudioPersistenceMode(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getDeskrestEnabled(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setDeskrestEnabled(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setSetID(uint16_t, uint16_t, uint16_t, uint16_t) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getSetID(uint16_t&, uint16_t&, uint16_t&, uint16_t&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setSetIDWriteMode(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getSetIDWriteMode(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getConnectivityPromptMode(ConnectivityModeType&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setConnectivityPromptMode(ConnectivityModeType) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getPowerChangePromptMode(PowerChangeModeType&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setPowerChangePromptMode(PowerChangeModeType) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getCallOnHoldPromptMode(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setCallOnHoldPromptMode(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getMuteToneBehavior(MuteToneBehaviorType&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setMuteToneBehavior(MuteToneBehaviorType) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getRingtoneModeVoip(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setRingtoneModeVoip(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getRingtoneModeMobile(bool&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setRingtoneModeMobile(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    // clang-format off
#define PLAIN_SETTING(id, ID, name, group, Type, code, usage, Operation) \
    DMResult get##Operation(Type&) override { return DM_RESULT_NOT_SUPPORTED; } \
    DMResult set##Operation(Type) override { return DM_RESULT_NOT_SUPPORTED; }
#include "Api/Settings/DeviceSettingList.inc"
    // clang-format on
};
