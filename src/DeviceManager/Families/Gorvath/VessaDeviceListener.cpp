#include "DeviceManager/Families/Gorvath/VessaDeviceListener.h"

#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/DeviceEventsSubscription.h"
#include "DeviceManager/Common/HostCommandCall.h"
#include "DeviceManager/Families/Gorvath/IVessaCommand.h"

#include <algorithm>
#include <iterator>
#include <variant>

namespace {

struct BaseChange {
    VessaBaseEventType event;
    std::variant<BaseButton, BaseStateChange, ATDStateChange> change;
};

// clang-format off
constexpr BaseChange kBaseChanges[] = {
    {VESSA_BASE_EVENT_PSTN_TALK,                    BASE_BUTTON_PSTN_TALK},
    {VESSA_BASE_EVENT_VOIP_TALK,                    BASE_BUTTON_VOIP_TALK},
    {VESSA_BASE_EVENT_SUBSCRIBE,                    BASE_BUTTON_SUBSCRIBE},
    {VESSA_BASE_EVENT_PSTN_TALK_HELD,               BASE_BUTTON_PSTN_TALK_HELD},
    {VESSA_BASE_EVENT_VOIP_TALK_HELD,               BASE_BUTTON_VOIP_TALK_HELD},
    {VESSA_BASE_EVENT_SUBSCRIBE_HELD,               BASE_BUTTON_SUBSCRIBE_HELD},
    {VESSA_BASE_EVENT_PSTN_TALK_AND_SUBSCRIBE_HELD, BASE_BUTTON_PSTN_TALK_AND_SUBSCRIBE_HELD},
    {VESSA_BASE_EVENT_PSTN_TALK_AND_VOIP_TALK_HELD, BASE_BUTTON_PSTN_TALK_AND_VOIP_TALK_HELD},
    {VESSA_BASE_EVENT_PSTN_INCOMING_CALL,           ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON},
    {VESSA_BASE_EVENT_PSTN_INCOMING_CALL_ENDED,     ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_OFF},
    {VESSA_BASE_EVENT_PSTN_LINK_ESTABLISHED,        BASE_STATE_CHANGE_PSTN_LINK_ESTABLISHED},
    {VESSA_BASE_EVENT_VOIP_LINK_ESTABLISHED,        BASE_STATE_CHANGE_VOIP_LINK_ESTABLISHED},
    {VESSA_BASE_EVENT_PSTN_LINK_DOWN,               BASE_STATE_CHANGE_PSTN_LINK_DOWN},
    {VESSA_BASE_EVENT_VOIP_LINK_DOWN,               BASE_STATE_CHANGE_VOIP_LINK_DOWN},
    {VESSA_BASE_EVENT_RF_LINK_WIDE_BAND,            BASE_STATE_CHANGE_RF_LINK_WIDE_BAND},
    {VESSA_BASE_EVENT_RF_LINK_NARROW_BAND,          BASE_STATE_CHANGE_RF_LINK_NARROW_BAND},
};

HeadsetStateChange headsetStateChange(HeadsetState state) {
    switch (state) {
    case HEADSET_STATE_IN_RANGE:      return HS_STATE_CHANGE_IN_RANGE;
    case HEADSET_STATE_OUT_OF_RANGE:  return HS_STATE_CHANGE_OUT_OF_RANGE;
    case HEADSET_STATE_DOCKED:        return HS_STATE_CHANGE_DOCKED;
    case HEADSET_STATE_UNDOCKED:      return HS_STATE_CHANGE_UNDOCKED;
    case HEADSET_STATE_IN_CONFERENCE: return HS_STATE_CHANGE_IN_CONFERENCE;
    default:                          return HS_STATE_CHANGE_UNKNOWN;
    }
}
// clang-format on

} // namespace

VessaDeviceListener::VessaDeviceListener(IDevice* device)
    : HostCommandListener(device, {.request = DM_RESULT_FAIL, .lineState = DM_RESULT_FAIL}) {
    FUNCLOG;
    RegisterForDeviceEvents(m_deviceEvents, this);
    if (auto* const events = interfaceOf<IVessaEvents>(m_deviceEvents)) events->regCbVessaEvents(this);
}

void VessaDeviceListener::unsubscribe() {
    FUNCLOG;
    UnRegisterForDeviceEvents(m_deviceEvents, this);
    if (auto* const events = interfaceOf<IVessaEvents>(m_deviceEvents)) events->unregCbVessaEvents(this);
}

// ---- Requests

DMResult VessaDeviceListener::getAudioState(AudioState& state) const {
    state = AUDIO_STATE_UNKNOWN;
    return HostCommandListener::getAudioState(state);
}

DMResult VessaDeviceListener::getAudioMixerState(int32_t& state) const {
    FUNCLOG;
    // `getCallMuteState` returns 0 without an answer of the base, which would mean that all lines are open.
    return callHostCommand<IDeviceFeatureAccess>(m_hostCommand, DM_RESULT_NOT_SUPPORTED, [&](auto& command) {
        uint32_t value = 0;
        const DMResult result = command.getFeatureValue(VendorUsage::kVessaCallMute, value);
        if (result == DM_RESULT_SUCCESS) state = static_cast<int32_t>(value);
        return result;
    });
}

DMResult VessaDeviceListener::setAudioMixerState(int32_t state) {
    FUNCLOG;
    return callHostCommand<IVessaCommand>(m_hostCommand, DM_RESULT_FAIL,
                                          [&](auto& command) { return command.setCallMuteState(state); });
}

DMResult VessaDeviceListener::setDefaultLine(LineType line) {
    return line == kUnknownLine ? DM_RESULT_ILLEGAL_ARGUMENT : HostCommandListener::setDefaultLine(line);
}

// ---- Events

void VessaDeviceListener::onBatteryLevelChanged(const BatteryLevelEventArgs&) {
    FUNCLOG;
    m_events.headsetState(HS_STATE_CHANGE_BATTERY_LEVEL);
}

void VessaDeviceListener::onHeadsetStateChanged(const HeadsetStateEventArgs& args) {
    FUNCLOG;
    m_events.headsetState(headsetStateChange(args.state));
}

void VessaDeviceListener::onBaseButtonPressed(const VessaBaseEventArgs& args) {
    FUNCLOG;
    const auto* const row = std::ranges::find(kBaseChanges, args.get_VessaBaseEvent(), &BaseChange::event);
    if (row == std::end(kBaseChanges)) return;
    if (const auto* const button = std::get_if<BaseButton>(&row->change)) m_events.baseButton(*button);
    if (const auto* const state = std::get_if<BaseStateChange>(&row->change)) m_events.baseState(*state);
    if (const auto* const state = std::get_if<ATDStateChange>(&row->change)) m_events.atdState(*state);
}

void VessaDeviceListener::onCallMuteChanged(const CallMuteEventArgs&) {
    FUNCLOG;
    m_events.baseState(BASE_STATE_CHANGE_AUDIO_MIXER);
}
