#include "Portico/LogWriter.h"

#include "Portico/LogFile.h"

#include <cstdlib>
#include <initializer_list>
#include <mutex>
#include <stdexcept>
#include <string_view>

// Constant-initialised, so that static initialisers of any module may log.
constinit std::atomic<int> Portico_activeLevel{LogLevelOff};

namespace {

constexpr const char* kLineLayout = "%d{yyyy-MM-dd HH:mm:ss.SSS} %-5p [%t] %m%n";
constexpr const char* kUpdateLineLayout = "%d{yyyy-MM-dd HH:mm:ss.SSS}\t%m%n";
constexpr size_t kLongestMessage = 16 * 1024;

// These are plain pointers, because other modules still log while the statics of the process are destroyed.
constinit std::mutex g_mutex;
constinit LogFile* g_log = nullptr;
constinit LogFile* g_updateLog = nullptr;
constinit int g_level = LogLevelInfo;

std::string textOf(const char* text) {
    return text ? text : "";
}

/// Messages quote what clients and devices sent, so none may pass for a line of its own, steer a terminal or
/// fill the files. A field of a table may not pass for several either.
void appendSafely(std::string& line, std::string_view text, bool isField) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    constexpr size_t kLongestLetter = 4;
    const size_t start = line.size();
    for (const char character : text) {
        const auto byte = static_cast<unsigned char>(character);
        const bool continuesLetter = (byte & 0xC0) == 0x80;
        if (line.size() - start >= kLongestMessage + (continuesLetter ? kLongestLetter : 0)) {
            line += " [cut]";
            return;
        }
        if (character == '\n' && !isField)
            line += "\n    ";
        else if ((byte < ' ' && (character != '\t' || isField)) || byte == 0x7F)
            line += {'\\', 'x', kDigits[byte >> 4], kDigits[byte & 0xF]};
        else
            line += character;
    }
}

/// Joins the texts to one line of a log that may be closed. With a separator they are the fields of a table.
/// Whatever fails here must not reach the caller.
void writeLine(LogFile* const& log, LogLevel level, std::initializer_list<const char*> texts,
               std::string_view separator = {}) {
    const std::lock_guard lock(g_mutex);
    if (!log) return;
    try {
        std::string line;
        for (const char* const& text : texts) {
            if (&text != texts.begin()) line += separator;
            if (text) appendSafely(line, text, !separator.empty());
        }
        log->write(level, line);
    } catch (const std::exception&) {
    }
}

/// Called with g_mutex held.
void open(LogFile*& log, const LogFile::Settings& settings) {
    log = new LogFile(settings);
    // Registered after log4cxx has made its own statics, so that the logs are closed before those go.
    static const bool registered = std::atexit([] {
                                       LogWriter_stop();
                                       StopCustomLogger();
                                   }) == 0;
    static_cast<void>(registered);
}

/// Called with g_mutex held.
void close(LogFile*& log) {
    delete log;
    log = nullptr;
}

} // namespace

void LogWriter_init(const char* configurationFile, const char* logDirectory, const char* logName,
                    const char* extraText, bool append) {
    {
        const std::lock_guard lock(g_mutex);
        if (g_log) return;
        open(g_log, {textOf(logDirectory), textOf(logName), kLineLayout, textOf(configurationFile), append});
        Portico_activeLevel = g_level;
    }
    if (extraText && *extraText) Portico_write(LogLevelInfo, extraText, "", "");
}

void LogWriter_stop() {
    const std::lock_guard lock(g_mutex);
    Portico_activeLevel = LogLevelOff;
    close(g_log);
}

bool LogWriter_running() {
    const std::lock_guard lock(g_mutex);
    return g_log != nullptr;
}

void LogWriter_setLogLevel(int level) {
    if (level < LogLevelOff || level > LogLevelAll) throw std::invalid_argument("no log level");
    const std::lock_guard lock(g_mutex);
    g_level = level;
    if (g_log) Portico_activeLevel = level;
}

int LogWriter_getLogLevel() {
    const std::lock_guard lock(g_mutex);
    return g_level;
}

void Portico_write(LogLevel level, const char* message, const char* origin, const char* component) {
    writeLine(g_log, level, {component, " ", origin, " - ", message});
}

void LogWriter_Proxy(LogLevel level, const char* message, const char* origin, const char* component) {
    // This bypasses the module's own LogWriter_write, which may have been set up to call this proxy.
    if (level >= LogLevelFatal && level < LogLevelAll && LogWriter_enabled(level))
        Portico_write(level, message, origin, component);
}

void InitCustomLogger(const char*, const char* logDirectory, const char* logName, const char*) {
    const std::lock_guard lock(g_mutex);
    if (g_updateLog) return;
    // Others may be able to write into the folder, which the user has named.
    open(g_updateLog, {.directory = textOf(logDirectory),
                       .name = textOf(logName),
                       .layout = kUpdateLineLayout,
                       .followsLinks = false});
}

void CustomLogWriter_info(const char* message, const char* productId, const char* detail, const char* event,
                          const char* error, const char* errorFlag) {
    writeLine(g_updateLog, LogLevelInfo, {message, productId, detail, event, error, errorFlag}, "\t");
}

void StopCustomLogger() {
    const std::lock_guard lock(g_mutex);
    close(g_updateLog);
}
