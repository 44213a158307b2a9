// Preloaded into a program, it takes the place of the framework's start, which then always fails.
#include "Api/TesselRuntime.h"

#include <cstdlib>

/// The programs that this one starts are to run as they are.
[[gnu::constructor]] static void forgetPreload() {
    unsetenv("LD_PRELOAD");
}

int InitTesselRuntime() {
    return -1;
}
