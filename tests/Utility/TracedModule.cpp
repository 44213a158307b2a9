// A plug-in for SharedLibraryTest: it has its own copies of the trace guard and of the choice where lines go.
#include "Utility/Trace.h"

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

} // namespace

extern "C" {
__attribute__((visibility("default"))) void SetLogger(LogFunction logger) {
    LogWriterStub_Init(logger);
}

__attribute__((visibility("default"))) bool Run() {
    try {
        outer();
    } catch (const std::runtime_error&) {
        return true;
    }
    return false;
}
}
