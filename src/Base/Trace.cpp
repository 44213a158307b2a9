#include "Utility/Trace.h"

void funclog::logEntry(const char* signature) {
    LogWriter_debug("entry", signature, "<>");
}

void funclog::logExit(const char* signature) noexcept {
    char message[512];
    std::snprintf(message, sizeof message, "exit %s", std::uncaught_exceptions() > 0 ? "on exception" : "");
    LogWriter_debug(message, signature, "<>");
}
