// What each vendor usage of a first-generation device means when it becomes active or inactive.

#include "Api/Devices/IDeviceAttributes.h"
#include "DeviceManager/FirstGeneration/BaseDeviceEvents.h"
#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

#include <algorithm>
#include <iterator>
#include <variant>

struct BaseDeviceEvents::UsageTables {
    using Events = BaseDeviceEvents;
    using Step = void (*)(Events&, const uint8_t* report, int32_t length);
    /// What the usage does: press this button, report this base event or headset state, take a step, or
    /// nothing.
    using Action = std::variant<std::monostate, HeadsetButton, BaseEventType, HeadsetState, Step>;

    struct Row {
        USAGE usage;
        const char* label;
        Action action;
    };

    static const Row kMake[];
    static const Row kBreak[];

    static void run(const Action& action, Events& events, const uint8_t* report, int32_t length) {
        if (const auto* const button = std::get_if<HeadsetButton>(&action)) events.fireButton(*button);
        if (const auto* const type = std::get_if<BaseEventType>(&action)) events.fireBase(*type);
        if (const auto* const state = std::get_if<HeadsetState>(&action)) events.HeadsetStateChanged(*state);
        if (const auto* const step = std::get_if<Step>(&action)) (*step)(events, report, length);
    }

    /// The step that calls this operation with these values.
    template <auto Operation, auto... Values>
    static constexpr Step call =
        [](Events& events, const uint8_t*, int32_t) { (events.*Operation)(Values...); };

    static void mobilePresence(Events& events, const uint8_t* report, int32_t length) {
        events.MobilePresenceChanged(report, length);
    }
    static void muteChanged(Events& events, const uint8_t*, int32_t) { events.MuteChanged(); }
    static void muteReleased(Events& events, const uint8_t*, int32_t) {
        if (events.IsConexantDevice()) events.MuteChanged(false, true);
    }
    static void dialPad(Events& events, const uint8_t*, int32_t) {
        const IHostCommandInternal* const command = events.hostCommandInternal();
        if (command && command->isExclusive()) events.fireBase(BASE_EVENT_TYPE_DIAL_PAD);
    }
    static void volumeUp(Events& events, const uint8_t*, int32_t) {
        events.AudioMixerIncreaseVolume();
        events.fireButton(HEADSET_BUTTON_VOLUME_UP);
    }
    static void volumeDown(Events& events, const uint8_t*, int32_t) {
        events.AudioMixerDecreaseVolume();
        events.fireButton(HEADSET_BUTTON_VOLUME_DOWN);
    }
    static void volumeUpHeld(Events& events, const uint8_t*, int32_t) {
        events.fireButton(HEADSET_BUTTON_VOLUME_UP_HELD);
        events.m_deviceEvents.fire(&IDeviceEventsCallback::onFlashButtonPressed,
                                   DeviceEventArgs{.button = HEADSET_BUTTON_VOLUME_UP_HELD});
    }
    static void talk(Events& events, const uint8_t*, int32_t) {
        events.m_deviceEvents.fire(&IDeviceEventsCallback::onTalkButtonPressed,
                                   DeviceEventArgs{.button = HEADSET_BUTTON_TALK});
        events.fireButton(HEADSET_BUTTON_TALK);
    }
};

// clang-format off
const BaseDeviceEvents::UsageTables::Row BaseDeviceEvents::UsageTables::kMake[] = {
    {0x21, " Interface Hold State",            BASE_EVENT_TYPE_INTERFACE_HOLD_STATE},
    {0x32, " Mobile Presence",                 mobilePresence},
    {0x34, " Mobile Connection",               BASE_EVENT_TYPE_MOBILE_CONNECTED},
    {0x59, " Headset Voice Mute Alert",        HEADSET_STATE_VOICE_MUTE_ALERT},
    {0x5B, " Redial",                          HEADSET_BUTTON_REDIAL},
    {0x60, " Pstn Talk",                       BASE_EVENT_TYPE_PSTN_TALK},
    {0x61, " Voip Talk",                       BASE_EVENT_TYPE_VOIP_TALK},
    {0x62, " Subscribe",                       BASE_EVENT_TYPE_SUBSCRIBE},
    {0x63, " Pstn Talk Held",                  BASE_EVENT_TYPE_PSTN_TALK_HELD},
    {0x64, " Voip Talk Held",                  BASE_EVENT_TYPE_VOIP_TALK_HELD},
    {0x65, " Subscribe Held",                  BASE_EVENT_TYPE_SUBSCRIBE_HELD},
    {0x66, " Pstn Talk And Subscribe Held",    BASE_EVENT_TYPE_PSTN_TALK_AND_SUBSCRIBE_HELD},
    {0x67, " Pstn Talk And Voip Talk Held",    BASE_EVENT_TYPE_PSTN_TALK_AND_VOIP_TALK_HELD},
    {0x6A, " Mobile Talk",                     BASE_EVENT_TYPE_MOBILE_TALK},
    {0x6B, " Mobile Talk And Subscribe Held",  BASE_EVENT_TYPE_MOBILE_TALK_AND_SUBSCRIBE_HELD},
    {0x6C, " Voip Talk And Subscribe Held",    BASE_EVENT_TYPE_VOIP_TALK_AND_SUBSCRIBE_HELD},
    {0x6F, " Deskphone Headset",               BASE_EVENT_TYPE_DESKPHONE_HEADSET},
    {0x70, " Pstn Talk And Mobile Talk Held",  BASE_EVENT_TYPE_PSTN_TALK_AND_MOBILE_TALK_HELD},
    {0x72, " Voip Talk And Mobile Talk Held",  BASE_EVENT_TYPE_VOIP_TALK_AND_MOBILE_TALK_HELD},
    {0x73, " Mobile Talk Held",                BASE_EVENT_TYPE_MOBILE_TALK_HELD},
    {0x80, " Battery Level",                   call<&Events::BatteryPowerChanged>},
    {0x81, " Headsets In Conference",          call<&Events::ConferenceHeadsetChanged>},
    {0x82, " Headset Range",                   HEADSET_STATE_IN_RANGE},
    {0x8A, " MOC state changed",               call<&Events::MOCStateChange>},
    {0x8B, " MOC hook changed",                call<&Events::MOCHookChange>},
    {0x8C, " MOC reflection",                  {}},
    {0x9C, " Mute changed",                    muteChanged},
    {0x9D, " DialPad",                         dialPad},
    {0xA1, " RFLink",                          call<&Events::RFLinkChanged, true>},
    {0xA6, " RF Power Mode",                   BASE_EVENT_TYPE_RF_POWER_MODE},
    {0xB1, " Volume up",                       volumeUp},
    {0xB2, " Volume down",                     volumeDown},
    {0xB3, " Volume up held",                  volumeUpHeld},
    {0xB4, " Volume down held",                HEADSET_BUTTON_VOLUME_DOWN_HELD},
    {0xB5, " Mute",                            call<&Events::MuteButtonPressed>},
    {0xB6, " Mute held",                       HEADSET_BUTTON_MUTE_HELD},
    {0xB7, " Talk",                            talk},
    {0xB9, " Play",                            HEADSET_BUTTON_PLAY},
    {0xBA, " Pause",                           HEADSET_BUTTON_PAUSE},
    {0xBB, " Fast forward",                    HEADSET_BUTTON_FAST_FORWARD},
    {0xBC, " Rewind",                          HEADSET_BUTTON_REWIND},
    {0xBD, " Next",                            HEADSET_BUTTON_NEXT},
    {0xBE, " Previous",                        HEADSET_BUTTON_PREVIOUS},
    {0xBF, " Stop",                            HEADSET_BUTTON_STOP},
    {0xC6, " Audio Location",                  BASE_EVENT_TYPE_AUDIO_LOCATION},
    {0xD0, " Headset Dock State",              call<&Events::HeadsetDockChanged, HEADSET_STATE_UNDOCKED>},
    {0xD1, " Pstn Incoming Call",              BASE_EVENT_TYPE_PSTN_INCOMING_CALL},
    {0xD2, " Mobile Link State",               BASE_EVENT_TYPE_MOBILE_LINK_UP},
    {0xD3, " Pstn Link State",                 BASE_EVENT_TYPE_PSTN_LINK_UP},
    {0xD4, " Voip Link State",                 BASE_EVENT_TYPE_VOIP_LINK_UP},
    {0xD5, " RF Link Type",                    BASE_EVENT_TYPE_RF_LINK_TYPE},
    {0xDD, " Reject",                          HEADSET_BUTTON_REJECT},
    {0xF8, " Windows Speaker",                 call<&Events::MOCWindowsSpeakerChange>},
    {0xF9, " Windows Microphone",              call<&Events::MOCMicrophoneChange, true>},
};

const BaseDeviceEvents::UsageTables::Row BaseDeviceEvents::UsageTables::kBreak[] = {
    {0x21, " Interface Hold State",   BASE_EVENT_TYPE_INTERFACE_HOLD_STATE},
    {0x32, " Mobile Presence",        mobilePresence},
    {0x34, " Mobile Connection",      BASE_EVENT_TYPE_MOBILE_DISCONNECTED},
    {0x80, " Battery Level",          call<&Events::BatteryPowerChanged>},
    {0x81, " Headsets In Conference", call<&Events::ConferenceHeadsetChanged>},
    {0x82, " Headset Range",          HEADSET_STATE_OUT_OF_RANGE},
    {0x8A, " MOC State Changed",      call<&Events::MOCStateChange>},
    {0x8B, " MOC Hook Changed",       call<&Events::MOCHookChange>},
    {0xA1, " RF Link",                call<&Events::RFLinkChanged, false>},
    {0xA6, " RF Power Mode",          BASE_EVENT_TYPE_RF_POWER_MODE},
    {0xB5, " Mute",                   muteReleased},
    {0xC6, " Audio Location",         BASE_EVENT_TYPE_AUDIO_LOCATION},
    {0xD0, " Headset Dock State",     call<&Events::HeadsetDockChanged, HEADSET_STATE_DOCKED>},
    {0xD1, " Pstn Incoming Call",     BASE_EVENT_TYPE_PSTN_INCOMING_CALL_ENDED},
    {0xD2, " Mobile Link State",      BASE_EVENT_TYPE_MOBILE_LINK_DOWN},
    {0xD3, " Pstn Link State",        BASE_EVENT_TYPE_PSTN_LINK_DOWN},
    {0xD4, " Voip Link State",        BASE_EVENT_TYPE_VOIP_LINK_DOWN},
    {0xD5, " RF Link Type",           BASE_EVENT_TYPE_RF_LINK_TYPE},
    {0xF9, " Windows Microphone",     call<&Events::MOCMicrophoneChange, false>},
};
// clang-format on

namespace {

template <typename Row, size_t Size>
const Row* findUsage(const Row (&rows)[Size], USAGE usage) {
    const Row* const end = std::end(rows);
    const Row* const found = std::find_if(rows, end, [&](const Row& row) { return row.usage == usage; });
    return found == end ? nullptr : found;
}

} // namespace

void BaseDeviceEvents::ProcessMakeUsage(USAGE usage, const uint8_t* report, int32_t length) {
    if (usage == 0) return;
    const UsageTables::Row* const row = findUsage(UsageTables::kMake, usage);
    if (!row) return fireButton(HEADSET_BUTTON_UNKNOWN);
    LOG_DEBUG("%s%s", __PRETTY_FUNCTION__, row->label);
    UsageTables::run(row->action, *this, report, length);
}

void BaseDeviceEvents::ProcessBreakUsage(USAGE usage, const uint8_t* report, int32_t length) {
    const UsageTables::Row* const row = findUsage(UsageTables::kBreak, usage);
    if (!row) return;
    LOG_DEBUG("%s%s", __PRETTY_FUNCTION__, row->label);
    UsageTables::run(row->action, *this, report, length);
}
