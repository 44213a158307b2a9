#include "DeviceManager/Families/Cindrel/CindrelEvent.h"

#include "Api/Devices/Usages.h"
#include "DeviceManager/Families/Cindrel/CindrelButtons.h"
#include "DeviceManager/Families/Cindrel/CindrelCommand.h"

void CindrelEvent::usageMade(USAGE usage) {
    switch (usage) {
    case VendorUsage::kMobilePresence:
        return;
    case VendorUsage::kAudioLink:
        return RFLinkChanged(true);
    case VendorUsage::kVolumeUp:
        m_mixer.increaseVolume();
        break;
    case VendorUsage::kVolumeDown:
        m_mixer.decreaseVolume();
        break;
    case VendorUsage::kMute:
        if (const auto muted = readMuteState()) fireMuteState(*muted);
        return;
    case VendorUsage::kTalk:
        m_deviceEvents.fire(&IDeviceEventsCallback::onTalkButtonPressed,
                            DeviceEventArgs{.button = HEADSET_BUTTON_TALK});
        return fireButton(HEADSET_BUTTON_TALK);
    default:
        break;
    }
    fireButton(cindrelButton(usage));
}

void CindrelEvent::usageBroken(USAGE usage) {
    if (usage == VendorUsage::kAudioLink) RFLinkChanged(false);
}

void CindrelEvent::RFLinkChanged(bool up) {
    auto* const command = dynamic_cast<CindrelCommand*>(hostCommand());
    if (!command) return;
    command->SetRFLinkState(up);
    fireAudioState(up);
}
