#include "DeviceManager/SecondGeneration/Events/BaseDeviceListener2.h"

#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/DeviceEventsSubscription.h"
#include "DeviceManager/Common/EventTranslation.h"
#include "DeviceManager/Common/HostCommandCall.h"

namespace {

constexpr auto kAudioStreamingChanged = static_cast<BaseStateChange>(24);
constexpr auto kVOIPToPSTNMixOn = static_cast<BaseStateChange>(25);
constexpr auto kVOIPToPSTNMixOff = static_cast<BaseStateChange>(26);

// clang-format off
constexpr EventTranslation::HeadsetRow kHeadsetStates[] = {
    {HEADSET_STATE_CONNECTED,       HS_STATE_CHANGE_CONNECTED},
    {HEADSET_STATE_DISCONNECTED,    HS_STATE_CHANGE_DISCONNECTED},
    {HEADSET_STATE_QD_CONNECTED,    HS_STATE_CHANGE_QD_CONNECTED},
    {HEADSET_STATE_QD_DISCONNECTED, HS_STATE_CHANGE_QD_DISCONNECTED},
};

constexpr EventTranslation::BaseRow kBaseEvents[] = {
    {BASE_EVENT_TYPE_HEADSET_CONNECTED,    BASE_STATE_CHANGE_HEADSET_CONNECTED},
    {BASE_EVENT_TYPE_HEADSET_DISCONNECTED, BASE_STATE_CHANGE_HEADSET_DISCONNECTED},
    {BASE_EVENT_TYPE_RX_AUDIO_ON,          BASE_STATE_CHANGE_RX_STATE_UP},
    {BASE_EVENT_TYPE_RX_AUDIO_OFF,         BASE_STATE_CHANGE_RX_STATE_DOWN},
    {BASE_EVENT_TYPE_TX_AUDIO_ON,          BASE_STATE_CHANGE_TX_STATE_UP},
    {BASE_EVENT_TYPE_TX_AUDIO_OFF,         BASE_STATE_CHANGE_TX_STATE_DOWN},
    {BASE_EVENT_TYPE_BT_AUDIO_STREAMING,   kAudioStreamingChanged},
    {BASE_EVENT_TYPE_VOIP_TO_PSTN_MIX_ON,  kVOIPToPSTNMixOn},
    {BASE_EVENT_TYPE_VOIP_TO_PSTN_MIX_OFF, kVOIPToPSTNMixOff},
};
// clang-format on

} // namespace

BaseDeviceListener2::BaseDeviceListener2(IDevice* device)
    : HostCommandListener(device, {DM_RESULT_FAIL, DM_RESULT_FAIL}) {
    FUNCLOG;
    RegisterForDeviceEvents(m_deviceEvents, this);
}

void BaseDeviceListener2::unsubscribe() {
    FUNCLOG;
    UnRegisterForDeviceEvents(m_deviceEvents, this);
}

// ---- Requests

DMResult BaseDeviceListener2::getDefaultLine(LineType& line) const {
    FUNCLOG;
    const bool hasLine =
        m_attributes && m_attributes->HasValUsage(kSecondGenerationPage, SecondGenerationUsage::kPhoneLine,
                                                  ReportTypeFeature);
    return hasLine ? HostCommandListener::getDefaultLine(line) : DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseDeviceListener2::getAudioLinkState(AudioLinkState& state) const {
    FUNCLOG;
    return callHostCommand<IHostCommandExt>(m_hostCommand, DM_RESULT_FAIL,
                                            [&](auto& host) { return host.getAudioLinkState(state); });
}

DMResult BaseDeviceListener2::getAudioLocation(AudioLocation& location) const {
    FUNCLOG;
    return callHostCommand<IHostCommandExt>(m_hostCommand, DM_RESULT_FAIL,
                                            [&](auto& host) { return host.getAudioLocation(location); });
}

DMResult BaseDeviceListener2::setInterfaceMixing(LineType first, LineType second, bool on) {
    FUNCLOG;
    return callHostCommand<IHostCommandExt>(m_hostCommand, DM_RESULT_FAIL, [&](auto& host) {
        return host.setInterfaceMixing(first, second, on);
    });
}

// ---- Events

void BaseDeviceListener2::onHeadsetStateChanged(const HeadsetStateEventArgs& args) {
    FUNCLOG;
    EventTranslation::headsetState(m_events, args, kHeadsetStates);
}

void BaseDeviceListener2::onBaseEventReceived(const BaseEventArgs& args) {
    FUNCLOG;
    EventTranslation::baseEvent(m_events, args.type, kBaseEvents);
}

void BaseDeviceListener2::onPresenceChanged(const MobilePresenceEventArgs& args) {
    FUNCLOG;
    EventTranslation::mobileCall(m_events, args.state);
}

void BaseDeviceListener2::onAALAcousticIncidentReportRecieved(
    const AALAcousticIncidentReportEventArgs& args) {
    LOG_INFO("AAL acoustic incident report: active limiters: %u, incident duration: %u, pre limiter SPL "
             "estimate: %g"
             ", gain Reduction: %g",
             args.activeLimiters, args.duration, args.preLimiterSplEstimate, args.postLimiterSplEstimate);
}

void BaseDeviceListener2::onAALTWAReportRecieved(const AALTWAReportEventArgs& args) {
    LOG_INFO("AAL TWA report: pre Limiter Long Term SPL Estimate: %g, estimateOfTheLongTermAverageSPL: %g",
             args.preLimiterSplEstimate, args.postLimiterSplEstimate);
}

void BaseDeviceListener2::simulateMakeBreakEvent(bool connected) {
    m_events.headsetState(connected ? HS_STATE_CHANGE_CONNECTED : HS_STATE_CHANGE_DISCONNECTED);
}
