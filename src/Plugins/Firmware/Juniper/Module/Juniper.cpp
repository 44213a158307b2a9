// What the library exports.
#include "Plugins/Firmware/Common/FirmwareLibrary.h"
#include "Plugins/Firmware/Juniper/OTADFU.h"

TESSEL_FIRMWARE_LIBRARY(makeHandler<OTADFU>)
