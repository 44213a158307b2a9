#include "DeviceManager/Families/Cindrel/Cindrel5Event.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Families/Cindrel/CindrelButtons.h"
#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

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
        const auto changes = m_activeUsages.update(*input, report, length);
        if (!changes) return DM_RESULT_SUCCESS;
        if (const BaseHostCommand* const command = baseHostCommand()) process_Events(*changes, *command);
        return DM_RESULT_SUCCESS;
    });
}

void Cindrel5Event::callStateReceived(const uint8_t* report, int32_t length) {
    if (length < 4) return;
    m_mocEvents.fire(&IMOCEventsCallback::onMOCEvent, MOCEventArgs{report[2] == 1, callState(report[1])});
}

void Cindrel5Event::process_Events(const UsageChanges& changes, const BaseHostCommand& command) {
    for (const USAGE usage : changes.made) {
        if (usage != VendorUsage::kTalk)
            usageMade(usage);
        else if (!talkPressed(command))
            return;
    }
    for (const USAGE usage : changes.broken)
        usageChanged(usage, false);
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
    if (usageChanged(usage, true)) return;
    if (usage == VendorUsage::kWindowsMicrophone) return MOCMicrophoneChange(true);
    fireButton(cindrelButton(usage));
}

bool Cindrel5Event::usageChanged(USAGE usage, bool on) {
    switch (usage) {
    case VendorUsage::kBatteryLevel:
        BatteryPowerChanged();
        return true;
    case VendorUsage::kHeadsetsInConference:
        conferenceChanged();
        return true;
    case VendorUsage::kInRange:
        fireHeadsetState(on ? HEADSET_STATE_IN_RANGE : HEADSET_STATE_OUT_OF_RANGE);
        return true;
    case VendorUsage::kMOCStateChanged:
        MOCStateChange();
        return true;
    case VendorUsage::kMOCHookChanged:
        MOCHookChange();
        return true;
    case VendorUsage::kAudioLink:
        RFLinkChanged(on);
        return true;
    case VendorUsage::kMute:
        muteStateChanged(on);
        return true;
    case VendorUsage::kWindowsSpeaker:
        MOCWindowsSpeakerChange();
        return true;
    default:
        return false;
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
