#include "Base/Trace.h"

#include <cstdarg>
#include <exception>

void funclog::logEntry(const char* signature) {
    LogWriter_debug("entry", signature, "<>");
}

void funclog::logExit(const char* signature) noexcept {
    char message[512];
    std::snprintf(message, sizeof message, "exit %s", std::uncaught_exceptions() > 0 ? "on exception" : "");
    LogWriter_debug(message, signature, "<>");
}

std::string Corvex::detail::formatLogText(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = std::vsnprintf(nullptr, 0, format, arguments);
    va_end(arguments);
    if (length <= 0) return {};

    std::string text(static_cast<size_t>(length), '\0');
    va_start(arguments, format);
    std::vsnprintf(text.data(), text.size() + 1, format, arguments);
    va_end(arguments);
    return text;
}
