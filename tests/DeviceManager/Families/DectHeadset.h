#pragma once

#include "DeviceManager/GorvathDevice/VessaCommand.h"
#include "DeviceManager/GorvathDevice/VessaDeviceListener.h"
#include "DeviceManager/GorvathDevice/VessaEvent.h"
#include "tests/DeviceManager/FirstGeneration/AttachedDevice.h"

/// A virtual wireless DECT base with its handlers.
using DectHeadset = AttachedDevice<VessaCommand, VessaEvent, VessaDeviceListener>;
