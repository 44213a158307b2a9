#include "DeviceManager/Families/Ostrel/OstrelCommand.h"

#include <mutex>

namespace {

SensorControl control(const DeviceSettings::Entry<bool>& setting) {
    return setting.value ? SENSOR_CONTROL_ENABLED : SENSOR_CONTROL_DISABLED;
}

} // namespace

DMResult OstrelCommand::UpdateDeviceConfiguration(const DeviceSettings& settings) {
    FUNCLOG;
    const std::lock_guard lock(m_configurationMutex);
    if (settings.applied) return DM_RESULT_FAIL;
    LOG_DEBUG("Applying device settings");
    const DMResult results[] = {
        setVOIPBandwidth(settings.voipBandwidth.value),      setMuteToneVolume(settings.muteToneVolume.value),
        setActiveCallRing(settings.activeCallRing.value),    setAnswerOnDon(settings.answerOnDon.value),
        setAutoTransfer(control(settings.autoTransfer)),     setAutoPause(control(settings.autoPause)),
        setLockHookswitch(control(settings.lockHookswitch)), setDialTone(settings.dialTone.value),
        setAudioSensing(settings.audioSensing.value),
    };
    for (const DMResult result : results)
        if (result != DM_RESULT_SUCCESS) return result;
    return DM_RESULT_SUCCESS;
}
