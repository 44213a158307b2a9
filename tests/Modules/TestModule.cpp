// A module for SOLTest. It makes no real objects: GetHostCommand answers the device it is given. Asked for
// events objects called "busy" and "idle" it changes its answer to CanUnload.

#include "Portico/FileInfo.h"

#include <cwchar>

PORTICO_FILE_VERSION("12.34.5.6");

#define EXPORTED extern "C" __attribute__((visibility("default")))

static bool busy = false;

EXPORTED void* GetHostCommand(void* device, const wchar_t* name) {
    return std::wcscmp(name, L"Known") == 0 ? device : nullptr;
}
EXPORTED void* GetDeviceEvents(void*, const wchar_t* name) {
    busy = std::wcscmp(name, L"busy") == 0;
    return nullptr;
}
EXPORTED void* GetDeviceListener(void*, const wchar_t*) {
    return nullptr;
}
EXPORTED bool CanUnload() {
    return !busy;
}
#ifndef WITHOUT_SET_LOGGER
EXPORTED int SetLogger(void (*logger)(int, const char*, const char*, const char*)) {
    return logger ? 1 : 2;
}
#endif
