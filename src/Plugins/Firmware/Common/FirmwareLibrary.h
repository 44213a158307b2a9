#pragma once

#include "Api/Devices/IDeviceManager.h"
#include "Api/Firmware/IFWUpdate.h"
#include "Api/Sessions/PluginLibrary.h"
#include "Base/DLLwrap.h"
#include "Base/Trace.h"

/// The entries of a firmware-update module, which the handler factory looks for. In one source file of the
/// module's folder "Module":
///
///     TESSEL_FIRMWARE_LIBRARY(makeHandler<TundroDFU>)
///     TESSEL_FIRMWARE_LIBRARY_VERSION // only for a module that exports CVX_GetDllVersion
///
/// A module with several handlers names a function of its own that calls `makeHandler` or returns null.
/// `CanUnload` is true while no handler is alive. With OWN_COUNTER in its line of src/CMakeLists.txt a module
/// counts only its own handlers; without it, also the framework's second-generation objects.

/// What `GetDfuHandler` is called with, unchecked.
struct HandlerArguments {
    const wchar_t* devicePath;
    const wchar_t* fileName;
    IDeviceManager* deviceManager;
    IDeviceManagerInternal* deviceManagerInternal;
    const AdditionalFWParams* params;
};

/// The caller ends the handler with `Release`. An exception of its constructor passes to the caller.
template <typename Handler>
IFWUpdate* makeHandler(const HandlerArguments& given) {
    return new DLLwrap<Handler>(given.devicePath, given.fileName, given.deviceManager,
                                given.deviceManagerInternal, given.params);
}

#define TESSEL_FIRMWARE_LIBRARY(make)                                                                        \
    PORTICO_FILE_VERSION(TESSEL_MODULE_VERSION);                                                             \
    extern "C" TESSEL_API IFWUpdate* GetDfuHandler(                                                          \
        IDeviceManager* manager, IDeviceManagerInternal* internal, const wchar_t* devicePath,                \
        const wchar_t* fileName, const AdditionalFWParams* params) {                                         \
        FUNCLOG;                                                                                             \
        return make(HandlerArguments{devicePath, fileName, manager, internal, params});                      \
    }                                                                                                        \
    extern "C" TESSEL_API bool CanUnload() {                                                                 \
        FUNCLOG;                                                                                             \
        return DLLwrap_GetRefCnt() == 0;                                                                     \
    }                                                                                                        \
    extern "C" TESSEL_API int SetLogger(LogFunction function) {                                              \
        LogWriterStub_Init(function);                                                                        \
        return 0;                                                                                            \
    }

#define TESSEL_FIRMWARE_LIBRARY_VERSION                                                                      \
    extern "C" TESSEL_API const char* CVX_GetDllVersion() {                                                  \
        return TESSEL_MODULE_VERSION;                                                                        \
    }
