#pragma once

class DeviceManager;

/// Makes the classes of every device family known to the device manager, by the names that the
/// installed-devices configuration uses. Called once at start, before devices are used. Always returns 0. A
/// new family is a row in the tables of DeviceBehaviour.cpp; a name without a row gets the base class of its
/// kind.
int SetupDeviceBehaviour(DeviceManager& manager);
