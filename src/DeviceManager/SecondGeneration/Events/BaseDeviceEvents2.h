#pragma once

#include "Base/SerialQueue.h"
#include "DeviceManager/Common/DeviceMute.h"
#include "DeviceManager/Common/HeadsetMixer.h"
#include "DeviceManager/Common/ReportDecoder.h"
#include "DeviceManager/Common/UsageChanges.h"
#include "DeviceManager/SecondGeneration/Events/HeadsetRange.h"
#include "DeviceManager/SecondGeneration/Events/WQFragments.h"

#include <atomic>
#include <functional>
#include <optional>
#include <vector>

class BaseHostCommand2;

/// Decodes the input reports of a second-generation device into events, and hands the answers among its WQ
/// packets to the session of its host command. A report or a packet that is too short for its fields is
/// ignored.
///
/// Reports and events run on the device's report thread, so the state needs no lock. The exceptions come from
/// a worker: `onBatteryLevelChanged`, the battery events of the devices behind it, and what a new listener is
/// told.
class BaseDeviceEvents2 : public ReportDecoder,
                          public IAudioIntelligenceEvents,
                          public ILinkQualityEvents,
                          public DeviceMute::User {
public:
    /// The device owns this object and outlives it. Throws `std::runtime_error` unless its host command is a
    /// `BaseHostCommand2`, which must outlive this object too.
    explicit BaseDeviceEvents2(IDevice* device);

    void Release() override;
    DMResult setInputReport(const uint8_t* report, int32_t length) override;

    /// When the headset is away, that is told soon afterwards.
    DMResult regCbDeviceEventsExt(IDeviceEventsExtCallback* callback) override;
    /// These two return DM_RESULT_FAIL for a device without a HID pipe.
    DMResult regCbMOCEventsExt(IMOCEventsExtCallback* callback) override;
    DMResult unregCbMOCEventsExt(IMOCEventsExtCallback* callback) override;
    DMResult regCbAudioIntelligenceEvents(IAudioIntelligenceEventsCallback* callback) override;
    DMResult unregCbAudioIntelligenceEvents(IAudioIntelligenceEventsCallback* callback) override;
    DMResult regCbLinkQualityEvents(ILinkQualityEventsCallback* callback) override;
    DMResult unregCbLinkQualityEvents(ILinkQualityEventsCallback* callback) override;

    // These apply volume and mute to the computer's sound. They do nothing until one of them has been called
    // while the call manager has claimed the device. Any thread may call them.
    virtual void AudioMixerIncreaseVolume();
    virtual void AudioMixerDecreaseVolume();
    virtual void AudioMixerMicrophoneMute(bool mute);
    virtual void setVolumeLevel(float level);

protected:
    ~BaseDeviceEvents2() override;

private:
    class UsageEvents;
    class WQEvents;

    void GetVersion(const uint8_t* report, int32_t length);
    void commandReportReceived(const uint8_t* report, int32_t length);
    void rawResponseReceived(const uint8_t* report, int32_t length);
    DMResult usageReportReceived(const uint8_t* report, int32_t length);
    DMResult packetReceived(const std::vector<uint8_t>& bytes);
    /// `raw` holds `length` bytes. When they do not fit into the record, it logs an error and fires nothing.
    void fireLinkQuality(LinkQualityEventArgs args, const uint8_t* raw, size_t length);
    /// The computer's microphone follows the headset's while the call manager has claimed the device.
    void muteChanged(bool muted) override;
    void joinMute() override { m_mute->join(*this); }
    HeadsetMixer* audioMixer(); ///< null while the device takes no part in the computer's sound
    /// To be called for each sign of life of the headset, on the report thread.
    void headsetHeard();
    void askHeadset();
    /// Runs the work on the worker, unless this object ends first. The device counts as busy until then.
    void runLater(std::function<void()> work);

    BaseHostCommand2& m_hostCommand;

    // Ids of the input reports that carry a whole structured report; empty where the device has none.
    const std::optional<uint8_t> m_versionReport;
    const std::optional<uint8_t> m_dfuReport;
    const std::optional<uint8_t> m_hidPipeReport;
    const std::optional<uint8_t> m_mocReport;
    const std::optional<uint8_t> m_wqReport;
    const std::optional<uint8_t> m_rangeReport; ///< the one that tells whether the headset is in range

    WQFragments m_fragments;
    ActiveUsages m_activeUsages;
    DMEvent<IAudioIntelligenceEventsCallback> m_audioIntelligence;
    DMEvent<ILinkQualityEventsCallback> m_linkQuality;
    HeadsetMixer m_audioMixer;
    const std::shared_ptr<DeviceMute> m_mute;
    const std::shared_ptr<HeadsetRange> m_range;
    std::atomic<bool> m_isEnding = false;
    Platform::SerialQueue m_worker{"DeviceEvents"}; ///< declared last, so that it ends first
};
