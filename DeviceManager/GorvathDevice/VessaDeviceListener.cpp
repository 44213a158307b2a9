#include "DeviceManager/GorvathDevice/VessaDeviceListener.h"

#include "DeviceManager/FirstGeneration/HostCommandCall.h"
#include "DeviceManager/GorvathDevice/IVessaCommand.h"
#include "DeviceManager/Interfaces/IDevice.h"
#include "DeviceManager/Interfaces/IDeviceSettings.h"
#include "DeviceManager/Interfaces/IHostCommandExt.h"
#include "DeviceManager/Interfaces/IMOCCommand.h"
#include "DeviceManager/Interfaces/IVOIPCall.h"

#include <algorithm>
#include <iterator>
#include <variant>

namespace {

constexpr LineType kLineAfterLast = static_cast<LineType>(3);

std::wstring pathOf(IDevice* device) {
    wchar_t path[1024] = {};
    device->getDevicePath(path, std::size(path));
    return path;
}

struct BaseChange {
    VessaBaseEventType event;
    std::variant<BaseButton, BaseStateChange, ATDStateChange> change;
};

// clang-format off
constexpr BaseChange kBaseChanges[] = {
    {VESSA_BASE_EVENT_PSTN_TALK,                    BASE_BUTTON_PSTN_TALK},
    {VESSA_BASE_EVENT_VOIP_TALK,                    BASE_BUTTON_VOIP_TALK},
    {VESSA_BASE_EVENT_SUBSCRIBE,                    BASE_BUTTON_SUBSCRIBE},
    {VESSA_BASE_EVENT_PSTN_TALK_HELD,               BASE_BUTTON_PSTN_TALK_HELD},
    {VESSA_BASE_EVENT_VOIP_TALK_HELD,               BASE_BUTTON_VOIP_TALK_HELD},
    {VESSA_BASE_EVENT_SUBSCRIBE_HELD,               BASE_BUTTON_SUBSCRIBE_HELD},
    {VESSA_BASE_EVENT_PSTN_TALK_AND_SUBSCRIBE_HELD, BASE_BUTTON_PSTN_TALK_AND_SUBSCRIBE_HELD},
    {VESSA_BASE_EVENT_PSTN_TALK_AND_VOIP_TALK_HELD, BASE_BUTTON_PSTN_TALK_AND_VOIP_TALK_HELD},
    {VESSA_BASE_EVENT_PSTN_INCOMING_CALL,           ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON},
    {VESSA_BASE_EVENT_PSTN_INCOMING_CALL_ENDED,     ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_OFF},
    {VESSA_BASE_EVENT_PSTN_LINK_ESTABLISHED,        BASE_STATE_CHANGE_PSTN_LINK_ESTABLISHED},
    {VESSA_BASE_EVENT_VOIP_LINK_ESTABLISHED,        BASE_STATE_CHANGE_VOIP_LINK_ESTABLISHED},
    {VESSA_BASE_EVENT_PSTN_LINK_DOWN,               BASE_STATE_CHANGE_PSTN_LINK_DOWN},
    {VESSA_BASE_EVENT_VOIP_LINK_DOWN,               BASE_STATE_CHANGE_VOIP_LINK_DOWN},
    {VESSA_BASE_EVENT_RF_LINK_WIDE_BAND,            BASE_STATE_CHANGE_RF_LINK_WIDE_BAND},
    {VESSA_BASE_EVENT_RF_LINK_NARROW_BAND,          BASE_STATE_CHANGE_RF_LINK_NARROW_BAND},
};

HeadsetStateChange headsetStateChange(HeadsetState state) {
    switch (state) {
    case HEADSET_STATE_IN_RANGE:      return HS_STATE_CHANGE_IN_RANGE;
    case HEADSET_STATE_OUT_OF_RANGE:  return HS_STATE_CHANGE_OUT_OF_RANGE;
    case HEADSET_STATE_DOCKED:        return HS_STATE_CHANGE_DOCKED;
    case HEADSET_STATE_UNDOCKED:      return HS_STATE_CHANGE_UNDOCKED;
    case HEADSET_STATE_IN_CONFERENCE: return HS_STATE_CHANGE_IN_CONFERENCE;
    default:                          return HS_STATE_CHANGE_UNKNOWN;
    }
}
// clang-format on

} // namespace

VessaDeviceListener::VessaDeviceListener(IDevice* device) : m_events(pathOf(device)) {
    FUNCLOG;
    device->getHostCommand(&m_hostCommand);
    device->getDeviceEvents(&m_deviceEvents);
    if (!m_deviceEvents) return;
    m_deviceEvents->regCbDeviceEvents(this);
    if (auto* const events = dynamic_cast<IDeviceEventsExt*>(m_deviceEvents))
        events->regCbDeviceEventsExt(this);
    if (auto* const events = dynamic_cast<IVessaEvents*>(m_deviceEvents)) events->regCbVessaEvents(this);
}

VessaDeviceListener::~VessaDeviceListener() {
    FUNCLOG;
    if (!m_deviceEvents) return;
    m_deviceEvents->unregCbDeviceEvents(this);
    if (auto* const events = dynamic_cast<IDeviceEventsExt*>(m_deviceEvents))
        events->unregCbDeviceEventsExt(this);
    if (auto* const events = dynamic_cast<IVessaEvents*>(m_deviceEvents)) events->unregCbVessaEvents(this);
}

// ---- Requests

DMResult VessaDeviceListener::ring(bool on) {
    FUNCLOG;
    return m_hostCommand ? m_hostCommand->setRing(on) : DM_RESULT_FAIL;
}

DMResult VessaDeviceListener::getAudioState(AudioState& state) const {
    FUNCLOG;
    state = AUDIO_STATE_UNKNOWN;
    return m_hostCommand ? m_hostCommand->getAudioState(state) : DM_RESULT_FAIL;
}

DMResult VessaDeviceListener::setAudioState(AudioState state) {
    FUNCLOG;
    return m_hostCommand ? m_hostCommand->setAudioState(state) : DM_RESULT_FAIL;
}

DMResult VessaDeviceListener::getMute(bool& mute) const {
    FUNCLOG;
    return m_hostCommand ? m_hostCommand->getMute(mute) : DM_RESULT_FAIL;
}

DMResult VessaDeviceListener::setMute(bool mute) {
    FUNCLOG;
    return callHostCommand<IMOCCommand>(m_hostCommand, DM_RESULT_NOT_SUPPORTED,
                                        [&](auto& command) { return command.SetHeadsetMute(mute); });
}

DMResult VessaDeviceListener::getDeskrest(bool& on) const {
    FUNCLOG;
    return callHostCommand<IDeviceSettings>(m_hostCommand, DM_RESULT_NOT_SUPPORTED,
                                            [&](auto& settings) { return settings.getDeskrestEnabled(on); });
}

DMResult VessaDeviceListener::setDeskrest(bool on) {
    FUNCLOG;
    return callHostCommand<IDeviceSettings>(m_hostCommand, DM_RESULT_NOT_SUPPORTED,
                                            [&](auto& settings) { return settings.setDeskrestEnabled(on); });
}

DMResult VessaDeviceListener::getAudioMixerState(int32_t& state) const {
    FUNCLOG;
    return callHostCommand<IVessaCommand>(m_hostCommand, DM_RESULT_NOT_SUPPORTED, [&](auto& command) {
        state = command.getCallMuteState();
        return DM_RESULT_SUCCESS;
    });
}

DMResult VessaDeviceListener::setAudioMixerState(int32_t state) {
    FUNCLOG;
    return callHostCommand<IVessaCommand>(m_hostCommand, DM_RESULT_FAIL,
                                          [&](auto& command) { return command.setCallMuteState(state); });
}

DMResult VessaDeviceListener::getDefaultLine(LineType& line) const {
    FUNCLOG;
    return callHostCommand<IDeviceSettings>(m_hostCommand, DM_RESULT_FAIL,
                                            [&](auto& settings) { return settings.getPhoneLine(line); });
}

DMResult VessaDeviceListener::setDefaultLine(LineType line) {
    FUNCLOG;
    if (line == kLineAfterLast) return DM_RESULT_ILLEGAL_ARGUMENT;
    return callHostCommand<IDeviceSettings>(m_hostCommand, DM_RESULT_NOT_SUPPORTED,
                                            [&](auto& settings) { return settings.setPhoneLine(line); });
}

DMResult VessaDeviceListener::inCall(bool active) {
    FUNCLOG;
    return callHostCommand<IVOIPCall>(m_hostCommand, DM_RESULT_NOT_SUPPORTED,
                                      [&](auto& call) { return call.setVOIPCallActive(active); });
}

DMResult VessaDeviceListener::setActiveLink(LineType line, bool active) {
    FUNCLOG;
    return callHostCommand<IHostCommandExt>(
        m_hostCommand, DM_RESULT_FAIL, [&](auto& command) { return command.setActiveLink(line, active); });
}

DMResult VessaDeviceListener::isLineActive(LineType line, bool& active) const {
    FUNCLOG;
    return callHostCommand<IHostCommandExt>(
        m_hostCommand, DM_RESULT_FAIL, [&](auto& command) { return command.isLineActive(line, active); });
}

DMResult VessaDeviceListener::hold(LineType line, bool on) {
    FUNCLOG;
    return callHostCommand<IHostCommandExt>(m_hostCommand, DM_RESULT_FAIL,
                                            [&](auto& command) { return command.hold(line, on); });
}

DMResult VessaDeviceListener::getHoldState(LineType line, bool& on) {
    FUNCLOG;
    return callHostCommand<IHostCommandExt>(m_hostCommand, DM_RESULT_FAIL,
                                            [&](auto& command) { return command.getHoldState(line, on); });
}

DMResult VessaDeviceListener::getAudioLinkState(AudioLinkState& state) const {
    FUNCLOG;
    state = AUDIO_LINK_STATE_IDLE;
    return DM_RESULT_NOT_SUPPORTED;
}

DMResult VessaDeviceListener::getAudioLocation(AudioLocation& location) const {
    FUNCLOG;
    location = AUDIO_LOCATION_HEADSET;
    return DM_RESULT_NOT_SUPPORTED;
}

DMResult VessaDeviceListener::registerCallback(IDeviceListenerCallback* callback) {
    return m_events.subscribe(callback);
}

DMResult VessaDeviceListener::unregisterCallback(IDeviceListenerCallback* callback) {
    return m_events.cancel(callback);
}

DMResult VessaDeviceListener::setInterfaceMixing(LineType, LineType, bool) {
    return DM_RESULT_NOT_SUPPORTED;
}

// ---- Events

// These buttons also come through `onButtonPressed`, and nobody asks a listener for the last two.
void VessaDeviceListener::onTalkButtonPressed(const DeviceEventArgs&) {
    FUNCLOG;
}
void VessaDeviceListener::onFlashButtonPressed(const DeviceEventArgs&) {
    FUNCLOG;
}
void VessaDeviceListener::onSmartButtonPressed(const DeviceEventArgs&) {
    FUNCLOG;
}
void VessaDeviceListener::onDeviceConfigReceived(const DeviceConfigEventArgs&) {
    FUNCLOG;
}
void VessaDeviceListener::onDeviceVersionReceived(const DeviceVersionEventArgs&) {
    FUNCLOG;
}

void VessaDeviceListener::onButtonPressed(const DeviceEventArgs& args) {
    FUNCLOG;
    m_events.headsetButton(args.button);
}

void VessaDeviceListener::onMuteStateChanged(const DeviceEventArgs& args) {
    FUNCLOG;
    m_events.muteState(args.mute);
}

void VessaDeviceListener::onAudioStateChanged(const DeviceEventArgs& args) {
    FUNCLOG;
    m_events.audioState(args.audioState);
}

void VessaDeviceListener::onBatteryLevelChanged(const BatteryLevelEventArgs&) {
    FUNCLOG;
    m_events.headsetState(HS_STATE_CHANGE_BATTERY_LEVEL);
}

void VessaDeviceListener::onHeadsetStateChanged(const HeadsetStateEventArgs& args) {
    FUNCLOG;
    m_events.headsetState(headsetStateChange(args.state));
}

void VessaDeviceListener::onBaseButtonPressed(const VessaBaseEventArgs& args) {
    FUNCLOG;
    const auto* const row = std::ranges::find(kBaseChanges, args.get_VessaBaseEvent(), &BaseChange::event);
    if (row == std::end(kBaseChanges)) return;
    if (const auto* const button = std::get_if<BaseButton>(&row->change)) m_events.baseButton(*button);
    if (const auto* const state = std::get_if<BaseStateChange>(&row->change)) m_events.baseState(*state);
    if (const auto* const state = std::get_if<ATDStateChange>(&row->change)) m_events.atdState(*state);
}

void VessaDeviceListener::onCallMuteChanged(const CallMuteEventArgs&) {
    FUNCLOG;
    m_events.baseState(BASE_STATE_CHANGE_AUDIO_MIXER);
}
