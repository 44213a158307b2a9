// What the library exports.
#include "Plugins/Firmware/Common/FirmwareLibrary.h"
#include "Plugins/Firmware/Zephra/VireoDFU.h"

static IFWUpdate* makeForProduct(const HandlerArguments& given) {
    const int pid = given.params ? given.params->pid : 0;
    if (isIn(CsrFamilies::kVireoIds, pid)) return makeHandler<VireoDFU>(given);
    if (isIn(CsrFamilies::kSelvaneIds, pid)) return makeHandler<SelvaneDFU>(given);
    if (isIn(CsrFamilies::kAzuroIds, pid)) return makeHandler<AzuroDFU>(given);
    if (isIn(CsrFamilies::kGlimraIds, pid)) return makeHandler<GlimraDFU>(given);
    return nullptr;
}

TESSEL_FIRMWARE_LIBRARY(makeForProduct)
TESSEL_FIRMWARE_LIBRARY_VERSION
