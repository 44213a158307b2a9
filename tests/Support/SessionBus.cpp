#include "tests/Support/SessionBus.h"

#include "tests/Support/Eventually.h"

#include <gtest/gtest.h>

#include <csignal>
#include <systemd/sd-bus.h>

// The bus ends with its parent. Left behind by a case that aborts, it would keep the test runner waiting.
SessionBus::SessionBus(const std::string& socket)
    : m_daemon(Platform::ChildProcess::start("setpriv",
                                             {"--pdeathsig", "KILL", "dbus-daemon", "--session", "--nofork",
                                              "--nopidfile", "--address=unix:path=" + socket})) {
    setenv("DBUS_SESSION_BUS_ADDRESS", ("unix:path=" + socket).c_str(), true);
    sd_bus* bus = nullptr;
    EXPECT_TRUE(eventually([&] { return sd_bus_open_user(&bus) >= 0; }));
    sd_bus_flush_close_unref(bus);
}

SessionBus::~SessionBus() {
    kill(m_daemon->pid(), SIGTERM);
    m_daemon->wait();
}
