#pragma once

#include "Api/Devices/DeviceEnums.h"
#include "Api/Settings/DeviceSettingDefs.h"

class IConnectedDeviceSettings;
class IHostCommand;

// These functions read and write one setting by its neutral id, on an attached device or on a child. They
// keep no state and run on any thread that may wait for the device. They return the device operation's
// result; DM_RESULT_FAIL for an id that this kind of device never has; and DM_RESULT_NOT_SUPPORTED when the
// device is null or lacks the interface. Exceptions of the device pass through.

/// Fills the record whose `id` is set. Its value means something only after a success.
DMResult GetDevSet(IHostCommand* command, DevSettingData* data, PID_T productId);
DMResult GetDevSet(IConnectedDeviceSettings* settings, DevSettingData* data, PID_T productId);

/// The value is checked before the device is asked. A null symbol gives DM_RESULT_FAIL, and an unknown one
/// gives DM_RESULT_NOT_SUPPORTED (DM_RESULT_FAIL for SETTING_MUTE_ALERT_MODE). A number that the device
/// cannot hold gives DM_RESULT_ILLEGAL_ARGUMENT. A threshold that does not have two comma-separated pieces
/// gives DM_RESULT_FAIL; a piece that is not a number throws.
DMResult SetDevSet(IHostCommand* command, const DevSettingData* data);
DMResult SetDevSet(IConnectedDeviceSettings* settings, const DevSettingData* data);

/// Returns the largest value that a setting of the type DST_INT can have, and 0 for the other types. The
/// smallest is always 0.
int32_t LargestSettingNumber(NDevSettingId id);

/// These read and write SETTING_MUTE_ALERT2, which a first-generation device keeps as a reminder and a kind
/// of voice reminder. The getter succeeds and leaves `value` unchanged when the device has a pair that
/// matches no alert.
DMResult getMuteReminderExt(IHostCommand* command, MuteAlertValues& value);
DMResult setMuteReminderExt(IHostCommand* command, MuteAlertValues value);
