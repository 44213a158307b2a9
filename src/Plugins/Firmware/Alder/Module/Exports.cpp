#include "Plugins/Firmware/Alder/Alder.h"
#include "Plugins/Firmware/Common/FirmwareLibrary.h"

TESSEL_FIRMWARE_LIBRARY(makeHandler<Alder>)
TESSEL_FIRMWARE_LIBRARY_VERSION
