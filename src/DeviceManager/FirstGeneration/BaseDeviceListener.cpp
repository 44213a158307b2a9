#include "DeviceManager/FirstGeneration/BaseDeviceListener.h"

#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/DeviceEventsSubscription.h"
#include "DeviceManager/Common/EventTranslation.h"
#include "DeviceManager/Common/HostCommandCall.h"

namespace {

struct LineEvents {
    LineType type;
    BaseEventType opens, closes;
};

// clang-format off
constexpr LineEvents kLineEvents[] = {
    {LINE_TYPE_PSTN, BASE_EVENT_TYPE_PSTN_LINK_UP, BASE_EVENT_TYPE_PSTN_LINK_DOWN},
    {LINE_TYPE_VOIP, BASE_EVENT_TYPE_VOIP_LINK_UP, BASE_EVENT_TYPE_VOIP_LINK_DOWN},
};
// clang-format on

} // namespace

BaseDeviceListener::BaseDeviceListener(IDevice* device) : HostCommandListener(device, {}) {
    FUNCLOG;
    RegisterForDeviceEvents(m_deviceEvents, this);
}

void BaseDeviceListener::unsubscribe() {
    FUNCLOG;
    UnRegisterForDeviceEvents(m_deviceEvents, this);
}

DMResult BaseDeviceListener::getDeskrest(bool& on) const {
    FUNCLOG;
    const bool hasDeskrest =
        m_attributes && m_attributes->HasBtnUsage(VendorUsage::kDeskrest, ReportTypeFeature);
    return hasDeskrest ? HostCommandListener::getDeskrest(on) : DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseDeviceListener::setDeskrest(bool on) {
    FUNCLOG;
    const bool hasDeskrest =
        m_attributes && m_attributes->HasBtnUsage(VendorUsage::kDeskrest, ReportTypeFeature);
    return hasDeskrest ? HostCommandListener::setDeskrest(on) : DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseDeviceListener::getAudioLinkState(AudioLinkState& state) const {
    FUNCLOG;
    if (!m_attributes || !m_attributes->HasValUsage(VendorUsage::kAudioLinkState, ReportTypeFeature))
        return DM_RESULT_NOT_SUPPORTED;
    return callHostCommand<IHostCommandExt>(m_hostCommand, DM_RESULT_NOT_SUPPORTED,
                                            [&](auto& command) { return command.getAudioLinkState(state); });
}

DMResult BaseDeviceListener::getAudioLocation(AudioLocation& location) const {
    FUNCLOG;
    return callHostCommand<IHostCommandExt>(m_hostCommand, DM_RESULT_NOT_SUPPORTED, [&](auto& command) {
        return command.getAudioLocation(location);
    });
}

void BaseDeviceListener::onHeadsetStateChanged(const HeadsetStateEventArgs& args) {
    FUNCLOG;
    EventTranslation::headsetState(m_events, args);
}

void BaseDeviceListener::onBaseEventReceived(const BaseEventArgs& args) {
    FUNCLOG;
    for (const LineEvents& line : kLineEvents)
        if (args.type == line.opens || args.type == line.closes)
            m_mute->lineChanged(line.type, args.type == line.opens);
    static constexpr EventTranslation::BaseRow kOwn[] = {
        {BASE_EVENT_TYPE_MOBILE_CONNECTED, BASE_STATE_CHANGE_MOBILE_CONNECTED},
        {BASE_EVENT_TYPE_MOBILE_DISCONNECTED, BASE_STATE_CHANGE_MOBILE_DISCONNECTED},
    };
    EventTranslation::baseEvent(m_events, args.type, kOwn);
}

void BaseDeviceListener::onPresenceChanged(const MobilePresenceEventArgs& args) {
    FUNCLOG;
    EventTranslation::mobileCall(m_events, args.state);
}
