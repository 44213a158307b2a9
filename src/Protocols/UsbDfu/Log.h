#pragma once

#include <string>

namespace xj {

/// The library's lines in the product's log. Any thread may write.
class Log {
public:
    /// Writes "ERROR: deviceOpen(12) --" and the message; `format` may be null.
    [[gnu::format(printf, 4, 5)]] static void development(const char* level, const char* function, int line,
                                                          const char* format, ...);

    /// `identity` stands as the origin of the object's lines.
    explicit Log(std::string identity) : m_identity(std::move(identity)) {}

    /// Sets the lowest level that is written: 0 is debug, 1 info, 2 warning, 3 error and 4 alert. With 5
    /// nothing is written.
    void setLevel(int level) { m_level = level; }

    [[gnu::format(printf, 2, 3)]] void debug(const char* format, ...) const;
    [[gnu::format(printf, 2, 3)]] void info(const char* format, ...) const;
    [[gnu::format(printf, 2, 3)]] void warn(const char* format, ...) const;
    [[gnu::format(printf, 2, 3)]] void error(const char* format, ...) const;
    [[gnu::format(printf, 2, 3)]] void alert(const char* format, ...) const;

private:
    const std::string m_identity;
    int m_level = 0;
};

} // namespace xj

#define XJ_ERROR(...) xj::Log::development("ERROR", __func__, __LINE__, __VA_ARGS__)
