#include "Platform/Inhibition.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <systemd/sd-bus.h>
#include <unistd.h>

namespace Platform {
namespace {

constexpr uint64_t kAnswerMicroseconds = 5'000'000;

/// Returns the file descriptor that logind hands out, or a negative error number.
int inhibit(const char* what, const std::string& program, const std::string& reason, sd_bus_error* error) {
    sd_bus* bus = nullptr;
    sd_bus_message* answer = nullptr;
    int descriptor = -1;
    int result = sd_bus_open_system(&bus);
    if (result >= 0) result = sd_bus_set_method_call_timeout(bus, kAnswerMicroseconds);
    if (result >= 0)
        result = sd_bus_call_method(bus, "org.freedesktop.login1", "/org/freedesktop/login1",
                                    "org.freedesktop.login1.Manager", "Inhibit", error, &answer, "ssss", what,
                                    program.c_str(), reason.c_str(), "block");
    if (result >= 0) result = sd_bus_message_read(answer, "h", &descriptor);
    if (result >= 0) {
        // The descriptor is duplicated, because the answer closes its own when it is freed.
        result = fcntl(descriptor, F_DUPFD_CLOEXEC, 0);
        if (result < 0) result = -errno;
    }
    sd_bus_message_unref(answer);
    sd_bus_close_unref(bus);
    return result;
}

} // namespace

std::unique_ptr<Inhibition> Inhibition::take(const char* what, const std::string& program,
                                             const std::string& reason, std::string& error) {
    sd_bus_error failure{};
    const int result = inhibit(what, program, reason, &failure);
    if (result >= 0) return std::unique_ptr<Inhibition>(new Inhibition(result));
    error = failure.message ? failure.message : std::strerror(-result);
    sd_bus_error_free(&failure);
    return nullptr;
}

Inhibition::~Inhibition() {
    close(m_descriptor);
}

/// The name of a service is that of its interface too.
struct DesktopInhibition::Service {
    const char *name, *object, *end;
};

std::unique_ptr<DesktopInhibition> DesktopInhibition::take(const std::string& program,
                                                           const std::string& reason) {
    // GNOME's own service also keeps a computer awake whose screen the user has locked.
    static constexpr Service kGnome{"org.gnome.SessionManager", "/org/gnome/SessionManager", "Uninhibit"};
    static constexpr Service kAnyDesktop{"org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver",
                                         "UnInhibit"};
    constexpr uint32_t kNoWindow = 0, kSuspendAndIdle = 4 | 8;

    sd_bus* bus = nullptr;
    if (sd_bus_open_user(&bus) < 0) return nullptr;
    sd_bus_set_method_call_timeout(bus, kAnswerMicroseconds);
    const auto inhibit = [&](const Service& service, const char* types, auto... arguments) {
        sd_bus_message* answer = nullptr;
        uint32_t cookie = 0;
        const bool isTaken = sd_bus_call_method(bus, service.name, service.object, service.name, "Inhibit",
                                                nullptr, &answer, types, arguments...) >= 0 &&
                             sd_bus_message_read(answer, "u", &cookie) >= 0;
        sd_bus_message_unref(answer);
        return std::unique_ptr<DesktopInhibition>(isTaken ? new DesktopInhibition(bus, service, cookie)
                                                          : nullptr);
    };
    auto inhibition = inhibit(kGnome, "susu", program.c_str(), kNoWindow, reason.c_str(), kSuspendAndIdle);
    if (!inhibition) inhibition = inhibit(kAnyDesktop, "ss", program.c_str(), reason.c_str());
    if (!inhibition) sd_bus_close_unref(bus);
    return inhibition;
}

DesktopInhibition::~DesktopInhibition() {
    sd_bus_call_method_async(m_bus, nullptr, m_service.name, m_service.object, m_service.name, m_service.end,
                             nullptr, nullptr, "u", m_cookie);
    sd_bus_flush_close_unref(m_bus);
}

} // namespace Platform
