// What the library exports.
#include "Plugins/Firmware/Birch/Birch.h"
#include "Plugins/Firmware/Common/FirmwareLibrary.h"

TESSEL_FIRMWARE_LIBRARY(makeHandler<Birch>)
TESSEL_FIRMWARE_LIBRARY_VERSION
