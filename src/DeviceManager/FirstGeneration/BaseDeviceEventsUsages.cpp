// What each vendor usage of a first-generation device means when it becomes active or inactive.

#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/Usages.h"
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
    {VendorUsage::kInterfaceHold,              " Interface Hold State",           BASE_EVENT_TYPE_INTERFACE_HOLD_STATE},
    {VendorUsage::kMobilePresence,             " Mobile Presence",                mobilePresence},
    {VendorUsage::kMobileConnected,            " Mobile Connection",              BASE_EVENT_TYPE_MOBILE_CONNECTED},
    {VendorUsage::kVoiceMuteAlert,             " Headset Voice Mute Alert",       HEADSET_STATE_VOICE_MUTE_ALERT},
    {VendorUsage::kRedial,                     " Redial",                         HEADSET_BUTTON_REDIAL},
    {VendorUsage::kPSTNTalk,                   " Pstn Talk",                      BASE_EVENT_TYPE_PSTN_TALK},
    {VendorUsage::kVOIPTalk,                   " Voip Talk",                      BASE_EVENT_TYPE_VOIP_TALK},
    {VendorUsage::kSubscribe,                  " Subscribe",                      BASE_EVENT_TYPE_SUBSCRIBE},
    {VendorUsage::kPSTNTalkHeld,               " Pstn Talk Held",                 BASE_EVENT_TYPE_PSTN_TALK_HELD},
    {VendorUsage::kVOIPTalkHeld,               " Voip Talk Held",                 BASE_EVENT_TYPE_VOIP_TALK_HELD},
    {VendorUsage::kSubscribeHeld,              " Subscribe Held",                 BASE_EVENT_TYPE_SUBSCRIBE_HELD},
    {VendorUsage::kPSTNTalkAndSubscribeHeld,   " Pstn Talk And Subscribe Held",   BASE_EVENT_TYPE_PSTN_TALK_AND_SUBSCRIBE_HELD},
    {VendorUsage::kPSTNTalkAndVOIPTalkHeld,    " Pstn Talk And Voip Talk Held",   BASE_EVENT_TYPE_PSTN_TALK_AND_VOIP_TALK_HELD},
    {VendorUsage::kMobileTalk,                 " Mobile Talk",                    BASE_EVENT_TYPE_MOBILE_TALK},
    {VendorUsage::kMobileTalkAndSubscribeHeld, " Mobile Talk And Subscribe Held", BASE_EVENT_TYPE_MOBILE_TALK_AND_SUBSCRIBE_HELD},
    {VendorUsage::kVOIPTalkAndSubscribeHeld,   " Voip Talk And Subscribe Held",   BASE_EVENT_TYPE_VOIP_TALK_AND_SUBSCRIBE_HELD},
    {VendorUsage::kDeskphoneHeadset,           " Deskphone Headset",              BASE_EVENT_TYPE_DESKPHONE_HEADSET},
    {VendorUsage::kPSTNTalkAndMobileTalkHeld,  " Pstn Talk And Mobile Talk Held", BASE_EVENT_TYPE_PSTN_TALK_AND_MOBILE_TALK_HELD},
    {VendorUsage::kVOIPTalkAndMobileTalkHeld,  " Voip Talk And Mobile Talk Held", BASE_EVENT_TYPE_VOIP_TALK_AND_MOBILE_TALK_HELD},
    {VendorUsage::kMobileTalkHeld,             " Mobile Talk Held",               BASE_EVENT_TYPE_MOBILE_TALK_HELD},
    {VendorUsage::kBatteryLevel,               " Battery Level",                  call<&Events::BatteryPowerChanged>},
    {VendorUsage::kHeadsetsInConference,       " Headsets In Conference",         call<&Events::ConferenceHeadsetChanged>},
    {VendorUsage::kInRange,                    " Headset Range",                  HEADSET_STATE_IN_RANGE},
    {VendorUsage::kMOCStateChanged,            " MOC state changed",              call<&Events::MOCStateChange>},
    {VendorUsage::kMOCHookChanged,             " MOC hook changed",               call<&Events::MOCHookChange>},
    {VendorUsage::kMOCReport,                  " MOC reflection",                 {}},
    {VendorUsage::kMuteChanged,                " Mute changed",                   muteChanged},
    {VendorUsage::kDialPad,                    " DialPad",                        dialPad},
    {VendorUsage::kAudioLink,                  " RFLink",                         call<&Events::RFLinkChanged, true>},
    {VendorUsage::kPowerMode,                  " RF Power Mode",                  BASE_EVENT_TYPE_RF_POWER_MODE},
    {VendorUsage::kVolumeUp,                   " Volume up",                      volumeUp},
    {VendorUsage::kVolumeDown,                 " Volume down",                    volumeDown},
    {VendorUsage::kVolumeUpHeld,               " Volume up held",                 volumeUpHeld},
    {VendorUsage::kVolumeDownHeld,             " Volume down held",               HEADSET_BUTTON_VOLUME_DOWN_HELD},
    {VendorUsage::kMute,                       " Mute",                           call<&Events::MuteButtonPressed>},
    {VendorUsage::kMuteHeld,                   " Mute held",                      HEADSET_BUTTON_MUTE_HELD},
    {VendorUsage::kTalk,                       " Talk",                           talk},
    {VendorUsage::kPlay,                       " Play",                           HEADSET_BUTTON_PLAY},
    {VendorUsage::kPause,                      " Pause",                          HEADSET_BUTTON_PAUSE},
    {VendorUsage::kFastForward,                " Fast forward",                   HEADSET_BUTTON_FAST_FORWARD},
    {VendorUsage::kRewind,                     " Rewind",                         HEADSET_BUTTON_REWIND},
    {VendorUsage::kNext,                       " Next",                           HEADSET_BUTTON_NEXT},
    {VendorUsage::kPrevious,                   " Previous",                       HEADSET_BUTTON_PREVIOUS},
    {VendorUsage::kStop,                       " Stop",                           HEADSET_BUTTON_STOP},
    {VendorUsage::kAudioLocation,              " Audio Location",                 BASE_EVENT_TYPE_AUDIO_LOCATION},
    {VendorUsage::kDockState,                  " Headset Dock State",             call<&Events::HeadsetDockChanged, HEADSET_STATE_UNDOCKED>},
    {VendorUsage::kPSTNIncomingCall,           " Pstn Incoming Call",             BASE_EVENT_TYPE_PSTN_INCOMING_CALL},
    {VendorUsage::kMobileLink,                 " Mobile Link State",              BASE_EVENT_TYPE_MOBILE_LINK_UP},
    {VendorUsage::kPSTNLink,                   " Pstn Link State",                BASE_EVENT_TYPE_PSTN_LINK_UP},
    {VendorUsage::kVOIPLink,                   " Voip Link State",                BASE_EVENT_TYPE_VOIP_LINK_UP},
    {VendorUsage::kRFLinkType,                 " RF Link Type",                   BASE_EVENT_TYPE_RF_LINK_TYPE},
    {VendorUsage::kRejectKey,                  " Reject",                         HEADSET_BUTTON_REJECT},
    {VendorUsage::kWindowsSpeaker,             " Windows Speaker",                call<&Events::MOCWindowsSpeakerChange>},
    {VendorUsage::kWindowsMicrophone,          " Windows Microphone",             call<&Events::MOCMicrophoneChange, true>},
};

const BaseDeviceEvents::UsageTables::Row BaseDeviceEvents::UsageTables::kBreak[] = {
    {VendorUsage::kInterfaceHold,        " Interface Hold State",   BASE_EVENT_TYPE_INTERFACE_HOLD_STATE},
    {VendorUsage::kMobilePresence,       " Mobile Presence",        mobilePresence},
    {VendorUsage::kMobileConnected,      " Mobile Connection",      BASE_EVENT_TYPE_MOBILE_DISCONNECTED},
    {VendorUsage::kBatteryLevel,         " Battery Level",          call<&Events::BatteryPowerChanged>},
    {VendorUsage::kHeadsetsInConference, " Headsets In Conference", call<&Events::ConferenceHeadsetChanged>},
    {VendorUsage::kInRange,              " Headset Range",          HEADSET_STATE_OUT_OF_RANGE},
    {VendorUsage::kMOCStateChanged,      " MOC State Changed",      call<&Events::MOCStateChange>},
    {VendorUsage::kMOCHookChanged,       " MOC Hook Changed",       call<&Events::MOCHookChange>},
    {VendorUsage::kAudioLink,            " RF Link",                call<&Events::RFLinkChanged, false>},
    {VendorUsage::kPowerMode,            " RF Power Mode",          BASE_EVENT_TYPE_RF_POWER_MODE},
    {VendorUsage::kMute,                 " Mute",                   muteReleased},
    {VendorUsage::kAudioLocation,        " Audio Location",         BASE_EVENT_TYPE_AUDIO_LOCATION},
    {VendorUsage::kDockState,            " Headset Dock State",     call<&Events::HeadsetDockChanged, HEADSET_STATE_DOCKED>},
    {VendorUsage::kPSTNIncomingCall,     " Pstn Incoming Call",     BASE_EVENT_TYPE_PSTN_INCOMING_CALL_ENDED},
    {VendorUsage::kMobileLink,           " Mobile Link State",      BASE_EVENT_TYPE_MOBILE_LINK_DOWN},
    {VendorUsage::kPSTNLink,             " Pstn Link State",        BASE_EVENT_TYPE_PSTN_LINK_DOWN},
    {VendorUsage::kVOIPLink,             " Voip Link State",        BASE_EVENT_TYPE_VOIP_LINK_DOWN},
    {VendorUsage::kRFLinkType,           " RF Link Type",           BASE_EVENT_TYPE_RF_LINK_TYPE},
    {VendorUsage::kWindowsMicrophone,    " Windows Microphone",     call<&Events::MOCMicrophoneChange, false>},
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
