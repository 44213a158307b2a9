#include "Firmware/Manager/TuningAudio.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IAdvanceSettings.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IDeviceSettings.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/OwnedDeviceDecorator.h"

using RecoveryStore::AudioSettings;

namespace {

bool write(const AudioSettings& values, IAdvanceSettings& advanced, IDeviceSettings& settings) {
    const bool isSensingSet =
        !values.sensing || advanced.setAudioSensing(*values.sensing) == DM_RESULT_SUCCESS;
    const bool isBandwidthSet =
        !values.bandwidth || settings.setVOIPBandwidth(*values.bandwidth) == DM_RESULT_SUCCESS;
    return isSensingSet && isBandwidthSet;
}

} // namespace

TuningAudio::TuningAudio(IDevice& base, IDeviceListener& listener, IAdvanceSettings& advanced,
                         IDeviceSettings& settings)
    : m_listener(listener), m_advanced(advanced), m_settings(settings),
      m_pid(static_cast<PID_T>(base.getProductID())),
      m_serialNumber(DeviceDecorator(&base).getSerialNumber()),
      m_users(RecoveryStore::keptAudioSettings(m_pid, m_serialNumber)) {
    // What an update that was cut has left in the base is not what the user has chosen.
    if (bool isOn = false; !m_users.sensing && advanced.getAudioSensing(isOn) == DM_RESULT_SUCCESS)
        m_users.sensing = isOn;
    if (AudioBandwidth value{}; !m_users.bandwidth && settings.getVOIPBandwidth(value) == DM_RESULT_SUCCESS)
        m_users.bandwidth = value;
    RecoveryStore::keepAudioSettings(m_pid, m_serialNumber, m_users);
    advanced.setAudioSensing(false);
    settings.setVOIPBandwidth(AUDIO_BANDWIDTH_NARROW_BAND);
}

bool TuningAudio::restore() {
    if (m_isRestored) return true;
    m_listener.setAudioState(AUDIO_STATE_MONOOFF);
    m_isRestored = write(m_users, m_advanced, m_settings);
    if (m_isRestored) RecoveryStore::keepAudioSettings(m_pid, m_serialNumber, {});
    return m_isRestored;
}

void TuningAudio::restoreAfterCut(PID_T pid) {
    void_xcptnet([pid] {
        const OwnedDeviceDecorator base(pid);
        const std::wstring serialNumber = base.getSerialNumber();
        const AudioSettings users = RecoveryStore::keptAudioSettings(pid, serialNumber);
        if (!users.sensing && !users.bandwidth) return;
        base.device()->attach();
        auto* const advanced = interfaceOf<IAdvanceSettings>(base.getHostCommand());
        auto* const settings = interfaceOf<IDeviceSettings>(base.getHostCommand());
        if (advanced && settings && write(users, *advanced, *settings))
            RecoveryStore::keepAudioSettings(pid, serialNumber, {});
    });
}
