#pragma once

#include "Api/Devices/DeviceEnums.h"

#include <cstdint>

/// When a device reports its signal strength. Options and values are the device's.
struct SignalStrengthParams {
    uint8_t selector = 0;
    bool enable = false;
    bool option1 = false;
    bool option2 = false;
    bool option3 = false;
    bool option4 = false;
    bool option5 = false;
    uint8_t byteValue1 = 0;
    uint8_t byteValue2 = 0;
    uint16_t wordValue = 0;
};

enum SignalStrengthType : int32_t {
    SIGNAL_STRENGTH_TYPE_0 = 0,
    SIGNAL_STRENGTH_TYPE_1 = 1,
    SIGNAL_STRENGTH_TYPE_2 = 2,
};

/// Settings of headsets with voice prompts, sensors and reports. For threads and results see `IHostCommand`.
class IDeviceSettingsExt {
public:
    virtual DMResult getAcousticsReporting(AcousticsReportType kind, bool& on) const = 0;
    virtual DMResult setAcousticsReporting(AcousticsReportType kind, bool on) = 0;
    virtual DMResult getAALReportingThreshold(AALReportingThreshold& value) const = 0;
    virtual DMResult setAALReportingThreshold(AALReportingThreshold value) = 0;
    virtual DMResult getTWAReportingPeriod(uint32_t& value) const = 0;
    virtual DMResult setTWAReportingPeriod(uint32_t value) = 0;
    virtual DMResult getConversationDynamicsPeriod(uint16_t& value) const = 0;
    virtual DMResult setConversationDynamicsPeriod(uint16_t value) = 0;
    /// Takes the partition's index and may overwrite it.
    virtual DMResult getPartitionInfo(uint16_t& partition, uint16_t& languageId, uint16_t& version,
                                      uint16_t& fourth) const = 0;
    virtual DMResult removePartition(const uint16_t& partition) = 0;
    virtual DMResult setLanguage(uint16_t languageId) = 0;
    virtual DMResult getLanguage(uint16_t& languageId) const = 0;
    virtual DMResult getAnswerIgnoreVoiceCommand(bool& on) const = 0;
    virtual DMResult setAnswerIgnoreVoiceCommand(bool on) = 0;
    virtual DMResult getCallOnHold(bool& on) const = 0;
    virtual DMResult setCallOnHold(bool on) = 0;
    virtual DMResult getAudioPersistenceMode(bool& on) const = 0;
    virtual DMResult setAudioPersistenceMode(bool on) = 0;
    virtual DMResult getCallerNameAnnouncement(bool& on) const = 0;
    virtual DMResult setCallerNameAnnouncement(bool on) = 0;
    virtual DMResult getMuteOffVoicePrompt(bool& on) const = 0;
    virtual DMResult setMuteOffVoicePrompt(bool on) = 0;
    virtual DMResult getMutePromptInterval(uint16_t& seconds) const = 0;
    virtual DMResult setMutePromptInterval(uint16_t seconds) = 0;
    virtual DMResult getCallButtonLock(bool& on) const = 0;
    virtual DMResult setCallButtonLock(bool on) = 0;
    /// `count` is the room in `languages` on entry, and the number of codes written on return.
    virtual DMResult getSupportedLanguages(uint16_t* languages, uint32_t& count) const = 0;
    virtual DMResult setSignalStrengthEvents(SignalStrengthParams params) = 0;
    virtual DMResult getCurrentSignalStrengthEvents(uint8_t selector, uint8_t& answeredSelector,
                                                    uint8_t& strength, SignalStrengthType& type) const = 0;
    virtual DMResult setPairingMode(bool on) = 0;
    virtual DMResult getPairingMode(bool& on) const = 0;
    virtual DMResult getConnectionStatus(uint8_t* statusBytes, uint32_t& statusLength, uint8_t* portBytes,
                                         uint32_t& portLength, uint8_t& statusByte) const = 0;
    virtual DMResult getSignalStrengthConfiguration(uint8_t selector, SignalStrengthParams& params) const = 0;
    virtual DMResult getAudioStatus(uint8_t& first, uint8_t& second, uint8_t& third,
                                    uint8_t& fourth) const = 0;
    virtual DMResult getSCOTone(bool& on) const = 0;
    virtual DMResult setSCOTone(bool on) = 0;
    virtual DMResult setFindHeadsetLEDAlert(bool on) = 0;
    virtual DMResult getFindHeadsetLEDAlert(bool& on) const = 0;
    virtual DMResult setAudioTransmitGain(uint8_t gain) = 0;
    virtual DMResult setSpeakerVolume(bool flag, uint16_t volume) = 0;
    virtual DMResult getWearingSensorEnabled(bool& on) const = 0;
    virtual DMResult setWearingSensorEnabled(bool on) = 0;
    virtual DMResult setVRCallRejectAnswer(bool on) = 0;
    virtual DMResult getVRCallRejectAnswer(bool& on) const = 0;
    virtual DMResult getHeadsetConnectedState(bool& connected) const = 0;
    virtual DMResult getHTopSelector(HTopSelectorType& value) const = 0;
    virtual DMResult setHTopSelector(HTopSelectorType value) = 0;
    virtual DMResult setAutoMuteCall(bool on) = 0;
    virtual DMResult getAutoMuteCall(bool& on) const = 0;
    virtual DMResult setMuteAlert(MuteAlertValues value) = 0;
    virtual DMResult getMuteAlert(MuteAlertValues& value) const = 0;
    virtual DMResult getVoiceSilenceDetectionMode(VoiceSilenceDetectionMode& value) const = 0;
    virtual DMResult setOLIFeature(bool on) = 0;
    virtual DMResult getOLIFeature(bool& on) const = 0;
    virtual DMResult getExtendedRangeModeEnabled(bool& on) const = 0;
    virtual DMResult setExtendedRangeModeEnabled(bool on) = 0;
    virtual DMResult getLinkQualityEnable(SerNumDevType type, bool& on) const = 0;
    virtual DMResult setLinkQualityEnable(SerNumDevType type, bool on) = 0;
    virtual DMResult getLinkQualityPeriod(SerNumDevType type, uint16_t& period) const = 0;
    virtual DMResult setLinkQualityPeriod(SerNumDevType type, uint16_t period) = 0;
    virtual DMResult setVibrateOnRing(bool on) = 0;
    virtual DMResult getVibrateOnRing(bool& on) const = 0;
    virtual DMResult setVibrateOnCharge(bool on) = 0;
    virtual DMResult getVibrateOnCharge(bool& on) const = 0;
    virtual DMResult setANCTimeout(AncTimeout value) = 0;
    virtual DMResult getANCTimeout(AncTimeout& value) const = 0;
    virtual DMResult getRingtoneModeVoip(bool& on) const = 0;
    virtual DMResult setRingtoneModeVoip(bool on) = 0;
    virtual DMResult getRingtoneModeMobile(bool& on) const = 0;
    virtual DMResult setRingtoneModeMobile(bool on) = 0;

protected:
    virtual ~IDeviceSettingsExt() = default;
};
