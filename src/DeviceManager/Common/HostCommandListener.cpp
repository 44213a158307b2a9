#include "DeviceManager/Common/HostCommandListener.h"

#include "Api/Devices/DeviceDecorator.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IDeviceSettings.h"
#include "Api/Devices/IHostCommandExt.h"
#include "Api/Devices/IVOIPCall.h"
#include "Api/Devices/Usages.h"
#include "DeviceManager/Common/HostCommandCall.h"
#include "DeviceManager/Common/SharedByDevice.h"

#include <algorithm>

namespace {

/// Without a state to read, some host commands return what `DeviceMute` knows.
bool hasMuteState(const IDeviceAttributes* attributes) {
    constexpr uint16_t kPages[] = {kVendorPage, kSecondGenerationPage};
    return attributes && std::ranges::any_of(kPages, [&](uint16_t page) {
               return attributes->HasBtnUsage(page, VendorUsage::kMute, ReportTypeFeature) ||
                      attributes->HasValUsage(page, VendorUsage::kMute, ReportTypeFeature);
           });
}

} // namespace

HostCommandListener::HostCommandListener(IDevice* device, Missing missing)
    : m_events(DeviceDecorator(device).getDevicePath()), m_mute(sharedByDevice<DeviceMute>(device)),
      m_missing(missing), m_features(device) {
    device->getHostCommand(&m_hostCommand);
    device->getDeviceEvents(&m_deviceEvents);
    device->getDeviceAttributes(&m_attributes);
}

// ---- Requests

DMResult HostCommandListener::ring(bool on) {
    FUNCLOG;
    if (on) m_mute->linkChanged(); // Not every device has reported it.
    return m_hostCommand ? m_hostCommand->setRing(on) : m_missing.request;
}

DMResult HostCommandListener::getAudioState(AudioState& state) const {
    FUNCLOG;
    return m_hostCommand ? m_hostCommand->getAudioState(state) : m_missing.request;
}

DMResult HostCommandListener::setAudioState(AudioState state) {
    FUNCLOG;
    const DMResult result = m_hostCommand ? m_hostCommand->setAudioState(state) : m_missing.request;
    if (result == DM_RESULT_SUCCESS) m_lastAudioCommand = {state, m_lastAudioCommand.load().number + 1};
    return result;
}

DMResult HostCommandListener::readMute(bool& muted) const {
    FUNCLOG;
    if (!m_hostCommand) return m_missing.request;
    return hasMuteState(m_attributes) ? m_hostCommand->getMute(muted) : DM_RESULT_NOT_SUPPORTED;
}

DMResult HostCommandListener::writeMute(bool mute) {
    FUNCLOG;
    auto* const command = interfaceOf<IHostCommandExt>(m_hostCommand);
    if (!command) {
        LOG_ERROR("Can't set mute, no IHostCommandExt interface");
        return m_missing.request;
    }
    const DMResult result = command->setHeadsetMute(mute);
    if (result == DM_RESULT_NOT_SUPPORTED) LOG_ERROR("Can't set mute, device doesn't have Mute usage");
    return result;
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
    const DMResult result = callHostCommand<IVOIPCall>(
        m_hostCommand, DM_RESULT_NOT_SUPPORTED, [&](auto& call) { return call.setVOIPCallActive(active); });
    if (!active) m_mute->callEnded();
    return result;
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
    m_mute->reported(args.mute);
}

void HostCommandListener::onAudioStateChanged(const DeviceEventArgs& args) {
    FUNCLOG;
    // Where a base has several lines, its radio link may be open for a phone.
    const bool hasPhoneLine =
        m_attributes && m_attributes->HasBtnUsage(VendorUsage::kPSTNAudio, ReportTypeOutput);
    if (!hasPhoneLine) m_mute->lineChanged(LINE_TYPE_VOIP, args.audioState == AUDIO_STATE_MONOON);
    m_events.audioState(args.audioState);
}
