#include "DeviceManager/Families/Chimehall/ChimehallEvent.h"

#include "Api/Devices/Usages.h"
#include "DeviceManager/Families/Chimehall/ChimehallCommand.h"

#include <algorithm>
#include <iterator>
#include <optional>

namespace {

constexpr char kOperation[] = "virtual DMResult ChimehallEvent::setInputReport(const uint8_t *, int32_t)";

struct Row {
    USAGE usage;
    const char* label;
    HeadsetButton button;
    /// Some listeners know the button by an event of its own, which comes after the general one.
    void (IDeviceEventsCallback::*event)(const DeviceEventArgs&);
};

// clang-format off
constexpr Row kRows[] = {
    {VendorUsage::kAudioLink,      " RFLink up",      HEADSET_BUTTON_AUDIO,            nullptr},
    {VendorUsage::kVolumeUp,       " VolumeUp",       HEADSET_BUTTON_VOLUME_UP,        nullptr},
    {VendorUsage::kVolumeDown,     " VolumeDown",     HEADSET_BUTTON_VOLUME_DOWN,      nullptr},
    {VendorUsage::kVolumeUpHeld,   " VolumeUpHeld",   HEADSET_BUTTON_VOLUME_UP_HELD,   &IDeviceEventsCallback::onFlashButtonPressed},
    {VendorUsage::kVolumeDownHeld, " VolumeDownHeld", HEADSET_BUTTON_VOLUME_DOWN_HELD, nullptr},
    {VendorUsage::kMute,           " Mute",           HEADSET_BUTTON_MUTE,             nullptr},
    {VendorUsage::kMuteHeld,       " MuteHeld",       HEADSET_BUTTON_MUTE_HELD,        &IDeviceEventsCallback::onSmartButtonPressed},
    {VendorUsage::kTalk,           " Talk",           HEADSET_BUTTON_TALK,             &IDeviceEventsCallback::onTalkButtonPressed},
};
constexpr Row kOther = {0, " default", HEADSET_BUTTON_UNKNOWN, nullptr};
// clang-format on

} // namespace

void ChimehallEvent::usageMade(USAGE usage) {
    const Row* const found = std::ranges::find(kRows, usage, &Row::usage);
    const Row& row = found == std::end(kRows) ? kOther : *found;
    LOG_INFO("%s%s", kOperation, row.label);
    switch (row.button) {
    case HEADSET_BUTTON_AUDIO:
        return RFLinkChanged(true);
    case HEADSET_BUTTON_MUTE:
        return MuteChanged();
    case HEADSET_BUTTON_VOLUME_UP:
        m_mixer.increaseVolume();
        break;
    case HEADSET_BUTTON_VOLUME_DOWN:
        m_mixer.decreaseVolume();
        break;
    default:
        break;
    }
    fireButton(row.button);
    if (row.event) m_deviceEvents.fire(row.event, DeviceEventArgs{.button = row.button});
}

void ChimehallEvent::usageBroken(USAGE usage) {
    if (usage != VendorUsage::kAudioLink) return;
    LOG_INFO("%s RFLink down", kOperation);
    RFLinkChanged(false);
}

void ChimehallEvent::RFLinkChanged(bool up) {
    if (dynamic_cast<ChimehallCommand*>(hostCommand())) fireAudioState(up);
}

void ChimehallEvent::MuteChanged() {
    const std::optional<bool> muted = readMuteState();
    if (!muted) return;
    if (!*muted) m_mixer.muteMicrophone(false);
    fireMuteState(*muted);
}
