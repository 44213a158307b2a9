#pragma once

#include "Api/Devices/IDeviceSettingsExt.h"

/// The settings of `IDeviceSettingsExt` that Selvane headsets do not have: the device is not asked, and
/// values that a caller hands in stay as they are.
class UnsupportedDeviceSettings : public IDeviceSettingsExt {
public:
    DMResult getAcousticsReporting(AcousticsReportType, bool&) const override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult setAcousticsReporting(AcousticsReportType, bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getAALReportingThreshold(AALReportingThreshold&) const override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult setAALReportingThreshold(AALReportingThreshold) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getTWAReportingPeriod(uint32_t&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setTWAReportingPeriod(uint32_t) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getConversationDynamicsPeriod(uint16_t&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setConversationDynamicsPeriod(uint16_t) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getPartitionInfo(uint16_t&, uint16_t&, uint16_t&, uint16_t&) const override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult removePartition(const uint16_t&) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setLanguage(uint16_t) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getAnswerIgnoreVoiceCommand(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setAnswerIgnoreVoiceCommand(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getCallOnHold(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setCallOnHold(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getAudioPersistenceMode(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setAudioPersistenceMode(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getCallerNameAnnouncement(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setCallerNameAnnouncement(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getCallButtonLock(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setCallButtonLock(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getSupportedLanguages(uint16_t*, uint32_t&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setSignalStrengthEvents(SignalStrengthParams) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getCurrentSignalStrengthEvents(uint8_t, uint8_t&, uint8_t&, SignalStrengthType&) const override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult setPairingMode(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getPairingMode(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getConnectionStatus(uint8_t*, uint32_t&, uint8_t*, uint32_t&, uint8_t&) const override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult getSignalStrengthConfiguration(uint8_t, SignalStrengthParams&) const override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult getAudioStatus(uint8_t&, uint8_t&, uint8_t&, uint8_t&) const override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult setFindHeadsetLEDAlert(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getFindHeadsetLEDAlert(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setAudioTransmitGain(uint8_t) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setSpeakerVolume(bool, uint16_t) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setVRCallRejectAnswer(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getVRCallRejectAnswer(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getHeadsetConnectedState(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getHTopSelector(HTopSelectorType&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setHTopSelector(HTopSelectorType) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setAutoMuteCall(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getAutoMuteCall(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setMuteAlert(MuteAlertValues) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getMuteAlert(MuteAlertValues&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getVoiceSilenceDetectionMode(VoiceSilenceDetectionMode&) const override {
        return DM_RESULT_NOT_SUPPORTED;
    }
    DMResult setOLIFeature(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getOLIFeature(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getExtendedRangeModeEnabled(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setExtendedRangeModeEnabled(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getLinkQualityEnable(SerNumDevType, bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setLinkQualityEnable(SerNumDevType, bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getLinkQualityPeriod(SerNumDevType, uint16_t&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setLinkQualityPeriod(SerNumDevType, uint16_t) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setVibrateOnRing(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getVibrateOnRing(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setVibrateOnCharge(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getVibrateOnCharge(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setANCTimeout(AncTimeout) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getANCTimeout(AncTimeout&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getRingtoneModeVoip(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setRingtoneModeVoip(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getRingtoneModeMobile(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setRingtoneModeMobile(bool) override { return DM_RESULT_NOT_SUPPORTED; }
};
