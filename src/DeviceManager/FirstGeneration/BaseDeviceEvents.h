#pragma once

#include "DeviceManager/Common/DeviceMute.h"
#include "DeviceManager/Common/HeadsetMixer.h"
#include "DeviceManager/Common/HeadsetStateEvent.h"
#include "DeviceManager/Common/ReportDecoder.h"
#include "DeviceManager/Common/UsageChanges.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

class BaseHostCommand;
class IDevice;
class IDeviceAttributes;
class IHostCommand;
class IHostCommandExt;
class IHostCommandInternal;

/// Decodes the input reports of a first-generation device into events.
///
/// A few report ids carry whole structured reports; every other report is a list of active vendor usages,
/// which is compared with the last list of the same id. A family decoder derives from this class and
/// overrides `setInputReport`, the audio-mixer hooks or both; it may call all steps below itself.
///
/// Reports and events run on the device's report thread only, so the state needs no lock.
class BaseDeviceEvents : public ReportDecoder {
public:
    /// The device owns this object and outlives it; its host command and attributes exist before.
    explicit BaseDeviceEvents(IDevice* device);

    // These hooks apply the volume and mute buttons to the computer's sound. In this class they do nothing
    // until one of them has been called while the call manager has claimed the device.
    virtual void AudioMixerIncreaseVolume();
    virtual void AudioMixerDecreaseVolume();
    virtual void AudioMixerMicrophoneMute(bool mute);

    DMResult setInputReport(const uint8_t* report, int32_t length) override;

protected:
    ~BaseDeviceEvents() override;

    // These take whole reports, with the report id in byte 0, and read nothing beyond `length`.
    void GetVersion(const uint8_t* report, int32_t length);
    void GetTavikVersion(const uint8_t* report, int32_t length);
    void HandlePresence(const uint8_t* report, int32_t length); ///< worn or taken off
    void PasswordReceived(const uint8_t* report, int32_t length);
    void FeatureMaskReceived(const uint8_t* report, int32_t length);
    void BaseSerialNumberReceived(const uint8_t* report, int32_t length);
    void HeadsetSerialNumberReceived(const uint8_t* report, int32_t length);
    void MobileCallerIDReceived(const uint8_t* report, int32_t length);
    void HandleMOCReport(const uint8_t* report, int32_t length);
    /// Handles the device's answers to requests for the password, the feature locks and the serial numbers;
    /// byte 1 says which it is. For any other report it does nothing and returns false.
    bool settingsAnswerReceived(const uint8_t* report, int32_t length);

    // A vendor usage became active (make) or inactive (break) in this report.
    void ProcessMakeUsage(USAGE usage, const uint8_t* report, int32_t length);
    void ProcessBreakUsage(USAGE usage, const uint8_t* report, int32_t length);

    // The steps that the usages trigger. A step that needs a value which the report lacks asks the device for
    // it.
    void MuteButtonPressed();
    void MuteChanged(); ///< asks the device for its state, and fires nothing without an answer
    void MuteChanged(bool mute, bool updateAudioMix);
    /// A report is the same as the one before it. Where it holds the mute state, the user has changed that
    /// back after the computer.
    void muteStateRepeated(const uint8_t* report, int32_t length);
    void BatteryPowerChanged();
    void ConferenceHeadsetChanged();
    void HeadsetStateChanged(HeadsetState state);
    void HeadsetDockChanged(HeadsetState state);
    void MobilePresenceChanged(const uint8_t* report, int32_t length);
    void MOCStateChange();
    void MOCHookChange();
    void MOCWindowsSpeakerChange();
    void MOCMicrophoneChange(bool on);

    bool IsConexantDevice() const; ///< its mute usage carries the state instead of a press
    bool HasMuteChangedUsage() const;
    bool GetDockStateValid() const; ///< asks the device
    HeadsetMixer* audioMixer();     ///< null while the device takes no part in the computer's sound

    // These return the host command as the kind that a step needs, or null when it is missing or of another
    // kind.
    BaseHostCommand* baseHostCommand() const;
    IHostCommandExt* hostCommandExt() const;
    IHostCommandInternal* hostCommandInternal() const;

    IHostCommand* m_hostCommand = nullptr;
    ActiveUsages m_activeUsages;

    // Ids of the input reports that carry a whole structured report; empty where the device has none.
    std::optional<uint8_t> m_versionReport;
    std::optional<uint8_t> m_dfuReport;
    std::optional<uint8_t> m_commandReport;
    std::optional<uint8_t> m_mocReport;
    std::optional<uint8_t> m_tavikVersionReport;
    std::optional<uint8_t> m_presenceReport;

private:
    struct UsageTables;

    void InitReportIDs();
    void commandReportReceived(const uint8_t* report, int32_t length);
    DMResult usageReportReceived(const uint8_t* report, int32_t length);

    HeadsetMixer m_audioMixer;
    const std::shared_ptr<DeviceMute> m_mute;
};
