#pragma once

#include "Api/Devices/IATDCommand.h"
#include "Api/Devices/IAdvanceSettings.h"
#include "Api/Devices/IAdvanceSettingsExt.h"
#include "Api/Devices/IDSPTuningCommand.h"
#include "Api/Devices/IDefaultSettings.h"
#include "Api/Devices/IDeviceExtendedInfo.h"
#include "Api/Devices/IDeviceSettings.h"
#include "Api/Devices/IDeviceSettingsExt.h"
#include "Api/Devices/IDisplayDeviceCommand.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/IHostCommandInternal.h"
#include "Api/Devices/IHostCommandInternal2.h"
#include "Api/Devices/IHostCommandOption.h"
#include "Api/Devices/IMOCCommand.h"
#include "Api/Devices/IMOCCommandExt.h"
#include "Api/Devices/IPeripheralDevice.h"
#include "Api/Devices/ISilence.h"
#include "Api/Devices/IVOIPCall.h"
#include "Api/Devices/IWQCommandInternal.h"
#include "Base/SerialQueue.h"
#include "DeviceManager/Common/HostCommandQuery.h"
#include "DeviceManager/SecondGeneration/ConnectedDevices/ChildInvitations.h"
#include "DeviceManager/SecondGeneration/ConnectedDevices/RunningOperations.h"
#include "DeviceManager/SecondGeneration/HostCommand/HostCommandUsages.h"
#include "DeviceManager/SecondGeneration/HostCommand/SerialNumberStore.h"
#include "DeviceManager/SecondGeneration/Settings/WQDeviceSettings.h"
#include "Portico/Clock.h"

#include <atomic>
#include <ctime>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

class IConnectedDevice;
class IDeviceExtInternal;

/// The host command of every second-generation device. An operation uses its usage of kSecondGenerationPage
/// when the device declares that, and otherwise its WQ accessor, if it has one. Calls and lines have usages
/// only, so they never wait for a WQ exchange.
///
/// The device object owns it, and ends it after its listener and its decoder. All operations may be called
/// from any thread; on a report thread a WQ exchange fails at once (see `WQSession`). No lock of this class
/// is held while a device is asked. For results see `IHostCommand`.
class BaseHostCommand2 : public IHostCommandDisposable,
                         public IVOIPCall,
                         public IHostCommandInternal,
                         public IHostCommandInternal2,
                         public IWQCommandInternal,
                         public IMOCCommand,
                         public IMOCCommandExt,
                         public IPeripheralDevice,
                         public IDisplayDeviceCommand,
                         public IDeviceSettings,
                         public IAdvanceSettings,
                         public IDeviceSettingsExt,
                         public IDeviceExtendedInfo,
                         public IHostCommandExt,
                         public IDSPTuningCommand,
                         public IATDCommand,
                         public IHostCommandOption,
                         public IAdvanceSettingsExt,
                         public ISilence,
                         public IDefaultSettings {
public:
    static constexpr uint32_t kNoKey = 255;
    /// The kinds of `getVersion` that only this generation has.
    static constexpr auto VERSION_TYPE_PIC = static_cast<VersionType>(6);
    static constexpr auto VERSION_TYPE_VOICE_PROMPT = static_cast<VersionType>(7);
    static constexpr auto VERSION_TYPE_BOOTLOADER = static_cast<VersionType>(8);
    static constexpr auto VERSION_TYPE_SET_ID = static_cast<VersionType>(9);

    /// The device must not be null. It gets its extension here; nothing is sent.
    explicit BaseHostCommand2(IDevice* device);
    /// Drops queued work, waits for the running job and destroys the object.
    void Release() override;

    IHostCommandQuery* getQuery() override { return &m_query; }
    IWQSettings* getWQSettings() override { return &m_wqSettings; }
    WQDeviceSettings& wqSettings() const { return m_wqSettings; }
    const HostCommandUsages& usages() const { return m_usages; }
    /// The device's own extension, which stays valid after the device manager's end. It may be null.
    IDeviceExtInternal* extension() const;

    // --- Registration -------------------------------------------------------------------------------------

    /// Signing on and attaching also open the WQ session and ask for the version report.
    DMResult registerCommand(RegistrationType type) override;
    bool isExclusive() const override;
    DMResult getExclusiveCount(uint32_t& count) const;
    /// After COMMAND_OPTION_BUSY has been asked, no feature lock is read any more.
    DMResult getOption(CommandOption option, int* value, short, short*) override;
    DMResult setOption(CommandOption option, int value) override;

    // --- What the device is and can do. A failed read counts as false. ------------------------------------

    bool isSupported(FeatureType feature) const override;
    bool isConstant(uint16_t usage) const override;
    bool isPeripheralDevice() const override { return isSecondaryDevice(); }
    bool isSecondaryDevice() const;
    bool isWQSupported() const;
    bool isSilent() override { return m_wqSettings.isSilent({}); }
    bool isHID2Device() const;
    bool isDisplayDevice() const;
    bool isWireless() const;
    bool isCorded() const { return !isWireless(); }
    bool isDongle() const { return false; }
    bool isBTHeadset() const { return false; }
    bool isBTDFUSupported() const { return false; }
    bool isDFUSupported() const { return true; }
    bool isDSPSettingSupported(FeatureType feature) const;
    bool isAnswerOnDonSupported() const;
    bool isBatteryLevelSupported() const;
    bool isHeadsetConferenceModeSupported() const;
    bool hasDedicatedBaseMuteButton() const;
    bool hasVOIPAudioToPSTNMix() const;
    bool isMultipleInterfaceSupported() const;
    bool isInterfaceSupported(FeatureType feature) const;
    bool hasCallControlUsages() const;
    bool isHeadsetWithNoCallControl() const;
    bool isOCMuteLocal() const;
    bool isMOCDeviceHookEnabled() const;
    bool isMOCHoldSupported() const;
    bool isLyncSupported() const;

    // --- Calls and lines ----------------------------------------------------------------------------------

    DMResult setRing(bool on) override; ///< DM_RESULT_NOT_FOUND without a ringer
    DMResult getAudioState(AudioState& state) const override;
    DMResult setAudioState(AudioState state) override;
    bool getAudioEnabled() const;
    DMResult setAudioEnabled(bool on);
    DMResult getMute(bool& muted) const override;
    DMResult getDeviceMuteState(uint32_t& state) const; ///< the states 2 and 3 both mean muted
    bool getMuteState() const override;
    void setMuteState(bool muted) override { setHeadsetMute(muted); }
    DMResult setHeadsetMute(bool mute) override;
    DMResult setVOIPCallActive(bool active) override;
    bool checkCallActive() const override;
    DMResult setActiveLink(LineType line, bool active) override;
    DMResult isLineActive(LineType line, bool& active) const override;
    DMResult isLineConnected(LineType line, bool& connected) const override;
    DMResult hold(LineType line, bool on) override;
    DMResult getHoldState(LineType line, bool& held) const override;
    DMResult setInterfaceMixing(LineType first, LineType second, bool on) override;
    DMResult getHeadsetsInConference(uint32_t& count) const override;
    DMResult getAudioLinkState(AudioLinkState& state) const override;
    DMResult getAudioLocation(AudioLocation& location) const override;
    DMResult getAudioStreaming(bool& on) const override;
    DMResult isHeadsetDocked(bool& docked) const override;
    DMResult getHeadsetPlugged(bool& plugged) const;
    DMResult getBTConnection(bool& connected) const;
    DMResult isVolumeSyncNeeded(bool& needed) const;
    DMResult getVolumeLevel(uint32_t& level) const;
    DMResult getBatteryLevel(BatteryLevel& level) const override;
    DMResult setDialedKey(int key);

    DMResult Hook(bool offHook) override;
    DMResult ForceHook(bool offHook) override { return Hook(offHook); }
    DMResult Flash() override;
    DMResult Reject() override;
    DMResult CallRedial() override;
    DMResult SendDTMFKey(int key) override { return setDialedKey(key); }
    DMResult SetHeadsetMute(bool mute) override;
    DMResult sendOCMuteSwitch(); ///< succeeds without the usage too
    bool getMOCHook() const override;
    DMResult setMOCHook(bool on) override;
    bool getMOCMute() const override;
    DMResult setMOCMute(bool) override { return DM_RESULT_SUCCESS; }
    bool getMOCRing() const override;
    DMResult setMOCRing(bool on) override;
    bool getMOCSpeaker() const override;
    DMResult setMOCSpeaker(bool on) override;
    bool getMOCOnLine() const override;
    DMResult setMOCOnLine(bool on) override;
    bool getMOCHold() const override;
    DMResult setMOCHold(bool on) override;
    bool isLyncRunning() const override;
    bool getMOCHookDropped() const override { return false; }
    DMResult setMOCHookDropped(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    bool getMOCHookPending() const override { return false; }
    DMResult setMOCHookPending(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    bool getISONull() const override { return false; }
    bool getISOData() const override { return false; }
    bool getISORumble() const override { return false; }

    DMResult setHIDPipeMode(HIDPipeMode mode) override;
    DMResult setEnableHIDPipeAck(bool on) override;
    DMResult getEnableHIDPipeAck(bool& on) const override;
    DMResult setEnableDisplay(bool on) override;
    DMResult getEnableDisplay(bool& on) const override;

    // --- What the decoder stores --------------------------------------------------------------------------
    // A version that has not been reported is empty or "0", and reading it succeeds.

    DMResult getBaseVersion(wchar_t* text, uint32_t& length) const override;
    void setBaseVersion(const wchar_t* text) override;
    DMResult getRemoteVersion(wchar_t* text, uint32_t& length) const override;
    void setRemoteVersion(const wchar_t* text) override;
    DMResult getPICVersion(wchar_t* text, uint32_t& length) const override;
    void setPICVersion(const wchar_t* text) override;
    DMResult getBTFWVersion(wchar_t* text, uint32_t& length) const override;
    void setBTFWVersion(const wchar_t* text) override;
    DMResult getVoicePromptLanguage(wchar_t* text, uint32_t& length) const override;
    void setVoicePromptLanguage(const wchar_t* text) override;
    DMResult getVoicePromptVersion(wchar_t* text, uint32_t& length) const override;
    void setVoicePromptVersion(const wchar_t* text) override;
    void setTuningFileVersion(const wchar_t* text) override;
    DMResult getDeviceType(DeviceType& type) const override;
    void setDeviceType(DeviceType type) override { m_deviceType = type; }
    void setHeadsetID(HeadsetType type) override { m_headsetId = type; }
    uint32_t getFeatureSupported() const override { return m_featureSupported; }
    void setFeatureSupported(uint32_t bits) override { m_featureSupported = bits; }
    void setProductId(int32_t id) override { m_productId = id; }
    void setVersionNumber(int32_t version) override { m_versionNumber = version; }
    const wchar_t* getCallerId() const override;
    void setCallerId(const wchar_t* text) override;
    DMResult cacheDialedKey(uint32_t key) override;
    DMResult retrieveDialedKey(uint32_t& key) override; ///< hands a key out once, and then kNoKey
    /// Stores the 16 bytes at `bytes`. Does nothing for null.
    void persistSerialNumber(SerialNumberType type, const uint8_t* bytes);

    // --- Versions and identity ----------------------------------------------------------------------------

    /// When the buffer is too small for a version that is a hexadecimal number, the result is DM_RESULT_FAIL.
    DMResult getVersion(VersionType type, wchar_t* text, uint32_t length) const override;
    DMResult getHeadsetVersion(VersionType type, wchar_t* text, uint32_t length) const;
    /// Returns the set id of this device or of one behind it, such as "1.0.1f.2". It is empty when the device
    /// does not report it.
    std::wstring setIdText(const WQSession::Target& target = {}) const;
    DMResult sendVersionRequest() override { return sendDevVerReq(); }
    DMResult sendDevVerReq() { return DM_RESULT_NOT_SUPPORTED; }
    DMResult sendSerialNumberReq(SerNumDevType) override { return DM_RESULT_SUCCESS; }
    DMResult getSerialNumber(SerNumDevType type, uint8_t* buffer, int32_t length) const override;
    DMResult getHeadsetSerialNumber(uint8_t* buffer, int32_t length) const;
    /// Without the WQ setting, the headset's identities are asked over the HID pipe. They then have 16 bytes,
    /// and give DM_RESULT_DATA_NOT_AVAILABLE when the device is silent for 300 ms.
    DMResult getHeadsetQuellGUID(uint8_t* buffer, int32_t& length) const;
    DMResult getProductSerialNumber(SerNumDevType type, uint8_t* buffer, int32_t& length) const override;
    DMResult getProductBuildCode(SerNumDevType type, uint8_t* buffer, int32_t& length) const override;
    DMResult setProductSerialNumber(SerNumDevType type, const uint8_t* data, int32_t length) override;
    DMResult setProductBuildCode(SerNumDevType type, const uint8_t* data, int32_t length) override;
    /// Only sends the request; the decoder hands the answer to `persistSerialNumber`.
    DMResult requestSerialNumber(const SerialNumberType& type) const;
    DMResult getModelID(SerNumDevType type, int32_t& id) const override;
    DMResult getHeadsetType(HeadsetType& type) const override;
    DMResult getTeamsSKU(bool& value) const override;
    DMResult getUSBTypeC(bool& value) const override;
    DMResult getHostDeviceProductId(uint32_t& id) const override;
    DMResult getHostDeviceVersion(VersionType type, uint32_t& version) const override;
    /// These convert between a time and its local date. Month, day and year are packed ASCII digits, the
    /// first digit in the most significant byte.
    static void time_tToMDY(time_t time, uint16_t* month, uint16_t* day, uint32_t* year);
    static void MDYtoTime_t(time_t& time, uint16_t month, uint16_t day, uint32_t year);

    // --- Data and maintenance -----------------------------------------------------------------------------

    DMResult getData(CustomData kind) override;
    /// Returns DM_RESULT_ILLEGAL_ARGUMENT for a negative length, and for null data with a length above 0.
    DMResult setData(CustomData kind, const uint8_t* data, int32_t length) override;
    DMResult setWQData(CustomData kind, const uint8_t* data, int32_t length) {
        return m_wqSettings.setWQData(kind, data, length);
    }
    DMResult setDspTuningCommand(const uint8_t* request, uint32_t requestLength, uint8_t* answer,
                                 uint32_t& answerLength, uint32_t timeoutMs) override;
    DMResult setDFULock(bool lock) override;
    DMResult setHostDeviceDFUMode() override;
    DMResult restoreDefaultSettings() override;
    bool canRestoreDefaults() override;
    DMResult corruptDevice();

    // --- Devices behind this one --------------------------------------------------------------------------

    /// Asks which ports are in use, and announces each to the extension once its device answers.
    DMResult getConnectedDevices();
    /// Tells the extension that a device has connected or disconnected.
    void announce(const WQConnectedDeviceAddress& address, bool connected) const;
    ChildInvitations& children() const { return m_children; }
    /// The base has reported that a device behind it comes or leaves, or whether its headset is in range.
    void headsetMayHaveChanged() { m_headsetChange = Platform::now(); }
    DMResult removeConnectedDevices();
    /// Finds the first headset, and makes the children that are not known yet. It waits for none that has
    /// left an invitation unanswered. The extension still owns the headset. Returns
    /// DM_RESULT_DATA_NOT_AVAILABLE when no port is in use, and DM_RESULT_NOT_SUPPORTED for every other
    /// failure.
    DMResult getConnectedHeadset(IConnectedDevice** headset) const;
    /// Keeps a released child alive until this object ends, since bare pointers to it may still be in use.
    /// The child is dropped before the WQ session is destroyed.
    void keepReleasedChild(std::shared_ptr<void> child);
    /// The operations of children and workers that use this object now. They count for COMMAND_OPTION_BUSY.
    RunningOperations& childOperations() const { return m_childOperations; }
    DMResult getHeadsetProductName(wchar_t* name, int length) const override;
    DMResult getHeadsetState(HeadsetState& state) const override;
    DMResult getProximity() override;
    DMResult enableProximity(bool on) override;

    // --- The mobile phone. While none is known, its commands go to the attached device. -------------------

    DMResult SetMobilePhoneDevice(std::shared_ptr<WQConnectedDeviceData> phone);
    /// Forgets the phone when it lies at or behind the address.
    DMResult ClearMobilePhoneDevice(std::shared_ptr<WQAddress> address);
    bool isMobileWQAddress(std::shared_ptr<WQAddress> address) const;
    /// A valid number has at least two characters. They are digits, '*' or '#', and the first may be a '+'.
    bool isMobileNumberValid(const std::wstring& number) const;
    WQSession::Target mobilePhone() const; ///< null while there is none
    bool getMobilePresenceNotificationSent() const { return m_mobilePresenceNotificationSent; }
    void setMobilePresenceNotificationSent(bool sent) { m_mobilePresenceNotificationSent = sent; }
    DMResult getMobileCallState(MobileCallState& state) const override;
    DMResult AnswerMobileCall() override;
    DMResult EndMobileCall() override;
    DMResult Redial() override;
    DMResult MakeMobileCall(const wchar_t* number, int length) override;
    DMResult GetMobileCallStatus() override;
    DMResult MuteMobileCall(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult HoldMobileCall(bool) { return DM_RESULT_NOT_SUPPORTED; }

    // --- Settings -----------------------------------------------------------------------------------------

    DMResult getAntiStartleEnabled(bool& on) const override;
    DMResult setAntiStartleEnabled(bool on) override;
    DMResult getG616Enabled(bool& on) const override;
    DMResult setG616Enabled(bool on) override;
    DMResult getAudioLimit(AudioLimit& value) const override;
    DMResult setAudioLimit(AudioLimit value) override;
    DMResult getTWAPeriod(TWAPeriod& value) const override;
    DMResult setTWAPeriod(TWAPeriod value) override;
    DMResult getVolumeControlOrientation(VolumeControlOrientation& value) const override;
    DMResult setVolumeControlOrientation(VolumeControlOrientation value) override;
    DMResult getDECTMode(bool& on) const override;
    DMResult getBaseRingerVolume(RingerVolume& value) const override;
    DMResult setBaseRingerVolume(RingerVolume value) override;
    DMResult getAcousticsReporting(AcousticsReportType kind, bool& on) const override;
    DMResult setAcousticsReporting(AcousticsReportType kind, bool on) override;
    DMResult getAALReportingThreshold(AALReportingThreshold& value) const override;
    DMResult setAALReportingThreshold(AALReportingThreshold value) override;
    DMResult getTWAReportingPeriod(uint32_t& value) const override;
    DMResult setTWAReportingPeriod(uint32_t value) override;
    DMResult getConversationDynamicsPeriod(uint16_t& value) const override;
    DMResult setConversationDynamicsPeriod(uint16_t value) override;
    DMResult getLinkQualityEnable(SerNumDevType type, bool& on) const override;
    DMResult setLinkQualityEnable(SerNumDevType type, bool on) override;
    DMResult getLinkQualityPeriod(SerNumDevType type, uint16_t& period) const override;
    DMResult setLinkQualityPeriod(SerNumDevType type, uint16_t period) override;
    DMResult getLanguage(uint16_t& languageId) const override;
    DMResult setLanguage(uint16_t languageId) override;
    DMResult getMuteAlert(MuteAlertValues& value) const override;
    DMResult setMuteAlert(MuteAlertValues value) override;
    DMResult getMuteReminder(MuteReminder&) const override { return DM_RESULT_NOT_IMPLEMENTED; }
    DMResult setMuteReminder(MuteReminder) override { return DM_RESULT_NOT_IMPLEMENTED; }
    DMResult getVoiceMuteReminder(VoiceMuteReminder&) const override { return DM_RESULT_NOT_IMPLEMENTED; }
    DMResult setVoiceMuteReminder(VoiceMuteReminder) override { return DM_RESULT_NOT_IMPLEMENTED; }

    // clang-format off
    // The settings that are one usage each.
#define USAGE_SETTING(Name, Type, ...)              \
    DMResult get##Name(Type& value) const override; \
    DMResult set##Name(Type value) override;
#include "DeviceManager/SecondGeneration/HostCommand/UsageSettingList.inc"

    // The settings that only WQ has.
#define WQ_ACCESSOR(name, CONST, plain, host, child, params, args, ...) \
    WQ_FORM_##host(DMResult name params CONST, { return m_wqSettings.name args; })
#include "DeviceManager/SecondGeneration/Settings/WQAccessorList.inc"
    // clang-format on

protected:
    ~BaseHostCommand2() override;

private:
    DMResult signOn();
    DMResult attach();
    DMResult signOff();
    DMResult initSignOnExclusive(bool on);
    void initWQ();
    void initDisplayDevice();
    DMResult getDeviceFirmwareVersion();

    std::wstring stored(const std::wstring& member) const;
    DMResult handOut(const std::wstring& member, wchar_t* text, uint32_t& length) const;
    void store(std::wstring& member, const wchar_t* text);

    DMResult versionOfBase(wchar_t* text, uint32_t length) const;
    DMResult versionOfRemote(wchar_t* text, uint32_t length) const;
    DMResult versionOfTuning(wchar_t* text, uint32_t length) const;
    DMResult versionOfBootloader(wchar_t* text, uint32_t length) const;
    DMResult getSerialNumberThroughHidPipe(uint8_t* buffer, int32_t& length, SerialNumberType type) const;
    DMResult setSerialNumber(SerNumDevType type, const uint8_t* data, int32_t length);
    DMResult getFeatureLock();
    DMResult setFeatureLock(const uint8_t* data, int32_t length);
    DMResult writeRawHidPipeData(const uint8_t* data, int32_t length);

    /// Returns null when no headset is connected.
    IConnectedDevice* connectedHeadset() const;
    DMResult lacksHeadset(int& value);

    IDevice* const m_device;
    mutable WQDeviceSettings m_wqSettings;
    HostCommandUsages m_usages;
    HostCommandQuery m_query{this};
    SerialNumberStore m_serialNumbers;

    std::atomic<RegistrationType> m_registration{};
    std::atomic<DeviceType> m_deviceType = DEVICE_TYPE_NOT_REPORTED;
    std::atomic<HeadsetType> m_headsetId = HEADSET_TYPE_UNKNOWN;
    std::atomic<uint32_t> m_featureSupported = 0;
    std::atomic<int32_t> m_productId = 0;
    std::atomic<int32_t> m_versionNumber = 0;
    std::atomic<uint32_t> m_dialedKey = kNoKey;
    std::atomic<bool> m_voipCallActive = false;
    std::atomic<bool> m_mobilePresenceNotificationSent = false;

    mutable std::mutex m_mutex; ///< guards the members from here to the next empty line
    std::wstring m_baseVersion;
    std::wstring m_remoteVersion = L"0";
    std::wstring m_picVersion;
    std::wstring m_bluetoothVersion = L"0";
    std::wstring m_voicePromptVersion;
    std::wstring m_voicePromptLanguage;
    mutable std::wstring m_tuningVersion;
    uint32_t m_tuningChanges = 0;       ///< counts changes, so that a version read during one is not cached
    std::set<std::wstring> m_callerIds; ///< all so far, because pointers to them are handed out
    const wchar_t* m_callerId = L"";
    WQSession::Target m_mobilePhone;
    std::vector<std::shared_ptr<void>> m_releasedChildren;
    struct HeadsetAnswer {
        Platform::TimePoint asked;
        bool isLacking;
    };
    std::optional<HeadsetAnswer> m_lacksHeadset; ///< what the base has answered last

    std::atomic<Platform::TimePoint> m_headsetChange = {}; ///< when the base reported the last one
    mutable RunningOperations m_childOperations;
    std::atomic<bool> m_isEnding = false;
    /// These two are declared last, so that their work ends before the members that it uses.
    mutable ChildInvitations m_children{*this};
    Platform::SerialQueue m_featureLockReads{"FeatureLock"};
};
