#pragma once

#include "Api/Firmware/BTDeviceSettingParams.h"
#include "Api/Firmware/FirmwareTypes.h"

#include <vector>

class DFUHandlerFactory;

/// Trims a plan before it runs. First the handler of its first component may change it. Then the components
/// whose version the device has already are removed, except in a recovery and for products that are updated
/// through another device. The tuning files of a device with a TI chip stay together. That step takes over a
/// second, and throws DevMgrExc when the device is not attached.
///
/// Returns DFU_START_OK when something is left to write, and DFU_START_UP_TO_DATE only when versions were
/// compared. The plan is otherwise not to run: DFU_START_HEADSET_NOT_FOUND tells that it has components for a
/// headset that is away, and DFU_START_NOT_SUPPORTED that none of it suits the device. `port` is that of a
/// recovery, see `DFURun::port`. With `mustLogVersions` the update log gets the versions of the device.
DFUStartStatus filterDFUDescriptor(DFUHandlerFactory& factory, std::vector<DFUFileDescriptor>& plan,
                                   const std::vector<BTDeviceSettingParams>& settings, uint32_t port = 0,
                                   bool mustLogVersions = false);

/// When components of the plan name a language, leaves only the first one in the requested language. Returns
/// false when there is none.
bool selectLanguage(std::vector<DFUFileDescriptor>& plan, DFUParam::Settings settings);
