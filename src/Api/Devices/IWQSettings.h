#pragma once

#include "Api/Devices/IAdvanceSettings.h"
#include "Api/Devices/IDeviceSettings.h"
#include "Api/Devices/IDisposable.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/IWQCommands.h"

#include <cstdint>
#include <string>

class WQPacket;

/// Opens and closes the WQ session with an attached device. An exchange opens a closed session by itself.
class IWQSetup : public IDisposable {
public:
    virtual DMResult InitDevice() = 0;
    virtual DMResult ExitDevice() = 0;
    /// While WQ is disabled, every exchange with the device returns DM_RESULT_FAIL, whoever asks.
    virtual void WQEnable(bool on) = 0;
};

/// `is…Supported` tells whether the device lists an id, and `…Exists` whether the host knows it.
class IWQMetadata : public IDisposable {
public:
    virtual bool isCommandSupported(uint16_t id) const = 0;
    virtual bool isSettingSupported(uint16_t id) const = 0;
    virtual bool isEventSupported(uint16_t id) const = 0;
    virtual bool SettingExists(uint16_t id) const = 0;
    virtual bool CommandExists(uint16_t id) const = 0;
    virtual bool EventExists(uint16_t id) const = 0;
};

class IWQRequest : public IDisposable {
public:
    /// Sends a command and waits until the device confirms it.
    virtual DMResult Request(WQPacket packet) const = 0;
    /// Wakes the exchanges that wait, so that each checks whether its answer has come.
    virtual void responseIsReceived() = 0;
};

class IWQResponse : public IDisposable {
public:
    /// Asks for a setting. On success the answer replaces the packet.
    virtual DMResult Response(WQPacket& packet) const = 0;
};

/// Named data kept in a device. No device has any: every operation returns DM_RESULT_NOT_SUPPORTED.
class IDeviceCookie {
public:
    virtual DMResult Add(const char* name, uint8_t* data, int length) = 0;
    virtual DMResult Remove(const char* name) = 0;
    virtual DMResult Get(const char* name) = 0;

protected:
    virtual ~IDeviceCookie() = default;
};

/// The settings, commands and files of an attached second-generation device, over the WQ packet protocol. It
/// comes from `IWQCommandInternal::getWQSettings` and belongs to the host command: do not release it.
///
/// The operations may be called from any thread but one that delivers device events. Each asks the device and
/// waits for its answer, 5 seconds at most, and the exchanges of all devices run one at a time. They return
/// DM_RESULT_NOT_SUPPORTED when the device does not list the setting, and DM_RESULT_FAIL when it refuses,
/// does not answer or answers nonsense. A failed getter leaves its outputs as they were, unless the setting
/// has a neutral value.
class IWQSettings : public IWQSetup,
                    public IWQMetadata,
                    public IWQRequest,
                    public IWQResponse,
                    public IDeviceSettings,
                    public IAdvanceSettings,
                    public IHostCommandExt,
                    public IDeviceCookie,
                    public IWQCommands {
public:
    using IDeviceSettings::getMuteTone;
    using IDeviceSettings::setMuteTone;
    using IWQCommands::setInterfaceMixing;
    using IWQSetup::Release;

    /// On success the answer replaces the packet.
    virtual DMResult FileTransferResponse(WQPacket& packet) const = 0;
    virtual DMResult FileTransferNoResponse(WQPacket& packet) const = 0;
    virtual DMResult TuningRequest(WQPacket& packet, uint32_t timeoutMs) const = 0;
    /// Takes the bytes of one packet. `kind` is CUSTOM_DATA_WQ_SEND for a packet to the device, and
    /// CUSTOM_DATA_WQ_RECEIVED for one that came from it.
    virtual DMResult setWQData(CustomData kind, const uint8_t* data, int32_t length) = 0;

    /// Returns one decimal number, whatever the type, or an empty text when the device does not tell it.
    virtual std::wstring getFirmwareVersion(VersionType type) const = 0;
    /// Returns AUDIO_BANDWIDTH_UNKNOWN on any failure.
    virtual AudioBandwidth getAudioBandwidth(LineType line) const = 0;
    virtual DMResult setAudioBandwidth(LineType line, AudioBandwidth value) = 0;
    virtual DMResult getMuteTone(MuteTone& value) const = 0;
    virtual DMResult setMuteTone(MuteTone value) = 0;
    virtual DMResult getOLIEnable(bool& on) const = 0;
    virtual DMResult setOLIEnable(bool on) = 0;
    virtual DMResult getExtendedRangeModeEnabled(bool& on) const = 0;
    virtual DMResult setExtendedRangeModeEnabled(bool on) = 0;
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
    virtual DMResult getReconnectDistance(ReconnectDistance& value) const = 0;
    virtual DMResult setReconnectDistance(ReconnectDistance value) = 0;
    virtual DMResult getStandbyDisconnectBluetooth(bool& on) const = 0;
    virtual DMResult setStandbyDisconnectBluetooth(bool on) = 0;
    virtual DMResult getAutoReconnectDaisyChain(bool& on) const = 0;
    virtual DMResult setAutoReconnectDaisyChain(bool on) = 0;
    virtual DMResult getAllCallAnnouncement(bool& on) const = 0;
    virtual DMResult setAllCallAnnouncement(bool on) = 0;
    virtual DMResult getActiveCallAudioOnDoff(ActiveCallAudio& value) const = 0;
    virtual DMResult setActiveCallAudioOnDoff(ActiveCallAudio value) = 0;
    virtual DMResult getSidetoneVolume(SidetoneVolume& value) const = 0;
    virtual DMResult setSidetoneVolume(SidetoneVolume value) = 0;
    virtual DMResult getNotificationTonesMode(bool& on) const = 0;
    virtual DMResult setNotificationTonesMode(bool on) = 0;
    /// The Ulo forms of a file transfer send no file name.
    virtual DMResult OpenUloFileForWrite(char* name, uint32_t first, uint32_t second, uint32_t& handle) = 0;
    virtual DMResult OpenUloFileForRead(char* name, uint32_t first, uint32_t second, uint32_t& handle) = 0;
    virtual DMResult CloseUloFile(uint32_t handle) = 0;
    virtual DMResult WriteNextUloBlock(uint32_t handle, uint32_t offset, uint8_t* data, uint32_t length) = 0;
    virtual DMResult DeleteFile(char* name) = 0;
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
};
