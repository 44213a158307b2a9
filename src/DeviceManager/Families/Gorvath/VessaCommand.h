#pragma once

#include "Api/Devices/IAdvanceSettings.h"
#include "Api/Devices/IAudioSense.h"
#include "Api/Devices/IDeviceSettings.h"
#include "Api/Devices/IDeviceUsage.h"
#include "Api/Devices/IExtendedVersion.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/IMOCCommand.h"
#include "Api/Devices/IVOIPCall.h"
#include "Api/Devices/ReportCaps.h"
#include "Base/Trace.h"
#include "DeviceManager/Common/FeatureUsages.h"
#include "DeviceManager/Common/HostCommandQuery.h"
#include "DeviceManager/Common/OutputReports.h"
#include "DeviceManager/Families/Gorvath/IVessaCommand.h"
#include "Portico/Clock.h"

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

class IDevice;
class IDeviceAttributes;
struct SharedSetting; ///< a setting that shares its feature value with others

/// The host command of a wireless DECT base with its cordless headset. Every command, setting and state is a
/// vendor usage of page 0xFFA0 or a whole output report; nothing else is shared with the other
/// first-generation devices.
///
/// All operations may be called from any thread and wait for the device. The device owns the object; device
/// and attributes outlive it.
class VessaCommand : public IHostCommandDisposable,
                     public IExtendedVersion,
                     public IHostCommandExt,
                     public IDeviceSettings,
                     public IVessaCommand,
                     public IDeviceFeatureAccess,
                     public IMOCCommand,
                     public IAdvanceSettings,
                     public IVessaCommandInternal,
                     public IAudioSense,
                     public IVOIPCall {
public:
    explicit VessaCommand(IDevice* device);
    VessaCommand(const VessaCommand&) = delete;
    VessaCommand& operator=(const VessaCommand&) = delete;

    void Release() override { delete this; }

    // IHostCommand
    IHostCommandQuery* getQuery() override { return &m_query; }
    DMResult setRing(bool on) override;
    DMResult getAudioState(AudioState& state) const override;
    DMResult setAudioState(AudioState state) override;
    DMResult getMute(bool& muted) const override;
    /// Signing on waits up to 5 seconds for the base.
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
    DMResult setActiveLink(LineType, bool) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult isLineActive(LineType line, bool& active) const override;
    DMResult isLineConnected(LineType, bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult hold(LineType, bool) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getHoldState(LineType line, bool& held) const override;
    DMResult getAudioLinkState(AudioLinkState& state) const override;
    DMResult isHeadsetDocked(bool& docked) const override;
    DMResult getHeadsetProductName(wchar_t* name, int length) const override;
    DMResult getAudioLocation(AudioLocation& location) const override;
    DMResult getBatteryInfo(BTBatteryStatus*, int*, BTChargingStatus*) const override {
        return unsupported(__PRETTY_FUNCTION__);
    }
    DMResult getBatteryInfo(BTBatteryStatus*, int*, BTChargingStatus*, BatteryLevel*) const override {
        return unsupported(__PRETTY_FUNCTION__);
    }
    DMResult getBatteryInfo(BTBatteryStatus*, int*, BTChargingStatus*, BatteryLevel*, int*,
                            int*) const override {
        return unsupported(__PRETTY_FUNCTION__);
    }
    DMResult sendSerialNumberReq(SerNumDevType) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getSerialNumber(SerNumDevType, uint8_t*, int32_t) const override {
        return unsupported(__PRETTY_FUNCTION__);
    }
    bool isConstant(uint16_t usage) const override;
    DMResult getProximity() override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult enableProximity(bool) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getHeadsetState(HeadsetState& state) const override;
    DMResult HeadsetPairing(bool) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getAudioStreaming(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setInterfaceMixing(LineType, LineType, bool) override { return DM_RESULT_NOT_SUPPORTED; }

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
    DMResult getMobileRing(eDeviceRingTone&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setMobileRing(eDeviceRingTone) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getMobileBandwidth(AudioBandwidth&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setMobileBandwidth(AudioBandwidth) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getMobileRingVolume(VolumeLevel&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setMobileRingVolume(VolumeLevel) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getMuteTone(eDeviceRingTone&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setMuteTone(eDeviceRingTone) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getToneVolume(VolumeLevel& value) const override;
    DMResult setToneVolume(VolumeLevel value) override;
    DMResult getMuteToneVolume(VolumeLevel& value) const override;
    DMResult setMuteToneVolume(VolumeLevel value) override;
    DMResult getActiveCallRing(ActiveCallRing& value) const override;
    DMResult setActiveCallRing(ActiveCallRing value) override;
    DMResult getAntiStartleEnabled(bool& on) const override;
    DMResult setAntiStartleEnabled(bool on) override;
    DMResult getAudioLimit(AudioLimit& value) const override;
    DMResult setAudioLimit(AudioLimit value) override;
    DMResult getG616Enabled(bool& on) const override;
    DMResult setG616Enabled(bool on) override;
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
    /// The device has no mobile line. When it reports that line or an unknown one, the getter sets it back to
    /// LINE_TYPE_PSTN and returns that.
    DMResult getPhoneLine(LineType& value) const override;
    DMResult setPhoneLine(LineType value) override;
    DMResult getBTInterfaceEnabled(bool&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setBTInterfaceEnabled(bool) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getBTAutoConnectEnabled(bool&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setBTAutoConnectEnabled(bool) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult restoreDefaultSettings() override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getACLPollingEnabled(bool&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setACLPollingEnabled(bool) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getBTVoiceCommandEnabled(bool&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setBTVoiceCommandEnabled(bool) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult clearDeviceList() override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getVolumeControlOrientation(VolumeControlOrientation&) const override {
        return unsupported(__PRETTY_FUNCTION__);
    }
    DMResult setVolumeControlOrientation(VolumeControlOrientation) override {
        return unsupported(__PRETTY_FUNCTION__);
    }
    DMResult getA2DPEnabled(bool&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setA2DPEnabled(bool) override { return unsupported(__PRETTY_FUNCTION__); }

    // IVessaCommand
    AudioSource getAudioSource() const override { return m_audioSource; }
    DMResult setAudioSource(AudioSource source) override;
    bool getMuteState(MuteState mask) const override;
    bool setMuteState(MuteState mask, bool on) override;
    int32_t getCallMuteState() const override;
    DMResult setCallMuteState(int32_t state) override;
    void getDeviceState() override;
    bool VOIPLink(bool up) override;
    DMResult GetInputReport(uint8_t* buffer, int32_t length) override;
    DMResult SetOutputReport(uint8_t* buffer, int32_t length) override;

    // IDeviceFeatureAccess
    DMResult getFeatureUsage(int16_t usage, bool& on) const override;
    DMResult setFeatureUsage(int16_t usage, bool on) override;
    DMResult getFeatureValue(int16_t usage, uint32_t& value) const override;
    DMResult setFeatureValue(int16_t usage, uint32_t value) override;

    // IMOCCommand
    DMResult Hook(bool offHook) override;
    DMResult Flash() override;
    DMResult SetHeadsetMute(bool mute) override;
    bool getMOCHook() const override;
    DMResult setMOCHook(bool on) override;
    bool getMOCMute() const override;
    /// Acts once a second at most, and not in the object's first second. Calls in between succeed and do
    /// nothing.
    DMResult setMOCMute(bool on) override;
    bool getMOCRing() const override;
    DMResult setMOCRing(bool on) override;
    bool getMOCSpeaker() const override;
    DMResult setMOCSpeaker(bool on) override;
    bool getMOCOnLine() const override;
    DMResult setMOCOnLine(bool on) override;
    bool getMOCHookDropped() const override;
    DMResult setMOCHookDropped(bool on) override;
    bool getMOCHookPending() const override;
    DMResult setMOCHookPending(bool on) override;
    DMResult ForceHook(bool offHook) override;
    DMResult SendDTMFKey(int) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult Reject() override;
    DMResult CallRedial() override { return unsupported(__PRETTY_FUNCTION__); }

    // IAdvanceSettings
    DMResult getDialTone(bool& on) const override;
    DMResult setDialTone(bool on) override;
    DMResult getAudioSensing(bool& on) const override;
    DMResult setAudioSensing(bool on) override;
    DMResult getDialToneActive(bool& on) const override;
    DMResult getAnswerOnDon(bool&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setAnswerOnDon(bool) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getAutoTransfer(SensorControl&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setAutoTransfer(SensorControl) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getAutoDisconnect(SensorControl&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setAutoDisconnect(SensorControl) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getAutoReject(SensorControl&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setAutoReject(SensorControl) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getLockHookswitch(SensorControl&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setLockHookswitch(SensorControl) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getAutoPause(SensorControl&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setAutoPause(SensorControl) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getVoicePrompt(SensorControl&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setVoicePrompt(SensorControl) override { return unsupported(__PRETTY_FUNCTION__); }

    // IVessaCommandInternal
    void SetPasswordState(bool isProtected) override;
    void ResetDeviceStateRequest() override;
    DMResult InitSignOnExclusive(bool on) override;
    void setBaseVersion(const std::wstring& version) override;
    void setHeadsetVersion(const std::wstring& version) override;
    void setProcessorVersion(const std::wstring& version) override;
    void setHeadsetType(HeadsetType type) override { m_headsetType = type; }
    void getBaseVersion(std::wstring& version) const override;
    void getHeadsetVersion(std::wstring& version) const override;
    void getProcessorVersion(std::wstring& version) const override;
    int32_t getMuteState() const override { return getCallMuteState(); }
    bool getDECTMode() const override;
    uint32_t getMOCStates() const override;
    bool getMOCWindowsSpeaker() const override;
    bool getMOCWindowsMicrophone() const override;
    bool getIsExclusive() const override { return (m_registration & REGISTRATION_CALLMANAGER) != 0; }
    void setDFUMode(bool on) override { m_dfuMode = on; }
    DMResult setI2CEnabled(bool on) override;
    bool CheckCallActive() const override { return m_voipCallActive; }
    void setProductId(int32_t id) override { m_productId = id; }
    void setVersionNumber(int32_t version) override { m_versionNumber = version; }

    // IAudioSense
    bool getWindowsMicrophone() const override { return getMOCWindowsMicrophone(); }
    bool getWindowsSpeaker() const override { return getMOCWindowsSpeaker(); }

    // IVOIPCall
    DMResult setVOIPCallActive(bool active) override;

private:
    using UsagePtr = std::unique_ptr<IDeviceUsage, IDisposableDeleter>;

    ~VessaCommand() override;

    static DMResult unsupported(const char* operation) {
        const funclog guard(operation);
        return DM_RESULT_NOT_SUPPORTED;
    }

    // ---- Usages of page 0xFFA0. Like the public feature operations they let exceptions pass.

    UsagePtr deviceUsage(ReportType kind) const; ///< null without attributes
    DMResult getInputUsage(uint16_t usage, bool& on) const;
    /// Each write sends the latest state of all output usages, whichever host command of the device has set
    /// them. Before this object's first write, it signs the host on. With `keep`, later writes repeat the
    /// usage.
    DMResult setOutputUsage(uint16_t usage, bool on, bool keep = true);
    DMResult setOutputValue(uint16_t usage, int32_t value); ///< sets it for any value but 0; never signs on
    DMResult pulse(uint16_t usage);
    DMResult writeOutputUsage(uint16_t usage, bool on, bool keep);

    // ---- Whole reports, the id in the first byte

    int32_t GetOutputReportSize() const; ///< 0 without attributes
    /// Pads the report with zeros. Returns DM_RESULT_FAIL when the device's output report is too short for
    /// it.
    DMResult WriteOutput(std::vector<uint8_t> report);
    DMResult WriteRawOutput(const uint8_t* report, int32_t length);
    DMResult ReadInputCT(uint8_t* report, int32_t length);

    // ---- Sign-on and data

    DMResult SetSignOn(bool on);
    DMResult waitUntilReady();
    DMResult SetSignOnExclusive(bool on);
    DMResult sendDevVerReq();
    DMResult ReadRawData(const uint8_t* data, int32_t length);

    // ---- Calls

    DMResult setAudioEnable(bool on);
    DMResult changeMuteState(MuteState mask, bool on);
    DMResult SendOCMuteSwitch();
    bool IsMOCDeviceHookEnabled() const;

    // ---- Feature usages, without exceptions

    DMResult readButton(uint16_t usage, bool& on) const;
    DMResult writeButton(uint16_t usage, bool on);
    bool readFlag(uint16_t usage) const;                     ///< false when the device does not answer
    DMResult readBits(uint16_t usage, uint32_t& bits) const; ///< 0 when the device does not answer
    DMResult readBit(uint16_t usage, uint32_t bit, bool& on) const;
    DMResult changeBits(uint16_t usage, const std::function<uint32_t(uint32_t)>& change);
    DMResult writeSetting(uint16_t usage, int32_t value);
    // `flag` is the line's wide-band bit in the bandwidth value, and `otherFlag` is that of the other line.
    DMResult readBandwidth(uint32_t flag, AudioBandwidth& value) const;
    DMResult writeBandwidth(uint32_t flag, uint32_t otherFlag, AudioBandwidth value);
    // These return DM_RESULT_FAIL when the enumeration does not have the device's number.
    template <typename E>
    DMResult readSetting(uint16_t usage, E& value) const;
    template <typename E>
    DMResult readField(const SharedSetting& field, E& value) const;
    DMResult writeField(const SharedSetting& field, int32_t value);

    IDevice* const m_device;
    IDeviceAttributes* m_attributes = nullptr; ///< may stay null
    const FeatureUsages m_features;

    /// Held during a write and during both writes of a pulse. It is recursive because the first write signs
    /// on, which writes too.
    std::recursive_mutex m_outputMutex;
    bool m_outputWritten = false;
    const std::shared_ptr<OutputReports> m_outputReports;

    mutable std::mutex m_versionMutex;
    std::wstring m_baseVersion;
    std::wstring m_headsetVersion;
    std::wstring m_processorVersion;

    std::mutex m_commandMutex; ///< held while hook or audio are switched
    std::mutex m_mocMuteMutex;
    Platform::TimePoint m_lastMOCMute;

    std::atomic<HeadsetType> m_headsetType{};
    std::atomic<int32_t> m_registration{0}; ///< the last value given to `registerCommand`
    std::atomic<bool> m_dfuMode{false};
    std::atomic<bool> m_voipCallActive{false};
    std::atomic<AudioSource> m_audioSource{};
    std::atomic<int32_t> m_productId{0};
    std::atomic<int32_t> m_versionNumber{0};

    HostCommandQuery m_query{this};
};
