// What the library exports.
#include "Plugins/Firmware/Common/FirmwareLibrary.h"
#include "Plugins/Firmware/Heather/TundroDFU.h"

TESSEL_FIRMWARE_LIBRARY(makeHandler<TundroDFU>)
