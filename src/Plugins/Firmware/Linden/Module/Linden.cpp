// What the library exports.
#include "Plugins/Firmware/Common/ByCable/CsrFamilyDFU.h"
#include "Plugins/Firmware/Common/FirmwareLibrary.h"

TESSEL_FIRMWARE_LIBRARY(makeHandler<FornaxDFU>)
