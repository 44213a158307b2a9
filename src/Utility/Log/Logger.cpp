#include "Utility/Log/Logger.h"

#include "Utility/Installation/PathUtils.h"

#include <filesystem>
#include <string>

namespace {

int refcount = 0;

std::string textOr(const char* text, std::string (*defaultText)()) {
    return text && *text ? text : defaultText();
}

/// Returns the path `below` inside the directory that `getDirectory` gives, or that directory's own path when
/// it does not exist. Returns an empty text when `getDirectory` fails.
std::string placeBelow(int (*getDirectory)(std::string&), const char* below) {
    std::string directory;
    if (getDirectory(directory) != 0) return {};
    std::error_code error;
    return std::filesystem::is_directory(directory, error) ? directory + "/" + below : directory;
}

std::string defaultLogDirectory() {
    return placeBelow(Corvex::PathUtils::getUserAppDataDirectory, "Corvex/Logs");
}
std::string defaultConfigurationFile() {
    return placeBelow(Corvex::PathUtils::getCommonAppDataDirectory, "Tessel.log4cxx");
}
std::string defaultLogName() {
    return "Tessel";
}

int writerLevel(TesselLogLevel level) {
    switch (level) {
    case TesselLogLevelOff:
        return LogLevelOff;
    case TesselLogLevelLow:
        return LogLevelWarn;
    case TesselLogLevelMedium:
        return LogLevelInfo;
    case TesselLogLevelHigh:
        return LogLevelDebug;
    case TesselLogLevelVerbose:
        return LogLevelTrace;
    default:
        return LogLevelAll;
    }
}

} // namespace

void InitLogger(const char* configurationFile, const char* logDirectory, const char* logName,
                const char* extraText, bool append) {
    ++refcount;
    if (LogWriter_running()) return;
    const std::string directory = textOr(logDirectory, defaultLogDirectory);
    const std::string configuration = textOr(configurationFile, defaultConfigurationFile);
    const std::string name = textOr(logName, defaultLogName);
    LogWriter_init(configuration.c_str(), directory.c_str(), name.c_str(), extraText, append);
}

void StopLogger() {
    if (refcount == 0) return;
    if (--refcount == 0)
        LogWriter_stop();
    else
        LogWriter_info("StopLogger called but Logger is still running (refcount is not zero).", "", "");
}

int SetLogLevel(TesselLogLevel level) {
    if (level == TesselLogLevelUnknown) return -1;
    try {
        LogWriter_setLogLevel(writerLevel(level));
        return 0;
    } catch (const std::exception&) {
        return -1;
    }
}

LogFunction getLogWriterProxy() {
    return &LogWriter_Proxy;
}
