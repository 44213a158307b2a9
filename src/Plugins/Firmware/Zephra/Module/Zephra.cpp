// What the library exports.
#include "Api/Devices/FirmwareProducts.h"
#include "Plugins/Firmware/Common/FirmwareLibrary.h"
#include "Plugins/Firmware/Zephra/VireoDFU.h"

static IFWUpdate* makeForProduct(const HandlerArguments& given) {
    const int pid = given.params ? given.params->pid : 0;
    if (isIn(ProductSet::kVireo, pid)) return makeHandler<VireoDFU>(given);
    if (isIn(ProductSet::kSelvane, pid)) return makeHandler<SelvaneDFU>(given);
    if (isIn(ProductSet::kAzuro, pid)) return makeHandler<AzuroDFU>(given);
    if (isIn(ProductSet::kGlimraByCable, pid)) return makeHandler<GlimraDFU>(given);
    return nullptr;
}

TESSEL_FIRMWARE_LIBRARY(makeForProduct)
TESSEL_FIRMWARE_LIBRARY_VERSION
