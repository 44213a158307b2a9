#pragma once

#include <memory>
#include <string>

namespace Platform {

/// Keeps the computer from doing something while this object lives.
class Inhibition {
public:
    /// Asks logind for the inhibition. `what` is "idle", which keeps the display on, or "shutdown". Returns
    /// null, with the reason in `error`, when logind refuses or does not run.
    static std::unique_ptr<Inhibition> take(const char* what, const std::string& program,
                                            const std::string& reason, std::string& error);
    ~Inhibition();
    Inhibition(const Inhibition&) = delete;
    Inhibition& operator=(const Inhibition&) = delete;

private:
    explicit Inhibition(int descriptor) : m_descriptor(descriptor) {}

    const int m_descriptor;
};

} // namespace Platform
