#include "Utility/Computer/System.h"

#include "tests/Support/Eventually.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryHome.h"

#include <boost/algorithm/string/replace.hpp>
#include <gmock/gmock.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <future>
#include <gio/gio.h>
#include <gio/gunixfdlist.h>
#include <poll.h>
#include <string_view>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;
using Corvex::System;

namespace {

/// A logind and a desktop of the test's own, on a bus of its own.
class FakeLogind {
public:
    /// `desktop` is the service that takes the desktop's inhibitions.
    explicit FakeLogind(std::string desktop)
        : m_desktop(std::move(desktop)), m_bus(g_test_dbus_new(G_TEST_DBUS_NONE)) {
        g_test_dbus_up(m_bus);
        setenv("DBUS_SYSTEM_BUS_ADDRESS", g_test_dbus_get_bus_address(m_bus), true);
        std::promise<void> ready;
        m_thread = std::thread([&] { serve(ready); });
        ready.get_future().wait();
    }
    ~FakeLogind() {
        g_main_loop_quit(m_loop);
        m_thread.join();
        g_main_loop_unref(m_loop);
        g_test_dbus_down(m_bus);
        g_object_unref(m_bus);
    }

    std::string requests() const { return m_requests; }
    /// How many inhibitions the desktop has been asked for and not yet relieved of.
    int desktopInhibitions() const { return m_desktopInhibitions; }
    /// Whether nobody holds the descriptor that was handed out last. The bus lets go of its own copy a little
    /// later.
    bool isReleasedWithin(int milliseconds) const {
        pollfd pipe{m_readEnd, POLLIN, 0};
        return poll(&pipe, 1, milliseconds) == 1;
    }

private:
    void serve(std::promise<void>& ready) {
        GMainContext* const context = g_main_context_new();
        g_main_context_push_thread_default(context);
        m_loop = g_main_loop_new(context, false);
        constexpr auto kFlags = static_cast<GDBusConnectionFlags>(
            G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT | G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
        GDBusConnection* const connection = g_dbus_connection_new_for_address_sync(
            g_test_dbus_get_bus_address(m_bus), kFlags, nullptr, nullptr, nullptr);
        GDBusNodeInfo* const node = g_dbus_node_info_new_for_xml(
            "<node><interface name='org.freedesktop.login1.Manager'><method name='Inhibit'>"
            "<arg type='s' direction='in'/><arg type='s' direction='in'/><arg type='s' direction='in'/>"
            "<arg type='s' direction='in'/><arg type='h' direction='out'/></method></interface>"
            "<interface name='org.gnome.SessionManager'><method name='Inhibit'>"
            "<arg type='s' direction='in'/><arg type='u' direction='in'/><arg type='s' direction='in'/>"
            "<arg type='u' direction='in'/><arg type='u' direction='out'/></method>"
            "<method name='Uninhibit'><arg type='u' direction='in'/></method></interface>"
            "<interface name='org.freedesktop.ScreenSaver'><method name='Inhibit'>"
            "<arg type='s' direction='in'/><arg type='s' direction='in'/><arg type='u' "
            "direction='out'/></method>"
            "<method name='UnInhibit'><arg type='u' direction='in'/></method></interface></node>",
            nullptr);
        constexpr GDBusInterfaceVTable kTable{&FakeLogind::inhibit, nullptr, nullptr, {}};
        g_dbus_connection_register_object(connection, "/org/freedesktop/login1", node->interfaces[0], &kTable,
                                          this, nullptr, nullptr);
        constexpr GDBusInterfaceVTable kDesktopTable{&FakeLogind::inhibitDesktop, nullptr, nullptr, {}};
        g_dbus_connection_register_object(connection,
                                          ("/" + boost::replace_all_copy(m_desktop, ".", "/")).c_str(),
                                          g_dbus_node_info_lookup_interface(node, m_desktop.c_str()),
                                          &kDesktopTable, this, nullptr, nullptr);
        for (const char* const name : {"org.freedesktop.login1", m_desktop.c_str()}) {
            GVariant* const owned = g_dbus_connection_call_sync(
                connection, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus",
                "RequestName", g_variant_new("(su)", name, 0), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr,
                nullptr);
            g_variant_unref(owned);
        }
        ready.set_value();
        g_main_loop_run(m_loop);
        g_dbus_node_info_unref(node);
        g_object_unref(connection);
        g_main_context_pop_thread_default(context);
        g_main_context_unref(context);
    }

    static void inhibit(GDBusConnection*, const char*, const char*, const char*, const char*,
                        GVariant* parameters, GDBusMethodInvocation* invocation, void* context) {
        auto& self = *static_cast<FakeLogind*>(context);
        const char *what, *who, *why, *mode;
        g_variant_get(parameters, "(&s&s&s&s)", &what, &who, &why, &mode);
        self.m_requests += std::string(what) + "|" + who + "|" + why + "|" + mode + "\n";
        int ends[2];
        EXPECT_EQ(pipe(ends), 0);
        if (self.m_readEnd >= 0) close(self.m_readEnd);
        self.m_readEnd = ends[0];
        GUnixFDList* const descriptors = g_unix_fd_list_new();
        g_unix_fd_list_append(descriptors, ends[1], nullptr);
        close(ends[1]);
        g_dbus_method_invocation_return_value_with_unix_fd_list(invocation, g_variant_new("(h)", 0),
                                                                descriptors);
        g_object_unref(descriptors);
    }

    static void inhibitDesktop(GDBusConnection*, const char*, const char*, const char*, const char* method,
                               GVariant* parameters, GDBusMethodInvocation* invocation, void* context) {
        auto& self = *static_cast<FakeLogind*>(context);
        constexpr uint32_t kCookie = 7;
        if (std::string_view(method) == "Inhibit") {
            ++self.m_desktopInhibitions;
            g_dbus_method_invocation_return_value(invocation, g_variant_new("(u)", kCookie));
        } else {
            uint32_t cookie = 0;
            g_variant_get(parameters, "(u)", &cookie);
            if (cookie == kCookie) --self.m_desktopInhibitions;
            g_dbus_method_invocation_return_value(invocation, nullptr);
        }
    }

    const std::string m_desktop;
    GTestDBus* const m_bus;
    GMainLoop* m_loop = nullptr;
    std::thread m_thread;
    std::string m_requests;
    std::atomic<int> m_readEnd{-1};
    std::atomic<int> m_desktopInhibitions{0};
};

TEST(System, HoldsOneInhibitionUntilSleepIsEnabled) {
    for (const char* const desktop : {"org.gnome.SessionManager", "org.freedesktop.ScreenSaver"}) {
        const FakeLogind logind(desktop);
        System::EnableSleep();
        EXPECT_EQ(System::ProhibitSleep(), 0);
        EXPECT_EQ(System::ProhibitSleep(), 0);
        EXPECT_EQ(logind.requests(), "idle|Corvex Atrium|Corvex Headset updater is performing DFU|block\n");
        EXPECT_FALSE(logind.isReleasedWithin(100));
        EXPECT_EQ(logind.desktopInhibitions(), 1);
        System::EnableSleep();
        EXPECT_TRUE(logind.isReleasedWithin(10000));
        EXPECT_TRUE(eventually([&] { return logind.desktopInhibitions() == 0; }));
        EXPECT_EQ(System::ProhibitSleep(), 0);
        EXPECT_FALSE(logind.isReleasedWithin(100));
        System::EnableSleep();
    }
    const LogCapture log;
    EXPECT_EQ(System::ProhibitSleep(), -1);
    EXPECT_THAT(log.messages(), testing::Contains(testing::HasSubstr("cannot be kept awake")).Times(1));
}

TEST(System, OpensLinksByTheirScheme) {
    const TemporaryHome home;
    const fs::path opened = home.path() / "opened";
    std::ofstream(home.path() / "xdg-open") << "#!/bin/sh\n"
                                            << "printf '%s|%s' $# \"$1\" > '" << opened.string() << "'\n"
                                            << "case $1 in *refused*) exit 4;; esac\n";
    fs::permissions(home.path() / "xdg-open", fs::perms::owner_all);
    const std::string path = std::getenv("PATH");
    setenv("PATH", (home.path().string() + ":" + path).c_str(), true);

    struct Case {
        const wchar_t* url;
        int32_t result;
        const char* argument;
    };
    // clang-format off
    const Case cases[] = {
        {L"https://corvex.example/?a=1&b=$(id) ;x", 1, "https://corvex.example/?a=1&b=$(id) ;x"},
        {L"https://corvex.example/für",             1, "https://corvex.example/fr"},
        {L"tel:4930123",                            1, "tel:+4930123"},
        {L"tel:+4930123",                           1, "tel:+4930123"},
        {L"tel:",                                   1, "tel:"},
        {L"TEL:4930123",                            1, "TEL:4930123"},
        {L"mailto:refused",                         0, "mailto:refused"},
        {L"--help:x",                               0, nullptr},
        {L"/etc/passwd",                            0, nullptr},
        {L"",                                       0, nullptr},
    };
    // clang-format on
    for (const Case& c : cases) {
        fs::remove(opened);
        EXPECT_EQ(System::openBrowser(c.url), c.result) << c.argument;
        std::string text;
        std::getline(std::ifstream(opened), text);
        EXPECT_EQ(text, c.argument ? "1|" + std::string(c.argument) : "");
    }
    setenv("PATH", home.path().c_str(), true);
    fs::remove(home.path() / "xdg-open");
    EXPECT_EQ(System::openBrowser(L"https://corvex.example"), 0);
    setenv("PATH", path.c_str(), true);
}

} // namespace
