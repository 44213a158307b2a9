#include "Firmware/Manager/TuningAudio.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IAdvanceSettings.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IDeviceSettings.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/InterfaceOf.h"
#include "Api/Devices/OwnedDeviceDecorator.h"
#include "DeviceManager/HID/HidAccess.h"

using RecoveryStore::AudioSettings;

namespace {

RecoveryStore::Owner ownerOf(const DeviceDecorator& base) {
    return {static_cast<PID_T>(base.device()->getProductID()), base.getSerialNumber(),
            hidal_private_get_location_id(base.getDevicePath())};
}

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
      m_owner(ownerOf(DeviceDecorator(&base))), m_users(RecoveryStore::keptAudioSettings(m_owner)) {
    // What an update that was cut has left in the base is not what the user has chosen.
    if (bool isOn = false; !m_users.sensing && advanced.getAudioSensing(isOn) == DM_RESULT_SUCCESS)
        m_users.sensing = isOn;
    if (AudioBandwidth value{}; !m_users.bandwidth && settings.getVOIPBandwidth(value) == DM_RESULT_SUCCESS)
        m_users.bandwidth = value;
    RecoveryStore::keepAudioSettings(m_owner, m_users);
    advanced.setAudioSensing(false);
    settings.setVOIPBandwidth(AUDIO_BANDWIDTH_NARROW_BAND);
}

bool TuningAudio::restore() {
    if (m_isRestored) return true;
    m_listener.setAudioState(AUDIO_STATE_MONOOFF);
    m_isRestored = write(m_users, m_advanced, m_settings);
    if (m_isRestored) RecoveryStore::keepAudioSettings(m_owner, {});
    return m_isRestored;
}

void TuningAudio::restoreAfterCut(PID_T pid) {
    void_xcptnet([pid] {
        const OwnedDeviceDecorator base(pid);
        const RecoveryStore::Owner owner = ownerOf(base);
        const AudioSettings users = RecoveryStore::keptAudioSettings(owner);
        if (!users.sensing && !users.bandwidth) return;
        base.device()->attach();
        auto* const advanced = interfaceOf<IAdvanceSettings>(base.getHostCommand());
        auto* const settings = interfaceOf<IDeviceSettings>(base.getHostCommand());
        if (advanced && settings && write(users, *advanced, *settings))
            RecoveryStore::noteWorking(RecoveryStore::keepAudioSettings(owner, {}));
    });
}
