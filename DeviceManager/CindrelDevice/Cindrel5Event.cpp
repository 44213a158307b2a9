#include "DeviceManager/CindrelDevice/Cindrel5Event.h"

#include "DeviceManager/CindrelDevice/CindrelButtons.h"
#include "DeviceManager/FirstGeneration/BaseHostCommand.h"
#include "DeviceManager/FirstGeneration/UsageChanges.h"
#include "DeviceManager/Interfaces/DevMgrExc.h"

namespace {

MOCState callState(uint8_t code) {
    switch (code) {
    case 0x09:
        return MOC_STATE_MUTE;
    case 0x17:
        return MOC_STATE_HOOK;
    case 0x18:
        return MOC_STATE_RING;
    case 0x1E:
        return MOC_STATE_SPEAKER;
    case 0x20:
        return MOC_STATE_HOLD;
    case 0x2A:
        return MOC_STATE_ONLINE;
    default:
        return {};
    }
}

} // namespace

DMResult Cindrel5Event::setInputReport(const uint8_t* report, int32_t length) {
    FUNCLOG;
    if (!report || length < 1) return DM_RESULT_FAIL;
    return DM_xcptnet([&] {
        if (m_tavikVersionReport == report[0]) {
            GetTavikVersion(report, length);
            return DM_RESULT_SUCCESS;
        }
        if (report[0] == 7) {
            callStateReceived(report, length);
            return DM_RESULT_SUCCESS;
        }
        const InputUsage input = inputUsage();
        if (!input) return DM_RESULT_FAIL;
        std::optional<UsageChanges> changes = readUsageChanges(*input, m_previousUsages, report, length);
        if (!changes) return DM_RESULT_SUCCESS;
        if (const BaseHostCommand* const command = baseHostCommand()) process_Events(*changes, *command);
        m_previousUsages = std::move(changes->active);
        return DM_RESULT_SUCCESS;
    });
}

void Cindrel5Event::callStateReceived(const uint8_t* report, int32_t length) {
    if (length < 4) return;
    m_mocEvents.fire(&IMOCEventsCallback::onMOCEvent, MOCEventArgs{report[2] == 1, callState(report[1])});
}

void Cindrel5Event::process_Events(const UsageChanges& changes, const BaseHostCommand& command) {
    constexpr USAGE kTalk = 0xB7;
    for (const USAGE usage : changes.made) {
        if (usage != kTalk)
            usageMade(usage);
        else if (!talkPressed(command))
            return;
    }
    for (const USAGE usage : changes.broken)
        usageBroken(usage);
}

bool Cindrel5Event::talkPressed(const BaseHostCommand& command) {
    bool dialTone = false;
    if (command.getDialTone(dialTone) != DM_RESULT_SUCCESS) dialTone = false;
    // The device uses this press for its dial tone.
    if (dialTone && command.isExclusive() && !command.checkCallActive()) return true;
    m_deviceEvents.fire(&IDeviceEventsCallback::onTalkButtonPressed,
                        DeviceEventArgs{.button = HEADSET_BUTTON_TALK});
    fireButton(HEADSET_BUTTON_TALK);
    return !dialTone;
}

void Cindrel5Event::usageMade(USAGE usage) {
    switch (usage) {
    case 0x80:
        return BatteryPowerChanged();
    case 0x81:
        return conferenceChanged();
    case 0x82:
        return fireHeadsetState(HEADSET_STATE_IN_RANGE);
    case 0x8A:
        return MOCStateChange();
    case 0x8B:
        return MOCHookChange();
    case 0xA1:
        return RFLinkChanged(true);
    case 0xB5:
        return muteStateChanged(true);
    case 0xF8:
        return MOCWindowsSpeakerChange();
    case 0xF9:
        return MOCMicrophoneChange(true);
    default:
        return fireButton(cindrelButton(usage));
    }
}

void Cindrel5Event::usageBroken(USAGE usage) {
    switch (usage) {
    case 0x80:
        return BatteryPowerChanged();
    case 0x81:
        return conferenceChanged();
    case 0x82:
        return fireHeadsetState(HEADSET_STATE_OUT_OF_RANGE);
    case 0x8A:
        return MOCStateChange();
    case 0x8B:
        return MOCHookChange();
    case 0xA1:
        return RFLinkChanged(false);
    case 0xB5:
        return muteStateChanged(false);
    case 0xF8:
        return MOCWindowsSpeakerChange();
    default:
        return;
    }
}

void Cindrel5Event::muteStateChanged(bool muted) {
    const DeviceEventArgs args{.button = HEADSET_BUTTON_MUTE, .mute = muted};
    m_deviceEvents.fire(&IDeviceEventsCallback::onMuteStateChanged, args);
    m_deviceEvents.fire(&IDeviceEventsCallback::onButtonPressed, args);
}

void Cindrel5Event::conferenceChanged() {
    uint32_t count = 0;
    if (baseHostCommand()->getHeadsetsInConference(count) != DM_RESULT_SUCCESS) count = 0;
    m_deviceEventsExt.fire(
        &IDeviceEventsExtCallback::onHeadsetStateChanged,
        HeadsetStateEventArgs{.value = static_cast<int32_t>(count), .state = HEADSET_STATE_IN_CONFERENCE});
}
