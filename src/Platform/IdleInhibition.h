#pragma once

#include <memory>
#include <string>

namespace Platform {

/// Keeps the user's session from going idle, and so the display on, while this object lives.
class IdleInhibition {
public:
    /// Asks logind. Null, with the reason in `error`, when it refuses or does not run.
    static std::unique_ptr<IdleInhibition> take(const std::string& program, const std::string& reason,
                                                std::string& error);
    ~IdleInhibition();
    IdleInhibition(const IdleInhibition&) = delete;
    IdleInhibition& operator=(const IdleInhibition&) = delete;

private:
    explicit IdleInhibition(int descriptor) : m_descriptor(descriptor) {}

    const int m_descriptor;
};

} // namespace Platform
