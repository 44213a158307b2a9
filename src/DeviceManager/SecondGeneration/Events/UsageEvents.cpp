// What each vendor usage of a second-generation device means when it becomes active or inactive.

#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/HeadsetStateEvent.h"
#include "DeviceManager/SecondGeneration/Events/BaseDeviceEvents2.h"
#include "DeviceManager/SecondGeneration/HostCommand/BaseHostCommand2.h"

#include <algorithm>
#include <variant>

/// The usages of one input report. A step whose state the report does not hold asks the device for it.
class BaseDeviceEvents2::UsageEvents {
public:
    UsageEvents(BaseDeviceEvents2& events, const uint8_t* report, int32_t length)
        : m_events(events), m_host(events.m_hostCommand), m_report(report), m_length(length) {}

    void changed(USAGE usage, bool made);

private:
    using Step = void (UsageEvents::*)();
    struct Same {}; ///< the usage does the same when it becomes inactive as when it becomes active
    /// Press this button, report this base event or headset state, take a step, or do nothing.
    using Action = std::variant<std::monostate, Same, HeadsetButton, BaseEventType, HeadsetState, Step>;
    struct Row {
        USAGE usage;
        const char* label;
        Action onMake;
        Action onBreak = {};
        const char* breakLabel = nullptr; ///< null when it is the same as `label`
    };
    static const Row kRows[];

    void MobilePresenceChanged() {
        MobilePresenceEventArgs args;
        if (m_host.getMobileCallState(args.state) != DM_RESULT_SUCCESS) args.state = MOBILE_CALL_STATE_IDLE;
        LOG_DEBUG("%s notifying listeners that presence changed; state: %s", __PRETTY_FUNCTION__,
                  MobileCallStateToString(args.state).c_str());
        m_events.m_mobilePresence.fire(&IMobilePresenceEventsCallback::onPresenceChanged, args);
    }

    void BTConnectionChanged() {
        bool connected = false;
        if (m_host.getBTConnection(connected) != DM_RESULT_SUCCESS) {
            LOG_ERROR("Unable to get BT Connection state");
            return;
        }
        LOG_DEBUG("%s%s", __PRETTY_FUNCTION__, connected ? " BT Connect" : " BT Disconnect");
        m_events.fireBase(connected ? BASE_EVENT_TYPE_BT_CONNECTED : BASE_EVENT_TYPE_BT_DISCONNECTED);
    }

    void HeadsetQDStateChanged() {
        bool plugged = false;
        if (m_host.getHeadsetPlugged(plugged) != DM_RESULT_SUCCESS) {
            LOG_ERROR("Unable to get headset state");
            return;
        }
        LOG_DEBUG("%s%s", __PRETTY_FUNCTION__, plugged ? " Headset Connect" : " Headset Disconnect");
        m_events.fireBase(plugged ? BASE_EVENT_TYPE_HEADSET_CONNECTED : BASE_EVENT_TYPE_HEADSET_DISCONNECTED);
    }

    void VolumeLevelChanged() {
        uint32_t level = 0;
        if (m_host.getVolumeLevel(level) == DM_RESULT_SUCCESS) {
            LOG_DEBUG("%sIVC: Volume Level set to the Windows Mixer", __PRETTY_FUNCTION__);
            m_events.setVolumeLevel(static_cast<float>(level));
        }
        fire({.state = HEADSET_STATE_VOLUME_LEVEL, .volumeLevel = static_cast<int32_t>(level)});
    }

    void linkChanged(LineType line, BaseEventType up, BaseEventType down) {
        bool active = false;
        m_host.isLineActive(line, active);
        m_events.fireBase(active ? up : down);
    }
    void pstnLink() {
        linkChanged(LINE_TYPE_PSTN, BASE_EVENT_TYPE_PSTN_LINK_UP, BASE_EVENT_TYPE_PSTN_LINK_DOWN);
    }
    void voipLink() {
        linkChanged(LINE_TYPE_VOIP, BASE_EVENT_TYPE_VOIP_LINK_UP, BASE_EVENT_TYPE_VOIP_LINK_DOWN);
    }
    void mobileLink() {
        linkChanged(LINE_TYPE_MOBILE, BASE_EVENT_TYPE_MOBILE_LINK_UP, BASE_EVENT_TYPE_MOBILE_LINK_DOWN);
    }

    /// Reading the level may need a WQ exchange, whose answer only this thread can bring. So the worker reads
    /// it.
    void BatteryPowerChanged() {
        m_events.runLater([&events = m_events] {
            BatteryLevelEventArgs args;
            // Without an answer the level is unknown, not empty.
            if (events.m_hostCommand.getBatteryLevel(args.level) != DM_RESULT_SUCCESS) return;
            events.m_deviceEventsExt.fire(&IDeviceEventsExtCallback::onBatteryLevelChanged, args);
        });
    }

    void ConferenceHeadsetChanged() {
        uint32_t count = 0;
        m_host.getHeadsetsInConference(count); // 0 without an answer
        HeadsetStateEventArgs args =
            makeHeadsetStateEventArgs(HEADSET_STATE_IN_CONFERENCE, m_events.devicePath(), {});
        args.value = static_cast<int32_t>(count);
        fire(args);
    }

    void HeadsetDockChanged() {
        bool docked = false;
        // Without an answer the headset counts as where it was, since undocking it answers a ringing call.
        if (m_host.isHeadsetDocked(docked) != DM_RESULT_SUCCESS) return;
        // The headset says later that it has stopped charging.
        if (!docked) m_events.m_range->chargingReported(BT_CHARGING_STATUS_NOT_CONNECTED);
        m_events.fireHeadsetState(docked ? HEADSET_STATE_DOCKED : HEADSET_STATE_UNDOCKED);
    }

    template <bool IsAway>
    void rangeChanged() {
        m_events.m_range->reported(IsAway);
        m_host.headsetMayHaveChanged();
        m_events.fireHeadsetState(IsAway ? HEADSET_STATE_OUT_OF_RANGE : HEADSET_STATE_IN_RANGE);
    }

    void RFLinkChanged() {
        AudioLinkState state{};
        m_host.getAudioLinkState(state);
        m_events.RFLinkChanged(state == AUDIO_LINK_STATE_ESTABLISHED);
    }
    void audioLinkUp() { m_events.RFLinkChanged(true); }
    void audioLinkDown() { m_events.RFLinkChanged(false); }

    void MuteChanged() {
        if (const auto muted = m_events.m_mute->readAfterReport(&m_host))
            m_events.m_deviceEvents.fire(&IDeviceEventsCallback::onMuteStateChanged,
                                         DeviceEventArgs{.button = HEADSET_BUTTON_MUTE, .mute = *muted});
    }

    void GetDialPadKey() {
        // clang-format off
        // Pairs the device's number of a key with the host's, for the keys where they differ.
        constexpr std::pair<uint32_t, uint32_t> kKeys[] = {
            {10, 0},
            {12, 10},
            {17, 25},
        };
        // clang-format on
        if (!m_host.isExclusive()) return;
        const uint32_t key = m_events.readData(SecondGenerationUsage::kDialPadKey, m_report, m_length)
                                 .value_or(BaseHostCommand2::kNoKey);
        if (key == 0) return;
        const auto* const other = std::ranges::find(kKeys, key, &std::pair<uint32_t, uint32_t>::first);
        m_host.cacheDialedKey(other == std::end(kKeys) ? key : other->second);
        m_events.fireBase(BASE_EVENT_TYPE_DIAL_PAD);
    }

    template <bool On, MOCState State>
    void moc() {
        m_events.m_mocEvents.fire(&IMOCEventsCallback::onMOCEvent, MOCEventArgs{On, State});
    }

    bool HasVolumeSync() const {
        bool needed = false;
        m_host.isVolumeSyncNeeded(needed);
        return needed;
    }
    void volumeUp() {
        if (!HasVolumeSync()) m_events.AudioMixerIncreaseVolume();
        m_events.fireButton(HEADSET_BUTTON_VOLUME_UP);
    }
    void volumeDown() {
        if (!HasVolumeSync()) m_events.AudioMixerDecreaseVolume();
        m_events.fireButton(HEADSET_BUTTON_VOLUME_DOWN);
    }
    /// Listeners know the flash button as HEADSET_BUTTON_VOLUME_UP_HELD.
    void flash() {
        const DeviceEventArgs args{.button = HEADSET_BUTTON_VOLUME_UP_HELD};
        m_events.fireButton(args.button);
        m_events.m_deviceEvents.fire(&IDeviceEventsCallback::onFlashButtonPressed, args);
    }
    void talk() {
        const DeviceEventArgs args{.button = HEADSET_BUTTON_TALK};
        m_events.m_deviceEvents.fire(&IDeviceEventsCallback::onTalkButtonPressed, args);
        m_events.fireButton(args.button);
    }

    void fire(const HeadsetStateEventArgs& args) {
        m_events.m_deviceEventsExt.fire(&IDeviceEventsExtCallback::onHeadsetStateChanged, args);
    }

    BaseDeviceEvents2& m_events;
    BaseHostCommand2& m_host;
    const uint8_t* const m_report;
    const int32_t m_length;
};

using namespace SecondGenerationUsage;

// clang-format off
const BaseDeviceEvents2::UsageEvents::Row BaseDeviceEvents2::UsageEvents::kRows[] = {
    {kInterfaceHold,               " Interface Hold State",             BASE_EVENT_TYPE_INTERFACE_HOLD_STATE,    Same{}},
    {kMobileCallState,             "Mobile Call Status change",         &UsageEvents::MobilePresenceChanged,     Same{}},
    {kMobileConnected,             "BT Connection change",              &UsageEvents::BTConnectionChanged,       Same{}},
    {kVolumeLevel,                 " Headset Volume Level changed",     &UsageEvents::VolumeLevelChanged,        Same{}},
    {kMobileLine,                  " MOBILE Link State",                &UsageEvents::mobileLink,                Same{}},
    {kVOIPAudioToPSTN,             " VOIP Audio to PSTN Mix enabled ",  BASE_EVENT_TYPE_VOIP_TO_PSTN_MIX_ON,     BASE_EVENT_TYPE_VOIP_TO_PSTN_MIX_OFF, " VOIP Audio to PSTN Mix disabled "},
    {kPSTNLine,                    " PSTN Link State",                  &UsageEvents::pstnLink,                  Same{}},
    {kVOIPLine,                    " Voip Link State",                  &UsageEvents::voipLink,                  Same{}},
    {kVolumeControlSwapped,        "Volume Orientation changed",        BASE_EVENT_TYPE_VOLUME_ORIENTATION,      Same{}},
    {kDECTDensity,                 " DECT Density changed",             BASE_EVENT_TYPE_DECT_DENSITY,            Same{}},
    {kPSTNTalk,                    " PSTN Talk",                        BASE_EVENT_TYPE_PSTN_TALK},
    {kVOIPTalk,                    " VOIP Talk",                        BASE_EVENT_TYPE_VOIP_TALK},
    {kSubscribe,                   " Subscribe",                        BASE_EVENT_TYPE_SUBSCRIBE},
    {kPSTNTalkHeld,                "PSTN Talk Held",                    BASE_EVENT_TYPE_PSTN_TALK_HELD},
    {kVOIPTalkHeld,                "VOIP Talk Held",                    BASE_EVENT_TYPE_VOIP_TALK_HELD},
    {kSubscribeHeld,               " Subscribe Held",                   BASE_EVENT_TYPE_SUBSCRIBE_HELD},
    {kPSTNTalkAndSubscribeHeld,    " Pstn Talk And Subscribe Held",     BASE_EVENT_TYPE_PSTN_TALK_AND_SUBSCRIBE_HELD},
    {kPSTNTalkAndVOIPTalkHeld,     " Pstn Talk And Voip Talk Held",     BASE_EVENT_TYPE_PSTN_TALK_AND_VOIP_TALK_HELD},
    {kMobileTalk,                  "Mobile Talk",                       BASE_EVENT_TYPE_MOBILE_TALK},
    {kMobileTalkAndSubscribeHeld,  " Mobile Talk And Subscribe Held",   BASE_EVENT_TYPE_MOBILE_TALK_AND_SUBSCRIBE_HELD},
    {kVOIPTalkAndSubscribeHeld,    " VOIP Talk And Subscribe Held",     BASE_EVENT_TYPE_VOIP_TALK_AND_SUBSCRIBE_HELD},
    {kAudioStreaming,              "BT Audio streaming change",         BASE_EVENT_TYPE_BT_AUDIO_STREAMING,      Same{}},
    {kDeskphoneHeadset,            " Deskphone Headset",                BASE_EVENT_TYPE_DESKPHONE_HEADSET},
    {kPSTNTalkAndMobileTalkHeld,   " Pstn Talk And Mobile Talk Held",   BASE_EVENT_TYPE_PSTN_TALK_AND_MOBILE_TALK_HELD},
    {kVOIPTalkAndMobileTalkHeld,   " Voip Talk And Mobile Talk Held",   BASE_EVENT_TYPE_VOIP_TALK_AND_MOBILE_TALK_HELD},
    {kMobileTalkHeld,              "Mobile Talk Held",                  BASE_EVENT_TYPE_MOBILE_TALK_HELD},
    {kHeadsetPlugged,              " Headset Connector",                &UsageEvents::HeadsetQDStateChanged,     Same{}},
    {kBatteryLevel,                " Battery Level",                    &UsageEvents::BatteryPowerChanged,       Same{}},
    {kHeadsetsInConference,        " Headsets In Conference",           &UsageEvents::ConferenceHeadsetChanged,  Same{}},
    {kInRange,                     " Headset Range",                    &UsageEvents::rangeChanged<false>,       &UsageEvents::rangeChanged<true>},
    {kMOCStateChanged,             " MOC state changed",                {},                                      {}, " MOC State Changed"},
    {kMOCHookChanged,              " MOC hook changed",                 {},                                      {}, " MOC Hook Changed"},
    {kMOCReport,                   " MOC reflection",                   {}},
    {kMuteChanged,                 " Mute changed",                     &UsageEvents::MuteChanged,               Same{}},
    {kDialPad,                     " DialPad - make",                   &UsageEvents::GetDialPadKey,             Same{}, " DialPad - break"},
    {kDialPadAck,                  " DialPadOC - make",                 &UsageEvents::moc<true, MOC_STATE_DTMF_ACK>, Same{}, " DialPadOC - break"},
    {kRedialButton,                " Redial",                           HEADSET_BUTTON_REDIAL},
    {kWirelessLink,                " RFLink",                           &UsageEvents::RFLinkChanged,             Same{}, " RF Link"},
    {kOTA,                         " OTA Subscription",                 BASE_EVENT_TYPE_OTA_SUBSCRIPTION,        Same{}},
    {kAudioLinkState,              " Audio Link changed",               &UsageEvents::audioLinkUp,               &UsageEvents::audioLinkDown},
    {kPowerMode,                   " RF Power Mode",                    BASE_EVENT_TYPE_RF_POWER_MODE,           Same{}},
    {kVolumeUp,                    " Volume up",                        &UsageEvents::volumeUp},
    {kVolumeDown,                  " Volume down",                      &UsageEvents::volumeDown},
    {kFlashButton,                 " Flash",                            &UsageEvents::flash},
    {kMute,                        " Mute",                             HEADSET_BUTTON_MUTE},
    {kMuteHeld,                    " Mute held",                        HEADSET_BUTTON_MUTE_HELD},
    {kTalk,                        " Talk",                             &UsageEvents::talk},
    {kPlay,                        " AVRCP Play",                       HEADSET_BUTTON_PLAY},
    {kPause,                       "AVRCP Pause",                       HEADSET_BUTTON_PAUSE},
    {kFastForward,                 " AVRCP Fast forward",               HEADSET_BUTTON_FAST_FORWARD},
    {kRewind,                      " AVRCP Rewind",                     HEADSET_BUTTON_REWIND},
    {kNext,                        " AVRCP Next",                       HEADSET_BUTTON_NEXT},
    {kStop,                        " AVRCP Stop",                       HEADSET_BUTTON_STOP},
    {kHeadsetType,                 " Headset Type changed",             BASE_EVENT_TYPE_HEADSET_TYPE,            Same{}},
    {kPhoneLine,                   " Default Outgoing line",            BASE_EVENT_TYPE_DEFAULT_LINE,            Same{}},
    {kAudioLocation,               "BT Audio location change",          BASE_EVENT_TYPE_AUDIO_LOCATION,          Same{}},
    {kDockState,                   " Headset Dock State",               &UsageEvents::HeadsetDockChanged,        Same{}},
    {kPSTNIncomingCall,            " Pstn Incoming Call",               BASE_EVENT_TYPE_PSTN_INCOMING_CALL,      BASE_EVENT_TYPE_PSTN_INCOMING_CALL_ENDED},
    {kRFLinkType,                  " RF Link Type",                     BASE_EVENT_TYPE_RF_LINK_TYPE,            Same{}},
    {kRejectKey,                   " Reject",                           HEADSET_BUTTON_REJECT},
    {kPreviousButton,              " AVRCP Previous",                   HEADSET_BUTTON_PREVIOUS},
    {kVOIPRouting,                 " Voip routing changed",             BASE_EVENT_TYPE_VOIP_LINK_UP,            BASE_EVENT_TYPE_VOIP_LINK_DOWN},
    {kMobileRouting,               " Mobile routing changed",           BASE_EVENT_TYPE_MOBILE_LINK_UP,          BASE_EVENT_TYPE_MOBILE_LINK_DOWN},
    {kPSTNRouting,                 " Pstn routing changed ",            BASE_EVENT_TYPE_PSTN_LINK_UP,            BASE_EVENT_TYPE_PSTN_LINK_DOWN, " Pstn routing changed"},
    {kWindowsSpeaker,              " Windows Speaker",                  {}},
    {kWindowsMicrophone,           " Windows Microphone",               &UsageEvents::moc<true, MOC_STATE_WINDOWS_MICROPHONE>, &UsageEvents::moc<false, MOC_STATE_WINDOWS_MICROPHONE>},
};
// clang-format on

/// Becomes active only while the headset is there.
bool isFromHeadset(USAGE usage) {
    constexpr USAGE kUsages[] = {kTalk, kMute, kMuteHeld, kVolumeUp, kVolumeDown, kAudioLinkState};
    return std::ranges::count(kUsages, usage) != 0;
}

void BaseDeviceEvents2::UsageEvents::changed(USAGE usage, bool made) {
    const Row* const row = std::ranges::find(kRows, usage, &Row::usage);
    if (row == std::end(kRows)) {
        if (made) m_events.fireButton(HEADSET_BUTTON_UNKNOWN);
        return;
    }
    const Action& action = made || std::holds_alternative<Same>(row->onBreak) ? row->onMake : row->onBreak;
    if (made || row->breakLabel || !std::holds_alternative<std::monostate>(action))
        LOG_DEBUG("%s%s", __PRETTY_FUNCTION__, !made && row->breakLabel ? row->breakLabel : row->label);
    if (const auto* const button = std::get_if<HeadsetButton>(&action)) m_events.fireButton(*button);
    if (const auto* const type = std::get_if<BaseEventType>(&action)) m_events.fireBase(*type);
    if (const auto* const state = std::get_if<HeadsetState>(&action)) m_events.fireHeadsetState(*state);
    if (const auto* const step = std::get_if<Step>(&action)) (this->**step)();
}

DMResult BaseDeviceEvents2::usageReportReceived(const uint8_t* report, int32_t length) {
    const InputUsage input = inputUsage();
    if (!input) {
        LOG_ERROR("Failed to create du pointer.");
        return DM_RESULT_FAIL;
    }
    const auto changes = m_activeUsages.update(*input, report, length);
    if (!changes) return DM_RESULT_FAIL;
    UsageEvents usages(*this, report, length);
    for (const USAGE usage : changes->made)
        usages.changed(usage, true);
    for (const USAGE usage : changes->broken)
        usages.changed(usage, false);
    if (std::ranges::any_of(changes->made, isFromHeadset)) headsetHeard();
    // The headset may have been off all the time.
    if (changes->isFirst && m_rangeReport == report[0] && std::ranges::count(changes->made, kInRange) == 0 &&
        !m_range->isNeverReported()) {
        usages.changed(kInRange, false);
        if (m_range->takeQuestion()) runLater([this] { askHeadset(); });
    }
    return DM_RESULT_SUCCESS;
}
