#pragma once

#include "Portico/LogWriter.h"

#include <string>
#include <vector>

/// Test helper: while it lives, all log lines of the test's program come here instead of into a file. One at
/// a time.
class LogCapture {
public:
    struct Line {
        LogLevel level;
        std::string message, origin, component;
    };

    explicit LogCapture(LogLevel level = LogLevelTrace);
    ~LogCapture();
    LogCapture(const LogCapture&) = delete;
    LogCapture& operator=(const LogCapture&) = delete;

    std::vector<Line> lines() const;
    /// The messages without those of the trace guards.
    std::vector<std::string> messages() const;
    int count(const std::string& message) const;

private:
    const int m_levelBefore;
};
