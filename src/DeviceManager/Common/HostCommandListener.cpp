#include "DeviceManager/Common/HostCommandListener.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IDeviceSettings.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/IVOIPCall.h"
#include "DeviceManager/Common/HostCommandCall.h"

HostCommandListener::HostCommandListener(IDevice* device, Missing missing)
    : m_events(DeviceDecorator(device).getDevicePath()), m_missing(missing) {
    device->getHostCommand(&m_hostCommand);
    device->getDeviceEvents(&m_deviceEvents);
}

// ---- Requests

DMResult HostCommandListener::ring(bool on) {
    FUNCLOG;
    return m_hostCommand ? m_hostCommand->setRing(on) : m_missing.request;
}

DMResult HostCommandListener::getAudioState(AudioState& state) const {
    FUNCLOG;
    return m_hostCommand ? m_hostCommand->getAudioState(state) : m_missing.request;
}

DMResult HostCommandListener::setAudioState(AudioState state) {
    FUNCLOG;
    return m_hostCommand ? m_hostCommand->setAudioState(state) : m_missing.request;
}

DMResult HostCommandListener::getMute(bool& mute) const {
    FUNCLOG;
    return m_hostCommand ? m_hostCommand->getMute(mute) : m_missing.request;
}

DMResult HostCommandListener::getDeskrest(bool& on) const {
    FUNCLOG;
    return callHostCommand<IDeviceSettings>(m_hostCommand, DM_RESULT_NOT_SUPPORTED,
                                            [&](auto& settings) { return settings.getDeskrestEnabled(on); });
}

DMResult HostCommandListener::setDeskrest(bool on) {
    FUNCLOG;
    return callHostCommand<IDeviceSettings>(m_hostCommand, DM_RESULT_NOT_SUPPORTED,
                                            [&](auto& settings) { return settings.setDeskrestEnabled(on); });
}

DMResult HostCommandListener::getDefaultLine(LineType& line) const {
    FUNCLOG;
    return callHostCommand<IDeviceSettings>(m_hostCommand, m_missing.request,
                                            [&](auto& settings) { return settings.getPhoneLine(line); });
}

DMResult HostCommandListener::setDefaultLine(LineType line) {
    FUNCLOG;
    return callHostCommand<IDeviceSettings>(m_hostCommand, DM_RESULT_NOT_SUPPORTED,
                                            [&](auto& settings) { return settings.setPhoneLine(line); });
}

DMResult HostCommandListener::inCall(bool active) {
    FUNCLOG;
    return callHostCommand<IVOIPCall>(m_hostCommand, DM_RESULT_NOT_SUPPORTED,
                                      [&](auto& call) { return call.setVOIPCallActive(active); });
}

DMResult HostCommandListener::setActiveLink(LineType line, bool active) {
    FUNCLOG;
    return callHostCommand<IHostCommandExt>(
        m_hostCommand, m_missing.request, [&](auto& command) { return command.setActiveLink(line, active); });
}

DMResult HostCommandListener::isLineActive(LineType line, bool& active) const {
    FUNCLOG;
    return callHostCommand<IHostCommandExt>(m_hostCommand, m_missing.lineState, [&](auto& command) {
        return command.isLineActive(line, active);
    });
}

DMResult HostCommandListener::hold(LineType line, bool on) {
    FUNCLOG;
    return callHostCommand<IHostCommandExt>(m_hostCommand, m_missing.request,
                                            [&](auto& command) { return command.hold(line, on); });
}

DMResult HostCommandListener::getHoldState(LineType line, bool& on) {
    FUNCLOG;
    return callHostCommand<IHostCommandExt>(m_hostCommand, m_missing.lineState,
                                            [&](auto& command) { return command.getHoldState(line, on); });
}

DMResult HostCommandListener::getAudioLinkState(AudioLinkState& state) const {
    state = AUDIO_LINK_STATE_IDLE;
    return DM_RESULT_NOT_SUPPORTED;
}

DMResult HostCommandListener::getAudioLocation(AudioLocation& location) const {
    location = AUDIO_LOCATION_HEADSET;
    return DM_RESULT_NOT_SUPPORTED;
}

DMResult HostCommandListener::registerCallback(IDeviceListenerCallback* callback) {
    return m_events.subscribe(callback);
}

DMResult HostCommandListener::unregisterCallback(IDeviceListenerCallback* callback) {
    return m_events.cancel(callback);
}

// ---- Events

void HostCommandListener::onButtonPressed(const DeviceEventArgs& args) {
    FUNCLOG;
    m_events.headsetButton(args.button);
}

void HostCommandListener::onMuteStateChanged(const DeviceEventArgs& args) {
    FUNCLOG;
    m_events.muteState(args.mute);
}

void HostCommandListener::onAudioStateChanged(const DeviceEventArgs& args) {
    FUNCLOG;
    m_events.audioState(args.audioState);
}
