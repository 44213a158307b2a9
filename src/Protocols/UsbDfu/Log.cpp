#include "Protocols/UsbDfu/Log.h"

#include "Base/Trace.h"

#include <cstdarg>

namespace xj {
namespace {

std::string formatted(const char* format, va_list arguments) {
    char text[1024] = "";
    if (format) std::vsnprintf(text, sizeof(text), format, arguments);
    return text;
}

} // namespace

void Log::development(const char* level, const char* function, int line, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    LOG_ERROR("%s: %s(%d) --%s", level, function, line, formatted(format, arguments).c_str());
    va_end(arguments);
}

#define XJ_LOG_FUNCTION(name, rank, level)                                                                   \
    void Log::name(const char* format, ...) const {                                                          \
        if (m_level > rank || !LogWriter_enabled(level)) return;                                             \
        va_list arguments;                                                                                   \
        va_start(arguments, format);                                                                         \
        LogWriter_write(level, formatted(format, arguments).c_str(), m_identity.c_str(), "<>");              \
        va_end(arguments);                                                                                   \
    }

XJ_LOG_FUNCTION(debug, 0, LogLevelDebug)
XJ_LOG_FUNCTION(info, 1, LogLevelInfo)
XJ_LOG_FUNCTION(warn, 2, LogLevelWarn)
XJ_LOG_FUNCTION(error, 3, LogLevelError)
XJ_LOG_FUNCTION(alert, 4, LogLevelFatal)

} // namespace xj
