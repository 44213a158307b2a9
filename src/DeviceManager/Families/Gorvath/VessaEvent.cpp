#include "DeviceManager/Families/Gorvath/VessaEvent.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/Usages.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/Common/CallFlags.h"
#include "DeviceManager/Common/SharedByDevice.h"
#include "DeviceManager/Common/VersionText.h"
#include "DeviceManager/Families/Gorvath/IVessaCommand.h"

#include <iterator>
#include <memory>
#include <string>

namespace {

/// Returns the two bytes in hexadecimal, such as "12.5" for 0x1205.
std::wstring versionText(uint32_t version) {
    return hexadecimal(version >> 8 & 0xFF) + L"." + hexadecimal(version & 0xFF);
}

} // namespace

bool VessaEvent::Report::read(USAGE usage, uint32_t& value) const {
    uint8_t id = 0;
    value = 0;
    return input.GetReportID(kVendorPage, usage, id) != DM_RESULT_SUCCESS ||
           input.GetData(kVendorPage, usage, bytes, length, value) == DM_RESULT_SUCCESS;
}

bool VessaEvent::Report::isOn(USAGE usage) const {
    uint32_t value = 0;
    return read(usage, value) && value == 1;
}

VessaEvent::VessaEvent(IDevice* device)
    : m_device(device), m_answers(sharedByDevice<Answers>(device)), m_mixer(device), m_activeUsages(device) {
    FUNCLOG;
    m_device->getDeviceAttributes(&m_attributes);
}

VessaEvent::~VessaEvent() = default;

IHostCommand* VessaEvent::hostCommand() const {
    IHostCommand* command = nullptr;
    m_device->getHostCommand(&command);
    return command;
}

DMResult VessaEvent::setInputReport(const uint8_t* bytes, int32_t length) {
    FUNCLOG;
    if (!bytes || length < 1) return DM_RESULT_FAIL;
    return DM_xcptnet([&] {
        const std::unique_ptr<IDeviceUsage, IDisposableDeleter> input(
            m_attributes ? m_attributes->GetDeviceUsage(ReportTypeInput) : nullptr);
        if (!input) return DM_RESULT_FAIL;
        const auto changes = m_activeUsages.update(*input, bytes, length);
        const Report report{*input, bytes, length};
        if (!changes || handle_ReportID(report)) return DM_RESULT_SUCCESS;
        if (hostCommand()) process_Events(*changes, report);
        return DM_RESULT_SUCCESS;
    });
}

// ---- Reports with a structure of their own

/// Handles a report that has a structure of its own. Returns false for a report that is a list of usages.
bool VessaEvent::handle_ReportID(const Report& report) {
    switch (report.bytes[0]) {
    case 3:
        SettingsReceived(report);
        return true;
    case 5:
        fireBase(VessaBaseEventArgs(VESSA_BASE_EVENT_REPORT_5));
        return true;
    case 6:
        VersionReceived(report);
        return true;
    case 7:
        MOCReceived(report);
        return true;
    default:
        return false;
    }
}

void VessaEvent::SettingsReceived(const Report& report) {
    if (report.length < 2) return;
    switch (report.bytes[1]) {
    case 0x11:
        return PasswordReceived(report);
    case 0x16:
        return FeatureLockReceived(report);
    case 0x20:
        return fireBase({VESSA_BASE_EVENT_REPORT_3_DATA_20, report.bytes, report.length});
    default:
        return;
    }
}

void VessaEvent::PasswordReceived(const Report& report) {
    FUNCLOG;
    if (report.length < 5) return;
    const bool hasNone = report.bytes[3] == 0x00 && report.bytes[4] == 0xFF;
    auto* const internal = interfaceOf<IVessaCommandInternal>(hostCommand());
    if (internal && hasNone) internal->SetPasswordState(false);

    const VessaBaseEventArgs password(VESSA_BASE_EVENT_PASSWORD, report.bytes, report.length);
    fireBase(password);
    BaseEventArgs args{.length = report.length, .type = BASE_EVENT_TYPE_PASSWORD};
    if (report.length <= static_cast<int32_t>(std::size(args.report)))
        password.get_Report(args.report, report.length);
    password.get_Password(args.password, std::size(args.password));
    m_baseEvents.fire(&IBaseEventsCallback::onBaseEventReceived, args);
}

void VessaEvent::FeatureLockReceived(const Report& report) {
    if (report.length < 7) return;
    const auto mask = static_cast<FeatureLock>(BitConverter::ToInt32(report.bytes, 3));
    fireBase(VessaBaseEventArgs(VESSA_BASE_EVENT_FEATURE_LOCK, mask));
    BaseEventArgs args{.length = kFeatureLockCount, .type = BASE_EVENT_TYPE_FEATURE_LOCK};
    for (int32_t i = 0; i < kFeatureLockCount; ++i)
        args.featureLock[i] = mask & 1u << i;
    m_baseEvents.fire(&IBaseEventsCallback::onBaseEventReceived, args);
}

void VessaEvent::VersionReceived(const Report& report) {
    FUNCLOG;
    uint32_t base = 0, headset = 0, processor = 0, type = 0;
    if (!report.read(VendorUsage::kBaseVersion, base) || !report.read(VendorUsage::kRemoteVersion, headset) ||
        !report.read(VendorUsage::kPICVersion, processor) || !report.read(VendorUsage::kHeadsetType, type))
        return;
    const auto headsetType = static_cast<HeadsetType>(type & 0xFF);
    m_vessaEvents.fire(
        &IVessaEventsCallback::onDeviceVersionReceived,
        DeviceVersionEventArgs(versionText(base), versionText(headset), versionText(processor), headsetType));
    auto* const internal = interfaceOf<IVessaCommandInternal>(hostCommand());
    if (!internal) return;
    internal->setBaseVersion(versionText(base));
    internal->setHeadsetVersion(versionText(headset));
    internal->setProcessorVersion(versionText(processor));
    internal->setHeadsetType(headsetType);
    m_baseEvents.fire(&IBaseEventsCallback::onBaseEventReceived,
                      BaseEventArgs{.type = BASE_EVENT_TYPE_VERSION});
}

void VessaEvent::MOCReceived(const Report& report) {
    if (report.length < 3) return;
    MOCEventArgs args{.on = report.bytes[2] == 1};
    for (const CallFlag& flag : kCallFlags)
        if (flag.usage == report.bytes[1]) args.mocState = flag.state;
    m_mocEvents.fire(&IMOCEventsCallback::onMOCEvent, args);
}

/// The usages of the report that answers a device-state request are the device's whole state.
void VessaEvent::DeviceStateReceived(const Report& report) {
    FUNCLOG;
    auto* const internal = interfaceOf<IVessaCommandInternal>(hostCommand());
    const auto* const ext = interfaceOf<IHostCommandExt>(hostCommand());
    if (!internal || !ext) return;
    internal->ResetDeviceStateRequest();

    std::wstring base, headset, processor;
    internal->getBaseVersion(base);
    internal->getHeadsetVersion(headset);
    internal->getProcessorVersion(processor);
    BatteryLevel battery{};
    ext->getBatteryLevel(battery);
    uint32_t headsets = 0;
    report.read(VendorUsage::kHeadsetsInConference, headsets);
    const auto link = [&](USAGE usage) { return report.isOn(usage) ? LINK_STATE_UP : LINK_STATE_DOWN; };
    m_vessaEvents.fire(
        &IVessaEventsCallback::onDeviceConfigReceived,
        DeviceConfigEventArgs(
            base, headset, processor, battery, internal->getMuteState(),
            report.isOn(VendorUsage::kDockState) ? HEADSET_STATE_UNDOCKED : HEADSET_STATE_DOCKED,
            report.isOn(VendorUsage::kInRange) ? HEADSET_STATE_IN_RANGE : HEADSET_STATE_OUT_OF_RANGE,
            static_cast<int32_t>(headsets),
            report.isOn(VendorUsage::kBandwidth) ? AUDIO_BANDWIDTH_WIDE_BAND : AUDIO_BANDWIDTH_NARROW_BAND,
            link(VendorUsage::kAudioLink), link(VendorUsage::kVOIPLink), link(VendorUsage::kPSTNLink),
            report.isOn(VendorUsage::kPSTNIncomingCall) ? PSTN_LINE_STATE_RINGING : PSTN_LINE_STATE_IDLE,
            internal->getDECTMode()));
}

// clang-format off
DMResult VessaEvent::regCbDeviceEvents(IDeviceEventsCallback* cb) { return m_deviceEvents.subscribe(cb); }
DMResult VessaEvent::unregCbDeviceEvents(IDeviceEventsCallback* cb) { return m_deviceEvents.cancel_subscription(cb); }
DMResult VessaEvent::regCbDeviceEventsExt(IDeviceEventsExtCallback* cb) { return m_deviceEventsExt.subscribe(cb); }
DMResult VessaEvent::unregCbDeviceEventsExt(IDeviceEventsExtCallback* cb) { return m_deviceEventsExt.cancel_subscription(cb); }
DMResult VessaEvent::regCbVessaEvents(IVessaEventsCallback* cb) { return m_vessaEvents.subscribe(cb); }
DMResult VessaEvent::unregCbVessaEvents(IVessaEventsCallback* cb) { return m_vessaEvents.cancel_subscription(cb); }
DMResult VessaEvent::regCbMOCEvents(IMOCEventsCallback* cb) { return m_mocEvents.subscribe(cb); }
DMResult VessaEvent::unregCbMOCEvents(IMOCEventsCallback* cb) { return m_mocEvents.cancel_subscription(cb); }
DMResult VessaEvent::regCbAudioSenseEvents(IAudioSenseEventsCallback* cb) { return m_audioSense.subscribe(cb); }
DMResult VessaEvent::unregCbAudioSenseEvents(IAudioSenseEventsCallback* cb) { return m_audioSense.cancel_subscription(cb); }
DMResult VessaEvent::regCbBaseEvents(IBaseEventsCallback* cb) { return m_baseEvents.subscribe(cb); }
DMResult VessaEvent::unregCbBaseEvents(IBaseEventsCallback* cb) { return m_baseEvents.cancel_subscription(cb); }
// clang-format on
