#pragma once

#include "Api/Devices/DeviceEnums.h"
#include "Api/Devices/IDeviceSettingsExt.h"

#include <cstdint>
#include <vector>

/// An event that a device is to simulate. Only its firmware interprets the fields.
struct IndirectEventSimulationParams {
    static constexpr uint16_t kMaxValues = 100;

    uint32_t prefix1 = 0;
    uint32_t prefix2 = 0;
    uint32_t prefix3 = 0;
    uint8_t prefix4 = 0;
    uint8_t prefix5 = 0;
    uint16_t wideValues[kMaxValues] = {};
    uint16_t wideCount = 0;
    uint16_t narrowValues[kMaxValues] = {}; ///< only the low byte of each is sent
    uint16_t narrowCount = 0;
    uint32_t suffix = 0;
};

/// The operations that only WQ devices have. For threads and results see `IWQSettings`.
///
/// A `length` or `count` that is passed by reference is the room in the buffer on entry, and the number of
/// entries written on return. An answer that does not fit gives DM_RESULT_BUFFER_TOO_SMALL and writes
/// nothing.
class IWQCommands {
public:
    /// Takes the partition's index and overwrites it with the one that the device answers.
    virtual DMResult getPartitionInfo(uint16_t& partition, uint16_t& languageId, uint16_t& version,
                                      uint16_t& fourth) const = 0;
    virtual DMResult removePartition(const uint16_t& partition) = 0;
    virtual DMResult setTargetPartition(const uint16_t& partition) = 0;
    virtual DMResult setDevicePowerState(const uint8_t& state) = 0;
    virtual DMResult getDevicePowerState(const uint8_t& selector, uint16_t& state) const = 0;
    virtual DMResult getOTADFUReady(bool& on) const = 0;
    virtual DMResult getTargetPartition(uint16_t& partition) const = 0;
    virtual DMResult mountPartition(const uint16_t& first, const uint16_t& second, const uint16_t& third) = 0;
    virtual DMResult setLanguage(uint16_t value) = 0;
    virtual DMResult getLanguage(uint16_t& value) const = 0;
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
    virtual DMResult getMutePromptInterval(uint16_t& value) const = 0;
    virtual DMResult setMutePromptInterval(uint16_t value) = 0;
    virtual DMResult getCallButtonLock(bool& on) const = 0;
    virtual DMResult setCallButtonLock(bool on) = 0;
    /// Returns DM_RESULT_ILLEGAL_ARGUMENT when the answer does not fit.
    virtual DMResult getSupportedLanguages(uint16_t* languages, uint32_t& count) const = 0;
    virtual DMResult getCallStatus(uint8_t& value) const = 0;
    virtual DMResult setSignalStrengthEvents(SignalStrengthParams params) = 0;
    virtual DMResult getCurrentSignalStrengthEvents(uint8_t selector, uint8_t& answeredSelector,
                                                    uint8_t& strength, SignalStrengthType& type) const = 0;
    virtual DMResult setPairingMode(bool on) = 0;
    virtual DMResult getPairingMode(bool& on) const = 0;
    virtual DMResult clearTombstone() = 0;
    virtual DMResult callAnswer() = 0;
    virtual DMResult callEnd() = 0;
    virtual DMResult setTestInterface(bool on) = 0;
    /// Returns DM_RESULT_ILLEGAL_ARGUMENT when a count exceeds `kMaxValues`.
    virtual DMResult setIndirectEventSimulation(uint16_t event,
                                                const IndirectEventSimulationParams& params) = 0;
    virtual DMResult getUSBPID(uint16_t& value) const = 0;
    virtual DMResult getQuellGUID(uint8_t* buffer, int32_t& length) const = 0;
    virtual DMResult setQuellGUID(const uint8_t* data, int32_t length) = 0;
    virtual DMResult getHeadsetQuellGUID(uint8_t* buffer, int32_t& length) const = 0;
    virtual DMResult setHeadsetQuellGUID(const uint8_t* data, int32_t length) = 0;
    virtual DMResult getManufacturer(wchar_t* name, int length) const = 0;
    virtual DMResult getTombstone(std::vector<uint8_t>& bytes) const = 0;
    /// `portBytes` lists the ports that have a device behind them. When either list does not fit, it returns
    /// DM_RESULT_FAIL, copies neither and leaves the sizes that are needed in the two lengths.
    virtual DMResult getConnectionStatus(uint8_t* statusBytes, uint32_t& statusLength, uint8_t* portBytes,
                                         uint32_t& portLength, uint8_t& statusByte) const = 0;
    virtual DMResult getSignalStrengthConfiguration(uint8_t selector, SignalStrengthParams& params) const = 0;
    virtual DMResult getAudioStatus(uint8_t& first, uint8_t& second, uint8_t& third,
                                    uint8_t& fourth) const = 0;
    virtual DMResult getLedStatus(std::vector<uint16_t>& values) const = 0;
    virtual DMResult getSCOTone(bool& on) const = 0;
    virtual DMResult setSCOTone(bool on) = 0;
    virtual DMResult setFindHeadsetLEDAlert(bool on) = 0;
    virtual DMResult getFindHeadsetLEDAlert(bool& on) const = 0;
    virtual DMResult setAudioTransmitGain(uint8_t gain) = 0;
    virtual DMResult setSpeakerVolume(bool flag, uint16_t volume) = 0;
    virtual DMResult isVOIPSupported(bool& supported) const = 0;
    virtual DMResult isPSTNSupported(bool& supported) const = 0;
    virtual DMResult isMobileSupported(bool& supported) const = 0;
    virtual DMResult getWearingSensorEnabled(bool& on) const = 0;
    virtual DMResult setWearingSensorEnabled(bool on) = 0;
    virtual DMResult setVRCallRejectAnswer(bool on) = 0;
    virtual DMResult getVRCallRejectAnswer(bool& on) const = 0;
    virtual DMResult getFirstDateUsed(uint16_t& first, uint16_t& second, uint32_t& third) const = 0;
    virtual DMResult setFirstDateUsed(uint16_t first, uint16_t second, uint32_t third) = 0;
    virtual DMResult getLastDateUsed(uint16_t& first, uint16_t& second, uint32_t& third) const = 0;
    virtual DMResult setLastDateUsed(uint16_t first, uint16_t second, uint32_t third) = 0;
    virtual DMResult getLastDateConnected(uint16_t& first, uint16_t& second, uint32_t& third) const = 0;
    virtual DMResult setLastDateConnected(uint16_t first, uint16_t second, uint32_t third) = 0;
    virtual DMResult getUserDefinedStorage(uint8_t* buffer, int32_t& length) const = 0;
    virtual DMResult setUserDefinedStorage(const uint8_t* data, int32_t length) = 0;
    virtual DMResult getAALAcousticIncidentReportingEnable(bool& on) const = 0;
    virtual DMResult setAALAcousticIncidentReportingEnable(bool on) = 0;
    virtual DMResult getAALAcousticIncidentReportingThresholds(int16_t& gain, uint16_t& duration) const = 0;
    virtual DMResult setAALAcousticIncidentReportingThresholds(int16_t gain, uint16_t duration) = 0;
    virtual DMResult getAALTWAReportingEnable(bool& on) const = 0;
    virtual DMResult setAALTWAReportingEnable(bool on) = 0;
    virtual DMResult getAALTWAReportingTimePeriod(uint32_t& value) const = 0;
    virtual DMResult setAALTWAReportingTimePeriod(uint32_t value) = 0;
    virtual DMResult getConversationDynamicsReportingEnable(bool& on) const = 0;
    virtual DMResult setConversationDynamicsReportingEnable(bool on) = 0;
    virtual DMResult getConversationDynamicsReportingTimePeriod(uint16_t& value) const = 0;
    virtual DMResult setConversationDynamicsReportingTimePeriod(uint16_t value) = 0;
    /// `getFeatureLockMask` lists the ids that can be locked, and `getFeatureLock` those that are locked.
    virtual DMResult getFeatureLockMask(uint16_t* ids, int& count) const = 0;
    virtual DMResult setFeatureLock(const uint16_t* ids, int count) = 0;
    virtual DMResult getFeatureLock(uint16_t* ids, int& count) const = 0;
    virtual DMResult getTattooSerialNumber(uint8_t* buffer, int32_t& length) const = 0;
    virtual DMResult setTattooSerialNumber(const uint8_t* data, int32_t length) = 0;
    virtual DMResult getTattooBuildCode(uint8_t* buffer, int32_t& length) const = 0;
    virtual DMResult setTattooBuildCode(const uint8_t* data, int32_t length) = 0;
    virtual DMResult getHeadsetConnectedState(bool& connected) const = 0;
    virtual DMResult getHTopSelector(HTopSelectorType& value) const = 0;
    virtual DMResult setHTopSelector(HTopSelectorType value) = 0;
    virtual DMResult setAutoMuteCall(bool on) = 0;
    virtual DMResult getAutoMuteCall(bool& on) const = 0;
    virtual DMResult setMuteAlert(MuteAlertMode mode, MuteAlertParameter parameter) = 0;
    virtual DMResult getMuteAlert(MuteAlertMode& mode, MuteAlertParameter& parameter) const = 0;
    virtual DMResult getVoiceSilenceDetectionMode(VoiceSilenceDetectionMode& value) const = 0;
    /// See `IDSPTuningCommand`.
    virtual DMResult setDspTuningCommand(const uint8_t* request, uint32_t requestLength, uint8_t* answer,
                                         uint32_t& answerLength, uint32_t timeoutMs) = 0;
    virtual DMResult setVolumeTone(VolumeTone value) = 0;
    virtual DMResult getVolumeTone(VolumeTone& value) const = 0;
    virtual DMResult getMuteToneType(MuteTone& value) const = 0;
    virtual DMResult setMuteToneType(MuteTone value) = 0;
    /// Each step of a file transfer waits up to 60 seconds for the device.
    virtual DMResult OpenFileForRead(char* name, uint32_t first, uint32_t second, uint32_t& handle) = 0;
    virtual DMResult OpenFileForWrite(char* name, uint32_t first, uint32_t second, uint32_t& handle) = 0;
    virtual DMResult CloseFile(uint32_t handle) = 0;
    virtual DMResult CloseFileWithCRC(uint32_t handle, uint32_t crc) = 0;
    virtual DMResult setInterfaceMixing(LineType first, LineType second, bool on) = 0;
    virtual DMResult MoveRenameFile(char* from, char* to) = 0;
    /// The block that the device answers with is not handed back.
    virtual DMResult ReadNextBlock(uint32_t handle) = 0;
    virtual DMResult WriteNextBlock(uint32_t handle, uint32_t offset, uint8_t* data, uint32_t length) = 0;
    virtual DMResult ChecksumFile(uint32_t handle, uint32_t& checksum) = 0;
    virtual DMResult ResetFileSystem() = 0;
    /// Returns as soon as the block is sent.
    virtual DMResult WriteNextBlockNoAck(uint32_t handle, uint32_t offset, uint8_t* data,
                                         uint32_t length) = 0;
    virtual DMResult GetMaxBlockSize(uint32_t& size) = 0;
    virtual DMResult getStackVersion(uint8_t& type, uint16_t& major, uint16_t& minor) const = 0;
    virtual DMResult setSingleRemoteLock(const bool& on) = 0;
    virtual DMResult setHeadsetProductId(const uint32_t& id) = 0;
    virtual DMResult getHeadsetProductId(int32_t& id) const = 0;
    virtual DMResult setHeadsetQuellSerialNumber(const uint8_t* data, const uint32_t& length) = 0;
    virtual DMResult getHeadsetQuellSerialNumber(uint8_t* buffer, int32_t& length) const = 0;
    virtual DMResult setHeadsetTattooSerialNumber(const uint8_t* data, const uint32_t& length) = 0;
    virtual DMResult getHeadsetTattooSerialNumber(uint8_t* buffer, int32_t& length) const = 0;
    virtual DMResult setHeadsetTattooBuildCode(const uint8_t* data, const int32_t& length) = 0;
    virtual DMResult getHeadsetTattooBuildCode(uint8_t* buffer, int32_t& length) const = 0;
    virtual DMResult setSetID(uint16_t first, uint16_t second, uint16_t third, uint16_t fourth) = 0;
    virtual DMResult getSetID(uint16_t& first, uint16_t& second, uint16_t& third, uint16_t& fourth) const = 0;
    virtual DMResult setSetIDWriteMode(bool on) = 0;
    virtual DMResult getSetIDWriteMode(bool& on) const = 0;
    virtual DMResult setBootloaderVersion(uint16_t major, uint16_t minor) = 0;
    virtual DMResult getBootloaderVersion(uint16_t& major, uint16_t& minor) const = 0;
    virtual DMResult getLanguageVersion(uint16_t& language, uint16_t& version) const = 0;
    /// Takes the component's number and overwrites it with the one that the device answers.
    virtual DMResult getComponentVersion(uint8_t& component, uint16_t& version, uint16_t& second) const = 0;
    /// The fixed part is the base, and the portable part the headset.
    virtual DMResult setFixedPartLinkQualityEnable(bool on) = 0;
    virtual DMResult getFixedPartLinkQualityEnable(bool& on) const = 0;
    virtual DMResult setPortablePartLinkQualityEnable(bool on) = 0;
    virtual DMResult getPortablePartLinkQualityEnable(bool& on) const = 0;
    virtual DMResult setFixedPartLinkQualityPeriod(uint16_t value) = 0;
    virtual DMResult getFixedPartLinkQualityPeriod(uint16_t& value) const = 0;
    virtual DMResult setPortablePartLinkQualityPeriod(uint16_t value) = 0;
    virtual DMResult getPortablePartLinkQualityPeriod(uint16_t& value) const = 0;

protected:
    virtual ~IWQCommands() = default;
};
