#pragma once

#include "Portico/LogWriter.h"

/// Test helper: while it lives, all log lines of the test's program come here instead of into a file. One at
/// a time.
class LogCapture {
public:
    struct Line {
        LogLevel level;
        std::string message, origin, component;
    };

    explicit LogCapture(LogLevel level = LogLevelTrace) : m_levelBefore(Portico_activeLevel.exchange(level)) {
        const std::lock_guard lock(s_mutex);
        s_lines.clear();
        LogWriterStub_Init(
            [](LogLevel lineLevel, const char* message, const char* origin, const char* component) {
                const std::lock_guard linesLock(s_mutex);
                s_lines.push_back({lineLevel, message, origin, component});
            });
    }
    ~LogCapture() {
        LogWriterStub_Init(nullptr);
        Portico_activeLevel = m_levelBefore;
    }
    LogCapture(const LogCapture&) = delete;
    LogCapture& operator=(const LogCapture&) = delete;

    std::vector<Line> lines() const {
        const std::lock_guard lock(s_mutex);
        return s_lines;
    }
    /// The messages without those of the trace guards.
    std::vector<std::string> messages() const {
        std::vector<std::string> texts;
        for (const Line& line : lines())
            if (line.message != "entry" && !line.message.starts_with("exit ")) texts.push_back(line.message);
        return texts;
    }
    int count(const std::string& message) const {
        const std::vector<Line> all = lines();
        return static_cast<int>(std::ranges::count(all, message, &Line::message));
    }

private:
    const int m_levelBefore;
    static inline std::mutex s_mutex;
    static inline std::vector<Line> s_lines;
};
