#include "DeviceManager/FirstGeneration/SimpleDeviceEvents.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceAttributes.h"
#include "Api/Devices/IHostCommand.h"
#include "DeviceManager/Common/DeviceMute.h"
#include "DeviceManager/Common/SharedByDevice.h"

DMResult SimpleDeviceEvents::setInputReport(const uint8_t* report, int32_t length) {
    FUNCLOG;
    if (!report || length < 1) return DM_RESULT_FAIL;
    return xcptnet(DM_RESULT_FAIL, [&] {
        const auto input = inputUsage();
        if (!input) return DM_RESULT_FAIL;
        const auto changes = m_activeUsages.update(*input, report, length);
        if (!changes) return DM_RESULT_SUCCESS;
        for (const USAGE usage : changes->made)
            usageMade(usage);
        for (const USAGE usage : changes->broken)
            usageBroken(usage);
        return DM_RESULT_SUCCESS;
    });
}

IHostCommand* SimpleDeviceEvents::hostCommand() const {
    IHostCommand* command = nullptr;
    m_device->getHostCommand(&command);
    return command;
}

std::unique_ptr<IDeviceUsage, IDisposableDeleter> SimpleDeviceEvents::inputUsage() const {
    IDeviceAttributes* attributes = nullptr;
    m_device->getDeviceAttributes(&attributes);
    return {attributes ? attributes->GetDeviceUsage(ReportTypeInput) : nullptr, {}};
}

std::optional<bool> SimpleDeviceEvents::readMuteState() const {
    return sharedByDevice<DeviceMute>(m_device)->readAfterReport(hostCommand());
}

void SimpleDeviceEvents::fireButton(HeadsetButton button) {
    m_deviceEvents.fire(&IDeviceEventsCallback::onButtonPressed, DeviceEventArgs{.button = button});
}

void SimpleDeviceEvents::fireAudioState(bool on) {
    const DeviceEventArgs args{.button = HEADSET_BUTTON_AUDIO,
                               .audioState = on ? AUDIO_STATE_MONOON : AUDIO_STATE_MONOOFF};
    m_deviceEvents.fire(&IDeviceEventsCallback::onAudioStateChanged, args);
}

void SimpleDeviceEvents::fireMuteState(bool muted) {
    const DeviceEventArgs args{.button = HEADSET_BUTTON_MUTE, .mute = muted};
    m_deviceEvents.fire(&IDeviceEventsCallback::onMuteStateChanged, args);
    m_deviceEvents.fire(&IDeviceEventsCallback::onButtonPressed, args);
}
