// What each vendor usage of a second-generation device means when it becomes active or inactive.

#include "DeviceManager/Common/HeadsetStateEvent.h"
#include "DeviceManager/Common/UsageChanges.h"
#include "DeviceManager/SecondGeneration/Events/BaseDeviceEvents2.h"
#include "DeviceManager/SecondGeneration/Events/EventUsages.h"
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
    struct Same {}; ///< the break does what the make does
    /// Press this button, report this base event or headset state, take a step, or do nothing.
    using Action = std::variant<std::monostate, Same, HeadsetButton, BaseEventType, HeadsetState, Step>;
    struct Row {
        USAGE usage;
        const char* label;
        Action onMake;
        Action onBreak = {};
        const char* breakLabel = nullptr; ///< where it differs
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

    /// The level may need a WQ exchange, whose answer only this thread can bring.
    void BatteryPowerChanged() {
        m_events.m_worker.Enqueue([&events = m_events, running = m_host.childOperations().begin()] {
            BatteryLevelEventArgs args;
            events.m_hostCommand.getBatteryLevel(args.level);
            events.m_deviceEventsExt.fire(&IDeviceEventsExtCallback::onBatteryLevelChanged, args);
        });
    }

    void ConferenceHeadsetChanged() {
        fire(makeHeadsetStateEventArgs(HEADSET_STATE_IN_CONFERENCE, m_events.devicePath(), {}));
    }

    void HeadsetDockChanged() {
        bool docked = false;
        m_host.isHeadsetDocked(docked);
        m_events.fireHeadsetState(docked ? HEADSET_STATE_DOCKED : HEADSET_STATE_UNDOCKED);
    }

    void RFLinkChanged() {
        AudioLinkState state{};
        m_host.getAudioLinkState(state);
        m_events.RFLinkChanged(state == AUDIO_LINK_STATE_ESTABLISHED);
    }
    void audioLinkUp() { m_events.RFLinkChanged(true); }
    void audioLinkDown() { m_events.RFLinkChanged(false); }

    void MuteChanged() {
        DeviceEventArgs args{.button = HEADSET_BUTTON_MUTE};
        if (m_host.getMute(args.mute) != DM_RESULT_SUCCESS) return;
        m_events.m_deviceEvents.fire(&IDeviceEventsCallback::onMuteStateChanged, args);
        if (m_host.isExclusive() && !(args.mute && m_host.isDisplayDevice()))
            m_events.AudioMixerMicrophoneMute(args.mute);
    }

    void GetDialPadKey() {
        // The device's numbers for the keys that the host numbers otherwise.
        constexpr std::pair<uint32_t, uint32_t> kKeys[] = {
            {10, 0 },
            {12, 10},
            {17, 25}
        };
        if (!m_host.isExclusive()) return;
        const uint32_t key = m_events.readData(VendorUsage::kDialPadKey, m_report, m_length)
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
    /// Listeners know the flash button by the number of the held volume button.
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

namespace Both = VendorUsage;
namespace Own = SecondGenerationUsage;

// clang-format off
const BaseDeviceEvents2::UsageEvents::Row BaseDeviceEvents2::UsageEvents::kRows[] = {
    {Both::kInterfaceHold,              " Interface Hold State",             BASE_EVENT_TYPE_INTERFACE_HOLD_STATE,    Same{}},
    {Own::kMobileCallState,             "Mobile Call Status change",         &UsageEvents::MobilePresenceChanged,     Same{}},
    {Own::kMobileConnected,             "BT Connection change",              &UsageEvents::BTConnectionChanged,       Same{}},
    {Own::kVolumeLevel,                 " Headset Volume Level changed",     &UsageEvents::VolumeLevelChanged,        Same{}},
    {Own::kMobileLine,                  " MOBILE Link State",                &UsageEvents::mobileLink,                Same{}},
    {Own::kVOIPAudioToPSTN,             " VOIP Audio to PSTN Mix enabled ",  BASE_EVENT_TYPE_VOIP_TO_PSTN_MIX_ON,     BASE_EVENT_TYPE_VOIP_TO_PSTN_MIX_OFF, " VOIP Audio to PSTN Mix disabled "},
    {Own::kPSTNLine,                    " PSTN Link State",                  &UsageEvents::pstnLink,                  Same{}},
    {Own::kVOIPLine,                    " Voip Link State",                  &UsageEvents::voipLink,                  Same{}},
    {Own::kVolumeControlSwapped,        "Volume Orientation changed",        BASE_EVENT_TYPE_VOLUME_ORIENTATION,      Same{}},
    {Own::kDECTDensity,                 " DECT Density changed",             BASE_EVENT_TYPE_DECT_DENSITY,            Same{}},
    {Both::kPSTNTalk,                   " PSTN Talk",                        BASE_EVENT_TYPE_PSTN_TALK},
    {Both::kVOIPTalk,                   " VOIP Talk",                        BASE_EVENT_TYPE_VOIP_TALK},
    {Both::kSubscribe,                  " Subscribe",                        BASE_EVENT_TYPE_SUBSCRIBE},
    {Both::kPSTNTalkHeld,               "PSTN Talk Held",                    BASE_EVENT_TYPE_PSTN_TALK_HELD},
    {Both::kVOIPTalkHeld,               "VOIP Talk Held",                    BASE_EVENT_TYPE_VOIP_TALK_HELD},
    {Both::kSubscribeHeld,              " Subscribe Held",                   BASE_EVENT_TYPE_SUBSCRIBE_HELD},
    {Both::kPSTNTalkAndSubscribeHeld,   " Pstn Talk And Subscribe Held",     BASE_EVENT_TYPE_PSTN_TALK_AND_SUBSCRIBE_HELD},
    {Both::kPSTNTalkAndVOIPTalkHeld,    " Pstn Talk And Voip Talk Held",     BASE_EVENT_TYPE_PSTN_TALK_AND_VOIP_TALK_HELD},
    {Both::kMobileTalk,                 "Mobile Talk",                       BASE_EVENT_TYPE_MOBILE_TALK},
    {Both::kMobileTalkAndSubscribeHeld, " Mobile Talk And Subscribe Held",   BASE_EVENT_TYPE_MOBILE_TALK_AND_SUBSCRIBE_HELD},
    {Both::kVOIPTalkAndSubscribeHeld,   " VOIP Talk And Subscribe Held",     BASE_EVENT_TYPE_VOIP_TALK_AND_SUBSCRIBE_HELD},
    {Own::kAudioStreaming,              "BT Audio streaming change",         BASE_EVENT_TYPE_BT_AUDIO_STREAMING,      Same{}},
    {Both::kDeskphoneHeadset,           " Deskphone Headset",                BASE_EVENT_TYPE_DESKPHONE_HEADSET},
    {Both::kPSTNTalkAndMobileTalkHeld,  " Pstn Talk And Mobile Talk Held",   BASE_EVENT_TYPE_PSTN_TALK_AND_MOBILE_TALK_HELD},
    {Both::kVOIPTalkAndMobileTalkHeld,  " Voip Talk And Mobile Talk Held",   BASE_EVENT_TYPE_VOIP_TALK_AND_MOBILE_TALK_HELD},
    {Both::kMobileTalkHeld,             "Mobile Talk Held",                  BASE_EVENT_TYPE_MOBILE_TALK_HELD},
    {Own::kHeadsetPlugged,              " Headset Connector",                &UsageEvents::HeadsetQDStateChanged,     Same{}},
    {Own::kBatteryLevel,                " Battery Level",                    &UsageEvents::BatteryPowerChanged,       Same{}},
    {Own::kHeadsetsInConference,        " Headsets In Conference",           &UsageEvents::ConferenceHeadsetChanged,  Same{}},
    {Both::kInRange,                    " Headset Range",                    HEADSET_STATE_IN_RANGE,                  HEADSET_STATE_OUT_OF_RANGE},
    {Both::kMOCStateChanged,            " MOC state changed",                {},                                      {}, " MOC State Changed"},
    {Both::kMOCHookChanged,             " MOC hook changed",                 {},                                      {}, " MOC Hook Changed"},
    {Both::kMOCReport,                  " MOC reflection",                   {}},
    {Both::kMuteChanged,                " Mute changed",                     &UsageEvents::MuteChanged,               Same{}},
    {Both::kDialPad,                    " DialPad - make",                   &UsageEvents::GetDialPadKey,             Same{}, " DialPad - break"},
    {Own::kDialPadAck,                  " DialPadOC - make",                 &UsageEvents::moc<true, MOC_STATE_DTMF_ACK>, Same{}, " DialPadOC - break"},
    {Own::kRedialButton,                " Redial",                           HEADSET_BUTTON_REDIAL},
    {Own::kWirelessLink,                " RFLink",                           &UsageEvents::RFLinkChanged,             Same{}, " RF Link"},
    {Both::kOTA,                        " OTA Subscription",                 BASE_EVENT_TYPE_OTA_SUBSCRIPTION,        Same{}},
    {Own::kAudioLinkState,              " Audio Link changed",               &UsageEvents::audioLinkUp,               &UsageEvents::audioLinkDown},
    {Both::kPowerMode,                  " RF Power Mode",                    BASE_EVENT_TYPE_RF_POWER_MODE,           Same{}},
    {Both::kVolumeUp,                   " Volume up",                        &UsageEvents::volumeUp},
    {Both::kVolumeDown,                 " Volume down",                      &UsageEvents::volumeDown},
    {Own::kFlashButton,                 " Flash",                            &UsageEvents::flash},
    {Own::kMute,                        " Mute",                             HEADSET_BUTTON_MUTE},
    {Both::kMuteHeld,                   " Mute held",                        HEADSET_BUTTON_MUTE_HELD},
    {Own::kTalk,                        " Talk",                             &UsageEvents::talk},
    {Both::kPlay,                       " AVRCP Play",                       HEADSET_BUTTON_PLAY},
    {Both::kPause,                      "AVRCP Pause",                       HEADSET_BUTTON_PAUSE},
    {Both::kFastForward,                " AVRCP Fast forward",               HEADSET_BUTTON_FAST_FORWARD},
    {Both::kRewind,                     " AVRCP Rewind",                     HEADSET_BUTTON_REWIND},
    {Both::kNext,                       " AVRCP Next",                       HEADSET_BUTTON_NEXT},
    {Both::kStop,                       " AVRCP Stop",                       HEADSET_BUTTON_STOP},
    {Own::kHeadsetType,                 " Headset Type changed",             BASE_EVENT_TYPE_HEADSET_TYPE,            Same{}},
    {Own::kDefaultLine,                 " Default Outgoing line",            BASE_EVENT_TYPE_DEFAULT_LINE,            Same{}},
    {Own::kAudioLocation,               "BT Audio location change",          BASE_EVENT_TYPE_AUDIO_LOCATION,          Same{}},
    {Own::kUndocked,                    " Headset Dock State",               &UsageEvents::HeadsetDockChanged,        Same{}},
    {Both::kPSTNIncomingCall,           " Pstn Incoming Call",               BASE_EVENT_TYPE_PSTN_INCOMING_CALL,      BASE_EVENT_TYPE_PSTN_INCOMING_CALL_ENDED},
    {Both::kRFLinkType,                 " RF Link Type",                     BASE_EVENT_TYPE_RF_LINK_TYPE,            Same{}},
    {Own::kRejectKey,                   " Reject",                           HEADSET_BUTTON_REJECT},
    {Own::kPreviousButton,              " AVRCP Previous",                   HEADSET_BUTTON_PREVIOUS},
    {Own::kVOIPRouting,                 " Voip routing changed",             BASE_EVENT_TYPE_VOIP_LINK_UP,            BASE_EVENT_TYPE_VOIP_LINK_DOWN},
    {Own::kMobileRouting,               " Mobile routing changed",           BASE_EVENT_TYPE_MOBILE_LINK_UP,          BASE_EVENT_TYPE_MOBILE_LINK_DOWN},
    {Own::kPSTNRouting,                 " Pstn routing changed ",            BASE_EVENT_TYPE_PSTN_LINK_UP,            BASE_EVENT_TYPE_PSTN_LINK_DOWN, " Pstn routing changed"},
    {Both::kWindowsSpeaker,             " Windows Speaker",                  {}},
    {Both::kWindowsMicrophone,          " Windows Microphone",               &UsageEvents::moc<true, MOC_STATE_WINDOWS_MICROPHONE>, &UsageEvents::moc<false, MOC_STATE_WINDOWS_MICROPHONE>},
};
// clang-format on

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
    std::vector<USAGE>& previous = m_previousUsages[report[0]];
    auto changes = readUsageChanges(*input, previous, report, length, kSecondGenerationPage);
    if (!changes) return DM_RESULT_FAIL;
    previous = std::move(changes->active);
    UsageEvents usages(*this, report, length);
    for (const USAGE usage : changes->made)
        usages.changed(usage, true);
    for (const USAGE usage : changes->broken)
        usages.changed(usage, false);
    return DM_RESULT_SUCCESS;
}
