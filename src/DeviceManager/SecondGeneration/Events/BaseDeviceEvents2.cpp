#include "DeviceManager/SecondGeneration/Events/BaseDeviceEvents2.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/SharedByDevice.h"
#include "DeviceManager/Common/VersionText.h"
#include "DeviceManager/SecondGeneration/HostCommand/BaseHostCommand2.h"

#include <algorithm>
#include <stdexcept>
#include <string>

namespace {

/// Codes in byte 1 of a command report: answers that only the first generation evaluates, and a raw response.
constexpr uint8_t kIgnoredCodes[] = {0x11, 0x16, 0x19, 0x50, 0x52, 0x5F};
constexpr uint8_t kRawResponse = 0xDE;

BaseHostCommand2& hostCommandOf(IDevice* device) {
    IHostCommand* command = nullptr;
    device->getHostCommand(&command);
    if (auto* const host = dynamic_cast<BaseHostCommand2*>(command)) return *host;
    throw std::runtime_error("Getting host command failed!");
}

/// The big-endian fields of a raw response, by their offsets in the report.
struct RawFields {
    uint16_t word(int at) const { return report[at] << 8 | report[at + 1]; }
    uint32_t longWord(int at) const { return uint32_t{word(at)} << 16 | word(at + 2); }
    float measure(int at) const { return word(at) / 256.0f; }

    const uint8_t* report;
};

} // namespace

BaseDeviceEvents2::BaseDeviceEvents2(IDevice* device)
    : ReportDecoder(device, kSecondGenerationPage), m_hostCommand(hostCommandOf(device)),
      m_versionReport(findReport(findReport(SecondGenerationUsage::kBaseVersion)
                                     ? SecondGenerationUsage::kBaseVersion
                                     : SecondGenerationUsage::kRemoteVersion)),
      m_dfuReport(findReport(SecondGenerationUsage::kDFUReport)),
      m_hidPipeReport(findReport(SecondGenerationUsage::kCommandReport)),
      m_mocReport(findReport(SecondGenerationUsage::kMOCReport)),
      m_wqReport(findReport(SecondGenerationUsage::kWQData)),
      m_rangeReport(findReport(SecondGenerationUsage::kInRange)),
      m_activeUsages(device, kSecondGenerationPage), m_audioMixer(device),
      m_mute(sharedByDevice<DeviceMute>(device)), m_range(sharedByDevice<HeadsetRange>(device)) {}

BaseDeviceEvents2::~BaseDeviceEvents2() {
    m_isEnding = true;
}

void BaseDeviceEvents2::Release() {
    m_mute->leave(*this);
    ReportDecoder::Release();
}

DMResult BaseDeviceEvents2::setInputReport(const uint8_t* report, int32_t length) {
    const WQSession::ReportScope scope;
    FUNCLOG;
    if (!report || length < 1) return DM_RESULT_FAIL;
    return xcptnet(DM_RESULT_FAIL, [&] {
        const uint8_t id = report[0];
        if (m_versionReport == id) {
            LOG_DEBUG("Device FW Version report received");
            GetVersion(report, length);
        } else if (m_dfuReport == id) {
            dfuReportReceived(report, length);
        } else if (m_mocReport == id) {
            LOG_DEBUG("MOC report received");
            if (length > 2) callStateReported(report[1], report[2] != 0);
        } else if (m_wqReport == id) {
            LOG_DEBUG("%sWQData received", __PRETTY_FUNCTION__);
            if (const auto bytes = m_fragments.add(report, length)) return packetReceived(*bytes);
        } else if (m_hidPipeReport == id) {
            LOG_DEBUG("HID pipe data report received");
            commandReportReceived(report, length);
        } else {
            return usageReportReceived(report, length);
        }
        return DM_RESULT_SUCCESS;
    });
}

void BaseDeviceEvents2::GetVersion(const uint8_t* report, int32_t length) {
    FUNCLOG;
    const auto decimal = [&](USAGE usage) {
        const auto value = readData(usage, report, length);
        return value ? std::to_wstring(*value) : std::wstring();
    };
    if (decimal(SecondGenerationUsage::kBaseVersion).empty() &&
        decimal(SecondGenerationUsage::kRemoteVersion).empty())
        return;
    const auto language = readData(SecondGenerationUsage::kLanguage, report, length);
    m_hostCommand.setBaseVersion(decimal(SecondGenerationUsage::kBaseVersion).c_str());
    m_hostCommand.setRemoteVersion(decimal(SecondGenerationUsage::kRemoteVersion).c_str());
    m_hostCommand.setPICVersion(decimal(SecondGenerationUsage::kPICVersion).c_str());
    m_hostCommand.setBTFWVersion(decimal(SecondGenerationUsage::kBluetoothVersion).c_str());
    m_hostCommand.setTuningFileVersion(decimal(SecondGenerationUsage::kTuningVersion).c_str());
    m_hostCommand.setVoicePromptLanguage(language ? hexadecimal(*language).c_str() : L"");
    m_hostCommand.setVoicePromptVersion(decimal(SecondGenerationUsage::kVoicePromptVersion).c_str());
    m_hostCommand.setDeviceType(
        static_cast<DeviceType>(readData(SecondGenerationUsage::kDeviceType, report, length).value_or(0)));
    LOG_DEBUG("%sVersion info. recevied", __PRETTY_FUNCTION__);
    fireBase(BASE_EVENT_TYPE_VERSION);
}

void BaseDeviceEvents2::commandReportReceived(const uint8_t* report, int32_t length) {
    if (length < 2 || std::ranges::count(kIgnoredCodes, report[1]) != 0) return;
    if (report[1] == kRawResponse) return rawResponseReceived(report, length);
    pipeReportReceived(report, length);
}

/// The measures are unsigned here, and signed in their WQ events.
void BaseDeviceEvents2::rawResponseReceived(const uint8_t* report, int32_t length) {
    using Reports = IAudioIntelligenceEventsCallback;
    constexpr int32_t kPayload = 5, kAcousticEnd = 19, kRawLinkQuality = 14;
    if (length < 4) return;
    const RawFields at{report};
    const auto keep = [&](SerialNumberType type) {
        if (length >= kPayload + SerialNumberStore::kSize)
            m_hostCommand.persistSerialNumber(type, report + kPayload);
    };
    switch (at.word(2)) {
    case 0x0A15:
        return keep(SERIAL_NUMBER_HEADSET_QUELL_GUID);
    case 0x0A17:
        return keep(SERIAL_NUMBER_HEADSET_SERIAL_NUMBER);
    case 0x0A19:
        return keep(SERIAL_NUMBER_HEADSET_BUILD_CODE);
    case 0x0F05:
        if (length < kAcousticEnd) return;
        return m_audioIntelligence.fire(&Reports::onAALAcousticIncidentReportRecieved,
                                        AALAcousticIncidentReportEventArgs{at.measure(5), at.word(7),
                                                                           at.word(9), at.longWord(11),
                                                                           at.measure(15), at.measure(17)});
    case 0x0F0B:
        if (length < kAcousticEnd) return;
        return m_audioIntelligence.fire(&Reports::onAALTWAReportRecieved,
                                        AALTWAReportEventArgs{at.longWord(5), at.longWord(9), at.measure(13),
                                                              at.measure(15), at.measure(17)});
    case 0x0F50: {
        if (length < kRawLinkQuality) return;
        const LinkQualityEventArgs args{report[5], static_cast<float>(at.word(8)), at.word(6), at.word(10)};
        const uint16_t count = at.word(12);
        const bool isCutShort = count <= std::size(args.rawLinkQuality) && count > length - kRawLinkQuality;
        if (!isCutShort) fireLinkQuality(args, report + kRawLinkQuality, count);
        return;
    }
    default:
        LOG_WARN("Unrecognized Voskar command response.");
    }
}

void BaseDeviceEvents2::fireLinkQuality(LinkQualityEventArgs args, const uint8_t* raw, size_t length) {
    if (length > std::size(args.rawLinkQuality)) {
        LOG_ERROR("Too many raw bytes received for Link Quality data.");
        return;
    }
    args.rawLinkQualityLength = static_cast<uint16_t>(length);
    std::copy_n(raw, length, args.rawLinkQuality);
    m_linkQuality.fire(&ILinkQualityEventsCallback::onLinkQualityRecieved, args);
}

// ---- The computer's sound

HeadsetMixer* BaseDeviceEvents2::audioMixer() {
    return m_hostCommand.isExclusive() || m_audioMixer.isAttached() ? &m_audioMixer : nullptr;
}

void BaseDeviceEvents2::AudioMixerIncreaseVolume() {
    if (HeadsetMixer* const sound = audioMixer()) sound->increaseVolume();
}

void BaseDeviceEvents2::AudioMixerDecreaseVolume() {
    if (HeadsetMixer* const sound = audioMixer()) sound->decreaseVolume();
}

void BaseDeviceEvents2::runLater(std::function<void()> work) {
    m_worker.post([this, work = std::move(work), running = m_hostCommand.childOperations().begin()] {
        if (!m_isEnding) work();
    });
}

void BaseDeviceEvents2::AudioMixerMicrophoneMute(bool mute) {
    if (HeadsetMixer* const sound = audioMixer()) sound->muteMicrophone(mute);
}

void BaseDeviceEvents2::muteChanged(bool muted) {
    if (m_hostCommand.isExclusive() && !(muted && m_hostCommand.isDisplayDevice()))
        AudioMixerMicrophoneMute(muted);
}

void BaseDeviceEvents2::setVolumeLevel(float level) {
    if (HeadsetMixer* const sound = audioMixer()) sound->setVolumeLevel(level);
}

// ---- The headset's presence

void BaseDeviceEvents2::headsetHeard() {
    if (m_range->heard()) fireHeadsetState(HEADSET_STATE_IN_RANGE);
}

/// The decoders of all objects see the answers. `packetReceived` knows what they mean.
void BaseDeviceEvents2::askHeadset() {
    HeadsetState state{};
    if (m_hostCommand.getHeadsetState(state) == DM_RESULT_SUCCESS) return;
    BTBatteryStatus status{};
    BTChargingStatus charging{};
    int talkTime = 0;
    m_hostCommand.getBatteryInfo(&status, &talkTime, &charging);
}

// ---- Listeners

DMResult BaseDeviceEvents2::regCbDeviceEventsExt(IDeviceEventsExtCallback* callback) {
    const DMResult result = ReportDecoder::regCbDeviceEventsExt(callback);
    // The device's own listener comes first, from its constructor, and must not be called before that ends.
    IDeviceListener* listener = nullptr;
    m_device->getDeviceListener(&listener);
    if (!listener || !m_range->isAway()) return result;
    runLater([this] {
        fireHeadsetState(HEADSET_STATE_OUT_OF_RANGE);
        // It may have come back meanwhile, and that may have been told before.
        if (!m_range->isAway()) fireHeadsetState(HEADSET_STATE_IN_RANGE);
    });
    return result;
}

DMResult BaseDeviceEvents2::regCbMOCEventsExt(IMOCEventsExtCallback* callback) {
    return m_hidPipeReport ? ReportDecoder::regCbMOCEventsExt(callback) : DM_RESULT_FAIL;
}

DMResult BaseDeviceEvents2::unregCbMOCEventsExt(IMOCEventsExtCallback* callback) {
    return m_hidPipeReport ? ReportDecoder::unregCbMOCEventsExt(callback) : DM_RESULT_FAIL;
}

DMResult BaseDeviceEvents2::regCbAudioIntelligenceEvents(IAudioIntelligenceEventsCallback* callback) {
    return m_audioIntelligence.subscribe(callback);
}

DMResult BaseDeviceEvents2::unregCbAudioIntelligenceEvents(IAudioIntelligenceEventsCallback* callback) {
    return m_audioIntelligence.cancel_subscription(callback);
}

DMResult BaseDeviceEvents2::regCbLinkQualityEvents(ILinkQualityEventsCallback* callback) {
    return m_linkQuality.subscribe(callback);
}

DMResult BaseDeviceEvents2::unregCbLinkQualityEvents(ILinkQualityEventsCallback* callback) {
    return m_linkQuality.cancel_subscription(callback);
}
