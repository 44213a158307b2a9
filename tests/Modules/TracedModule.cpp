// A plug-in for SharedLibraryTest: it has its own copies of the trace guard, of the choice where lines go and
// of the object counter.
#include "DeviceManager/Interfaces/IDisposable.h"
#include "Utility/DLLwrap.h"
#include "Utility/Trace.h"

#define EXPORTED extern "C" __attribute__((visibility("default")))

namespace {

void inner() {
    FUNCLOG;
    LOG_INFO("from the module");
    throw std::runtime_error("inner");
}

void outer() {
    FUNCLOG;
    inner();
}

class Object : public IDisposable {
public:
    void Release() override { delete this; }
};

} // namespace

EXPORTED void SetLogger(LogFunction logger) {
    LogWriterStub_Init(logger);
}

EXPORTED bool Run() {
    try {
        outer();
    } catch (const std::runtime_error&) {
        return true;
    }
    return false;
}

EXPORTED IDisposable* Create() {
    return new DLLwrap<Object>;
}

EXPORTED bool CanUnload() {
    return DLLwrap_GetRefCnt() == 0;
}
