// A plug-in for SharedLibraryTest: it has its own copies of the trace guard, of the choice where lines go and
// of the object counter.
#include "Api/Devices/IDisposable.h"
#include "Base/DLLwrap.h"
#include "Base/Trace.h"
#include "Portico/Export.h"

#include <stdexcept>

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

extern "C" TESSEL_API void SetLogger(LogFunction logger) {
    LogWriterStub_Init(logger);
}

extern "C" TESSEL_API bool Run() {
    try {
        outer();
    } catch (const std::runtime_error&) {
        return true;
    }
    return false;
}

extern "C" TESSEL_API IDisposable* Create() {
    return new DLLwrap<Object>;
}

extern "C" TESSEL_API bool CanUnload() {
    return DLLwrap_GetRefCnt() == 0;
}
