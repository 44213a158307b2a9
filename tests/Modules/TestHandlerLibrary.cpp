// A firmware-update library for the tests of the handler factory. Its handler writes nothing. It has none for
// the product 0xAD04.

#include "Api/Firmware/BaseDFU.h"
#include "Base/DLLwrap.h"
#include "Portico/FileInfo.h"

PORTICO_FILE_VERSION("5.6.7.8");

namespace {

class Handler : public BaseDFU {
    void DoUpdateThread() override { OnProgress({FWU_STATUS_COMPLETED}); }
    void onDeviceAdded(IDevice*, const wchar_t*) override {}
    void onDeviceRemoved(const wchar_t*) override {}
    void onSystemSuspending() override {}
    void onSystemResuming() override {}
};

} // namespace

extern "C" TESSEL_API IFWUpdate* GetDfuHandler(IDeviceManager*, IDeviceManagerInternal*, const wchar_t*,
                                               const wchar_t*, const AdditionalFWParams* params) {
    return params->pid == 0xAD04 ? nullptr : new DLLwrap<Handler>;
}
extern "C" TESSEL_API bool CanUnload() {
    return DLLwrap_GetRefCnt() == 0;
}
extern "C" TESSEL_API int SetLogger(LogFunction) {
    return 0;
}
