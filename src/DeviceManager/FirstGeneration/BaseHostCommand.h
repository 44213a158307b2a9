#pragma once

#include "Api/Devices/IAdvanceSettings.h"
#include "Api/Devices/IDefaultSettings.h"
#include "Api/Devices/IDeviceSettings.h"
#include "Api/Devices/IDeviceUsage.h"
#include "Api/Devices/IDisplayDeviceCommand.h"
#include "Api/Devices/IExtendedVersion.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/IHostCommandInternal.h"
#include "Api/Devices/IMOCCommand.h"
#include "Api/Devices/IMOCCommandExt.h"
#include "Api/Devices/IPeripheralDevice.h"
#include "Api/Devices/IVOIPCall.h"
#include "Api/Devices/ReportCaps.h"
#include "Base/Trace.h"
#include "DeviceManager/Common/DeviceMute.h"
#include "DeviceManager/Common/FeatureUsages.h"
#include "DeviceManager/Common/HostCommandQuery.h"
#include "DeviceManager/Common/OutputReports.h"
#include "DeviceManager/FirstGeneration/UnsupportedAdvanceSettings.h"
#include "Portico/Clock.h"

#include <array>
#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

class IDevice;
class IDeviceAttributes;
struct PackedSetting;

/// The host command of a first-generation device: every command, setting and state is a vendor usage of page
/// 0xFFA0, written into an output report or a feature report or read from a feature or input report.
///
/// A family host command derives from it and overrides what its devices do differently. It builds its
/// operations from the usage operations below; `registerCommand` must have signed on before an output usage
/// can be written again after a sign-off.
///
/// All operations may be called from any thread and wait for the device. The device owns the object; device
/// and attributes outlive it.
class BaseHostCommand : public IHostCommandDisposable,
                        public IExtendedVersion,
                        public IHostCommandExt,
                        public IDeviceSettings,
                        public IAdvanceSettings,
                        public IVOIPCall,
                        public IHostCommandInternal,
                        public IMOCCommand,
                        public IMOCCommandExt,
                        public IPeripheralDevice,
                        public IDefaultSettings,
                        public UnsupportedAdvanceSettings {
public:
    explicit BaseHostCommand(IDevice* device);
    BaseHostCommand(const BaseHostCommand&) = delete;
    BaseHostCommand& operator=(const BaseHostCommand&) = delete;

    void Release() override { delete this; }

    // IHostCommand
    IHostCommandQuery* getQuery() override { return &m_query; }
    DMResult setRing(bool on) override;
    DMResult getAudioState(AudioState& state) const override;
    DMResult setAudioState(AudioState state) override;
    DMResult getMute(bool& muted) const override;
    DMResult registerCommand(RegistrationType type) override;
    DMResult getVersion(VersionType type, wchar_t* text, uint32_t length) const override;
    bool isSupported(FeatureType feature) const override;

    // IExtendedVersion
    int32_t getProductId() const override { return m_productId; }
    int32_t getVersionNumber() const override { return m_versionNumber; }

    // IHostCommandExt
    DMResult getBatteryLevel(BatteryLevel& level) const override;
    DMResult getHeadsetsInConference(uint32_t& count) const override;
    DMResult setHeadsetMute(bool mute) override;
    DMResult getHeadsetType(HeadsetType& type) const override;
    DMResult sendVersionRequest() override;
    DMResult setActiveLink(LineType line, bool active) override;
    DMResult isLineActive(LineType line, bool& active) const override;
    DMResult isLineConnected(LineType line, bool& connected) const override;
    DMResult hold(LineType line, bool on) override;
    DMResult getHoldState(LineType line, bool& held) const override;
    DMResult getAudioLinkState(AudioLinkState& state) const override;
    DMResult isHeadsetDocked(bool& docked) const override;
    DMResult getHeadsetProductName(wchar_t* name, int length) const override;
    DMResult getAudioLocation(AudioLocation& location) const override;
    DMResult getBatteryInfo(BTBatteryStatus* status, int* talkTime,
                            BTChargingStatus* charging) const override;
    DMResult getBatteryInfo(BTBatteryStatus* status, int* talkTime, BTChargingStatus* charging,
                            BatteryLevel* level) const override;
    DMResult getBatteryInfo(BTBatteryStatus* status, int* talkTime, BTChargingStatus* charging,
                            BatteryLevel* level, int* levelIndex, int* levelCount) const override;
    DMResult sendSerialNumberReq(SerNumDevType type) override;
    /// `length` must be 16.
    DMResult getSerialNumber(SerNumDevType type, uint8_t* buffer, int32_t length) const override;
    bool isConstant(uint16_t usage) const override;
    DMResult getProximity() override;
    DMResult enableProximity(bool on) override;
    DMResult getHeadsetState(HeadsetState& state) const override;
    DMResult HeadsetPairing(bool on) override;
    DMResult getAudioStreaming(bool& on) const override;
    DMResult setInterfaceMixing(LineType first, LineType second, bool on) override;

    // IDeviceSettings
    DMResult getVOIPRing(eDeviceRingTone& value) const override;
    DMResult setVOIPRing(eDeviceRingTone value) override;
    DMResult getVOIPBandwidth(AudioBandwidth& value) const override;
    DMResult setVOIPBandwidth(AudioBandwidth value) override;
    DMResult getVOIPRingVolume(VolumeLevel& value) const override;
    DMResult setVOIPRingVolume(VolumeLevel value) override;
    DMResult getVOIPToneControl(ToneLevel& value) const override;
    DMResult setVOIPToneControl(ToneLevel value) override;
    DMResult getPSTNRing(eDeviceRingTone& value) const override;
    DMResult setPSTNRing(eDeviceRingTone value) override;
    DMResult getPSTNBandwidth(AudioBandwidth& value) const override;
    DMResult setPSTNBandwidth(AudioBandwidth value) override;
    DMResult getPSTNRingVolume(VolumeLevel& value) const override;
    DMResult setPSTNRingVolume(VolumeLevel value) override;
    DMResult getPSTNToneControl(ToneLevel& value) const override;
    DMResult setPSTNToneControl(ToneLevel value) override;
    DMResult getMobileRing(eDeviceRingTone& value) const override;
    DMResult setMobileRing(eDeviceRingTone value) override;
    DMResult getMobileBandwidth(AudioBandwidth& value) const override;
    DMResult setMobileBandwidth(AudioBandwidth value) override;
    DMResult getMobileRingVolume(VolumeLevel& value) const override;
    DMResult setMobileRingVolume(VolumeLevel value) override;
    DMResult getMuteTone(eDeviceRingTone& value) const override;
    DMResult setMuteTone(eDeviceRingTone value) override;
    DMResult getToneVolume(VolumeLevel& value) const override;
    DMResult setToneVolume(VolumeLevel value) override;
    DMResult getMuteToneVolume(VolumeLevel& value) const override;
    DMResult setMuteToneVolume(VolumeLevel value) override;
    DMResult getActiveCallRing(ActiveCallRing& value) const override;
    DMResult setActiveCallRing(ActiveCallRing value) override;
    DMResult getAntiStartleEnabled(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setAntiStartleEnabled(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getAudioLimit(AudioLimit& value) const override;
    DMResult setAudioLimit(AudioLimit value) override;
    DMResult getG616Enabled(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setG616Enabled(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getOTAEnabled(bool& on) const override;
    DMResult setOTAEnabled(bool on) override;
    DMResult getDeskrestEnabled(bool& on) const override;
    DMResult setDeskrestEnabled(bool on) override;
    DMResult getPowerMode(PowerLevel& value) const override;
    DMResult setPowerMode(PowerLevel value) override;
    DMResult getData(CustomData kind) override;
    DMResult setData(CustomData kind, const uint8_t* data, int32_t length) override;
    DMResult isPasswordProtected(bool& on) const override;
    DMResult getDECTMode(bool& on) const override;
    DMResult getTWAPeriod(TWAPeriod& value) const override;
    DMResult setTWAPeriod(TWAPeriod value) override;
    DMResult getPhoneLine(LineType& value) const override;
    DMResult setPhoneLine(LineType value) override;
    DMResult getBTInterfaceEnabled(bool& on) const override;
    DMResult setBTInterfaceEnabled(bool on) override;
    DMResult getBTAutoConnectEnabled(bool& on) const override;
    DMResult setBTAutoConnectEnabled(bool on) override;
    DMResult restoreDefaultSettings() override;
    bool canRestoreDefaults() override;
    DMResult getACLPollingEnabled(bool& on) const override;
    DMResult setACLPollingEnabled(bool on) override;
    DMResult getBTVoiceCommandEnabled(bool& on) const override;
    DMResult setBTVoiceCommandEnabled(bool on) override;
    DMResult clearDeviceList() override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getVolumeControlOrientation(VolumeControlOrientation& value) const override;
    DMResult setVolumeControlOrientation(VolumeControlOrientation value) override;
    DMResult getA2DPEnabled(bool& on) const override;
    DMResult setA2DPEnabled(bool on) override;

    // IAdvanceSettings
    DMResult getDialTone(bool& on) const override;
    DMResult setDialTone(bool on) override;
    DMResult getAudioSensing(bool& on) const override;
    DMResult setAudioSensing(bool on) override;
    DMResult getDialToneActive(bool& on) const override;
    DMResult getAnswerOnDon(bool& on) const override;
    DMResult setAnswerOnDon(bool on) override;
    DMResult getAutoTransfer(SensorControl& value) const override;
    DMResult setAutoTransfer(SensorControl value) override;
    DMResult getAutoDisconnect(SensorControl& value) const override;
    DMResult setAutoDisconnect(SensorControl value) override;
    DMResult getAutoReject(SensorControl& value) const override;
    DMResult setAutoReject(SensorControl value) override;
    DMResult getLockHookswitch(SensorControl& value) const override;
    DMResult setLockHookswitch(SensorControl value) override;
    DMResult getAutoPause(SensorControl& value) const override;
    DMResult setAutoPause(SensorControl value) override;
    DMResult getVoicePrompt(SensorControl& value) const override;
    DMResult setVoicePrompt(SensorControl value) override;

    // IVOIPCall
    DMResult setVOIPCallActive(bool active) override;

    // IHostCommandInternal
    bool isExclusive() const override { return (m_registration & REGISTRATION_CALLMANAGER) != 0; }
    bool checkCallActive() const override;
    bool getMuteState() const override { return m_mute->known().value_or(false); }
    void setMuteState(bool muted) override { m_mute->reported(muted); }
    DMResult getBaseVersion(wchar_t* text, uint32_t& length) const override;
    void setBaseVersion(const wchar_t* text) override;
    DMResult getRemoteVersion(wchar_t* text, uint32_t& length) const override;
    void setRemoteVersion(const wchar_t* text) override;
    DMResult getPICVersion(wchar_t* text, uint32_t& length) const override;
    void setPICVersion(const wchar_t* text) override;
    DMResult getBTFWVersion(wchar_t* text, uint32_t& length) const override;
    void setBTFWVersion(const wchar_t* text) override;
    void setTuningFileVersion(const wchar_t*) override {}
    void setHeadsetID(HeadsetType type) override;
    uint32_t getFeatureSupported() const override;
    void setFeatureSupported(uint32_t bits) override;
    void setCallerId(const wchar_t* text) override;
    void setProductId(int32_t id) override { m_productId = id; }
    void setVersionNumber(int32_t version) override { m_versionNumber = version; }
    DMResult retrieveDialedKey(uint32_t& key) override;

    // IMOCCommand
    DMResult Hook(bool offHook) override;
    DMResult Flash() override;
    DMResult SetHeadsetMute(bool mute) override;
    bool getMOCHook() const override;
    DMResult setMOCHook(bool on) override;
    bool getMOCMute() const override;
    DMResult setMOCMute(bool on) override;
    bool getMOCRing() const override;
    DMResult setMOCRing(bool on) override;
    bool getMOCSpeaker() const override;
    DMResult setMOCSpeaker(bool on) override;
    bool getMOCOnLine() const override;
    DMResult setMOCOnLine(bool on) override;
    bool getMOCHookDropped() const override { return false; }
    DMResult setMOCHookDropped(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    bool getMOCHookPending() const override { return false; }
    DMResult setMOCHookPending(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult ForceHook(bool offHook) override;
    DMResult SendDTMFKey(int key) override;
    DMResult Reject() override;
    DMResult CallRedial() override;

    // IMOCCommandExt
    bool isLyncRunning() const override;
    bool getMOCHold() const override;
    DMResult setMOCHold(bool on) override;
    bool getISONull() const override;
    bool getISOData() const override;
    bool getISORumble() const override;

    // IPeripheralDevice
    bool isPeripheralDevice() const override;
    DMResult getHostDeviceProductId(uint32_t&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getHostDeviceVersion(VersionType, uint32_t&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setHostDeviceDFUMode() override { return DM_RESULT_NOT_SUPPORTED; }

    // IAdvanceSettingsExt, as far as the first generation has it
    DMResult getMuteTone(MuteTone& value) const override;
    DMResult setMuteTone(MuteTone value) override;
    DMResult getVolumeTone(VolumeTone& value) const override;
    DMResult setVolumeTone(VolumeTone value) override;
    DMResult getMuteReminder(MuteReminder& value) const override;
    DMResult setMuteReminder(MuteReminder value) override;
    DMResult getVoiceMuteReminder(VoiceMuteReminder& value) const override;
    DMResult setVoiceMuteReminder(VoiceMuteReminder value) override;
    DMResult getMuteReminderInterval(uint16_t& value) const override;
    DMResult setMuteReminderInterval(uint16_t value) override;
    // clang-format off
#define PLAIN_SETTING(id, ID, name, group, Type, code, usage, Operation) \
    DMResult get##Operation(Type& value) const override; \
    DMResult set##Operation(Type value) override;
#include "Api/Settings/DeviceSettingList.inc"
    // clang-format on

    // Further commands of the device

    virtual DMResult getModelID(int32_t& id) const;
    virtual DMResult corruptDevice(); ///< makes the device unusable until its firmware is written anew

    // The two setters also return DM_RESULT_FAIL when the device has no HID pipe.
    virtual DMResult setHIDPipeModeBase(HIDPipeMode mode);
    virtual DMResult setEnableHIDPipeAckBase(bool on);
    virtual DMResult getEnableHIDPipeAckBase(bool& on) const;

    // These work on usages of `kVendorPage`, and return DM_RESULT_NOT_SUPPORTED when no report of the kind
    // carries the usage. They let exceptions through, because their callers catch them with `DM_xcptnet`.

    /// Output usages keep their state: each write sends the last value of all usages of the same report,
    /// whichever host command of the device has set them. Returns DM_RESULT_FAIL while the host is signed
    /// off.
    virtual DMResult setOutputUsage(uint16_t usage, bool on);
    /// Writes each usage in its own report, and those that share a report at once. Usages after the first
    /// that the device lacks are left out. Returns DM_RESULT_ILLEGAL_ARGUMENT for an empty list.
    virtual DMResult setOutputUsages(const std::vector<uint16_t>& usages, bool on);
    /// Sends the output usage as set. Later writes do not repeat it.
    DMResult sendOnce(uint16_t usage);
    virtual DMResult setOutputValue(uint16_t usage, int32_t value);

    /// Feature usages are read from the device each time; a write reads the report first and keeps the rest
    /// of it. `on` and `value` are written on success only.
    virtual DMResult getFeatureUsage(uint16_t usage, bool& on) const;
    virtual DMResult setFeatureUsage(uint16_t usage, bool on);
    virtual DMResult getFeatureValue(uint16_t usage, uint32_t& value) const;
    /// These look into the latest input report; see `IDeviceUsage::ReadInput`. When no input report has the
    /// usage, `getInputUsage` returns DM_RESULT_USAGE_NOT_FOUND and `getInputValue` returns
    /// DM_RESULT_NOT_SUPPORTED.
    virtual DMResult getInputUsage(uint16_t usage, bool& on) const;
    virtual DMResult getInputValue(uint16_t usage, uint32_t& value) const;
    virtual DMResult setFeatureValue(uint16_t usage, int32_t value);

    /// Writes a serial number of 1 to 16 bytes into the device.
    virtual DMResult setSerialNumber(SerNumDevType type, const uint8_t* data, int32_t length);

    // For the device's events object and listener

    void persistSerialNumber(SerNumDevType type, const uint8_t* bytes); ///< 16 bytes that the device reported
    bool hasInputUsage(uint16_t usage) const;
    bool isCorded() const;
    bool isWireless() const;
    bool isOCMuteLocal() const;
    DMResult sendOCMuteSwitch();
    bool getMOCWindowsSpeaker() const;
    /// Returns the `MOCState` bits of the flags in `kCallFlags`. A flag that the device does not report
    /// counts as off.
    int32_t getMOCStates() const;
    /// Finds the id of the report of this kind that carries the usage. Returns DM_RESULT_NOT_FOUND when none
    /// does.
    DMResult getReportIdForUsage(uint16_t usage, ReportType kind, uint8_t& id) const;

protected:
    ~BaseHostCommand() override;

    // ---- What kind of device it is

    bool isDongle() const;
    bool isDFUSupported() const;
    bool isBTDFUSupported() const;
    bool isBTHeadset() const;
    bool isDisplayDevice() const;
    bool isMultipleInterfaceSupported() const;
    bool isAnswerOnDonSupported() const;
    bool isMOCDeviceHookEnabled() const; ///< the device handles its hook itself
    bool isMOCHoldSupported() const;

    // Returns whether a report of this kind declares the usage on page 0xFFA0. Returns false when the device
    // has no attributes.
    bool hasButton(uint16_t usage, ReportType kind) const;
    bool hasValue(uint16_t usage, ReportType kind) const;

    /// Reads the usage from the latest input report, which takes 100 ms.
    DMResult readInputData(uint16_t usage, uint32_t& value) const;

    // ---- Reading and writing one feature usage. These turn exceptions into results.

    DMResult readButton(uint16_t usage, bool& on) const;
    DMResult writeButton(uint16_t usage, bool on);
    DMResult writeValue(uint16_t usage, int32_t value);

    // These first check that the device declares the usage, and return DM_RESULT_NOT_SUPPORTED when it does
    // not. Without attributes they log an error and return DM_RESULT_FAIL (`hasAttributes` returns false).
    // Pass __PRETTY_FUNCTION__ as `operation`.

    bool hasAttributes(const char* operation) const;
    DMResult checkButton(uint16_t usage, ReportType kind, const char* operation) const;
    DMResult checkValue(uint16_t usage, const char* operation) const;
    DMResult readCheckedButton(uint16_t usage, bool& on, const char* operation) const;
    DMResult writeCheckedButton(uint16_t usage, bool on, const char* operation);
    DMResult readCheckedNumber(uint16_t usage, uint32_t& value, const char* operation) const;
    DMResult writeCheckedValue(uint16_t usage, int32_t value, const char* operation);
    /// `value` is written on success only.
    template <typename Value>
    DMResult readCheckedValue(uint16_t usage, Value& value, const char* operation) const {
        uint32_t number = 0;
        const DMResult result = readCheckedNumber(usage, number, operation);
        if (result == DM_RESULT_SUCCESS) value = static_cast<Value>(number);
        return result;
    }

    // ---- Steps of a registration

    // Output usages can be written only between `initOutputReportBuffers` and `cleanupOutputReportUsages`.
    void initOutputReportBuffers();
    void cleanupOutputReportUsages();
    DMResult initSignOnExclusive(bool claim);
    DMResult sendDevVerReq();   ///< forgets the versions; the device then reports them anew
    DMResult setTavikVersion(); ///< asks for product id and version number; takes 100 ms
    /// A variant of `registerCommand` for devices that need 400 ms before and after the version request. It
    /// also lets them attach again after a detach.
    DMResult registerWithPauses(RegistrationType type);

    // ---- Building blocks

    /// Sets the output usage and, when that succeeded, clears it: a command without a value.
    DMResult pulseOutput(uint16_t usage);
    DMResult getAudioBandwidth(LineType line, AudioBandwidth& bandwidth) const;
    DMResult setAudioBandwidth(LineType line, AudioBandwidth bandwidth);
    /// Reads the bandwidth of the line that has this flag in the device's bandwidth value.
    DMResult readBandwidth(uint32_t wideBandFlag, AudioBandwidth& bandwidth) const;
    /// These read and write anti-startle or G616, whichever `feature` names, for the families that have them.
    DMResult getProtection(FeatureType feature, bool& on) const;
    DMResult setProtection(FeatureType feature, bool on);
    /// Like `m_features.changeValue`, but returns `unread` whenever the value cannot be read, even when the
    /// usage is absent.
    DMResult changeValueOr(DMResult unread, uint16_t usage, const std::function<uint32_t(uint32_t)>& change);
    DMResult getToneControl(LineType line, ToneLevel& level) const;
    DMResult setToneControl(LineType line, ToneLevel level);
    DMResult writeTWAPeriod(TWAPeriod value); ///< accepts every value, even TWA_PERIOD_UNKNOWN
    bool getAudioEnabled() const;
    DMResult setAudioEnabled(bool on);
    /// Does the work of `setAudioState` for devices that take the state in an output report.
    DMResult writeAudioState(AudioState state);
    DMResult setDialedKey(int32_t key);
    /// Returns a text such as "1.2.3" from the device's version array, or an empty text when it has none.
    std::wstring getFirmwareVersion(VersionType type) const;
    /// A valid number has at least two characters. They are digits, '*' or '#', and the first may be a '+'.
    bool isMobileNumberValid(const std::wstring& number) const;
    /// The caller id that `setCallerId` stored. The text lives as long as this object.
    const wchar_t* callerId() const;

    // Whole output reports. `data` begins with the report id.
    int32_t getOutputReportSize() const; ///< in bytes; 0 without attributes
    DMResult writeOutput(const std::vector<uint8_t>& report);
    DMResult writeRawData(const uint8_t* data, int32_t length);
    DMResult readRawData(const uint8_t* data, int32_t length);
    DMResult writeRawHidPipeData(const uint8_t* data, int32_t length);
    DMResult requestSerialNumber(SerNumDevType type);
    DMResult getPassword();
    DMResult setPassword(const uint8_t* data, int32_t length);
    DMResult getFeatureLock();
    DMResult setFeatureLock(const uint8_t* data, int32_t length);

    int32_t productId() const; ///< the USB device's id, or -1 without a device

    /// Traces an operation that a family does not offer, and returns DM_RESULT_NOT_SUPPORTED. Pass
    /// __PRETTY_FUNCTION__ as `operation`.
    static DMResult unsupported(const char* operation) {
        const funclog guard(operation);
        return DM_RESULT_NOT_SUPPORTED;
    }

    IDevice* const m_device;
    IDeviceAttributes* m_attributes = nullptr; ///< may stay null
    const std::shared_ptr<DeviceMute> m_mute;
    const FeatureUsages m_features;         ///< use its `changeValue` for settings that share a feature value
    std::atomic<int32_t> m_registration{0}; ///< the last value given to `registerCommand`
    std::mutex m_audioMutex;                ///< held while hook or audio are switched

private:
    struct Versions {
        std::optional<std::wstring> base;
        std::optional<std::wstring> remote;
        std::optional<std::wstring> pic;
        std::optional<std::wstring> btFirmware;
        std::optional<HeadsetType> headsetType;
        std::optional<uint32_t> features;
    };
    /// The device has one sign-on for all of its host commands, so they share this object.
    struct SignOn {
        std::mutex mutex;           ///< held while the device is signed on or off
        std::atomic<int> users = 0; ///< the host commands that need it
    };
    using UsagePtr = std::unique_ptr<IDeviceUsage, IDisposableDeleter>;
    static constexpr int32_t kSerialNumberSize = 16;

    UsagePtr deviceUsage(ReportType kind) const; ///< null without attributes

    /// Changes the output report that carries the usage and writes it. With `keep`, later writes repeat the
    /// change.
    DMResult writeOutputReport(uint16_t usage, const std::function<DMResult(IDeviceUsage&)>& change,
                               bool keep = true);
    void forgetOutputUsages();
    void endAttachment(); ///< signs off unless another host command needs the device
    bool noteNeed(bool byThis);
    DMResult writeSignOn(bool on); ///< with `m_signOn->mutex` held

    template <typename E>
    DMResult readPacked(const PackedSetting& setting, E& value) const;
    DMResult writePacked(const PackedSetting& setting, int32_t value);
    /// These return DM_RESULT_NOT_SUPPORTED for usage 0: the first generation does not have the setting.
    template <typename Value>
    DMResult readPlain(uint16_t usage, Value& value, const char* operation) const;
    template <typename Value>
    DMResult writePlain(uint16_t usage, Value value, const char* operation);
    /// Reads a whole feature value as an enumeration. Returns DM_RESULT_FAIL when the enumeration lacks the
    /// number.
    template <typename E>
    DMResult readEnum(uint16_t usage, E& value) const;

    // Returns false when the device does not answer.
    bool readFlag(uint16_t usage) const;
    bool readInputFlag(uint16_t usage) const;

    DMResult sendCommand(uint8_t code, const uint8_t* data, int32_t length);

    DMResult getStoredVersion(std::optional<std::wstring> Versions::*which, wchar_t* text,
                              uint32_t& length) const;
    void storeVersion(std::optional<std::wstring> Versions::*which, const wchar_t* text);

    HostCommandQuery m_query{this};
    const std::shared_ptr<SignOn> m_signOn;
    std::atomic<bool> m_needsSignOn = false;

    std::mutex m_outputMutex;                       ///< held for a whole output write
    std::shared_ptr<OutputReports> m_outputReports; ///< null while no output usage can be written

    mutable std::mutex m_versionMutex;
    Versions m_versions; ///< what the device answered to the last version request

    mutable std::mutex m_serialNumberMutex;
    /// The serial numbers that the device has reported so far.
    std::map<SerNumDevType, std::array<uint8_t, kSerialNumberSize>> m_serialNumbers;

    mutable std::mutex m_callerIdMutex;
    std::wstring m_callerId;
    mutable std::set<std::wstring> m_callerIdsHandedOut;

    std::mutex m_voipMutex;
    std::atomic<bool> m_voipCallActive{false};
    std::atomic<int32_t> m_productId{0};
    std::atomic<int32_t> m_versionNumber{0};

    std::mutex m_mocMuteMutex;
    Platform::TimePoint m_lastMOCMute;
};
