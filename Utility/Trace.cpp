#include "Utility/Trace.h"

void funclog::logExit() const noexcept {
    char message[512];
    std::snprintf(message, sizeof message, "exit %s", std::uncaught_exceptions() > 0 ? "on exception" : "");
    LogWriter_debug(message, m_signature, "<>");
}
