// Part of every test program below this folder.
#include "Portico/Export.h"

/// A loaded plug-in brings Tesselkit along, so the process has each of the framework's exported objects
/// twice. The address sanitizer is to report only those that differ in size.
extern "C" TESSEL_API const char* __asan_default_options() {
    return "detect_odr_violation=1";
}
