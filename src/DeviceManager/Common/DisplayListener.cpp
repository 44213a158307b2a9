#include "DeviceManager/Common/DisplayListener.h"

#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IDeviceSettings.h"
#include "Api/Devices/IDeviceUsage.h"
#include "Api/Devices/IHostCommandInternal.h"
#include "Api/Devices/IVOIPCall.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/Usages.h"
#include "Base/TypeConverter.h"
#include "DeviceManager/Common/DeviceEventsSubscription.h"
#include "DeviceManager/Common/DialKeyHandler.h"
#include "DeviceManager/Common/HostCommandCall.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <utility>

namespace {

int32_t outputReportSize(IDeviceAttributes* attributes) {
    return attributes ? attributes->GetDeviceCaps()->OutputReportByteLength : 0;
}

uint8_t hidPipeReportId(IDeviceAttributes* attributes, uint16_t page) {
    uint8_t id = 0;
    if (!attributes) return id;
    const std::unique_ptr<IDeviceUsage, IDisposableDeleter> input(
        attributes->GetDeviceUsage(ReportTypeInput));
    if (input) input->GetReportID(page, VendorUsage::kCommandReport, id);
    return id;
}

} // namespace

DisplayListener::DisplayListener(IDevice* device, uint16_t page)
    : HostCommandListener(device, {.lineState = DM_RESULT_FAIL}), m_device(device),
      m_encoder(interfaceOf<IDeviceSettings>(m_device.getHostCommand()),
                outputReportSize(m_device.getDeviceAttributes()),
                hidPipeReportId(m_device.getDeviceAttributes(), page)) {}

void DisplayListener::subscribe() {
    RegisterForDeviceEvents(m_device.getDeviceEvents(), this);
    DialKeyHandler::Register(m_events.devicePath(), this);
}

void DisplayListener::unsubscribe() {
    UnRegisterForDeviceEvents(m_deviceEvents, this);
    DialKeyHandler::UnRegister(m_events.devicePath(), this);
}

// ---- Call control

DMResult DisplayListener::getDefaultLine(LineType& line) const {
    line = LINE_TYPE_VOIP;
    return DM_RESULT_NOT_SUPPORTED;
}

DMResult DisplayListener::inCall(bool active) {
    FUNCLOG;
    const std::lock_guard lock(m_inCallMutex);
    HostCommandListener::inCall(active);
    return DM_RESULT_SUCCESS;
}

// ---- The display

DMResult DisplayListener::setLocale(uint32_t locale) {
    FUNCLOG;
    return m_encoder.SetLocale(static_cast<int32_t>(locale));
}

DMResult DisplayListener::setPresence(DDSoftphoneID softphone, DDPresence presence) {
    FUNCLOG;
    return m_encoder.SetPresence(softphone, presence);
}

DMResult DisplayListener::setDefaultSoftphone(DDSoftphoneID softphone) {
    FUNCLOG;
    return m_encoder.SetDefaultSoftphone(softphone);
}

DMResult DisplayListener::setDateTime(const DM_DateTime& dateTime) {
    FUNCLOG;
    return m_encoder.SetDateTime(dateTime);
}

DMResult DisplayListener::setDateTimeFormat(uint32_t format) {
    FUNCLOG;
    return m_encoder.SetDateTimeFormat(format);
}

DMResult DisplayListener::setSoftphoneName(DDSoftphoneID softphone, const wchar_t* name) {
    FUNCLOG;
    return m_encoder.SetSoftphoneName(softphone, name);
}

DMResult DisplayListener::setMultiCallState(int32_t count, IDisplayDeviceCall** calls) {
    FUNCLOG;
    return m_encoder.SetMultiCallState(count, calls);
}

DDSoftphoneID DisplayListener::getSoftphoneID() {
    const std::lock_guard lock(m_makeCallMutex);
    return m_softphoneId;
}

const wchar_t* DisplayListener::getMakeCallName() {
    const std::lock_guard lock(m_makeCallMutex);
    return m_makeCallNames.empty() ? L"" : m_makeCallNames.back().c_str();
}

// ---- Device events

void DisplayListener::onButtonPressed(const DeviceEventArgs& args) {
    FUNCLOG;
    if (args.button == HEADSET_BUTTON_TALK && claimMakeCallName())
        m_events.baseButton(BASE_BUTTON_MAKE_CALL_FROM_CALL_LOG);
    else
        HostCommandListener::onButtonPressed(args);
}

bool DisplayListener::claimMakeCallName() {
    const std::lock_guard lock(m_makeCallMutex);
    if (m_pendingMakeCallName.empty()) return false;
    m_makeCallNames.push_back(std::exchange(m_pendingMakeCallName, {}));
    return true;
}

void DisplayListener::onHeadsetStateChanged(const HeadsetStateEventArgs& args) {
    FUNCLOG;
    if (args.state == HEADSET_STATE_SERIAL_NUMBER) m_events.headsetState(HS_STATE_CHANGE_SERIAL_NUMBER);
    if (args.state == HEADSET_STATE_MOC_MUTE_OFF) m_events.headsetState(HS_STATE_CHANGE_MOC_MUTE_OFF);
}

void DisplayListener::onBaseEventReceived(const BaseEventArgs& args) {
    FUNCLOG;
    switch (args.type) {
    case BASE_EVENT_TYPE_PSTN_LINK_UP:
        return m_events.baseState(BASE_STATE_CHANGE_PSTN_LINK_ESTABLISHED);
    case BASE_EVENT_TYPE_PSTN_LINK_DOWN:
        return m_events.baseState(BASE_STATE_CHANGE_PSTN_LINK_DOWN);
    case BASE_EVENT_TYPE_SERIAL_NUMBER:
        return m_events.baseState(BASE_STATE_CHANGE_SERIAL_NUMBER);
    case BASE_EVENT_TYPE_PSTN_INCOMING_CALL:
        return m_events.atdState(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON);
    case BASE_EVENT_TYPE_PSTN_INCOMING_CALL_ENDED:
        return m_events.atdState(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_OFF);
    case BASE_EVENT_TYPE_DIAL_PAD:
        if (auto* const command = interfaceOf<IHostCommandInternal>(m_hostCommand))
            DialKeyHandler::DialedKeyArrival(m_events.devicePath(), command);
        return;
    default:
        return;
    }
}

void DisplayListener::onHIDPipeEventReceived(const HIDPipeEventArgs& args) {
    FUNCLOG;
    // The record holds the message's first report only; a longer name ends with it.
    constexpr int32_t softphone = HidPipe::kFirstHeader, name = softphone + 1;
    const int32_t room = std::clamp<int32_t>(args.length, name, std::size(args.data)) - name;
    if (args.type != HID_PIPE_EVENT_REPORT || args.data[3] != static_cast<uint8_t>(HIDPipeCommand::MakeCall))
        return;
    const int32_t length = BitConverter::ToInt16(args.data, 5);
    const std::lock_guard lock(m_makeCallMutex);
    m_softphoneId = args.data[softphone];
    if (length > 0) m_pendingMakeCallName = HidPipe::readText(args.data + name, std::min(length - 1, room));
}

void DisplayListener::onPresenceChanged(const MobilePresenceEventArgs& args) {
    FUNCLOG;
    switch (args.state) {
    case MOBILE_CALL_STATE_IDLE:
        return m_events.atdState(ATD_STATE_CHANGE_MOBILE_CALL_ENDED);
    case MOBILE_CALL_STATE_INCOMING:
        return m_events.atdState(ATD_STATE_CHANGE_MOBILE_INCOMING);
    case MOBILE_CALL_STATE_OUTGOING:
    case MOBILE_CALL_STATE_ONCALL:
        return m_events.atdState(ATD_STATE_CHANGE_MOBILE_ON_CALL);
    default:
        return m_events.atdState(ATD_STATE_CHANGE_UNKNOWN);
    }
}

void DisplayListener::DialedKeyArrival(const uint32_t& key) {
    FUNCLOG;
    m_events.baseButton(BASE_BUTTON_DIAL_PAD, key);
}
