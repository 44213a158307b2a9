#include "DeviceManager/Common/EventTranslation.h"

#include <optional>

namespace EventTranslation {

namespace {

template <typename Table, typename From>
auto lookUp(const Table& table, From value) -> std::optional<decltype(table[0].to)> {
    for (const auto& row : table)
        if (row.from == value) return row.to;
    return std::nullopt;
}

// clang-format off
constexpr HeadsetRow kHeadsetStates[] = {
    {HEADSET_STATE_IN_RANGE,        HS_STATE_CHANGE_IN_RANGE},
    {HEADSET_STATE_OUT_OF_RANGE,    HS_STATE_CHANGE_OUT_OF_RANGE},
    {HEADSET_STATE_DOCKED,          HS_STATE_CHANGE_DOCKED},
    {HEADSET_STATE_UNDOCKED,        HS_STATE_CHANGE_UNDOCKED},
    {HEADSET_STATE_IN_CONFERENCE,   HS_STATE_CHANGE_IN_CONFERENCE},
    {HEADSET_STATE_DON,             HS_STATE_CHANGE_DON},
    {HEADSET_STATE_DOFF,            HS_STATE_CHANGE_DOFF},
    {HEADSET_STATE_DOCKED_CHARGING, HS_STATE_CHANGE_DOCKED_CHARGING},
    {HEADSET_STATE_PRODUCT_NAME,    HS_STATE_CHANGE_PRODUCT_NAME},
    {HEADSET_STATE_BATTERY_INFO,    HS_STATE_CHANGE_BATTERY_LEVEL},
    {HEADSET_STATE_SERIAL_NUMBER,   HS_STATE_CHANGE_SERIAL_NUMBER},
    {HEADSET_STATE_MOC_MUTE_OFF,    HS_STATE_CHANGE_MOC_MUTE_OFF},
};

constexpr Mapping<int32_t, HeadsetStateChange> kProximities[] = {
    {0, HS_STATE_CHANGE_PROXIMITY_UNKNOWN},
    {1, HS_STATE_CHANGE_NEAR},
    {2, HS_STATE_CHANGE_FAR},
    {3, HS_STATE_CHANGE_PROXIMITY_DISABLED},
    {4, HS_STATE_CHANGE_PROXIMITY_ENABLED},
};

constexpr BaseRow kBaseEvents[] = {
    {BASE_EVENT_TYPE_PSTN_TALK,                      BASE_BUTTON_PSTN_TALK},
    {BASE_EVENT_TYPE_VOIP_TALK,                      BASE_BUTTON_VOIP_TALK},
    {BASE_EVENT_TYPE_SUBSCRIBE,                      BASE_BUTTON_SUBSCRIBE},
    {BASE_EVENT_TYPE_PSTN_TALK_HELD,                 BASE_BUTTON_PSTN_TALK_HELD},
    {BASE_EVENT_TYPE_VOIP_TALK_HELD,                 BASE_BUTTON_VOIP_TALK_HELD},
    {BASE_EVENT_TYPE_SUBSCRIBE_HELD,                 BASE_BUTTON_SUBSCRIBE_HELD},
    {BASE_EVENT_TYPE_PSTN_TALK_AND_SUBSCRIBE_HELD,   BASE_BUTTON_PSTN_TALK_AND_SUBSCRIBE_HELD},
    {BASE_EVENT_TYPE_PSTN_TALK_AND_VOIP_TALK_HELD,   BASE_BUTTON_PSTN_TALK_AND_VOIP_TALK_HELD},
    {BASE_EVENT_TYPE_MOBILE_TALK,                    BASE_BUTTON_MOBILE_TALK},
    {BASE_EVENT_TYPE_MOBILE_TALK_HELD,               BASE_BUTTON_MOBILE_TALK_HELD},
    {BASE_EVENT_TYPE_PSTN_TALK_AND_MOBILE_TALK_HELD, BASE_BUTTON_PSTN_TALK_AND_MOBILE_TALK_HELD},
    {BASE_EVENT_TYPE_VOIP_TALK_AND_MOBILE_TALK_HELD, BASE_BUTTON_VOIP_TALK_AND_MOBILE_TALK_HELD},
    {BASE_EVENT_TYPE_DIAL_PAD,                       BASE_BUTTON_DIAL_PAD},
    {BASE_EVENT_TYPE_PSTN_LINK_UP,                   BASE_STATE_CHANGE_PSTN_LINK_ESTABLISHED},
    {BASE_EVENT_TYPE_PSTN_LINK_DOWN,                 BASE_STATE_CHANGE_PSTN_LINK_DOWN},
    {BASE_EVENT_TYPE_VOIP_LINK_UP,                   BASE_STATE_CHANGE_VOIP_LINK_ESTABLISHED},
    {BASE_EVENT_TYPE_VOIP_LINK_DOWN,                 BASE_STATE_CHANGE_VOIP_LINK_DOWN},
    {BASE_EVENT_TYPE_MOBILE_LINK_UP,                 BASE_STATE_CHANGE_MOBILE_LINK_ESTABLISHED},
    {BASE_EVENT_TYPE_MOBILE_LINK_DOWN,               BASE_STATE_CHANGE_MOBILE_LINK_DOWN},
    {BASE_EVENT_TYPE_INTERFACE_HOLD_STATE,           BASE_STATE_CHANGE_INTERFACE_STATE_CHANGED},
    {BASE_EVENT_TYPE_AUDIO_LOCATION,                 BASE_STATE_CHANGE_AUDIO_LOCATION_CHANGED},
    {BASE_EVENT_TYPE_SERIAL_NUMBER,                  BASE_STATE_CHANGE_SERIAL_NUMBER},
    {BASE_EVENT_TYPE_PSTN_INCOMING_CALL,             ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON},
    {BASE_EVENT_TYPE_PSTN_INCOMING_CALL_ENDED,       ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_OFF},
    {BASE_EVENT_TYPE_DESKPHONE_HEADSET,              ATD_STATE_CHANGE_DESKPHONE_HEADSET},
};

constexpr Mapping<MobileCallState, ATDStateChange> kMobileCallStates[] = {
    {MOBILE_CALL_STATE_IDLE,      ATD_STATE_CHANGE_MOBILE_CALL_ENDED},
    {MOBILE_CALL_STATE_INCOMING,  ATD_STATE_CHANGE_MOBILE_INCOMING},
    {MOBILE_CALL_STATE_OUTGOING,  ATD_STATE_CHANGE_MOBILE_ON_CALL},
    {MOBILE_CALL_STATE_ONCALL,    ATD_STATE_CHANGE_MOBILE_ON_CALL},
    {MOBILE_CALL_STATE_CALLER_ID, ATD_STATE_CHANGE_MOBILE_CALLER_ID},
};
// clang-format on

} // namespace

void headsetState(ListenerEvents& events, const HeadsetStateEventArgs& args,
                  std::span<const HeadsetRow> own) {
    auto change = args.state == HEADSET_STATE_PROXIMITY ? lookUp(kProximities, args.proximity)
                                                        : lookUp(kHeadsetStates, args.state);
    if (!change) change = lookUp(own, args.state);
    if (change) events.headsetState(*change);
}

void baseEvent(ListenerEvents& events, BaseEventType type, std::span<const BaseRow> own) {
    auto change = lookUp(kBaseEvents, type);
    if (!change) change = lookUp(own, type);
    if (!change) return;
    if (const auto* const button = std::get_if<BaseButton>(&*change)) events.baseButton(*button);
    if (const auto* const state = std::get_if<BaseStateChange>(&*change)) events.baseState(*state);
    if (const auto* const state = std::get_if<ATDStateChange>(&*change)) events.atdState(*state);
}

void mobileCall(ListenerEvents& events, MobileCallState state) {
    events.atdState(lookUp(kMobileCallStates, state).value_or(ATD_STATE_CHANGE_UNKNOWN));
}

} // namespace EventTranslation
