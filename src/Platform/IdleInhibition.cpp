#include "Platform/IdleInhibition.h"

#include <gio/gio.h>
#include <gio/gunixfdlist.h>
#include <unistd.h>

namespace Platform {
namespace {

constexpr int kAnswerMilliseconds = 5000;

struct Unref {
    void operator()(void* object) const { g_object_unref(object); }
    void operator()(GVariant* variant) const { g_variant_unref(variant); }
};

/// A connection of its own: the shared one ends the program when the bus goes away.
std::unique_ptr<GDBusConnection, Unref> connectToSystemBus(GError** error) {
    const std::unique_ptr<char, decltype(&g_free)> address(
        g_dbus_address_get_for_bus_sync(G_BUS_TYPE_SYSTEM, nullptr, error), &g_free);
    if (!address) return nullptr;
    constexpr int kFlags =
        G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT | G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION;
    return std::unique_ptr<GDBusConnection, Unref>(g_dbus_connection_new_for_address_sync(
        address.get(), static_cast<GDBusConnectionFlags>(kFlags), nullptr, nullptr, error));
}

/// The descriptor that logind answers, -1 on failure.
int inhibitIdle(const std::string& program, const std::string& reason, GError** error) {
    const auto bus = connectToSystemBus(error);
    if (!bus) return -1;
    GUnixFDList* received = nullptr;
    const std::unique_ptr<GVariant, Unref> answer(g_dbus_connection_call_with_unix_fd_list_sync(
        bus.get(), "org.freedesktop.login1", "/org/freedesktop/login1", "org.freedesktop.login1.Manager",
        "Inhibit", g_variant_new("(ssss)", "idle", program.c_str(), reason.c_str(), "block"),
        G_VARIANT_TYPE("(h)"), G_DBUS_CALL_FLAGS_NONE, kAnswerMilliseconds, nullptr, &received, nullptr,
        error));
    const std::unique_ptr<GUnixFDList, Unref> descriptors(received);
    if (!answer || !descriptors) return -1;
    gint32 index = 0;
    g_variant_get(answer.get(), "(h)", &index);
    return g_unix_fd_list_get(descriptors.get(), index, error);
}

} // namespace

std::unique_ptr<IdleInhibition> IdleInhibition::take(const std::string& program, const std::string& reason,
                                                     std::string& error) {
    GError* failure = nullptr;
    const int descriptor = inhibitIdle(program, reason, &failure);
    if (descriptor >= 0) return std::unique_ptr<IdleInhibition>(new IdleInhibition(descriptor));
    error = failure ? failure->message : "no answer";
    g_clear_error(&failure);
    return nullptr;
}

IdleInhibition::~IdleInhibition() {
    close(m_descriptor);
}

} // namespace Platform
