#pragma once

#include "Api/Devices/DeviceEnums.h"

#include <optional>

class IAdvanceSettings;
class IDeviceListener;
class IDeviceSettings;

/// Switches a base's audio sensing off and its bandwidth to narrow while its headset is tuned. What a cut
/// update has left changed is for `ChangedSettings` to set right.
class TuningAudio {
public:
    /// All arguments belong to the base and must outlive this object.
    TuningAudio(IDeviceListener& listener, IAdvanceSettings& advanced, IDeviceSettings& settings);
    ~TuningAudio() { restore(); }
    TuningAudio(const TuningAudio&) = delete;
    TuningAudio& operator=(const TuningAudio&) = delete;

    /// Closes the audio link and writes the settings back that could be read. Returns whether the base has
    /// taken them.
    bool restore();

private:
    IDeviceListener& m_listener;
    IAdvanceSettings& m_advanced;
    IDeviceSettings& m_settings;
    std::optional<bool> m_sensing;
    std::optional<AudioBandwidth> m_bandwidth;
    bool m_isRestored = false;
};
