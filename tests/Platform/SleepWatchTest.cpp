#include "Platform/SleepWatch.h"

#include "Platform/ChildProcess.h"
#include "tests/Support/Eventually.h"

#include <gtest/gtest.h>

#include <chrono>
#include <csignal>
#include <future>
#include <memory>
#include <stdexcept>
#include <string>
#include <systemd/sd-bus.h>
#include <vector>

using namespace std::chrono_literals;

namespace {

/// A message bus of the test's own, on which the test is the login service.
class LoginService {
public:
    explicit LoginService(const std::string& socket)
        : m_daemon(Platform::ChildProcess::start(
              "dbus-daemon", {"--session", "--nofork", "--nopidfile", "--address=unix:path=" + socket})) {
        ::setenv("DBUS_SYSTEM_BUS_ADDRESS", ("unix:path=" + socket).c_str(), 1);
        if (!eventually([&] { return sd_bus_open_system(&m_bus) >= 0; }) ||
            sd_bus_request_name(m_bus, "org.freedesktop.login1", 0) < 0)
            throw std::runtime_error("no message bus");
    }
    ~LoginService() {
        sd_bus_flush_close_unref(m_bus);
        ::kill(m_daemon->pid(), SIGTERM);
        m_daemon->wait();
        ::unsetenv("DBUS_SYSTEM_BUS_ADDRESS");
    }

    void prepareForSleep(bool sleeping) {
        sd_bus_emit_signal(m_bus, "/org/freedesktop/login1", "org.freedesktop.login1.Manager",
                           "PrepareForSleep", "b", static_cast<int>(sleeping));
        sd_bus_flush(m_bus);
    }

private:
    std::unique_ptr<Platform::ChildProcess> m_daemon;
    sd_bus* m_bus = nullptr;
};

TEST(SleepWatch, TellsOfSleepAndWake) {
    const std::string socket = testing::TempDir() + "sleep-watch-" + std::to_string(::getpid());
    LoginService login(socket);
    std::promise<void> woken;
    std::vector<bool> events;
    Platform::SleepWatch watch([&](bool sleeping) {
        events.push_back(sleeping);
        if (!sleeping) woken.set_value();
    });
    login.prepareForSleep(true);
    login.prepareForSleep(false);
    ASSERT_EQ(woken.get_future().wait_for(kWaitLimit), std::future_status::ready);
    EXPECT_EQ(events, (std::vector{true, false}));
}

TEST(SleepWatch, LivesWithoutALoginService) {
    ::setenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/nowhere", 1);
    Platform::SleepWatch watch([](bool) {});
}

} // namespace
