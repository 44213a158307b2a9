#pragma once

#include "DeviceManager/Families/Gorvath/VessaCommand.h"
#include "DeviceManager/Families/Gorvath/VessaDeviceListener.h"
#include "DeviceManager/Families/Gorvath/VessaEvent.h"
#include "tests/Support/AttachedDevice.h"

/// A virtual wireless DECT base with its handlers.
using DectHeadset = AttachedDevice<VessaCommand, VessaEvent, VessaDeviceListener>;
