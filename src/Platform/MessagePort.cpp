#include "Platform/MessagePort.h"

#include "Base/Guarded.h"
#include "Base/Trace.h"
#include "Platform/Users.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <fcntl.h>
#include <optional>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace Platform {
namespace {

File openFolder() {
    return File(::open(meetingFolder().c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC | O_NOFOLLOW));
}

/// The address leads through the open folder, because the path itself may be too long for one.
std::optional<sockaddr_un> addressOf(const File& folder, const std::string& name) {
    sockaddr_un address{AF_UNIX, {}};
    const std::string path = "/proc/self/fd/" + std::to_string(folder.get()) + "/" + name;
    if (folder.get() < 0 || path.size() >= sizeof address.sun_path) return {};
    path.copy(address.sun_path, sizeof address.sun_path);
    return address;
}

bool isFromOwnUser(const msghdr& message) {
    const cmsghdr* const control = CMSG_FIRSTHDR(&message);
    if (!control || control->cmsg_level != SOL_SOCKET || control->cmsg_type != SCM_CREDENTIALS) return false;
    ucred sender;
    std::memcpy(&sender, CMSG_DATA(control), sizeof sender);
    return sender.uid == getuid();
}

} // namespace

std::unique_ptr<MessagePort> MessagePort::create(const std::string& name, Receiver receiver) {
    std::unique_ptr<MessagePort> port(new MessagePort(name, std::move(receiver)));
    if (port->listen()) return port;
    LOG_ERROR("the message port %s cannot be created", name.c_str());
    return nullptr;
}

MessagePort::MessagePort(const std::string& name, Receiver receiver)
    : m_name(name), m_receiver(std::move(receiver)), m_folder(openFolder()),
      m_lock(::openat(m_folder.get(), (name + ".lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW,
                      0600)),
      m_socket(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0)) {}

MessagePort::~MessagePort() {
    m_loop.stop();
    // The lock file stays: were it removed, two processes could each lock a file of its name.
    if (m_isBound) ::unlinkat(m_folder.get(), m_name.c_str(), 0);
}

bool MessagePort::listen() {
    const std::optional<sockaddr_un> address = addressOf(m_folder, m_name);
    if (!address || ::flock(m_lock.get(), LOCK_EX | LOCK_NB) != 0) return false;
    ::unlinkat(m_folder.get(), m_name.c_str(), 0); // left by an owner that crashed
    const int on = 1;
    m_isBound = ::setsockopt(m_socket.get(), SOL_SOCKET, SO_PASSCRED, &on, sizeof on) == 0 &&
                ::bind(m_socket.get(), reinterpret_cast<const sockaddr*>(&*address), sizeof *address) == 0;
    if (!m_isBound) return false;
    m_loop.watch(m_socket.get(), [this] {
        receive();
        return true;
    });
    return true;
}

void MessagePort::receive() {
    char bytes[kLongestMessage];
    iovec buffer{bytes, sizeof bytes};
    // There is room for the credentials only, so files that a sender passes along are never opened here.
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(ucred))];
    msghdr message{};
    message.msg_iov = &buffer;
    message.msg_iovlen = 1;
    message.msg_control = control;
    message.msg_controllen = sizeof control;
    const ssize_t size = ::recvmsg(m_socket.get(), &message, 0);
    if (size < 0 || (message.msg_flags & MSG_TRUNC) || !isFromOwnUser(message)) return;
    guarded("handling a message failed: ", [&] { m_receiver({bytes, static_cast<size_t>(size)}); });
}

bool MessagePort::send(const std::string& name, std::string_view message, Duration timeout,
                       const std::stop_token& hurry) {
    using namespace std::chrono;
    // Nothing wakes a sender that waits for room, so it looks up this often.
    constexpr microseconds kLongestWait = 50ms;
    const File folder = openFolder();
    const std::optional<sockaddr_un> address = addressOf(folder, name);
    if (!address) return false;
    const File socket(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    const TimePoint deadline = now() + timeout;
    for (;;) {
        const auto left = duration_cast<microseconds>(realDuration(deadline - now()));
        const bool isLastTry = left <= 0us || hurry.stop_requested();
        const timeval limit{0, std::clamp(left, 1us, kLongestWait).count()}; // zero would mean no limit
        ::setsockopt(socket.get(), SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
        if (::sendto(socket.get(), message.data(), message.size(),
                     MSG_NOSIGNAL | (isLastTry ? MSG_DONTWAIT : 0),
                     reinterpret_cast<const sockaddr*>(&*address), sizeof *address) >= 0)
            return true;
        if (errno != EINTR && (errno != EAGAIN || isLastTry)) return false;
    }
}

} // namespace Platform
