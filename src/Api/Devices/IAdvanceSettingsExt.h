#pragma once

#include "Api/Devices/DeviceEnums.h"

#include <cstdint>

/// Settings that mostly second-generation devices have. For threads and results see `IHostCommand`.
class IAdvanceSettingsExt {
public:
    virtual DMResult getMuteTone(MuteTone& value) const = 0;
    virtual DMResult setMuteTone(MuteTone value) = 0;
    virtual DMResult getVolumeTone(VolumeTone& value) const = 0;
    virtual DMResult setVolumeTone(VolumeTone value) = 0;
    virtual DMResult getMuteReminder(MuteReminder& value) const = 0;
    virtual DMResult setMuteReminder(MuteReminder value) = 0;
    virtual DMResult getVoiceMuteReminder(VoiceMuteReminder& value) const = 0;
    virtual DMResult setVoiceMuteReminder(VoiceMuteReminder value) = 0;
    virtual DMResult getMuteReminderInterval(uint16_t& value) const = 0;
    virtual DMResult setMuteReminderInterval(uint16_t value) = 0;
    virtual DMResult getMuteToneType(MuteTone& value) const = 0;
    virtual DMResult setMuteToneType(MuteTone value) = 0;
    virtual DMResult getMultiBandExpander(MBEX& value) const = 0;
    virtual DMResult setMultiBandExpander(MBEX value) = 0;
    virtual DMResult getDECTDensity(DECTDensity& value) const = 0;
    virtual DMResult setDECTDensity(DECTDensity value) = 0;
    virtual DMResult getActiveCallAudioOnDoff(ActiveCallAudio& value) const = 0;
    virtual DMResult setActiveCallAudioOnDoff(ActiveCallAudio value) = 0;
    virtual DMResult getSidetoneVolume(SidetoneVolume& value) const = 0;
    virtual DMResult setSidetoneVolume(SidetoneVolume value) = 0;
    virtual DMResult getNotificationTonesMode(bool& on) const = 0;
    virtual DMResult setNotificationTonesMode(bool on) = 0;
    virtual DMResult getNoiseBlock(bool& on) const = 0;
    virtual DMResult setNoiseBlock(bool on) = 0;
    virtual DMResult setVOIPRxToPSTNMix(bool on) = 0;
    virtual DMResult getVOIPRxToPSTNMix(bool& on) const = 0;
    virtual DMResult setVOIPSoftMute(bool on) = 0;
    virtual DMResult getVOIPSoftMute(bool& on) const = 0;
    virtual DMResult setVOIPAudioToPSTNMix(bool on) = 0;
    virtual DMResult getVOIPAudioToPSTNMix(bool& on) const = 0;
    virtual DMResult getConnectivityPromptMode(ConnectivityModeType& value) const = 0;
    virtual DMResult setConnectivityPromptMode(ConnectivityModeType value) = 0;
    virtual DMResult getCallAnnouncementPromptMode(bool& on) const = 0;
    virtual DMResult setCallAnnouncementPromptMode(bool on) = 0;
    virtual DMResult getVolumeChangePromptMode(VolumeChangeModeType& value) const = 0;
    virtual DMResult setVolumeChangePromptMode(VolumeChangeModeType value) = 0;
    virtual DMResult getPowerChangePromptMode(PowerChangeModeType& value) const = 0;
    virtual DMResult setPowerChangePromptMode(PowerChangeModeType value) = 0;
    virtual DMResult getCallOnHoldPromptMode(bool& on) const = 0;
    virtual DMResult setCallOnHoldPromptMode(bool on) = 0;
    virtual DMResult getIndependentVolumeControlEnabled(bool& on) const = 0;
    virtual DMResult setIndependentVolumeControlEnabled(bool on) = 0;
    virtual DMResult getBatteryInfoPrompt(bool& on) const = 0;
    virtual DMResult setBatteryInfoPrompt(bool on) = 0;
    virtual DMResult getBTConnectionIndicationPrompt(BTConnIndicationType& value) const = 0;
    virtual DMResult setBTConnectionIndicationPrompt(BTConnIndicationType value) = 0;
    virtual DMResult getSmartButtonBehavior(SmartButtonBehaviorType& value) const = 0;
    virtual DMResult setSmartButtonBehavior(SmartButtonBehaviorType value) = 0;
    virtual DMResult getDaisyChainAudio(DaisyChainAudioType& value) const = 0;
    virtual DMResult setDaisyChainAudio(DaisyChainAudioType value) = 0;
    virtual DMResult getMuteToneBehavior(MuteToneBehaviorType& value) const = 0;
    virtual DMResult setMuteToneBehavior(MuteToneBehaviorType value) = 0;
    virtual DMResult getMuteToneNewOnOff(bool& on) const = 0;
    virtual DMResult setMuteToneNewOnOff(bool on) = 0;
    virtual DMResult getSpkphMuteReminderMode(SpkphMuteReminderModeType& value) const = 0;
    virtual DMResult setSpkphMuteReminderMode(SpkphMuteReminderModeType value) = 0;
    virtual DMResult getSpeakerTracking(bool& on) const = 0;
    virtual DMResult setSpeakerTracking(bool on) = 0;
    virtual DMResult getSpeakerTrackingMode(SpeakerTrackingModeType& value) const = 0;
    virtual DMResult setSpeakerTrackingMode(SpeakerTrackingModeType value) = 0;
    virtual DMResult getBTPermission(bool& on) const = 0;
    virtual DMResult setBTPermission(bool on) = 0;
    virtual DMResult getBTPermissionMode(bool& on) const = 0;
    virtual DMResult setBTPermissionMode(bool on) = 0;
    virtual DMResult getBTSecureConnection(bool& on) const = 0;
    virtual DMResult setBTSecureConnection(bool on) = 0;
    virtual DMResult getClearTrustedDeviceList(bool& on) const = 0;
    virtual DMResult setClearTrustedDeviceList(bool on) = 0;
    virtual DMResult getEqualizer(EqualizerType& value) const = 0;
    virtual DMResult setEqualizer(EqualizerType value) = 0;
    virtual DMResult getTxAudioLevelMeter(bool& on) const = 0;
    virtual DMResult setTxAudioLevelMeter(bool on) = 0;
    virtual DMResult getBaseRingerVolume(RingerVolume& value) const = 0;
    virtual DMResult setBaseRingerVolume(RingerVolume value) = 0;
    virtual DMResult getReconnectDistance(ReconnectDistance& value) const = 0;
    virtual DMResult setReconnectDistance(ReconnectDistance value) = 0;
    virtual DMResult getStandbyDisconnectBluetooth(bool& on) const = 0;
    virtual DMResult setStandbyDisconnectBluetooth(bool on) = 0;
    virtual DMResult getAutoReconnectDaisyChain(bool& on) const = 0;
    virtual DMResult setAutoReconnectDaisyChain(bool on) = 0;
    virtual DMResult getAllCallAnnouncement(bool& on) const = 0;
    virtual DMResult setAllCallAnnouncement(bool on) = 0;

protected:
    virtual ~IAdvanceSettingsExt() = default;
};
