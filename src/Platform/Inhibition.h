#pragma once

#include <cstdint>
#include <memory>
#include <string>

struct sd_bus;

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

/// Keeps the desktop of the user's session from treating the computer as unused while this object lives: from
/// blanking the screen, and from suspending the computer. GNOME does both whatever logind is asked for.
class DesktopInhibition {
public:
    /// Returns null when the session has no such desktop.
    static std::unique_ptr<DesktopInhibition> take(const std::string& program, const std::string& reason);
    ~DesktopInhibition();
    DesktopInhibition(const DesktopInhibition&) = delete;
    DesktopInhibition& operator=(const DesktopInhibition&) = delete;

private:
    struct Service;

    DesktopInhibition(sd_bus* bus, const Service& service, uint32_t cookie)
        : m_bus(bus), m_service(service), m_cookie(cookie) {}

    sd_bus* const m_bus; ///< stays open, because the desktop forgets whoever leaves the bus
    const Service& m_service;
    const uint32_t m_cookie;
};

} // namespace Platform
