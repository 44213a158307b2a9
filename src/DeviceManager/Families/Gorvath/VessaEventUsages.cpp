// What each vendor usage means when it becomes active or inactive.

#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceSettings.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/DeviceMute.h"
#include "DeviceManager/Common/HeadsetStateEvent.h"
#include "DeviceManager/Common/SharedByDevice.h"
#include "DeviceManager/Families/Gorvath/IVessaCommand.h"
#include "DeviceManager/Families/Gorvath/VessaEvent.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <variant>

struct VessaEvent::UsageTables {
    using Step = void (*)(VessaEvent&, const Report&);
    /// What the usage does: press this button, report this event of the base or state of the headset, or take
    /// a step.
    using Action = std::variant<HeadsetButton, VessaBaseEventType, HeadsetState, Step>;

    struct Row {
        USAGE usage;
        Action action;
    };

    static const Row kMake[];
    static const Row kBreak[];

    template <size_t Size>
    static const Action* find(const Row (&rows)[Size], USAGE usage) {
        const auto* const row = std::ranges::find(rows, usage, &Row::usage);
        return row == std::end(rows) ? nullptr : &row->action;
    }

    static void run(const Action& action, VessaEvent& events, const Report& report) {
        if (const auto* const button = std::get_if<HeadsetButton>(&action)) events.fireButton(*button);
        if (const auto* const type = std::get_if<VessaBaseEventType>(&action))
            events.fireBase(VessaBaseEventArgs(*type));
        if (const auto* const state = std::get_if<HeadsetState>(&action)) events.fireHeadsetState(*state);
        if (const auto* const step = std::get_if<Step>(&action)) (*step)(events, report);
    }

    /// The step that calls this operation with these values.
    template <auto Operation, auto... Values>
    static constexpr Step call = [](VessaEvent& events, const Report&) { (events.*Operation)(Values...); };

    /// The step for a button that also has an event of its own, which is fired after the general one.
    template <HeadsetButton Button, auto Special>
    static constexpr Step buttonAnd = [](VessaEvent& events, const Report&) {
        events.fireButton(Button);
        events.m_deviceEvents.fire(Special, DeviceEventArgs{.button = Button});
    };
    static void talk(VessaEvent& events, const Report&) {
        events.m_deviceEvents.fire(&IDeviceEventsCallback::onTalkButtonPressed,
                                   DeviceEventArgs{.button = HEADSET_BUTTON_TALK});
        events.fireButton(HEADSET_BUTTON_TALK);
    }
    static void volumeUp(VessaEvent& events, const Report&) {
        events.m_mixer.increaseVolume();
        events.fireButton(HEADSET_BUTTON_VOLUME_UP);
    }
    static void volumeDown(VessaEvent& events, const Report&) {
        events.m_mixer.decreaseVolume();
        events.fireButton(HEADSET_BUTTON_VOLUME_DOWN);
    }
    /// The microphone must not stay muted for the next call.
    template <VessaBaseEventType Type>
    static constexpr Step lineDown = [](VessaEvent& events, const Report&) {
        events.fireBase(VessaBaseEventArgs(Type));
        events.m_mixer.muteMicrophone(false);
    };
    static void deviceState(VessaEvent& events, const Report& report) { events.DeviceStateReceived(report); }
};

// clang-format off
const VessaEvent::UsageTables::Row VessaEvent::UsageTables::kMake[] = {
    {VendorUsage::kPSTNTalk,                 VESSA_BASE_EVENT_PSTN_TALK},
    {VendorUsage::kVOIPTalk,                 VESSA_BASE_EVENT_VOIP_TALK},
    {VendorUsage::kSubscribe,                VESSA_BASE_EVENT_SUBSCRIBE},
    {VendorUsage::kPSTNTalkHeld,             VESSA_BASE_EVENT_PSTN_TALK_HELD},
    {VendorUsage::kVOIPTalkHeld,             VESSA_BASE_EVENT_VOIP_TALK_HELD},
    {VendorUsage::kSubscribeHeld,            VESSA_BASE_EVENT_SUBSCRIBE_HELD},
    {VendorUsage::kPSTNTalkAndSubscribeHeld, VESSA_BASE_EVENT_PSTN_TALK_AND_SUBSCRIBE_HELD},
    {VendorUsage::kPSTNTalkAndVOIPTalkHeld,  VESSA_BASE_EVENT_PSTN_TALK_AND_VOIP_TALK_HELD},
    {VendorUsage::kBatteryLevel,             call<&VessaEvent::BatteryLevelChanged>},
    {VendorUsage::kHeadsetsInConference,     call<&VessaEvent::ConferenceChanged>},
    {VendorUsage::kInRange,                  HEADSET_STATE_IN_RANGE},
    {VendorUsage::kDeviceState,              deviceState},
    {VendorUsage::kMOCStateChanged,          call<&VessaEvent::fireMOCStates, &IMOCEventsCallback::onMOCStateChanged>},
    {VendorUsage::kMOCHookChanged,           call<&VessaEvent::fireMOCStates, &IMOCEventsCallback::onMOCHookChanged>},
    {VendorUsage::kVessaCallMute,            call<&VessaEvent::CallMuteChanged>},
    {VendorUsage::kMuteChanged,              call<&VessaEvent::MuteChanged>},
    {VendorUsage::kAudioLink,                call<&VessaEvent::RFLinkChanged, true>},
    {VendorUsage::kVolumeUp,                 volumeUp},
    {VendorUsage::kVolumeDown,               volumeDown},
    {VendorUsage::kVolumeUpHeld,             buttonAnd<HEADSET_BUTTON_VOLUME_UP_HELD, &IDeviceEventsCallback::onFlashButtonPressed>},
    {VendorUsage::kVolumeDownHeld,           buttonAnd<HEADSET_BUTTON_VOLUME_DOWN_HELD, &IDeviceEventsCallback::onFlashButtonPressed>},
    {VendorUsage::kMuteHeld,                 buttonAnd<HEADSET_BUTTON_MUTE_HELD, &IDeviceEventsCallback::onSmartButtonPressed>},
    {VendorUsage::kTalk,                     talk},
    {VendorUsage::kDockState,                HEADSET_STATE_UNDOCKED},
    {VendorUsage::kPSTNIncomingCall,         VESSA_BASE_EVENT_PSTN_INCOMING_CALL},
    {VendorUsage::kPSTNLink,                 VESSA_BASE_EVENT_PSTN_LINK_ESTABLISHED},
    {VendorUsage::kVOIPLink,                 VESSA_BASE_EVENT_VOIP_LINK_ESTABLISHED},
    {VendorUsage::kRFLinkType,               VESSA_BASE_EVENT_RF_LINK_WIDE_BAND},
    {VendorUsage::kDECTMode,                 call<&VessaEvent::DECTModeChanged>},
    {VendorUsage::kWindowsSpeaker,           call<&VessaEvent::MOCWindowsSpeakerChanged>},
    {VendorUsage::kWindowsMicrophone,        call<&VessaEvent::MOCWindowsMicrophoneChanged, true>},
};

const VessaEvent::UsageTables::Row VessaEvent::UsageTables::kBreak[] = {
    {VendorUsage::kBatteryLevel,         call<&VessaEvent::BatteryLevelChanged>},
    {VendorUsage::kHeadsetsInConference, call<&VessaEvent::ConferenceChanged>},
    {VendorUsage::kInRange,              HEADSET_STATE_OUT_OF_RANGE},
    {VendorUsage::kMOCStateChanged,      call<&VessaEvent::fireMOCStates, &IMOCEventsCallback::onMOCStateChanged>},
    {VendorUsage::kMOCHookChanged,       call<&VessaEvent::fireMOCStates, &IMOCEventsCallback::onMOCHookChanged>},
    {VendorUsage::kVessaCallMute,        call<&VessaEvent::CallMuteChanged>},
    {VendorUsage::kMuteChanged,          call<&VessaEvent::MuteChanged>},
    {VendorUsage::kAudioLink,            call<&VessaEvent::RFLinkChanged, false>},
    {VendorUsage::kDockState,            HEADSET_STATE_DOCKED},
    {VendorUsage::kPSTNIncomingCall,     VESSA_BASE_EVENT_PSTN_INCOMING_CALL_ENDED},
    {VendorUsage::kPSTNLink,             lineDown<VESSA_BASE_EVENT_PSTN_LINK_DOWN>},
    {VendorUsage::kVOIPLink,             lineDown<VESSA_BASE_EVENT_VOIP_LINK_DOWN>},
    {VendorUsage::kRFLinkType,           VESSA_BASE_EVENT_RF_LINK_NARROW_BAND},
    {VendorUsage::kWindowsMicrophone,    call<&VessaEvent::MOCWindowsMicrophoneChanged, false>},
};
// clang-format on

void VessaEvent::process_Events(const UsageChanges& changes, const Report& report) {
    for (const USAGE usage : changes.made) {
        if (const auto* const action = UsageTables::find(UsageTables::kMake, usage))
            UsageTables::run(*action, *this, report);
        else
            fireButton(HEADSET_BUTTON_UNKNOWN);
    }
    for (const USAGE usage : changes.broken)
        if (const auto* const action = UsageTables::find(UsageTables::kBreak, usage))
            UsageTables::run(*action, *this, report);
}

// ---- Steps

void VessaEvent::fireButton(HeadsetButton button) {
    m_deviceEvents.fire(&IDeviceEventsCallback::onButtonPressed, DeviceEventArgs{.button = button});
}

void VessaEvent::fireBase(const VessaBaseEventArgs& args) {
    m_vessaEvents.fire(&IVessaEventsCallback::onBaseButtonPressed, args);
}

void VessaEvent::fireHeadsetState(HeadsetState state) {
    m_deviceEventsExt.fire(&IDeviceEventsExtCallback::onHeadsetStateChanged,
                           HeadsetStateEventArgs{.state = state});
}

void VessaEvent::fireMOCStates(void (IMOCEventsCallback::*event)(const MOCEventArgs&)) {
    if (const auto* const internal = interfaceOf<IVessaCommandInternal>(hostCommand()))
        m_mocEvents.fire(event, MOCEventArgs{1, internal->getMOCStates()});
}

void VessaEvent::BatteryLevelChanged() {
    FUNCLOG;
    const auto* const command = interfaceOf<IHostCommandExt>(hostCommand());
    BatteryLevelEventArgs args;
    // Without an answer the level is unknown, not empty.
    if (!command || command->getBatteryLevel(args.level) != DM_RESULT_SUCCESS) return;
    m_deviceEventsExt.fire(&IDeviceEventsExtCallback::onBatteryLevelChanged, args);
}

void VessaEvent::ConferenceChanged() {
    FUNCLOG;
    const auto* const command = interfaceOf<IHostCommandExt>(hostCommand());
    if (!command) return;
    uint32_t count = 0;
    command->getHeadsetsInConference(count);
    wchar_t path[std::size(HeadsetStateEventArgs{}.name)] = {};
    m_device->getDevicePath(path, std::size(path));
    HeadsetStateEventArgs args = makeHeadsetStateEventArgs(HEADSET_STATE_IN_CONFERENCE, path, {});
    args.value = static_cast<int32_t>(count);
    m_deviceEventsExt.fire(&IDeviceEventsExtCallback::onHeadsetStateChanged, args);
}

void VessaEvent::CallMuteChanged() {
    FUNCLOG;
    const auto* const command = interfaceOf<IVessaCommand>(hostCommand());
    if (!command) return;
    const int32_t state = m_answers->callMute.get([command] { return command->getCallMuteState(); });
    m_vessaEvents.fire(&IVessaEventsCallback::onCallMuteChanged, CallMuteEventArgs{state});
}

void VessaEvent::DECTModeChanged() {
    FUNCLOG;
    const auto* const settings = interfaceOf<IDeviceSettings>(hostCommand());
    bool on = false;
    if (settings && settings->getDECTMode(on) == DM_RESULT_SUCCESS)
        fireBase(VessaBaseEventArgs(on ? VESSA_BASE_EVENT_DECT_MODE_ON : VESSA_BASE_EVENT_DECT_MODE_OFF));
}

/// Without an answer of the device its mute state is unknown: nobody is told, and the computer's microphone
/// stays as it is.
void VessaEvent::MuteChanged() {
    FUNCLOG;
    const IHostCommand* const command = hostCommand();
    const std::optional<bool> muted = sharedByDevice<DeviceMute>(m_device)->readAfterReport(command);
    if (!muted) return;
    const auto isLinkOpen = [command] {
        AudioState audio{};
        return command->getAudioState(audio) == DM_RESULT_SUCCESS && audio == AUDIO_STATE_MONOON;
    };
    if (!*muted && m_answers->isLinkOpen.get(isLinkOpen)) m_mixer.muteMicrophone(false);
    const DeviceEventArgs args{.button = HEADSET_BUTTON_MUTE, .mute = *muted};
    m_deviceEvents.fire(&IDeviceEventsCallback::onMuteStateChanged, args);
    m_deviceEvents.fire(&IDeviceEventsCallback::onButtonPressed, args);
}

void VessaEvent::RFLinkChanged(bool up) {
    FUNCLOG;
    m_deviceEvents.fire(&IDeviceEventsCallback::onAudioStateChanged,
                        DeviceEventArgs{.button = HEADSET_BUTTON_AUDIO,
                                        .audioState = up ? AUDIO_STATE_MONOON : AUDIO_STATE_MONOOFF});
}

void VessaEvent::MOCWindowsSpeakerChanged() {
    FUNCLOG;
    const auto* const internal = interfaceOf<IVessaCommandInternal>(hostCommand());
    if (!internal) return;
    const bool on = internal->getMOCWindowsSpeaker();
    m_mocEvents.fire(&IMOCEventsCallback::onMOCEvent, MOCEventArgs{on, MOC_STATE_WINDOWS_SPEAKER});
    m_audioSense.fire(&IAudioSenseEventsCallback::onAudioSenseChanged,
                      AudioSenseEventArgs{on, AUDIO_SENSE_WINDOWS_SPEAKER});
}

void VessaEvent::MOCWindowsMicrophoneChanged(bool on) {
    FUNCLOG;
    m_mocEvents.fire(&IMOCEventsCallback::onMOCEvent, MOCEventArgs{on, MOC_STATE_WINDOWS_MICROPHONE});
    m_audioSense.fire(&IAudioSenseEventsCallback::onAudioSenseChanged,
                      AudioSenseEventArgs{on, AUDIO_SENSE_WINDOWS_MICROPHONE});
}
