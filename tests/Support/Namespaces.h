#pragma once

#include <fstream>
#include <net/if.h>
#include <sched.h>
#include <string>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <unistd.h>

/// Test helper: gives the calling thread, and threads and programs that it starts later, a part of the system
/// of its own: CLONE_NEWNET the network interfaces, CLONE_NEWNS the mounted folders. False where the system
/// does not allow it.
inline bool enterOwnNamespace(int parts) {
    if (const uid_t user = getuid(); user != 0) {
        const gid_t group = getgid();
        if (unshare(CLONE_NEWUSER) != 0) return false;
        std::ofstream("/proc/self/setgroups") << "deny";
        std::ofstream("/proc/self/uid_map") << "0 " + std::to_string(user) + " 1";
        std::ofstream("/proc/self/gid_map") << "0 " + std::to_string(group) + " 1";
    }
    if (unshare(parts) != 0) return false;
    return (parts & CLONE_NEWNS) == 0 || mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
}

/// After enterOwnNamespace(CLONE_NEWNS): an empty /tmp that nobody else sees.
inline bool mountOwnTmp() {
    return mount("tmpfs", "/tmp", "tmpfs", 0, nullptr) == 0;
}

/// After enterOwnNamespace(CLONE_NEWNET): programs of this network reach each other at 127.0.0.1.
inline bool startLoopback() {
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    ifreq request{.ifr_ifrn = {"lo"}};
    request.ifr_flags = IFF_UP;
    const bool started = ioctl(socket, SIOCSIFFLAGS, &request) == 0;
    close(socket);
    return started;
}
