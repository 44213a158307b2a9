#pragma once

#include "Api/Devices/DeviceEnums.h"

/// The mute alert is one value for callers, and a mode with a parameter for a device.
namespace MuteAlerts {

struct MuteAlertRow {
    MuteAlertValues value;
    MuteAlertMode mode;
    MuteAlertParameter parameter;
};

// clang-format off
constexpr MuteAlertRow kMuteAlerts[] = {
    {MUTE_ALERT_OFF,                       MUTE_ALERT_MODE_OFF,             {}},
    {MUTE_ALERT_TIMED,                     MUTE_ALERT_MODE_TIMED,           {}},
    {MUTE_ALERT_VOICE_VISIBLE,             MUTE_ALERT_MODE_VOICE_ACTIVATED, MUTE_ALERT_PARAMETER_VISIBLE},
    {MUTE_ALERT_VOICE_AUDIBLE,             MUTE_ALERT_MODE_VOICE_ACTIVATED, MUTE_ALERT_PARAMETER_AUDIBLE},
    {MUTE_ALERT_VOICE_VISIBLE_AND_AUDIBLE, MUTE_ALERT_MODE_VOICE_ACTIVATED, MUTE_ALERT_PARAMETER_VISIBLE_AND_AUDIBLE},
};
// clang-format on

/// An unknown value counts as off.
constexpr MuteAlertRow rowOf(MuteAlertValues value) {
    for (const MuteAlertRow& row : kMuteAlerts)
        if (row.value == value) return row;
    return kMuteAlerts[0];
}

/// An unknown pair leaves `value` as it is.
constexpr void decode(MuteAlertMode mode, MuteAlertParameter parameter, MuteAlertValues& value) {
    for (const MuteAlertRow& row : kMuteAlerts)
        if (row.mode == mode && (mode != MUTE_ALERT_MODE_VOICE_ACTIVATED || row.parameter == parameter))
            value = row.value;
}

} // namespace MuteAlerts
