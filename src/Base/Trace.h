#pragma once

#include "Portico/LogWriter.h"

#include <cstdio>
#include <string>

/// Trace guard: logs "entry" when a function begins and "exit " or "exit on exception" when it ends.
/// Write `FUNCLOG;` as the first line of a function. Costs one relaxed load while debug logging is off.
class funclog {
public:
    explicit funclog(const char* signature) {
        if (!LogWriter_enabled(LogLevelDebug)) [[likely]]
            return;
        logEntry(signature);
        m_signature = signature;
    }
    ~funclog() {
        if (m_signature) [[unlikely]]
            logExit(m_signature);
    }
    funclog(const funclog&) = delete;
    funclog& operator=(const funclog&) = delete;

private:
    static void logEntry(const char* signature);
    static void logExit(const char* signature) noexcept;

    /// It is null when the entry was not logged, and then the exit is not logged either.
    const char* m_signature = nullptr;
};

#define FUNCLOG const funclog funclogGuard(__PRETTY_FUNCTION__)

namespace Corvex::detail {

inline std::string logText(std::string text) {
    return text;
}

[[gnu::format(printf, 1, 2)]] std::string formatLogText(const char* format, ...);

} // namespace Corvex::detail

/// LOG_INFO("text"), LOG_INFO(aString) or LOG_INFO("%d devices", count): one line with the calling function
/// as its origin. The text is built only when the level is written. It is a printf format, which the compiler
/// checks, only when arguments follow it; a text alone may hold a "%".
#define TESSEL_LOG(level, text, ...)                                                                         \
    do {                                                                                                     \
        if (LogWriter_enabled(level))                                                                        \
            LogWriter_write(level,                                                                           \
                            Corvex::detail::logText(                                                         \
                                __VA_OPT__(Corvex::detail::formatLogText)(text __VA_OPT__(, ) __VA_ARGS__))  \
                                .c_str(),                                                                    \
                            __PRETTY_FUNCTION__, "<>");                                                      \
    } while (false)

#define LOG_FATAL(...) TESSEL_LOG(LogLevelFatal, __VA_ARGS__)
#define LOG_ERROR(...) TESSEL_LOG(LogLevelError, __VA_ARGS__)
#define LOG_WARN(...) TESSEL_LOG(LogLevelWarn, __VA_ARGS__)
#define LOG_INFO(...) TESSEL_LOG(LogLevelInfo, __VA_ARGS__)
#define LOG_DEBUG(...) TESSEL_LOG(LogLevelDebug, __VA_ARGS__)
#define LOG_TRACE(...) TESSEL_LOG(LogLevelTrace, __VA_ARGS__)
