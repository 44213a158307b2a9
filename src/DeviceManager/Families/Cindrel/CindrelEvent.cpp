#include "DeviceManager/Families/Cindrel/CindrelEvent.h"

#include "DeviceManager/Families/Cindrel/CindrelButtons.h"
#include "DeviceManager/Families/Cindrel/CindrelCommand.h"

void CindrelEvent::usageMade(USAGE usage) {
    switch (usage) {
    case 0x32:
        return;
    case 0xA1:
        return RFLinkChanged(true);
    case 0xB1:
        m_mixer.increaseVolume();
        break;
    case 0xB2:
        m_mixer.decreaseVolume();
        break;
    case 0xB5:
        if (bool muted = false; readMuteState(muted)) fireMuteState(muted);
        return;
    case 0xB7:
        m_deviceEvents.fire(&IDeviceEventsCallback::onTalkButtonPressed,
                            DeviceEventArgs{.button = HEADSET_BUTTON_TALK});
        return fireButton(HEADSET_BUTTON_TALK);
    default:
        break;
    }
    fireButton(cindrelButton(usage));
}

void CindrelEvent::usageBroken(USAGE usage) {
    if (usage == 0xA1) RFLinkChanged(false);
}

void CindrelEvent::RFLinkChanged(bool up) {
    auto* const command = dynamic_cast<CindrelCommand*>(hostCommand());
    if (!command) return;
    command->SetRFLinkState(up);
    fireAudioState(up);
}
