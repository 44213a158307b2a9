#include "tests/Support/LogCapture.h"

#include <algorithm>
#include <mutex>

namespace {

std::mutex s_mutex;
std::vector<LogCapture::Line> s_lines;

} // namespace

LogCapture::LogCapture(LogLevel level) : m_levelBefore(Portico_activeLevel.exchange(level)) {
    const std::lock_guard lock(s_mutex);
    s_lines.clear();
    LogWriterStub_Init(
        [](LogLevel lineLevel, const char* message, const char* origin, const char* component) {
            const std::lock_guard linesLock(s_mutex);
            s_lines.push_back({lineLevel, message, origin, component});
        });
}

LogCapture::~LogCapture() {
    LogWriterStub_Init(nullptr);
    Portico_activeLevel = m_levelBefore;
}

std::vector<LogCapture::Line> LogCapture::lines() const {
    const std::lock_guard lock(s_mutex);
    return s_lines;
}

std::vector<std::string> LogCapture::messages() const {
    std::vector<std::string> texts;
    for (const Line& line : lines())
        if (line.message != "entry" && !line.message.starts_with("exit ")) texts.push_back(line.message);
    return texts;
}

int LogCapture::count(const std::string& message) const {
    const std::vector<Line> all = lines();
    return static_cast<int>(std::ranges::count(all, message, &Line::message));
}
