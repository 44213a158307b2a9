#pragma once

#include "Portico/Export.h"
#include "Portico/LogWriter.h"

#include <cstdint>

/// The log level as the configuration names it. Any value outside the list counts as "everything".
enum TesselLogLevel : std::int32_t {
    TesselLogLevelUnknown = 0,
    TesselLogLevelOff = 1,
    TesselLogLevelLow = 2,
    TesselLogLevelMedium = 3,
    TesselLogLevelHigh = 4,
    TesselLogLevelVerbose = 5,
};

extern "C" {
/// Starts the process's log writer unless it runs already. A configuration file, directory or name that is
/// null or empty is replaced by the product's default. Each call needs its `StopLogger`; the last one stops
/// the writer, whoever started it. Only one thread at a time may call `InitLogger` or `StopLogger`.
TESSEL_API void InitLogger(const char* configurationFile, const char* logDirectory, const char* logName,
                           const char* extraText, bool append);
TESSEL_API void StopLogger();

/// Returns 0 on success. Returns -1 and changes nothing for an unknown level or when the writer refuses.
/// It may be called from any thread.
TESSEL_API int SetLogLevel(TesselLogLevel level);

/// What a loadable module gets, so that its lines go to this process's log.
TESSEL_API LogFunction getLogWriterProxy();
}
