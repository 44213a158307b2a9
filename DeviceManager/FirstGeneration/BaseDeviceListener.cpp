#include "DeviceManager/FirstGeneration/BaseDeviceListener.h"

#include "DeviceManager/FirstGeneration/DeviceEventsSubscription.h"
#include "DeviceManager/FirstGeneration/HostCommandCall.h"
#include "DeviceManager/Interfaces/IDevice.h"
#include "DeviceManager/Interfaces/IDeviceAttributes.h"
#include "DeviceManager/Interfaces/IDeviceSettings.h"
#include "DeviceManager/Interfaces/IHostCommandExt.h"
#include "DeviceManager/Interfaces/IVOIPCall.h"

#include <iterator>

namespace {

constexpr uint16_t kDeskrest = 0xA3;
constexpr uint16_t kAudioLinkState = 0xA5;
constexpr uint16_t kMute = 0xB5;

std::wstring pathOf(IDevice* device) {
    wchar_t path[1024] = {};
    device->getDevicePath(path, std::size(path));
    return path;
}

} // namespace

BaseDeviceListener::BaseDeviceListener(IDevice* device)
    : m_device(device), m_events(pathOf(device)),
      m_mute(
          "Timer_BaseDeviceListener_DelayedMuteTimer",
          [this](bool& mute) { return BaseDeviceListener::getMute(mute); },
          [this](bool mute) { return SetDeviceMute(mute); }) {
    FUNCLOG;
    device->getDeviceEvents(&m_deviceEvents);
    device->getHostCommand(&m_hostCommand);
    device->getDeviceAttributes(&m_attributes);
    RegisterForDeviceEvents(m_deviceEvents, this);
}

BaseDeviceListener::~BaseDeviceListener() {
    FUNCLOG;
    UnRegisterForDeviceEvents(m_deviceEvents, this);
}

DMResult BaseDeviceListener::ring(bool on) {
    FUNCLOG;
    return m_hostCommand ? m_hostCommand->setRing(on) : DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseDeviceListener::getAudioState(AudioState& state) const {
    FUNCLOG;
    return m_hostCommand ? m_hostCommand->getAudioState(state) : DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseDeviceListener::setAudioState(AudioState state) {
    FUNCLOG;
    return m_hostCommand ? m_hostCommand->setAudioState(state) : DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseDeviceListener::getMute(bool& mute) const {
    FUNCLOG;
    return m_hostCommand ? m_hostCommand->getMute(mute) : DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseDeviceListener::setMute(bool mute) {
    FUNCLOG;
    return DM_xcptnet([&] { return m_mute.set(mute); });
}

DMResult BaseDeviceListener::SetDeviceMute(bool mute) {
    FUNCLOG;
    if (!m_attributes) return DM_RESULT_FAIL;
    IHostCommandExt* const command = dynamic_cast<IHostCommandExt*>(m_hostCommand);
    if (!command) {
        LOG_ERROR("Can't set mute, no IHostCommandExt interface");
        return DM_RESULT_NOT_SUPPORTED;
    }
    if (!m_attributes->HasBtnUsage(kMute, ReportTypeOutput) &&
        !m_attributes->HasBtnUsage(kMute, ReportTypeFeature)) {
        LOG_ERROR("Can't set mute, device doesn't have Mute usage");
        return DM_RESULT_NOT_SUPPORTED;
    }
    return command->setHeadsetMute(mute);
}

DMResult BaseDeviceListener::getDeskrest(bool& on) const {
    FUNCLOG;
    if (!m_attributes || !m_attributes->HasBtnUsage(kDeskrest, ReportTypeFeature))
        return DM_RESULT_NOT_SUPPORTED;
    return callHostCommand<IDeviceSettings>(m_hostCommand, DM_RESULT_NOT_SUPPORTED,
                                            [&](auto& settings) { return settings.getDeskrestEnabled(on); });
}

DMResult BaseDeviceListener::setDeskrest(bool on) {
    FUNCLOG;
    if (!m_attributes || !m_attributes->HasBtnUsage(kDeskrest, ReportTypeFeature))
        return DM_RESULT_NOT_SUPPORTED;
    return callHostCommand<IDeviceSettings>(m_hostCommand, DM_RESULT_NOT_SUPPORTED,
                                            [&](auto& settings) { return settings.setDeskrestEnabled(on); });
}

DMResult BaseDeviceListener::getAudioMixerState(int32_t&) const {
    return DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseDeviceListener::setAudioMixerState(int32_t) {
    return DM_RESULT_NOT_SUPPORTED;
}

DMResult BaseDeviceListener::getDefaultLine(LineType& line) const {
    FUNCLOG;
    return callHostCommand<IDeviceSettings>(m_hostCommand, DM_RESULT_NOT_SUPPORTED,
                                            [&](auto& settings) { return settings.getPhoneLine(line); });
}

DMResult BaseDeviceListener::setDefaultLine(LineType line) {
    FUNCLOG;
    return callHostCommand<IDeviceSettings>(m_hostCommand, DM_RESULT_NOT_SUPPORTED,
                                            [&](auto& settings) { return settings.setPhoneLine(line); });
}

DMResult BaseDeviceListener::inCall(bool active) {
    FUNCLOG;
    return callHostCommand<IVOIPCall>(m_hostCommand, DM_RESULT_NOT_SUPPORTED,
                                      [&](auto& call) { return call.setVOIPCallActive(active); });
}

DMResult BaseDeviceListener::setActiveLink(LineType line, bool active) {
    FUNCLOG;
    return callHostCommand<IHostCommandExt>(m_hostCommand, DM_RESULT_NOT_SUPPORTED, [&](auto& command) {
        return command.setActiveLink(line, active);
    });
}

DMResult BaseDeviceListener::isLineActive(LineType line, bool& active) const {
    FUNCLOG;
    return callHostCommand<IHostCommandExt>(m_hostCommand, DM_RESULT_NOT_SUPPORTED, [&](auto& command) {
        return command.isLineActive(line, active);
    });
}

DMResult BaseDeviceListener::hold(LineType line, bool on) {
    FUNCLOG;
    return callHostCommand<IHostCommandExt>(m_hostCommand, DM_RESULT_NOT_SUPPORTED,
                                            [&](auto& command) { return command.hold(line, on); });
}

DMResult BaseDeviceListener::getHoldState(LineType line, bool& on) {
    FUNCLOG;
    return callHostCommand<IHostCommandExt>(m_hostCommand, DM_RESULT_NOT_SUPPORTED,
                                            [&](auto& command) { return command.getHoldState(line, on); });
}

DMResult BaseDeviceListener::getAudioLinkState(AudioLinkState& state) const {
    FUNCLOG;
    if (!m_attributes || !m_attributes->HasValUsage(kAudioLinkState, ReportTypeFeature))
        return DM_RESULT_NOT_SUPPORTED;
    return callHostCommand<IHostCommandExt>(m_hostCommand, DM_RESULT_NOT_SUPPORTED,
                                            [&](auto& command) { return command.getAudioLinkState(state); });
}

DMResult BaseDeviceListener::getAudioLocation(AudioLocation& location) const {
    FUNCLOG;
    return callHostCommand<IHostCommandExt>(m_hostCommand, DM_RESULT_NOT_SUPPORTED, [&](auto& command) {
        return command.getAudioLocation(location);
    });
}

DMResult BaseDeviceListener::registerCallback(IDeviceListenerCallback* callback) {
    return m_events.subscribe(callback);
}

DMResult BaseDeviceListener::unregisterCallback(IDeviceListenerCallback* callback) {
    return m_events.cancel(callback);
}

DMResult BaseDeviceListener::setInterfaceMixing(LineType, LineType, bool) {
    return DM_RESULT_NOT_SUPPORTED;
}
