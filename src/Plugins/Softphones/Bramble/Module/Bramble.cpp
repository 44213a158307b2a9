// What the library exports. Jabber calls the first after it has loaded the library, and the second before it
// unloads it.
#include "Plugins/Softphones/Bramble/CVXBramble.h"
#include "Portico/Export.h"

extern "C" TESSEL_API int initialize(accessoryAPIEntryPoint_t entryPoint) {
    return Jabber::CVXBramble::initialize(entryPoint);
}

extern "C" TESSEL_API int uninitialize() {
    Jabber::CVXBramble::uninitialize();
    return 0;
}
