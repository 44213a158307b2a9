// The framework is a device module itself: these are its entry points, for the second generation's classes.

#include "Base/DLLwrap.h"
#include "DeviceManager/SecondGeneration/Events/BaseDeviceEvents2.h"
#include "DeviceManager/SecondGeneration/Events/BaseDeviceListener2.h"
#include "DeviceManager/SecondGeneration/Events/BaseDisplayDeviceListener2.h"
#include "DeviceManager/SecondGeneration/HostCommand/BaseHostCommand2.h"
#include "Portico/Export.h"
#include "Portico/LogWriter.h"

#include <string_view>

extern "C" {

TESSEL_API IHostCommandDisposable* GetHostCommand(IDevice* device, const wchar_t*) {
    FUNCLOG;
    return new DLLwrap<BaseHostCommand2>(device);
}

TESSEL_API IDeviceEventsDisposable* GetDeviceEvents(IDevice* device, const wchar_t*) {
    FUNCLOG;
    return new DLLwrap<BaseDeviceEvents2>(device);
}

TESSEL_API IDeviceListenerDisposable* GetDeviceListener(IDevice* device, const wchar_t* name) {
    FUNCLOG;
    if (name && std::wstring_view(name) == L"BaseDisplayDeviceListener2")
        return new DLLwrap<BaseDisplayDeviceListener2>(device);
    return new DLLwrap<BaseDeviceListener2>(device);
}

TESSEL_API bool CanUnload() {
    return DLLwrap_GetRefCnt() == 0;
}

TESSEL_API int SetLogger(LogFunction logger) {
    LogWriterStub_Init(logger);
    return 0;
}

} // extern "C"
