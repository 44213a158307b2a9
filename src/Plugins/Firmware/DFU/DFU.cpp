#include "Portico/Export.h"
#include "Protocols/UsbDfu/DriverShield.h"

#include <syslog.h>

/// Tells the system log whether the driver shield is installed, compatible and older. Returns 0.
extern "C" TESSEL_API int dfu_framework_test() {
    xj::DriverShield shield;
    syslog(LOG_NOTICE, "dfu_framework_test::xj::DriverShield (%d, %d, %d)", shield.isDriverInstalled(),
           shield.isDriverCompatible(), shield.isDriverOlder());
    return 0;
}
