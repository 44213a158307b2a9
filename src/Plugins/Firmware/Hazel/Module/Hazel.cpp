// What the library exports.
#include "Plugins/Firmware/Hazel/Hazel.h"
#include "Plugins/Firmware/Common/FirmwareLibrary.h"

TESSEL_FIRMWARE_LIBRARY(makeHandler<Hazel>)
TESSEL_FIRMWARE_LIBRARY_VERSION
