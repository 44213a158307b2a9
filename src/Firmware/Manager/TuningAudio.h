#pragma once

#include "Api/Firmware/FirmwareTypes.h"
#include "Firmware/Manager/RecoveryStore.h"

#include <string>

class IAdvanceSettings;
class IDevice;
class IDeviceListener;
class IDeviceSettings;

/// Switches a base's audio sensing off and its bandwidth to narrow while its headset is tuned. Meanwhile the
/// user's settings are kept in the base's recovery record, so that an update that is cut does not lose them.
class TuningAudio {
public:
    /// All arguments belong to the base and must outlive this object.
    TuningAudio(IDevice& base, IDeviceListener& listener, IAdvanceSettings& advanced,
                IDeviceSettings& settings);
    ~TuningAudio() { restore(); }
    TuningAudio(const TuningAudio&) = delete;
    TuningAudio& operator=(const TuningAudio&) = delete;

    /// Closes the audio link and writes the settings back that could be read. Returns whether the base has
    /// taken them.
    bool restore();

    /// Writes back what an update that was cut has left changed in the attached product.
    static void restoreAfterCut(PID_T pid);

private:
    IDeviceListener& m_listener;
    IAdvanceSettings& m_advanced;
    IDeviceSettings& m_settings;
    const RecoveryStore::Owner m_owner;
    RecoveryStore::AudioSettings m_users;
    bool m_isRestored = false;
};
