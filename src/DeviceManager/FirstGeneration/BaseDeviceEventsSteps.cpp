// The steps that turn a usage of a first-generation device into events.

#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/FirstGeneration/BaseDeviceEvents.h"
#include "DeviceManager/FirstGeneration/BaseHostCommand.h"

#include <iterator>

BaseHostCommand* BaseDeviceEvents::baseHostCommand() const {
    return dynamic_cast<BaseHostCommand*>(m_hostCommand);
}

IHostCommandExt* BaseDeviceEvents::hostCommandExt() const {
    return interfaceOf<IHostCommandExt>(m_hostCommand);
}

IHostCommandInternal* BaseDeviceEvents::hostCommandInternal() const {
    return interfaceOf<IHostCommandInternal>(m_hostCommand);
}

// ---- Mute

bool BaseDeviceEvents::IsConexantDevice() const {
    return m_attributes && m_attributes->HasUsage(VendorUsage::kConexant);
}

bool BaseDeviceEvents::HasMuteChangedUsage() const {
    return m_attributes && m_attributes->HasBtnUsage(VendorUsage::kMuteChanged, ReportTypeInput);
}

void BaseDeviceEvents::MuteButtonPressed() {
    FUNCLOG;
    if (IsConexantDevice()) return MuteChanged(true, true);
    if (HasMuteChangedUsage()) return;
    const bool canTell = m_attributes && m_attributes->HasBtnUsage(VendorUsage::kMute, ReportTypeFeature);
    if (canTell) return MuteChanged();
    m_mute->pressed();
    MuteChanged(m_mute->known().value_or(false), true);
}

void BaseDeviceEvents::MuteChanged() {
    FUNCLOG;
    if (const auto muted = m_mute->readAfterReport(m_hostCommand)) MuteChanged(*muted, true);
}

void BaseDeviceEvents::MuteChanged(bool mute, bool updateAudioMix) {
    FUNCLOG;
    LOG_DEBUG("bMute: %s", mute ? "true" : "false");
    LOG_DEBUG("updateAudioMix: %s", updateAudioMix ? "true" : "false");
    if (updateAudioMix && !mute) AudioMixerMicrophoneMute(false);
    LOG_DEBUG("%s notifying listeners that mute state changed and button pressed", __PRETTY_FUNCTION__);
    const DeviceEventArgs args{.button = HEADSET_BUTTON_MUTE, .mute = mute};
    m_deviceEvents.fire(&IDeviceEventsCallback::onMuteStateChanged, args);
    m_deviceEvents.fire(&IDeviceEventsCallback::onButtonPressed, args);
}

void BaseDeviceEvents::muteStateRepeated(const uint8_t* report, int32_t length) {
    if (!IsConexantDevice() || findReport(VendorUsage::kMute) != report[0]) return;
    if (const auto muted = readData(VendorUsage::kMute, report, length)) m_mute->reported(*muted != 0);
}

// ---- Headset

void BaseDeviceEvents::BatteryPowerChanged() {
    FUNCLOG;
    const IHostCommandExt* const command = hostCommandExt();
    BatteryLevelEventArgs args;
    // Without an answer the level is unknown, not empty.
    if (!command || command->getBatteryLevel(args.level) != DM_RESULT_SUCCESS) return;
    LOG_DEBUG("%s notifying listeners that battery level changed", __PRETTY_FUNCTION__);
    m_deviceEventsExt.fire(&IDeviceEventsExtCallback::onBatteryLevelChanged, args);
}

void BaseDeviceEvents::ConferenceHeadsetChanged() {
    FUNCLOG;
    const IHostCommandExt* const command = hostCommandExt();
    if (!command) return;
    LOG_DEBUG("%s notifying listeners that headset state changed, state: HEADSET_STATE_IN_CONFERENCE",
              __PRETTY_FUNCTION__);
    uint32_t count = 0;
    if (command->getHeadsetsInConference(count) != DM_RESULT_SUCCESS) count = 0;
    HeadsetStateEventArgs args = makeHeadsetStateEventArgs(HEADSET_STATE_IN_CONFERENCE, devicePath(), {});
    args.value = static_cast<int32_t>(count);
    m_deviceEventsExt.fire(&IDeviceEventsExtCallback::onHeadsetStateChanged, args);
}

void BaseDeviceEvents::HeadsetStateChanged(HeadsetState state) {
    FUNCLOG;
    LOG_DEBUG("%s notifying listeners that headset state changed", __PRETTY_FUNCTION__);
    m_deviceEventsExt.fire(&IDeviceEventsExtCallback::onHeadsetStateChanged,
                           makeHeadsetStateEventArgs(state, devicePath(), {}));
}

void BaseDeviceEvents::HeadsetDockChanged(HeadsetState state) {
    FUNCLOG;
    const bool tellsValidity =
        m_attributes && m_attributes->HasBtnUsage(VendorUsage::kDockStateValid, ReportTypeInput);
    if (tellsValidity && !GetDockStateValid()) {
        LOG_DEBUG("GetDockStateValid() returned false; will not notify listeners that headset state changed");
        return;
    }
    LOG_DEBUG("%s notifying listeners that headset state changed", __PRETTY_FUNCTION__);
    fireHeadsetState(state);
}

bool BaseDeviceEvents::GetDockStateValid() const {
    FUNCLOG;
    const InputUsage input = inputUsage();
    uint8_t* report = nullptr;
    uint32_t length = 0;
    unsigned value = 0;
    return input && input->AddUsage(kVendorPage, VendorUsage::kDockStateValid) == DM_RESULT_SUCCESS &&
           input->GetReport(&report, &length) == DM_RESULT_SUCCESS &&
           input->ReadInput() == DM_RESULT_SUCCESS &&
           input->GetData(kVendorPage, VendorUsage::kDockStateValid, report, static_cast<int>(length),
                          value) == DM_RESULT_SUCCESS &&
           value == 1;
}

// ---- Phones and call control

void BaseDeviceEvents::MobilePresenceChanged(const uint8_t* report, int32_t length) {
    FUNCLOG;
    const auto state =
        static_cast<MobileCallState>(readData(VendorUsage::kMobileCallState, report, length).value_or(0));
    LOG_DEBUG("%s notifying listeners that presence changed; state: %s", __PRETTY_FUNCTION__,
              MobileCallStateToString(state).c_str());
    m_mobilePresence.fire(&IMobilePresenceEventsCallback::onPresenceChanged,
                          MobilePresenceEventArgs{.state = state});
}

void BaseDeviceEvents::MOCStateChange() {
    FUNCLOG;
    const BaseHostCommand* const command = baseHostCommand();
    if (!command) return;
    LOG_DEBUG("%s notifying listeners that MOC state changed", __PRETTY_FUNCTION__);
    const MOCEventArgs args{.on = 1, .mocState = static_cast<uint32_t>(command->getMOCStates())};
    m_mocEvents.fire(&IMOCEventsCallback::onMOCStateChanged, args);
}

void BaseDeviceEvents::MOCHookChange() {
    FUNCLOG;
    const BaseHostCommand* const command = baseHostCommand();
    if (!command) return;
    LOG_DEBUG("%s notifying listeners that MOC hook changed", __PRETTY_FUNCTION__);
    const MOCEventArgs args{.on = 1, .mocState = static_cast<uint32_t>(command->getMOCStates())};
    m_mocEvents.fire(&IMOCEventsCallback::onMOCHookChanged, args);
}

void BaseDeviceEvents::MOCWindowsSpeakerChange() {
    FUNCLOG;
    const BaseHostCommand* const command = baseHostCommand();
    if (!command) return;
    const bool on = command->getMOCWindowsSpeaker();
    m_mocEvents.fire(&IMOCEventsCallback::onMOCEvent, MOCEventArgs{on, MOC_STATE_WINDOWS_SPEAKER});
    LOG_DEBUG("%s notifying listeners that audio sense changed", __PRETTY_FUNCTION__);
    m_audioSense.fire(&IAudioSenseEventsCallback::onAudioSenseChanged,
                      AudioSenseEventArgs{on, AUDIO_SENSE_WINDOWS_SPEAKER});
}

void BaseDeviceEvents::MOCMicrophoneChange(bool on) {
    FUNCLOG;
    m_mocEvents.fire(&IMOCEventsCallback::onMOCEvent, MOCEventArgs{on, MOC_STATE_WINDOWS_MICROPHONE});
    LOG_DEBUG("%s notifying listeners that audio sense changed", __PRETTY_FUNCTION__);
    m_audioSense.fire(&IAudioSenseEventsCallback::onAudioSenseChanged,
                      AudioSenseEventArgs{on, AUDIO_SENSE_WINDOWS_MICROPHONE});
}

// ---- The computer's sound

HeadsetMixer* BaseDeviceEvents::audioMixer() {
    const IHostCommandInternal* const command = hostCommandInternal();
    const bool isExclusive = command && command->isExclusive();
    return isExclusive || m_audioMixer.isAttached() ? &m_audioMixer : nullptr;
}

void BaseDeviceEvents::AudioMixerIncreaseVolume() {
    FUNCLOG;
    if (HeadsetMixer* const mixer = audioMixer()) mixer->increaseVolume();
}

void BaseDeviceEvents::AudioMixerDecreaseVolume() {
    FUNCLOG;
    if (HeadsetMixer* const mixer = audioMixer()) mixer->decreaseVolume();
}

void BaseDeviceEvents::AudioMixerMicrophoneMute(bool mute) {
    FUNCLOG;
    if (HeadsetMixer* const mixer = audioMixer()) mixer->muteMicrophone(mute);
}
