#pragma once

#include <string>

namespace ClientHost {

/// Writes lines into the framework's log through the local REST API, and drops them when there is none. A
/// call waits for a REST call that is running, so it does not belong on the main thread.
class RestLogger {
public:
    static void Log(const std::string& message, const std::string& filename, const std::string& line,
                    const std::string& severity);
    static void Log_error(const std::string& message, const std::string& filename, const std::string& line) {
        Log(message, filename, line, "error");
    }
    static void Log_debug(const std::string& message, const std::string& filename, const std::string& line) {
        Log(message, filename, line, "debug");
    }
};

/// An exception that the page did not catch.
struct PageError {
    std::string message;
    std::string script;
    int line = 0;
    int column = 0;
    std::string stack; ///< as the script engine prints it; may be empty

    /// The lines for the log.
    std::string text() const;
};

} // namespace ClientHost
