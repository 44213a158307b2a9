#pragma once

#include "DeviceManager/Common/ListenerEvents.h"

#include <span>
#include <variant>

/// How the decoded events of a device become listener events. Most rows are the same in both generations; a
/// listener hands in those that only it has. An event that no row names is dropped.
namespace EventTranslation {

template <typename From, typename To>
struct Mapping {
    From from;
    To to;
};

using HeadsetRow = Mapping<HeadsetState, HeadsetStateChange>;
using BaseRow = Mapping<BaseEventType, std::variant<BaseButton, BaseStateChange, ATDStateChange>>;

void headsetState(ListenerEvents& events, const HeadsetStateEventArgs& args,
                  std::span<const HeadsetRow> own = {});
void baseEvent(ListenerEvents& events, BaseEventType type, std::span<const BaseRow> own);
/// An unknown state is fired too, as ATD_STATE_CHANGE_UNKNOWN.
void mobileCall(ListenerEvents& events, MobileCallState state);

} // namespace EventTranslation
