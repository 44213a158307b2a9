#include "Plugins/Softphones/Larkspur/CClientPipe.h"

#include "Base/Guarded.h"
#include "Base/Trace.h"
#include "Platform/PollLoop.h"
#include "Platform/Users.h"
#include "Portico/Clock.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <string>

using namespace std::chrono_literals;
namespace fs = std::filesystem;

CClientPipe::CClientPipe(std::function<void(std::string_view)> received, std::function<void()> connected,
                         std::chrono::milliseconds retryInterval)
    : m_received(std::move(received)), m_connected(std::move(connected)), m_retryInterval(retryInterval) {}

fs::path CClientPipe::getSocketPath() {
    const std::string user = Platform::userName();
    const fs::path below = "Library/Application Support/com.avaya.Avaya-Equinox";
    std::error_code missing;
    fs::path folder = "/Users" / fs::path(user) / below;
    if (!fs::is_directory(folder, missing)) folder = Platform::accountHomeFolder() / below;
    return folder / ("AvayaCSDK-" + user);
}

// --- Start, stop, send -------------------------------------------------------------------------------------

void CClientPipe::StartPipe() {
    FUNCLOG;
    if (m_connectThread.joinable()) return;
    m_callbacks.emplace("Avaya messages");
    m_running = true;
    m_connectThread = std::thread([this] { PipeConnect(); });
}

void CClientPipe::StopPipe() {
    FUNCLOG;
    if (!m_connectThread.joinable()) return;
    {
        const std::lock_guard lock(m_mutex);
        m_running = false;
        if (m_socket) ::shutdown(m_socket->get(), SHUT_RDWR);
    }
    m_stopped.notify_all();
    m_connectThread.join();
    m_callbacks.reset();
}

void CClientPipe::Send(std::string_view bytes) {
    FUNCLOG;
    Socket socket;
    {
        const std::lock_guard lock(m_mutex);
        socket = m_socket;
    }
    if (!socket) {
        LOG_INFO("Skipping Send, pipe is not connected.");
        return;
    }
    const std::lock_guard lock(m_sendMutex);
    while (!bytes.empty()) {
        const ssize_t sent = ::send(socket->get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (sent < 0 && errno == EINTR) continue;
        if (sent < 0) {
            LOG_ERROR("Client Pipe in Send: WriteFile failed with error.");
            ::shutdown(socket->get(), SHUT_RDWR); // the client may have half of the message
            return;
        }
        bytes.remove_prefix(static_cast<size_t>(sent));
    }
}

// --- Connection --------------------------------------------------------------------------------------------

void CClientPipe::PipeConnect() {
    FUNCLOG;
    Platform::setThreadName("Avaya pipe");
    Platform::TimePoint start;
    do {
        start = Platform::now();
        guarded("The connection to the Avaya client failed: ", [this] {
            if (const Socket socket = connect()) Receive(socket);
        });
        // The interval counts from the start of the attempt. So a connection that lasted is retried at once,
        // but a client that hangs up immediately is not.
    } while (waitUntil(start + m_retryInterval));
}

bool CClientPipe::waitUntil(Platform::TimePoint time) {
    std::unique_lock lock(m_mutex);
    return !Platform::waitFor(m_stopped, lock, time - Platform::now(), [this] { return !m_running; });
}

bool CClientPipe::setSocket(const Socket& socket) {
    const std::lock_guard lock(m_mutex);
    m_socket = m_running ? socket : nullptr;
    return m_running;
}

CClientPipe::Socket CClientPipe::connect() {
    const fs::path path = getSocketPath();
    std::error_code missing;
    if (!fs::exists(path, missing)) return nullptr;

    const auto socket = std::make_shared<Platform::File>(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (socket->get() < 0) {
        LOG_ERROR("Error while creating Socket");
        return nullptr;
    }
    const timeval atMost{.tv_sec = 1, .tv_usec = 0}; // for connecting and sending to a client that hangs
    ::setsockopt(socket->get(), SOL_SOCKET, SO_SNDTIMEO, &atMost, sizeof(atMost));

    // The full path may be too long for a socket address, so reach the folder through a descriptor.
    const Platform::File folder(::open(path.parent_path().c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    const std::string shortPath =
        "/proc/self/fd/" + std::to_string(folder.get()) + "/" + path.filename().string();
    sockaddr_un address{.sun_family = AF_UNIX};
    const size_t length = shortPath.copy(address.sun_path, sizeof(address.sun_path) - 1);
    if (length < shortPath.size() ||
        ::connect(socket->get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0) {
        LOG_ERROR("Error while connecting to Socket");
        return nullptr;
    }

    ucred peer{};
    socklen_t size = sizeof(peer);
    if (::getsockopt(socket->get(), SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0 || peer.uid != ::geteuid()) {
        LOG_ERROR("The Socket belongs to another user");
        return nullptr;
    }
    return socket;
}

void CClientPipe::Receive(const Socket& socket) {
    FUNCLOG;
    LOG_INFO("Connected to Socket");
    if (!setSocket(socket)) return;
    const std::shared_ptr<void> end(nullptr, [this](void*) { setSocket(nullptr); });
    m_callbacks->post(m_connected);
    const fs::path path = getSocketPath();
    char buffer[2000];
    for (std::error_code missing; fs::exists(path, missing);) {
        pollfd readable{.fd = socket->get(), .events = POLLIN};
        const auto atMost = std::chrono::ceil<std::chrono::milliseconds>(Platform::realDuration(1s));
        if (::poll(&readable, 1, static_cast<int>(atMost.count())) <= 0) continue;
        const ssize_t length = ::recv(socket->get(), buffer, sizeof(buffer), 0);
        if (length <= 0) return;
        m_callbacks->post([this, bytes = std::string(buffer, length)] { m_received(bytes); });
    }
}
