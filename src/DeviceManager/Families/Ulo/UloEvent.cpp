#include "DeviceManager/Families/Ulo/UloEvent.h"

#include "Base/Trace.h"
#include "DeviceManager/Families/Ulo/UloCommand.h"

#include <chrono>

using namespace std::chrono_literals;

namespace {

/// Combines a report's id (byte 0) and its code (byte 2) into one number to switch on.
constexpr uint16_t message(uint8_t id, uint8_t code) {
    return static_cast<uint16_t>(id << 8 | code);
}

constexpr uint8_t kSetDeviceMute = 0x9C;

} // namespace

UloEvent::UloEvent(IDevice* device)
    : SimpleDeviceEvents(device), m_command(dynamic_cast<UloCommand*>(hostCommand())),
      m_lastMuteChange(Platform::now() - 2s) {}

DMResult UloEvent::setInputReport(const uint8_t* report, int32_t length) {
    FUNCLOG;
    if (!m_command || !report) {
        LOG_ERROR("setInputReport: invalid pointers");
        return DM_RESULT_FAIL;
    }
    if (length < 3) return DM_RESULT_SUCCESS;
    const bool hasFlag = length >= 4;
    const bool flag = hasFlag && report[3] != 0;
    switch (message(report[0], report[2])) {
    case message(0x10, 0x10):
        if (length >= 5) m_command->SetBaseVersion(report[3] | report[4] << 8);
        break;
    case message(0x10, 0x18):
    case message(0x20, 0x18):
        if (hasFlag) m_command->SetVoipReady(flag);
        break;
    case message(0x10, 0x1C):
        if (!hasFlag) break;
        LOG_INFO("setInputReport - CALL_CONTROL_BS_SPC_VOIP_MUTE_IND, mute =  %d", flag);
        MuteChanged(*m_command, flag);
        break;
    case message(0x10, 0x30):
        talkPressed(*m_command, true);
        break;
    case message(0x10, 0x31):
        talkPressed(*m_command, false);
        break;
    }
    return DM_RESULT_SUCCESS;
}

void UloEvent::talkPressed(UloCommand& command, bool audioOn) {
    fireButton(HEADSET_BUTTON_TALK);
    m_deviceEvents.fire(&IDeviceEventsCallback::onTalkButtonPressed,
                        DeviceEventArgs{.button = HEADSET_BUTTON_TALK});
    command.SetAudioEnabled(audioOn);
    fireAudioState(audioOn);
    command.EnableAudio(audioOn);
}

void UloEvent::MuteChanged(UloCommand& command, bool mute) {
    LOG_INFO("%s  newMute: %d, curMute: %d", "void UloEvent::MuteChanged(bool)", mute, m_isMuted);
    if (mute == m_isMuted) return;
    const Platform::TimePoint now = Platform::now();
    if (!mute && now - m_lastMuteChange < 1s) {
        command.SendOutputRequest({kSetDeviceMute, 1});
        return;
    }
    m_lastMuteChange = now;
    m_isMuted = mute;
    if (!mute) m_mixer.muteMicrophone(false);
    m_deviceEvents.fire(&IDeviceEventsCallback::onMuteStateChanged,
                        DeviceEventArgs{.button = HEADSET_BUTTON_MUTE, .mute = mute});
}
