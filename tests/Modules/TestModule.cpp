// A module for SOLTest. It makes no real objects: GetHostCommand answers the device it is given. Asked for
// events objects called "busy" and "idle" it changes its answer to CanUnload.

#include "Portico/Export.h"
#include "Portico/FileInfo.h"

#include <cwchar>

PORTICO_FILE_VERSION("12.34.5.6");

static bool busy = false;

extern "C" TESSEL_API void* GetHostCommand(void* device, const wchar_t* name) {
    return std::wcscmp(name, L"Known") == 0 ? device : nullptr;
}
extern "C" TESSEL_API void* GetDeviceEvents(void*, const wchar_t* name) {
    busy = std::wcscmp(name, L"busy") == 0;
    return nullptr;
}
extern "C" TESSEL_API void* GetDeviceListener(void*, const wchar_t*) {
    return nullptr;
}
extern "C" TESSEL_API bool CanUnload() {
    return !busy;
}
#ifndef WITHOUT_SET_LOGGER
extern "C" TESSEL_API int SetLogger(void (*logger)(int, const char*, const char*, const char*)) {
    return logger ? 1 : 2;
}
#endif
