#include "DeviceManager/Families/Cindrel/CindrelButtons.h"

#include "Api/Devices/Usages.h"

#include <algorithm>
#include <iterator>

HeadsetButton cindrelButton(uint16_t usage) {
    // clang-format off
    static constexpr struct Row {
        uint16_t usage;
        HeadsetButton button;
    } kButtons[] = {
        {VendorUsage::kVolumeUp,       HEADSET_BUTTON_VOLUME_UP},
        {VendorUsage::kVolumeDown,     HEADSET_BUTTON_VOLUME_DOWN},
        {VendorUsage::kVolumeUpHeld,   HEADSET_BUTTON_VOLUME_UP_HELD},
        {VendorUsage::kVolumeDownHeld, HEADSET_BUTTON_VOLUME_DOWN_HELD},
        {VendorUsage::kMuteHeld,       HEADSET_BUTTON_MUTE_HELD},
        {VendorUsage::kPlay,           HEADSET_BUTTON_PLAY},
        {VendorUsage::kPause,          HEADSET_BUTTON_PAUSE},
        {VendorUsage::kFastForward,    HEADSET_BUTTON_FAST_FORWARD},
        {VendorUsage::kRewind,         HEADSET_BUTTON_REWIND},
        {VendorUsage::kNext,           HEADSET_BUTTON_NEXT},
        {VendorUsage::kPrevious,       HEADSET_BUTTON_PREVIOUS},
        {VendorUsage::kStop,           HEADSET_BUTTON_STOP},
    };
    // clang-format on
    const Row* const row = std::ranges::find(kButtons, usage, &Row::usage);
    return row == std::end(kButtons) ? HEADSET_BUTTON_UNKNOWN : row->button;
}
