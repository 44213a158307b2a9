#include "DeviceManager/Families/Tq58/Tq58Event.h"

#include "Api/Devices/Usages.h"
#include "DeviceManager/Families/Tq58/Tq58Command.h"

namespace {

constexpr uint8_t kButtonReport = 3;
constexpr char kOperation[] = "virtual DMResult Tq58Event::setInputReport(const uint8_t *, int32_t)";

} // namespace

Tq58Event::Tq58Event(IDevice* device) : SimpleDeviceEvents(device) {
    uint8_t id = 0;
    if (const auto input = inputUsage();
        input && input->GetReportID(VendorUsage::kTavikVersion, id) == DM_RESULT_SUCCESS)
        m_versionReport = id;
}

DMResult Tq58Event::setInputReport(const uint8_t* report, int32_t length) {
    FUNCLOG;
    if (!report || length < 1) return DM_RESULT_FAIL;
    if (m_versionReport == report[0]) {
        GetTavikVersion(report, length);
        return DM_RESULT_SUCCESS;
    }
    return report[0] == kButtonReport ? SimpleDeviceEvents::setInputReport(report, length)
                                      : DM_RESULT_SUCCESS;
}

void Tq58Event::GetTavikVersion(const uint8_t* report, int32_t length) {
    LOG_DEBUG("Tavik Version report received");
    auto* const command = dynamic_cast<Tq58Command*>(hostCommand());
    if (!command || length < 6) return;
    command->setProductId(report[2] | report[3] << 8);
    command->setVersionNumber(report[4] | report[5] << 8);
}

void Tq58Event::usageMade(USAGE usage) {
    switch (usage) {
    case VendorUsage::kVolumeUp:
        LOG_DEBUG("%s Volume Up", kOperation);
        m_mixer.increaseVolume();
        return fireButton(HEADSET_BUTTON_VOLUME_UP);
    case VendorUsage::kVolumeDown:
        LOG_DEBUG("%s Volume Down", kOperation);
        m_mixer.decreaseVolume();
        return fireButton(HEADSET_BUTTON_VOLUME_DOWN);
    case VendorUsage::kMute:
        LOG_DEBUG("%s Mute", kOperation);
        return MuteChanged({.button = HEADSET_BUTTON_MUTE, .mute = true});
    case VendorUsage::kTalk:
        LOG_DEBUG("%s Talk", kOperation);
        return talkChanged();
    case VendorUsage::kAudioLink:
        LOG_DEBUG("%s RFLink", kOperation);
        return fireAudioState(false);
    default:
        return fireButton(HEADSET_BUTTON_UNKNOWN);
    }
}

void Tq58Event::usageBroken(USAGE usage) {
    switch (usage) {
    case VendorUsage::kMute:
        LOG_DEBUG("%s Mute", kOperation);
        return MuteChanged({.button = HEADSET_BUTTON_AUDIO, .audioState = AUDIO_STATE_MONOOFF});
    case VendorUsage::kTalk:
        LOG_DEBUG("%s Talk", kOperation);
        return talkChanged();
    default:
        return;
    }
}

/// Both the press and the release of the talk button fire the events.
void Tq58Event::talkChanged() {
    fireButton(HEADSET_BUTTON_TALK);
    m_deviceEvents.fire(&IDeviceEventsCallback::onTalkButtonPressed,
                        DeviceEventArgs{.button = HEADSET_BUTTON_TALK});
}

void Tq58Event::MuteChanged(const DeviceEventArgs& args) {
    if (!args.mute) m_mixer.muteMicrophone(false);
    m_deviceEvents.fire(&IDeviceEventsCallback::onButtonPressed, args);
    m_deviceEvents.fire(&IDeviceEventsCallback::onMuteStateChanged, args);
}
