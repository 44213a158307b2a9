#pragma once

#include "Protocols/UsbDfu/DfuEngine.h"
#include "Protocols/UsbDfu/DriverShield.h"

/// Opens the shield, after running its installer when it is missing or incompatible. That may block for the
/// user's answer and 30 seconds more; it never does with the built-in shield. Failures are only logged.
void install_kext(xj::DriverShield& shield);

/// Asks a module in HID mode to come back in HCI mode. It tries the second generation's usage, then the
/// first's. Only a probe tells whether the module has switched.
void requestHciMode(const xj::DfuEngine::DeviceInfo& module);
