#include "tests/Support/Namespaces.h"

#include <cstdio>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <net/if.h>
#include <string>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>

bool enterOwnNamespace(int parts) {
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

bool continueAmongOwnProcesses() {
    std::fflush(nullptr);
    if (!enterOwnNamespace(CLONE_NEWNS | CLONE_NEWPID)) return false;
    const pid_t child = fork();
    if (child < 0) return false;
    if (child == 0)
        return prctl(PR_SET_PDEATHSIG, SIGKILL) == 0 && mount("proc", "/proc", "proc", 0, nullptr) == 0;
    int status = 0;
    _exit(waitpid(child, &status, 0) == child && WIFEXITED(status) ? WEXITSTATUS(status) : 1);
}

bool mountOwnTmp() {
    namespace fs = std::filesystem;
    const fs::path clone = fs::canonical(SOURCE_FOLDER);
    const int folder = open(clone.c_str(), O_PATH | O_CLOEXEC);
    bool isDone = mount("tmpfs", "/tmp", "tmpfs", 0, nullptr) == 0;
    if (isDone && !fs::exists(clone)) {
        const std::string hidden = "/proc/self/fd/" + std::to_string(folder);
        isDone = fs::create_directories(clone) &&
                 mount(hidden.c_str(), clone.c_str(), nullptr, MS_BIND | MS_REC, nullptr) == 0;
    }
    close(folder);
    return isDone;
}

bool startLoopback() {
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    ifreq request{.ifr_ifrn = {"lo"}};
    request.ifr_flags = IFF_UP;
    const bool started = ioctl(socket, SIOCSIFFLAGS, &request) == 0;
    close(socket);
    return started;
}
