#pragma once

#include "Api/Devices/IATDCommand.h"
#include "Api/Devices/IOstrelCommand.h"
#include "DeviceManager/Families/Ostrel/RequestedValue.h"
#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

#include <string>
#include <string_view>

/// The host command of wireless headsets that pair with a mobile phone. Beside the vendor usages they take
/// text commands, while they are ready for them, and answer in input reports: `OstrelEvent` hands the
/// headset's name and battery state to this object, where callers may wait for them.
///
/// Two texts that are sent at once may disturb each other.
class OstrelCommandBase : public BaseHostCommand, public IOstrelCommand, public IATDCommand {
public:
    using BaseHostCommand::BaseHostCommand;

    // IHostCommand
    DMResult setRing(bool on) override;
    DMResult setAudioState(AudioState state) override;
    DMResult registerCommand(RegistrationType type) override;
    DMResult getVersion(VersionType type, wchar_t* text, uint32_t length) const override;
    bool isSupported(FeatureType feature) const override;

    // IHostCommandExt
    DMResult setHeadsetMute(bool mute) override { return BaseHostCommand::setHeadsetMute(mute); }
    DMResult isHeadsetDocked(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult HeadsetPairing(bool on) override;
    /// These two ask the headset and wait up to a second for its answer, so never call them on the device's
    /// report thread.
    DMResult getHeadsetProductName(wchar_t* name, int length) const override;
    DMResult getBatteryInfo(BTBatteryStatus* status, int* talkTime,
                            BTChargingStatus* charging) const override;
    using BaseHostCommand::getBatteryInfo;
    DMResult getProximity() override;
    DMResult enableProximity(bool on) override;

    // IOstrelCommand
    DMResult Alert(bool on) override;
    BTPowerLevel getBTPowerLevel() const override;
    DMResult setBTPowerMode(BTPowerLevel level) override;
    DMResult GetProducts() override;
    DMResult GetDeviceInterface() override;
    int32_t getVolumeStepLevel() const override;
    DMResult setVolumeStepLevel(int level) override;
    DMResult setHIDPipeMode(HIDPipeMode mode) override;
    DMResult SetData(uint8_t* data, int length) override;
    DMResult getATDMute(bool& muted) const override;
    DMResult setATDMute(bool mute) override;
    bool getHeadsetMute() const override;
    int32_t getATDVolumeLevel() const override;
    DMResult setATDVolumeLevel(int level) override;
    DMResult ATDRejectCall(bool on) override;
    DMResult CallHandOff(bool on, int index) override;

    // IATDCommand
    DMResult AnswerMobileCall() override;
    DMResult EndMobileCall() override;
    DMResult Redial() override;
    /// `number` must end with a zero, and `length` is ignored.
    DMResult MakeMobileCall(const wchar_t* number, int length) override;
    DMResult GetMobileCallStatus() override;
    const wchar_t* getCallerId() const override { return callerId(); }
    DMResult MuteMobileCall(bool) override { return DM_RESULT_NOT_SUPPORTED; }

    // IDeviceSettings
    DMResult getVOIPBandwidth(AudioBandwidth& value) const override;
    DMResult setVOIPBandwidth(AudioBandwidth value) override;
    DMResult getPSTNBandwidth(AudioBandwidth&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setPSTNBandwidth(AudioBandwidth) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getMobileBandwidth(AudioBandwidth&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setMobileBandwidth(AudioBandwidth) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getPSTNRing(eDeviceRingTone&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setPSTNRing(eDeviceRingTone) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getPSTNRingVolume(VolumeLevel&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setPSTNRingVolume(VolumeLevel) override { return DM_RESULT_NOT_SUPPORTED; }
    /// These volumes are off or low: the standard level is written and read as low.
    DMResult getVOIPRingVolume(VolumeLevel& value) const override;
    DMResult setVOIPRingVolume(VolumeLevel value) override;
    DMResult getMobileRingVolume(VolumeLevel& value) const override;
    DMResult setMobileRingVolume(VolumeLevel value) override;
    DMResult getMuteToneVolume(VolumeLevel& value) const override;
    DMResult setMuteToneVolume(VolumeLevel value) override;
    DMResult getAudioLimit(AudioLimit&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setAudioLimit(AudioLimit) override { return DM_RESULT_NOT_SUPPORTED; }

    // IAdvanceSettings. The sensor controls take SENSOR_CONTROL_DISABLED and SENSOR_CONTROL_ENABLED only.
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

    // The device's events object stores here what the headset has answered.
    void SetHeadsetName(const std::wstring& name) { m_headsetName.set(name); }
    void setBatteryInfo(BTBatteryStatus status, int talkTime, BTChargingStatus charging) {
        m_battery.set({status, talkTime, charging});
    }

protected:
    ~OstrelCommandBase() override = default;

    // These only send the question. While the headset is not ready, they send nothing and return
    // DM_RESULT_FAIL.
    DMResult GetHeadsetProductName();
    DMResult GetBatteryLife();

private:
    struct Battery {
        BTBatteryStatus status{};
        int talkTime = 0;
        BTChargingStatus charging{};
    };

    DMResult switchOutput(uint16_t usage, bool on);
    bool featureUsage(uint16_t usage) const; ///< false also when the device lacks it or does not answer
    bool CheckDeviceReady() const;
    DMResult sendHidPipeData(std::string_view text, Platform::Duration waitAfter = {});
    DMResult sendWhenReady(std::string_view text);

    DMResult getSensorControl(int shift, SensorControl& value) const;
    DMResult setSensorControl(int shift, SensorControl value);

    mutable RequestedValue<std::wstring> m_headsetName;
    mutable RequestedValue<Battery> m_battery;
};
