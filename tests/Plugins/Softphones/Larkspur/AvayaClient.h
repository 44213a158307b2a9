#pragma once

#include "Platform/PollLoop.h"
#include "Platform/Users.h"
#include "Plugins/Softphones/Larkspur/CClientPipe.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/Namespaces.h"
#include "tests/Support/TemporaryHome.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <functional>
#include <mutex>
#include <stdexcept>
#include <string>
#include <string_view>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/un.h>
#include <thread>
#include <utility>
#include <vector>

/// Test helper: gives the process's user another home folder in the system's list of users, for as long as
/// it lives. Create it before threads. The path is longer than a socket's address can be.
class AccountHome {
public:
    AccountHome() {
        const std::string user = Platform::userName();
        const std::filesystem::path users = m_home.path() / "passwd";
        if (!enterOwnNamespace(CLONE_NEWNS)) return;
        std::ofstream(users) << user << ":x:" << getuid()
                             << ":0::" << (m_home.path() / std::string(60, 'h')).string() << ":/bin/sh\n";
        m_mounted = mount(users.c_str(), "/etc/passwd", nullptr, MS_BIND, nullptr) == 0;
        if (m_mounted) std::filesystem::create_directories(CClientPipe::getSocketPath().parent_path());
    }
    ~AccountHome() {
        if (m_mounted) umount2("/etc/passwd", MNT_DETACH);
    }
    /// False where the system does not allow it; then nothing of it may be used.
    bool isThere() const { return m_mounted; }
    /// A folder for the test, its $HOME.
    const std::filesystem::path& path() const { return m_home.path(); }

private:
    const TemporaryHome m_home{TemporaryHome::Tmp::Own};
    bool m_mounted = false;
};

/// Test helper: the Avaya softphone's end of the socket, from its construction to its destruction.
class AvayaClient {
public:
    /// `user` is who the other end takes it for; only root can choose.
    explicit AvayaClient(uid_t user = -1) {
        const std::filesystem::path path = CClientPipe::getSocketPath();
        std::filesystem::remove(path);
        const Platform::File folder(open(path.parent_path().c_str(), O_PATH));
        sockaddr_un address{.sun_family = AF_UNIX};
        snprintf(address.sun_path, sizeof(address.sun_path), "/proc/self/fd/%d/%s", folder.get(),
                 path.filename().c_str());
        const int bound = bind(m_listener.get(), reinterpret_cast<sockaddr*>(&address), sizeof(address));
        syscall(SYS_setresuid, -1, user, -1); // of this thread only
        const int listening = listen(m_listener.get(), 1);
        syscall(SYS_setresuid, -1, getuid(), -1);
        if (bound != 0 || listening != 0) throw std::runtime_error("cannot listen at " + path.string());
        m_thread = std::thread([this] { serve(); });
    }
    ~AvayaClient() {
        shutdown(m_listener.get(), SHUT_RDWR);
        hangUp();
        m_thread.join();
    }
    AvayaClient(const AvayaClient&) = delete;
    AvayaClient& operator=(const AvayaClient&) = delete;

    /// Waits for a connection.
    void send(const std::string& text) {
        std::unique_lock lock(m_mutex);
        wait(lock, [&] { return m_connection >= 0; });
        (void)!::send(m_connection, text.data(), text.size(), MSG_NOSIGNAL);
    }
    void hangUp() {
        const std::lock_guard lock(m_mutex);
        if (m_connection >= 0) shutdown(m_connection, SHUT_RDWR);
    }
    /// The next request that holds this text, with its line feed; empty after kWaitLimit.
    std::string waitForRequest(const std::string& part) {
        std::unique_lock lock(m_mutex);
        std::string found;
        wait(lock, [&] {
            for (; found.empty() && !m_requests.empty(); m_requests.erase(m_requests.begin()))
                if (m_requests.front().find(part) != std::string::npos) found = m_requests.front();
            return !found.empty();
        });
        return found;
    }
    /// How many requests of this kind wait to be taken.
    int count(const std::string& part) {
        const std::lock_guard lock(m_mutex);
        return static_cast<int>(std::ranges::count_if(
            m_requests, [&](const std::string& one) { return one.find(part) != std::string::npos; }));
    }
    int connections() {
        const std::lock_guard lock(m_mutex);
        return m_connections;
    }

    /// While true, it reads nothing.
    std::atomic<bool> hangs = false;

private:
    void wait(std::unique_lock<std::mutex>& lock, const std::function<bool()>& done) {
        m_changed.wait_for(lock, kWaitLimit, done);
    }

    void serve() {
        for (;;) {
            const Platform::File connection(accept(m_listener.get(), nullptr, nullptr));
            if (connection.get() < 0) return;
            {
                const std::lock_guard lock(m_mutex);
                m_connection = connection.get();
                ++m_connections;
            }
            m_changed.notify_all();
            read(connection.get());
            const std::lock_guard lock(m_mutex);
            m_connection = -1;
        }
    }
    void read(int connection) {
        std::string request;
        char buffer[4096];
        for (;;) {
            while (hangs)
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            const ssize_t length = recv(connection, buffer, sizeof(buffer), 0);
            if (length <= 0) return;
            for (const char byte : std::string_view(buffer, length)) {
                if (byte != '\0') {
                    request += byte;
                    continue;
                }
                const std::lock_guard lock(m_mutex);
                m_requests.push_back(std::exchange(request, {}));
                m_changed.notify_all();
            }
        }
    }

    const Platform::File m_listener{socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    std::mutex m_mutex;
    std::condition_variable m_changed;
    int m_connection = -1;
    int m_connections = 0;
    std::vector<std::string> m_requests;
    std::thread m_thread;
};

/// The text of an update: of call "7" unless `more` says so, which adds members.
inline std::string updateOf(const std::string& state, const std::string& more = "") {
    return R"({"vnd.avaya.clientresources.call.UpdatedEvent.v1":{"vnd.avaya.clientresources.Call.v1":)"
           R"({"callId":"7","callState":")" +
           state + "\"" + more + "}}}\n";
}
inline constexpr char kRegisterResponse[] = R"({"vnd.avaya.clientresources.RegisterResponse.v1":{}})";
