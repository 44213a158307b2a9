#include "DeviceManager/Common/ReportDecoder.h"

#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/Usages.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr uint8_t kDfuIgnored = 0xFF; // byte 1 of a firmware-update report that is to be ignored

struct MocReport {
    uint8_t code;
    MOCState state;
    const char* label;
};

// clang-format off
constexpr MocReport kMocReports[] = {
    {VendorUsage::kMOCMute,    MOC_STATE_MUTE,    " MOC_STATE_MUTE"},
    {VendorUsage::kMOCHook,    MOC_STATE_HOOK,    " MOC_STATE_HOOK"},
    {VendorUsage::kMOCRing,    MOC_STATE_RING,    " MOC_STATE_RING"},
    {VendorUsage::kMOCSpeaker, MOC_STATE_SPEAKER, " MOC_STATE_SPEAKER"},
    {VendorUsage::kMOCHold,    MOC_STATE_HOLD,    " MOC_STATE_HOLD"},
    {VendorUsage::kMOCOnLine,  MOC_STATE_ONLINE,  " MOC_STATE_ONLINE"},
};
// clang-format on

const MocReport* findMocReport(uint8_t code) {
    const auto* const found = std::ranges::find(kMocReports, code, &MocReport::code);
    return found == std::end(kMocReports) ? nullptr : found;
}

} // namespace

ReportDecoder::ReportDecoder(IDevice* device, USAGE page) : m_device(device), m_page(page) {
    m_device->getDeviceAttributes(&m_attributes);
}

std::optional<uint8_t> ReportDecoder::findReport(USAGE usage) const {
    const InputUsage input = inputUsage();
    uint8_t id = 0;
    if (!input || input->GetReportID(m_page, usage, id) != DM_RESULT_SUCCESS) return std::nullopt;
    return id;
}

void ReportDecoder::dfuReportReceived(const uint8_t* report, int32_t length) {
    if (length > 1 && report[1] != kDfuIgnored)
        m_dfuEvents.fire(&IDFUEventsCallback::onDFUEventReceived, DFUEventArgs(DFU_EVENT_ACK));
}

void ReportDecoder::pipeReportReceived(const uint8_t* report, int32_t length) {
    if (length < 2) return;
    const auto fireDfu = [&](DFUEventType type) {
        m_dfuEvents.fire(&IDFUEventsCallback::onDFUEventReceived, DFUEventArgs(type, report, length));
    };
    switch (report[1]) {
    case 0x1A:
        return fireDfu(DFU_EVENT_READ_BACK);
    case 0x20:
    case 0x80:
    case 0x5C:
        return fireDfu(DFU_EVENT_ACK_DATA);
    default:
        return hidPipeReportReceived(report, length);
    }
}

ReportDecoder::InputUsage ReportDecoder::inputUsage() const {
    return InputUsage(m_attributes ? m_attributes->GetDeviceUsage(ReportTypeInput) : nullptr);
}

std::optional<uint32_t> ReportDecoder::readData(USAGE usage, const uint8_t* report, int32_t length) const {
    const InputUsage input = inputUsage();
    unsigned value = 0;
    if (!input || input->GetData(m_page, usage, report, length, value) != DM_RESULT_SUCCESS)
        return std::nullopt;
    return value;
}

void ReportDecoder::hidPipeReportReceived(const uint8_t* report, int32_t length) {
    if (length < HidPipe::kNextHeader) return;
    switch (static_cast<HIDPipeCommand>(report[3])) {
    case HIDPipeCommand::MultiCallState:
    case HIDPipeCommand::CallerName:
    case HIDPipeCommand::FriendlyName:
    case HIDPipeCommand::Continuation:
        return ProcessMOCDisplayData(report, length);
    case HIDPipeCommand::MakeCall:
    case HIDPipeCommand::DfuData: {
        HIDPipeEventArgs args{.length = length, .type = HID_PIPE_EVENT_REPORT};
        if (length <= static_cast<int32_t>(std::size(args.data))) std::copy_n(report, length, args.data);
        return m_hidPipeEvents.fire(&IHIDPipeEventsCallback::onHIDPipeEventReceived, args);
    }
    default:
        return;
    }
}

void ReportDecoder::fireButton(HeadsetButton button) {
    m_deviceEvents.fire(&IDeviceEventsCallback::onButtonPressed, DeviceEventArgs{.button = button});
}

void ReportDecoder::fireBase(BaseEventType type) {
    m_baseEvents.fire(&IBaseEventsCallback::onBaseEventReceived, BaseEventArgs{.type = type});
}

void ReportDecoder::fireHeadsetState(HeadsetState state) {
    m_deviceEventsExt.fire(&IDeviceEventsExtCallback::onHeadsetStateChanged,
                           HeadsetStateEventArgs{.state = state});
}

std::wstring ReportDecoder::devicePath() const {
    wchar_t path[std::size(HeadsetStateEventArgs{}.name)] = {};
    return m_device->getDevicePath(path, std::size(path)) == DM_RESULT_SUCCESS ? path : L"";
}

void ReportDecoder::RFLinkChanged(bool up) {
    FUNCLOG;
    LOG_DEBUG("%s notifying listeners that audio state changed", __PRETTY_FUNCTION__);
    const DeviceEventArgs args{.button = HEADSET_BUTTON_AUDIO,
                               .audioState = up ? AUDIO_STATE_MONOON : AUDIO_STATE_MONOOFF};
    m_deviceEvents.fire(&IDeviceEventsCallback::onAudioStateChanged, args);
}

MOCState ReportDecoder::callState(uint8_t code) {
    const MocReport* const known = findMocReport(code);
    return known ? known->state : MOCState{};
}

void ReportDecoder::ProcessMOCDisplayData(const uint8_t* report, int32_t length) {
    FUNCLOG;
    m_hidPipeDecoder.setHidPipeInputReport(report, length);
}

void ReportDecoder::callStateReported(uint8_t code, bool on) {
    MOCEventArgs args{.on = on};
    if (const MocReport* const known = findMocReport(code)) {
        LOG_DEBUG("%s%s", __PRETTY_FUNCTION__, known->label);
        args.mocState = known->state;
    }
    if (args.mocState == MOC_STATE_MUTE && !args.on) fireHeadsetState(HEADSET_STATE_MOC_MUTE_OFF);
    LOG_DEBUG("%s notifying listeners that MOC report received", __PRETTY_FUNCTION__);
    m_mocEvents.fire(&IMOCEventsCallback::onMOCEvent, args);
}

// clang-format off
DMResult ReportDecoder::regCbDeviceEvents(IDeviceEventsCallback* cb) { return m_deviceEvents.subscribe(cb); }
DMResult ReportDecoder::unregCbDeviceEvents(IDeviceEventsCallback* cb) { return m_deviceEvents.cancel_subscription(cb); }
DMResult ReportDecoder::regCbDeviceEventsExt(IDeviceEventsExtCallback* cb) { return m_deviceEventsExt.subscribe(cb); }
DMResult ReportDecoder::unregCbDeviceEventsExt(IDeviceEventsExtCallback* cb) { return m_deviceEventsExt.cancel_subscription(cb); }
DMResult ReportDecoder::regCbBaseEvents(IBaseEventsCallback* cb) { return m_baseEvents.subscribe(cb); }
DMResult ReportDecoder::unregCbBaseEvents(IBaseEventsCallback* cb) { return m_baseEvents.cancel_subscription(cb); }
DMResult ReportDecoder::regCbMobilePresenceEvents(IMobilePresenceEventsCallback* cb) { return m_mobilePresence.subscribe(cb); }
DMResult ReportDecoder::unregCbMobilePresenceEvents(IMobilePresenceEventsCallback* cb) { return m_mobilePresence.cancel_subscription(cb); }
DMResult ReportDecoder::regCbMOCEvents(IMOCEventsCallback* cb) { return m_mocEvents.subscribe(cb); }
DMResult ReportDecoder::unregCbMOCEvents(IMOCEventsCallback* cb) { return m_mocEvents.cancel_subscription(cb); }
DMResult ReportDecoder::regCbAudioSenseEvents(IAudioSenseEventsCallback* cb) { return m_audioSense.subscribe(cb); }
DMResult ReportDecoder::unregCbAudioSenseEvents(IAudioSenseEventsCallback* cb) { return m_audioSense.cancel_subscription(cb); }
DMResult ReportDecoder::regCbHIDPipeEvents(IHIDPipeEventsCallback* cb) { return m_hidPipeEvents.subscribe(cb); }
DMResult ReportDecoder::unregCbHIDPipeEvents(IHIDPipeEventsCallback* cb) { return m_hidPipeEvents.cancel_subscription(cb); }
DMResult ReportDecoder::regCbMOCEventsExt(IMOCEventsExtCallback* cb) { return m_hidPipeDecoder.regCbMOCEventsExt(cb); }
DMResult ReportDecoder::unregCbMOCEventsExt(IMOCEventsExtCallback* cb) { return m_hidPipeDecoder.unregCbMOCEventsExt(cb); }
DMResult ReportDecoder::registerCallback(IDFUEventsCallback* cb) { return m_dfuEvents.subscribe(cb); }
DMResult ReportDecoder::unregisterCallback(IDFUEventsCallback* cb) { return m_dfuEvents.cancel_subscription(cb); }
// clang-format on
