#pragma once

#include "Api/Devices/DeviceEnums.h"
#include "Api/Devices/IDisposable.h"

#include <cstdint>

/// The settings, commands and files of one device connected behind a base or an adapter. It comes from
/// `IConnectedDevice::getDeviceSettings`, and whoever asked gives it back with `Release`.
///
/// Every operation asks the device and waits for its answer, 5 seconds at most, so never call one on a thread
/// that delivers device events; any other thread may call them. They return DM_RESULT_NOT_SUPPORTED when the
/// device has no such setting, and DM_RESULT_FAIL when it does not answer, refuses or is gone. A failed
/// getter leaves `value` as it was unless the setting has a neutral value.
class IConnectedDeviceSettings : public IDisposable {
public:
    virtual bool isSupported(FeatureType feature) = 0;
    virtual DMResult getWearingSensorEnabled(bool& value) = 0;
    virtual DMResult setWearingSensorEnabled(bool value) = 0;
    virtual DMResult getAnswerOnDon(bool& value) = 0;
    virtual DMResult setAnswerOnDon(bool value) = 0;
    virtual DMResult getAutoPause(SensorControl& value) = 0;
    virtual DMResult setAutoPause(SensorControl value) = 0;
    virtual DMResult getLockHookswitch(SensorControl& value) = 0;
    virtual DMResult setLockHookswitch(SensorControl value) = 0;
    virtual DMResult getMuteOffVoicePrompt(bool& value) = 0;
    virtual DMResult setMuteOffVoicePrompt(bool value) = 0;
    virtual DMResult getMutePromptInterval(uint16_t& value) = 0;
    virtual DMResult setMutePromptInterval(uint16_t value) = 0;
    virtual DMResult getCallerNameAnnouncement(bool& value) = 0;
    virtual DMResult setCallerNameAnnouncement(bool value) = 0;
    virtual DMResult getA2DPEnabled(bool& value) = 0;
    virtual DMResult setA2DPEnabled(bool value) = 0;
    virtual DMResult getPSTNBandwidth(AudioBandwidth& value) = 0;
    virtual DMResult setPSTNBandwidth(AudioBandwidth value) = 0;
    virtual DMResult getMobileBandwidth(AudioBandwidth& value) = 0;
    virtual DMResult setMobileBandwidth(AudioBandwidth value) = 0;
    virtual DMResult getVOIPBandwidth(AudioBandwidth& value) = 0;
    virtual DMResult setVOIPBandwidth(AudioBandwidth value) = 0;
    virtual DMResult getVOIPRing(eDeviceRingTone& value) = 0;
    virtual DMResult setVOIPRing(eDeviceRingTone value) = 0;
    virtual DMResult getVOIPRingVolume(VolumeLevel& value) = 0;
    virtual DMResult setVOIPRingVolume(VolumeLevel value) = 0;
    virtual DMResult getMobileRing(eDeviceRingTone& value) = 0;
    virtual DMResult setMobileRing(eDeviceRingTone value) = 0;
    virtual DMResult getMobileRingVolume(VolumeLevel& value) = 0;
    virtual DMResult setMobileRingVolume(VolumeLevel value) = 0;
    virtual DMResult getPSTNRing(eDeviceRingTone& value) = 0;
    virtual DMResult setPSTNRing(eDeviceRingTone value) = 0;
    virtual DMResult getPSTNRingVolume(VolumeLevel& value) = 0;
    virtual DMResult setPSTNRingVolume(VolumeLevel value) = 0;
    virtual DMResult getActiveCallRing(ActiveCallRing& value) = 0;
    virtual DMResult setActiveCallRing(ActiveCallRing value) = 0;
    virtual DMResult getDialTone(bool& value) = 0;
    virtual DMResult setDialTone(bool value) = 0;
    /// `getData` supports only CUSTOM_DATA_FEATURE_LOCK. The answer reaches the listeners of the connected
    /// device as a BASE_EVENT_TYPE_FEATURE_LOCK event.
    virtual DMResult getData(CustomData kind) = 0;
    virtual DMResult setData(CustomData kind, const uint8_t* data, int length) = 0;
    virtual DMResult getMuteToneVolume(VolumeLevel& value) = 0;
    virtual DMResult setMuteToneVolume(VolumeLevel value) = 0;
    /// `length` is the size of the buffer on entry, and the length of the text on return.
    virtual DMResult getTattooSerialNumber(uint8_t* buffer, int& length) = 0;
    virtual DMResult getTattooBuildCode(uint8_t* buffer, int& length) = 0;
    /// Asks the device; the answer comes as an event.
    virtual DMResult getProximity() = 0;
    virtual DMResult enableProximity(bool on) = 0;
    virtual DMResult getLanguage(uint16_t& value) = 0;
    virtual DMResult setLanguage(uint16_t value) = 0;
    /// `count` is the room for language codes on entry, and their number on return.
    virtual DMResult getSupportedLanguages(uint16_t* languages, uint32_t& count) = 0;
    virtual DMResult setAutoMuteCall(bool value) = 0;
    virtual DMResult getAutoMuteCall(bool& value) = 0;
    virtual DMResult setMuteAlert(MuteAlertValues value) = 0;
    virtual DMResult getMuteAlert(MuteAlertValues& value) = 0;
    virtual DMResult setOLIEnable(bool value) = 0;
    virtual DMResult getOLIEnable(bool& value) = 0;
    virtual DMResult getAudioLimit(AudioLimit& value) = 0;
    virtual DMResult setAudioLimit(AudioLimit value) = 0;
    virtual DMResult getTWAPeriod(TWAPeriod& value) = 0;
    virtual DMResult setTWAPeriod(TWAPeriod value) = 0;
    virtual DMResult getG616Enabled(bool& value) = 0;
    virtual DMResult setG616Enabled(bool value) = 0;
    virtual DMResult getExtendedRangeModeEnabled(bool& value) = 0;
    virtual DMResult setExtendedRangeModeEnabled(bool value) = 0;
    virtual DMResult restoreDefaultSettings() = 0;
    virtual DMResult getHeadsetState(HeadsetState& value) = 0;
    virtual DMResult clearDeviceList() = 0;
    virtual DMResult getBatteryInfo(BTBatteryStatus* status, int* talkTime, BTChargingStatus* charging,
                                    BatteryLevel* level, int* levelIndex, int* levelCount) = 0;
    virtual DMResult getBatteryInfo(BTBatteryStatus* status, int* talkTime, BTChargingStatus* charging,
                                    BatteryLevel* level) = 0;
    virtual DMResult getBatteryInfo(BTBatteryStatus* status, int* talkTime, BTChargingStatus* charging) = 0;
    virtual DMResult getBatteryLevel(BatteryLevel& value) = 0;
    /// Only sends the request. The status comes as an event.
    virtual DMResult getHeadsetCallStatus() = 0;
    virtual DMResult getAcousticsReporting(AcousticsReportType kind, bool& value) = 0;
    virtual DMResult setAcousticsReporting(AcousticsReportType kind, bool value) = 0;
    virtual DMResult getAALReportingThreshold(AALReportingThreshold& value) = 0;
    virtual DMResult setAALReportingThreshold(AALReportingThreshold value) = 0;
    virtual DMResult getTWAReportingPeriod(uint32_t& value) = 0;
    virtual DMResult setTWAReportingPeriod(uint32_t value) = 0;
    virtual DMResult getConversationDynamicsPeriod(uint16_t& value) = 0;
    virtual DMResult setConversationDynamicsPeriod(uint16_t value) = 0;
    virtual DMResult getVoicePrompt(SensorControl& value) = 0;
    virtual DMResult setVoicePrompt(SensorControl value) = 0;
    virtual DMResult getSCOTone(bool& value) = 0;
    virtual DMResult setSCOTone(bool value) = 0;
    virtual DMResult getAutoTransfer(SensorControl& value) = 0;
    virtual DMResult setAutoTransfer(SensorControl value) = 0;
    virtual DMResult getMuteTone(MuteTone& value) = 0;
    virtual DMResult setMuteTone(MuteTone value) = 0;
    virtual DMResult getActiveCallAudioOnDoff(ActiveCallAudio& value) = 0;
    virtual DMResult setActiveCallAudioOnDoff(ActiveCallAudio value) = 0;
    virtual DMResult getVolumeTone(VolumeTone& value) = 0;
    virtual DMResult setVolumeTone(VolumeTone value) = 0;
    virtual DMResult getSidetoneVolume(SidetoneVolume& value) = 0;
    virtual DMResult setSidetoneVolume(SidetoneVolume value) = 0;
    virtual DMResult getPartitionInfo(uint16_t& first, uint16_t& second, uint16_t& third,
                                      uint16_t& fourth) = 0;
    virtual DMResult removePartition(const uint16_t& partition) = 0;
    virtual DMResult setTargetPartition(const uint16_t& partition) = 0;
    virtual DMResult mountPartition(const uint16_t& first, const uint16_t& second, const uint16_t& third) = 0;
    virtual DMResult ResetFileSystem() = 0;
    virtual DMResult OpenFileForWrite(char* name, uint32_t first, uint32_t second, uint32_t& handle) = 0;
    virtual DMResult OpenUloFileForWrite(char* name, uint32_t first, uint32_t second, uint32_t& handle) = 0;
    virtual DMResult OpenUloFileForRead(char* name, uint32_t first, uint32_t second, uint32_t& handle) = 0;
    virtual DMResult WriteNextBlock(uint32_t handle, uint32_t offset, uint8_t* data, uint32_t length) = 0;
    virtual DMResult WriteNextUloBlock(uint32_t handle, uint32_t offset, uint8_t* data, uint32_t length) = 0;
    virtual DMResult WriteNextBlockNoAck(uint32_t handle, uint32_t offset, uint8_t* data,
                                         uint32_t length) = 0;
    virtual DMResult ChecksumFile(uint32_t handle, uint32_t& checksum) = 0;
    virtual DMResult CloseFile(uint32_t handle) = 0;
    virtual DMResult CloseFileWithCRC(uint32_t handle, uint32_t crc) = 0;
    virtual DMResult CloseUloFile(uint32_t handle) = 0;
    virtual DMResult getDevicePowerState(const uint8_t& kind, uint16_t& value) = 0;
    virtual DMResult setDevicePowerState(const uint8_t& state) = 0;
    virtual DMResult getStackVersion(uint8_t& type, uint16_t& major, uint16_t& minor) = 0;
    virtual DMResult setSingleRemoteLock(const bool& value) = 0;
    virtual DMResult getOTADFUReady(bool& value) = 0;
    virtual DMResult getLinkQualityEnable(SerNumDevType part, bool& value) = 0;
    virtual DMResult setLinkQualityEnable(SerNumDevType part, bool value) = 0;
    virtual DMResult getLinkQualityPeriod(SerNumDevType part, uint16_t& value) = 0;
    virtual DMResult setLinkQualityPeriod(SerNumDevType part, uint16_t value) = 0;
    virtual DMResult setVibrateOnRing(bool value) = 0;
    virtual DMResult getVibrateOnRing(bool& value) = 0;
    virtual DMResult setVibrateOnCharge(bool value) = 0;
    virtual DMResult getVibrateOnCharge(bool& value) = 0;
    virtual DMResult setANCTimeout(AncTimeout value) = 0;
    virtual DMResult getANCTimeout(AncTimeout& value) = 0;
    virtual DMResult getAnswerIgnoreVoiceCommand(bool& value) = 0;
    virtual DMResult setAnswerIgnoreVoiceCommand(bool value) = 0;
    virtual DMResult getCallOnHold(bool& value) = 0;
    virtual DMResult setCallOnHold(bool value) = 0;
    virtual DMResult getAudioPersistenceMode(bool& value) = 0;
    virtual DMResult setAudioPersistenceMode(bool value) = 0;
    virtual DMResult getNotificationTonesMode(bool& value) = 0;
    virtual DMResult setNotificationTonesMode(bool value) = 0;
    virtual DMResult getDeskrestEnabled(bool& value) = 0;
    virtual DMResult setDeskrestEnabled(bool value) = 0;
    virtual DMResult setSetID(uint16_t first, uint16_t second, uint16_t third, uint16_t fourth) = 0;
    virtual DMResult getSetID(uint16_t& first, uint16_t& second, uint16_t& third, uint16_t& fourth) = 0;
    virtual DMResult setSetIDWriteMode(bool value) = 0;
    virtual DMResult getSetIDWriteMode(bool& value) = 0;
    virtual DMResult getConnectivityPromptMode(ConnectivityModeType& value) = 0;
    virtual DMResult setConnectivityPromptMode(ConnectivityModeType value) = 0;
    virtual DMResult getCallAnnouncementPromptMode(bool& value) = 0;
    virtual DMResult setCallAnnouncementPromptMode(bool value) = 0;
    virtual DMResult getVolumeChangePromptMode(VolumeChangeModeType& value) = 0;
    virtual DMResult setVolumeChangePromptMode(VolumeChangeModeType value) = 0;
    virtual DMResult getPowerChangePromptMode(PowerChangeModeType& value) = 0;
    virtual DMResult setPowerChangePromptMode(PowerChangeModeType value) = 0;
    virtual DMResult getCallOnHoldPromptMode(bool& value) = 0;
    virtual DMResult setCallOnHoldPromptMode(bool value) = 0;
    virtual DMResult getIndependentVolumeControlEnabled(bool& value) = 0;
    virtual DMResult setIndependentVolumeControlEnabled(bool value) = 0;
    virtual DMResult getBatteryInfoPrompt(bool& value) = 0;
    virtual DMResult setBatteryInfoPrompt(bool value) = 0;
    virtual DMResult getBTConnectionIndicationPrompt(BTConnIndicationType& value) = 0;
    virtual DMResult setBTConnectionIndicationPrompt(BTConnIndicationType value) = 0;
    virtual DMResult getSmartButtonBehavior(SmartButtonBehaviorType& value) = 0;
    virtual DMResult setSmartButtonBehavior(SmartButtonBehaviorType value) = 0;
    virtual DMResult getDaisyChainAudio(DaisyChainAudioType& value) = 0;
    virtual DMResult setDaisyChainAudio(DaisyChainAudioType value) = 0;
    virtual DMResult getMuteToneBehavior(MuteToneBehaviorType& value) = 0;
    virtual DMResult setMuteToneBehavior(MuteToneBehaviorType value) = 0;
    virtual DMResult getMuteToneNewOnOff(bool& value) = 0;
    virtual DMResult setMuteToneNewOnOff(bool value) = 0;
    virtual DMResult getSpkphMuteReminderMode(SpkphMuteReminderModeType& value) = 0;
    virtual DMResult setSpkphMuteReminderMode(SpkphMuteReminderModeType value) = 0;
    virtual DMResult getSpeakerTracking(bool& value) = 0;
    virtual DMResult setSpeakerTracking(bool value) = 0;
    virtual DMResult getSpeakerTrackingMode(SpeakerTrackingModeType& value) = 0;
    virtual DMResult setSpeakerTrackingMode(SpeakerTrackingModeType value) = 0;
    virtual DMResult getBTPermission(bool& value) = 0;
    virtual DMResult setBTPermission(bool value) = 0;
    virtual DMResult getBTPermissionMode(bool& value) = 0;
    virtual DMResult setBTPermissionMode(bool value) = 0;
    virtual DMResult getBTSecureConnection(bool& value) = 0;
    virtual DMResult setBTSecureConnection(bool value) = 0;
    virtual DMResult getClearTrustedDeviceList(bool& value) = 0;
    virtual DMResult setClearTrustedDeviceList(bool value) = 0;
    virtual DMResult getEqualizer(EqualizerType& value) = 0;
    virtual DMResult setEqualizer(EqualizerType value) = 0;
    virtual DMResult getTxAudioLevelMeter(bool& value) = 0;
    virtual DMResult setTxAudioLevelMeter(bool value) = 0;
    virtual DMResult getReconnectDistance(ReconnectDistance& value) = 0;
    virtual DMResult setReconnectDistance(ReconnectDistance value) = 0;
    virtual DMResult getRingtoneModeVoip(bool& value) = 0;
    virtual DMResult setRingtoneModeVoip(bool value) = 0;
    virtual DMResult getRingtoneModeMobile(bool& value) = 0;
    virtual DMResult setRingtoneModeMobile(bool value) = 0;
    virtual DMResult getStandbyDisconnectBluetooth(bool& value) = 0;
    virtual DMResult setStandbyDisconnectBluetooth(bool value) = 0;
    virtual DMResult getAutoReconnectDaisyChain(bool& value) = 0;
    virtual DMResult setAutoReconnectDaisyChain(bool value) = 0;
    virtual DMResult getAllCallAnnouncement(bool& value) = 0;
    virtual DMResult setAllCallAnnouncement(bool value) = 0;
};
