#include "Firmware/Manager/TuningAudio.h"

#include "Api/Devices/IAdvanceSettings.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IDeviceSettings.h"

TuningAudio::TuningAudio(IDeviceListener& listener, IAdvanceSettings& advanced, IDeviceSettings& settings)
    : m_listener(listener), m_advanced(advanced), m_settings(settings) {
    if (bool isOn = false; advanced.getAudioSensing(isOn) == DM_RESULT_SUCCESS) m_sensing = isOn;
    if (AudioBandwidth value{}; settings.getVOIPBandwidth(value) == DM_RESULT_SUCCESS) m_bandwidth = value;
    advanced.setAudioSensing(false);
    settings.setVOIPBandwidth(AUDIO_BANDWIDTH_NARROW_BAND);
}

bool TuningAudio::restore() {
    if (m_isRestored) return true;
    m_listener.setAudioState(AUDIO_STATE_MONOOFF);
    const bool isSensingSet = !m_sensing || m_advanced.setAudioSensing(*m_sensing) == DM_RESULT_SUCCESS;
    const bool isBandwidthSet =
        !m_bandwidth || m_settings.setVOIPBandwidth(*m_bandwidth) == DM_RESULT_SUCCESS;
    m_isRestored = isSensingSet && isBandwidthSet;
    return m_isRestored;
}
