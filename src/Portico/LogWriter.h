#pragma once

#include "Portico/Export.h"

#include <atomic>
#include <cstdio>
#include <string>

/// The log writer that every module of the product shares.
///
/// The writer itself lives once per process, in libPortico. The `LogWriter_<level>` calls below are compiled
/// into each module, so that a loadable module can be told by its host where its lines go
/// (`LogWriterStub_Init`). All of it may be called from any thread and at any time: from static initialisers,
/// before `LogWriter_init` and after `LogWriter_stop` (lines are then dropped). Nothing here throws, unless
/// its comment says so.

enum LogLevel : int {
    LogLevelOff = 0,
    LogLevelFatal = 1,
    LogLevelError = 2,
    LogLevelWarn = 3,
    LogLevelInfo = 4,
    LogLevelDebug = 5,
    LogLevelTrace = 6,
    LogLevelAll = 8,
};

/// A log function that can be handed to another module.
using LogFunction = void (*)(LogLevel level, const char* message, const char* origin, const char* component);

extern "C" {
/// Starts the writer: a rolling file "<logName>.log" in `logDirectory`, whose older parts are
/// "<logName>.log.1" and so on, plus what the log4cxx configuration file adds when it exists. Without a
/// directory there is only the latter. All texts may be null. `extraText` becomes the first line. `append`
/// continues the newest file; otherwise that becomes an older part. Has no effect while the writer runs.
TESSEL_API void LogWriter_init(const char* configurationFile, const char* logDirectory, const char* logName,
                               const char* extraText, bool append);
TESSEL_API void LogWriter_stop();
TESSEL_API bool LogWriter_running();
/// Takes a level from LogLevelOff to LogLevelAll, and throws std::invalid_argument for any other number. The
/// level also applies to later starts of the writer.
TESSEL_API void LogWriter_setLogLevel(int level);
TESSEL_API int LogWriter_getLogLevel();

/// The most detailed level that is written now. It is read before a line is built, and is LogLevelOff while
/// the writer is stopped.
extern TESSEL_API std::atomic<int> Portico_activeLevel;
TESSEL_API void Portico_write(LogLevel level, const char* message, const char* origin, const char* component);

/// The process's own writer as a function that can be handed to loadable modules. It drops a line whose level
/// is below LogLevelFatal, or is LogLevelAll or above.
TESSEL_API void LogWriter_Proxy(LogLevel level, const char* message, const char* origin,
                                const char* component);

/// Opens the update log, which tells an administrator how unattended firmware updates went: "<logName>.log"
/// in `logDirectory`, continued when it exists. It does not depend on the writer above. `configurationFile`
/// and `extraText` are not used.
TESSEL_API void InitCustomLogger(const char* configurationFile, const char* logDirectory, const char* logName,
                                 const char* extraText);
/// Writes one line to the update log: the time and the six texts, separated by tabs. The line is dropped
/// while no update log is open.
TESSEL_API void CustomLogWriter_info(const char* message, const char* productId, const char* detail,
                                     const char* event, const char* error, const char* errorFlag);
TESSEL_API void StopCustomLogger();
}

/// Where this module's lines go; null is the process's own writer.
inline std::atomic<LogFunction> g_moduleLogFunction{nullptr};

/// Sends all later lines of the calling module to `function`.
inline void LogWriterStub_Init(LogFunction function) {
    g_moduleLogFunction.store(function);
}

inline bool LogWriter_enabled(LogLevel level) {
    return level <= Portico_activeLevel.load(std::memory_order_relaxed);
}

inline void LogWriter_write(LogLevel level, const char* message, const char* origin, const char* component) {
    if (!LogWriter_enabled(level)) return;
    const LogFunction function = g_moduleLogFunction.load(std::memory_order_acquire);
    (function ? function : &Portico_write)(level, message, origin, component);
}

// clang-format off
inline void LogWriter_fatal(const char* message, const char* origin, const char* component) { LogWriter_write(LogLevelFatal, message, origin, component); }
inline void LogWriter_error(const char* message, const char* origin, const char* component) { LogWriter_write(LogLevelError, message, origin, component); }
inline void LogWriter_warn (const char* message, const char* origin, const char* component) { LogWriter_write(LogLevelWarn,  message, origin, component); }
inline void LogWriter_info (const char* message, const char* origin, const char* component) { LogWriter_write(LogLevelInfo,  message, origin, component); }
inline void LogWriter_debug(const char* message, const char* origin, const char* component) { LogWriter_write(LogLevelDebug, message, origin, component); }
inline void LogWriter_trace(const char* message, const char* origin, const char* component) { LogWriter_write(LogLevelTrace, message, origin, component); }
// clang-format on
