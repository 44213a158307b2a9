#include "Platform/NetworkShares.h"

#include "Base/Trace.h"

#include <chrono>
#include <gio/gio.h>
#include <memory>
#include <thread>

namespace Platform {
namespace {

struct Release {
    void operator()(void* object) const { g_object_unref(object); }
    void operator()(GError* error) const { g_error_free(error); }
    void operator()(GUri* uri) const { g_uri_unref(uri); }
    void operator()(char* text) const { g_free(text); }
    void operator()(GMainContext* context) const { g_main_context_unref(context); }
};
template <typename T>
using Owned = std::unique_ptr<T, Release>;

/// Runs one asynchronous operation of GIO to its end, on this thread.
class Call {
public:
    Call() : m_context(g_main_context_new()) { g_main_context_push_thread_default(m_context.get()); }
    ~Call() { g_main_context_pop_thread_default(m_context.get()); }
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;

    static void onDone(GObject*, GAsyncResult* result, void* call) {
        static_cast<Call*>(call)->m_result.reset(G_ASYNC_RESULT(g_object_ref(result)));
    }
    /// The operation must take this for `wait` to cancel it.
    GCancellable* cancellable() const { return m_cancellable.get(); }
    /// Returns when the operation has ended. It is cancelled as soon as `giveUp` returns true.
    GAsyncResult* wait(const std::function<bool()>& giveUp = {}) {
        while (!m_result) {
            if (giveUp && giveUp()) g_cancellable_cancel(m_cancellable.get());
            const bool hasWorked = g_main_context_iteration(m_context.get(), !giveUp);
            if (!hasWorked) std::this_thread::sleep_for(std::chrono::milliseconds(50));
        }
        return m_result.get();
    }

private:
    const Owned<GMainContext> m_context;
    const Owned<GCancellable> m_cancellable{g_cancellable_new()};
    Owned<GAsyncResult> m_result;
};

struct Credentials {
    std::string domain, user, password;
    bool given = false;
};

/// Answers the server's question once; a second one means that the answer was wrong.
void answerPassword(GMountOperation* operation, char*, char*, char*, GAskPasswordFlags flags, void* data) {
    auto& credentials = *static_cast<Credentials*>(data);
    const bool isGuest = credentials.password.empty() && (flags & G_ASK_PASSWORD_ANONYMOUS_SUPPORTED);
    const bool canAnswer = !credentials.given && (isGuest || !credentials.password.empty());
    credentials.given = true;
    g_mount_operation_set_anonymous(operation, isGuest);
    if (!isGuest) {
        if (!credentials.domain.empty()) g_mount_operation_set_domain(operation, credentials.domain.c_str());
        g_mount_operation_set_username(operation, credentials.user.c_str());
        g_mount_operation_set_password(operation, credentials.password.c_str());
    }
    g_mount_operation_reply(operation, canAnswer ? G_MOUNT_OPERATION_HANDLED : G_MOUNT_OPERATION_ABORTED);
}

/// The virtual file system takes the user's name in an address, but no password.
Owned<GFile> fileOf(const std::string& url, Credentials& credentials) {
    const Owned<GUri> uri(g_uri_parse(url.c_str(), G_URI_FLAGS_HAS_PASSWORD, nullptr));
    if (!uri) return Owned<GFile>(g_file_new_for_uri(url.c_str()));
    const auto textOf = [](const char* text) { return std::string(text ? text : ""); };
    credentials = {"", textOf(g_uri_get_user(uri.get())), textOf(g_uri_get_password(uri.get()))};
    std::string& user = credentials.user;
    if (const size_t end = user.find(';'); end != std::string::npos) { // "DOMAIN;user"
        credentials.domain = user.substr(0, end);
        user.erase(0, end + 1);
    }
    const Owned<char> plain(g_uri_to_string_partial(uri.get(), G_URI_HIDE_PASSWORD));
    return Owned<GFile>(g_file_new_for_uri(plain.get()));
}

std::string pathOf(GFile* file) {
    const Owned<char> path(g_file_get_path(file));
    return path ? path.get() : "";
}

int codeOf(const Owned<GError>& error) {
    LOG_DEBUG(error->message);
    return error->domain == G_IO_ERROR && error->code != 0 ? error->code : -1;
}

class DesktopShares : public NetworkShares {
public:
    int mount(const std::string& url, std::string& folder, const std::function<bool()>& giveUp) override {
        Credentials credentials;
        const Owned<GFile> file = fileOf(url, credentials);
        const Owned<GMountOperation> operation(g_mount_operation_new());
        g_signal_connect(operation.get(), "ask-password", G_CALLBACK(answerPassword), &credentials);
        Call call;
        g_file_mount_enclosing_volume(file.get(), G_MOUNT_MOUNT_NONE, operation.get(), call.cancellable(),
                                      Call::onDone, &call);
        GError* failure = nullptr;
        if (!g_file_mount_enclosing_volume_finish(file.get(), call.wait(giveUp), &failure))
            return codeOf(Owned<GError>(failure));
        const std::string path = pathOf(file.get());
        if (path.empty()) return G_IO_ERROR_NOT_SUPPORTED; // mounted, but no program can read it by a path
        folder = path;
        return 0;
    }

    std::string mountedFolder(const std::string& url) override {
        Credentials ignored;
        return pathOf(fileOf(url, ignored).get());
    }

    int unmount(const std::string& folder) override {
        const Owned<GFile> file(g_file_new_for_path(folder.c_str()));
        GError* failure = nullptr;
        const Owned<GMount> mount(g_file_find_enclosing_mount(file.get(), nullptr, &failure));
        if (mount) {
            Call call;
            g_mount_unmount_with_operation(mount.get(), G_MOUNT_UNMOUNT_NONE, nullptr, nullptr, Call::onDone,
                                           &call);
            if (g_mount_unmount_with_operation_finish(mount.get(), call.wait(), &failure)) return 0;
        }
        codeOf(Owned<GError>(failure));
        return -1;
    }
};

} // namespace

NetworkShares& NetworkShares::ofTheDesktop() {
    static DesktopShares shares;
    return shares;
}

} // namespace Platform
