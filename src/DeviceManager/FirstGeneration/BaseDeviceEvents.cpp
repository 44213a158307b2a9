#include "DeviceManager/FirstGeneration/BaseDeviceEvents.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/UsageChanges.h"
#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

namespace {

constexpr uint8_t kDfuIgnored = 0xFF; // second byte of a firmware-update report that tells nothing

} // namespace

BaseDeviceEvents::BaseDeviceEvents(IDevice* device) : m_device(device), m_audioMixer(device) {
    FUNCLOG;
    m_device->getDeviceAttributes(&m_attributes);
    m_device->getHostCommand(&m_hostCommand);
    InitReportIDs();
}

BaseDeviceEvents::~BaseDeviceEvents() = default;

void BaseDeviceEvents::InitReportIDs() {
    const InputUsage input = inputUsage();
    if (!input) return;
    const auto find = [&](USAGE usage) -> std::optional<uint8_t> {
        uint8_t id = 0;
        if (input->GetReportID(kVendorPage, usage, id) != DM_RESULT_SUCCESS) return std::nullopt;
        return id;
    };
    m_versionReport = find(VendorUsage::kBaseVersion);
    if (!m_versionReport) m_versionReport = find(VendorUsage::kHeadsetType);
    m_dfuReport = find(VendorUsage::kDFUReport);
    m_commandReport = find(VendorUsage::kCommandReport);
    m_mocReport = find(VendorUsage::kMOCReport);
    m_tavikVersionReport = find(VendorUsage::kTavikVersion);
    m_presenceReport = find(VendorUsage::kWearingState);
}

BaseDeviceEvents::InputUsage BaseDeviceEvents::inputUsage() const {
    return InputUsage(m_attributes ? m_attributes->GetDeviceUsage(ReportTypeInput) : nullptr);
}

std::optional<uint32_t> BaseDeviceEvents::readData(USAGE usage, const uint8_t* report, int32_t length) const {
    const InputUsage input = inputUsage();
    unsigned value = 0;
    if (!input || input->GetData(kVendorPage, usage, report, length, value) != DM_RESULT_SUCCESS)
        return std::nullopt;
    return value;
}

DMResult BaseDeviceEvents::setInputReport(const uint8_t* report, int32_t length) {
    FUNCLOG;
    if (!report || length < 1) return DM_RESULT_FAIL;
    return xcptnet(DM_RESULT_FAIL, [&] {
        const uint8_t id = report[0];
        if (m_versionReport == id) {
            LOG_DEBUG("Version report received");
            GetVersion(report, length);
        } else if (m_tavikVersionReport == id) {
            LOG_DEBUG("Tavik Version report received");
            GetTavikVersion(report, length);
        } else if (m_presenceReport == id) {
            HandlePresence(report, length);
        } else if (m_dfuReport == id) {
            if (length > 1 && report[1] != kDfuIgnored)
                m_dfuEvents.fire(&IDFUEventsCallback::onDFUEventReceived, DFUEventArgs(DFU_EVENT_ACK));
        } else if (m_commandReport == id) {
            commandReportReceived(report, length);
        } else if (id == 7 || m_mocReport == id) {
            LOG_DEBUG("MOC report received");
            HandleMOCReport(report, length);
        } else {
            return usageReportReceived(report, length);
        }
        return DM_RESULT_SUCCESS;
    });
}

void BaseDeviceEvents::commandReportReceived(const uint8_t* report, int32_t length) {
    if (length < 2 || settingsAnswerReceived(report, length)) return;
    const auto fireDfu = [&](DFUEventType type) {
        m_dfuEvents.fire(&IDFUEventsCallback::onDFUEventReceived, DFUEventArgs(type, report, length));
    };
    switch (report[1]) {
    case 0x5F:
        return MobileCallerIDReceived(report, length);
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

void BaseDeviceEvents::hidPipeReportReceived(const uint8_t* report, int32_t length) {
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

DMResult BaseDeviceEvents::usageReportReceived(const uint8_t* report, int32_t length) {
    const InputUsage input = inputUsage();
    std::optional<UsageChanges> changes;
    try {
        if (input) changes = readUsageChanges(*input, m_previousUsages, report, length);
    } catch (const DevMgrExc&) {
        LOG_WARN("Fetching usages from report buffer failed. Not able to parse input report");
        return DM_RESULT_FAIL;
    }
    if (!changes) {
        LOG_WARN("GetMaxUsageListLength() returned 0. Not able to parse input report");
        return DM_RESULT_FAIL;
    }
    for (const USAGE usage : changes->made)
        ProcessMakeUsage(usage, report, length);
    for (const USAGE usage : changes->broken)
        ProcessBreakUsage(usage, report, length);
    m_previousUsages = std::move(changes->active);
    return DM_RESULT_SUCCESS;
}

// clang-format off
DMResult BaseDeviceEvents::regCbDeviceEvents(IDeviceEventsCallback* cb) { return m_deviceEvents.subscribe(cb); }
DMResult BaseDeviceEvents::unregCbDeviceEvents(IDeviceEventsCallback* cb) { return m_deviceEvents.cancel_subscription(cb); }
DMResult BaseDeviceEvents::regCbDeviceEventsExt(IDeviceEventsExtCallback* cb) { return m_deviceEventsExt.subscribe(cb); }
DMResult BaseDeviceEvents::unregCbDeviceEventsExt(IDeviceEventsExtCallback* cb) { return m_deviceEventsExt.cancel_subscription(cb); }
DMResult BaseDeviceEvents::regCbBaseEvents(IBaseEventsCallback* cb) { return m_baseEvents.subscribe(cb); }
DMResult BaseDeviceEvents::unregCbBaseEvents(IBaseEventsCallback* cb) { return m_baseEvents.cancel_subscription(cb); }
DMResult BaseDeviceEvents::regCbMobilePresenceEvents(IMobilePresenceEventsCallback* cb) { return m_mobilePresence.subscribe(cb); }
DMResult BaseDeviceEvents::unregCbMobilePresenceEvents(IMobilePresenceEventsCallback* cb) { return m_mobilePresence.cancel_subscription(cb); }
DMResult BaseDeviceEvents::regCbMOCEvents(IMOCEventsCallback* cb) { return m_mocEvents.subscribe(cb); }
DMResult BaseDeviceEvents::unregCbMOCEvents(IMOCEventsCallback* cb) { return m_mocEvents.cancel_subscription(cb); }
DMResult BaseDeviceEvents::regCbAudioSenseEvents(IAudioSenseEventsCallback* cb) { return m_audioSense.subscribe(cb); }
DMResult BaseDeviceEvents::unregCbAudioSenseEvents(IAudioSenseEventsCallback* cb) { return m_audioSense.cancel_subscription(cb); }
DMResult BaseDeviceEvents::regCbHIDPipeEvents(IHIDPipeEventsCallback* cb) { return m_hidPipeEvents.subscribe(cb); }
DMResult BaseDeviceEvents::unregCbHIDPipeEvents(IHIDPipeEventsCallback* cb) { return m_hidPipeEvents.cancel_subscription(cb); }
DMResult BaseDeviceEvents::regCbMOCEventsExt(IMOCEventsExtCallback* cb) { return m_hidPipeDecoder.regCbMOCEventsExt(cb); }
DMResult BaseDeviceEvents::unregCbMOCEventsExt(IMOCEventsExtCallback* cb) { return m_hidPipeDecoder.unregCbMOCEventsExt(cb); }
DMResult BaseDeviceEvents::registerCallback(IDFUEventsCallback* cb) { return m_dfuEvents.subscribe(cb); }
DMResult BaseDeviceEvents::unregisterCallback(IDFUEventsCallback* cb) { return m_dfuEvents.cancel_subscription(cb); }
// clang-format on
