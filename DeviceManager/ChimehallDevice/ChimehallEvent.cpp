#include "DeviceManager/ChimehallDevice/ChimehallEvent.h"

#include "DeviceManager/ChimehallDevice/ChimehallCommand.h"

#include <algorithm>
#include <iterator>

struct ChimehallEvent::Row {
    USAGE usage;
    const char* label;
    void (*act)(ChimehallEvent& events);
};

// clang-format off
const ChimehallEvent::Row ChimehallEvent::kMade[] = {
    {0xA1, " RFLink up",      [](ChimehallEvent& events) { events.RFLinkChanged(true); }},
    {0xB1, " VolumeUp",       [](ChimehallEvent& events) { events.m_mixer.increaseVolume();
                                                           events.fireButton(HEADSET_BUTTON_VOLUME_UP); }},
    {0xB2, " VolumeDown",     [](ChimehallEvent& events) { events.m_mixer.decreaseVolume();
                                                           events.fireButton(HEADSET_BUTTON_VOLUME_DOWN); }},
    {0xB3, " VolumeUpHeld",   [](ChimehallEvent& events) { events.press(HEADSET_BUTTON_VOLUME_UP_HELD, &IDeviceEventsCallback::onFlashButtonPressed); }},
    {0xB4, " VolumeDownHeld", [](ChimehallEvent& events) { events.fireButton(HEADSET_BUTTON_VOLUME_DOWN_HELD); }},
    {0xB5, " Mute",           [](ChimehallEvent& events) { events.MuteChanged(); }},
    {0xB6, " MuteHeld",       [](ChimehallEvent& events) { events.press(HEADSET_BUTTON_MUTE_HELD, &IDeviceEventsCallback::onSmartButtonPressed); }},
    {0xB7, " Talk",           [](ChimehallEvent& events) { events.press(HEADSET_BUTTON_TALK, &IDeviceEventsCallback::onTalkButtonPressed); }},
};
// clang-format on

void ChimehallEvent::usageMade(USAGE usage) {
    const Row* const row = std::ranges::find(kMade, usage, &Row::usage);
    const bool isKnown = row != std::end(kMade);
    LOG_INFO("%s%s", __PRETTY_FUNCTION__, isKnown ? row->label : " default");
    isKnown ? row->act(*this) : fireButton(HEADSET_BUTTON_UNKNOWN);
}

void ChimehallEvent::usageBroken(USAGE usage) {
    if (usage != 0xA1) return;
    LOG_INFO("%s RFLink down", __PRETTY_FUNCTION__);
    RFLinkChanged(false);
}

void ChimehallEvent::press(HeadsetButton button,
                           void (IDeviceEventsCallback::*event)(const DeviceEventArgs&)) {
    fireButton(button);
    m_deviceEvents.fire(event, DeviceEventArgs{.button = button});
}

void ChimehallEvent::RFLinkChanged(bool up) {
    if (dynamic_cast<ChimehallCommand*>(hostCommand())) fireAudioState(up);
}

void ChimehallEvent::MuteChanged() {
    bool muted = false;
    if (!readMuteState(muted)) return;
    if (!muted) m_mixer.muteMicrophone(false);
    fireMuteState(muted);
}
