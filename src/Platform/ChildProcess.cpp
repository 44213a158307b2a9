#include "Platform/ChildProcess.h"

#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

// In glibc 2.36 this header lacks its own `extern "C"`.
extern "C" {
#include <sys/pidfd.h>
}

extern char** environ;

namespace Platform {
namespace {

/// Children whose objects went away before them. They are reaped when the next child starts or is let go.
class AbandonedChildren {
public:
    static AbandonedChildren& instance() {
        static AbandonedChildren children;
        return children;
    }

    void add(pid_t pid) {
        const std::lock_guard lock(m_mutex);
        m_pids.push_back(pid);
    }
    void reap() {
        const std::lock_guard lock(m_mutex);
        std::erase_if(m_pids, [](pid_t pid) { return waitpid(pid, nullptr, WNOHANG) != 0; });
    }

private:
    std::mutex m_mutex;
    std::vector<pid_t> m_pids;
};

/// Children begin with no blocked signals, whatever the calling thread blocks.
class SpawnAttributes {
public:
    SpawnAttributes() {
        posix_spawnattr_init(&m_attributes);
        sigset_t signals;
        sigemptyset(&signals);
        posix_spawnattr_setsigmask(&m_attributes, &signals);
        sigaddset(&signals, SIGPIPE);
        posix_spawnattr_setsigdefault(&m_attributes, &signals);
        posix_spawnattr_setflags(&m_attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    }
    ~SpawnAttributes() { posix_spawnattr_destroy(&m_attributes); }
    const posix_spawnattr_t* get() const { return &m_attributes; }

private:
    posix_spawnattr_t m_attributes;
};

/// Children inherit only standard input, output and error. A browser that kept the web service's sockets
/// would keep the product from binding its ports at the next start.
class SpawnFiles {
public:
    SpawnFiles() {
        posix_spawn_file_actions_init(&m_actions);
        posix_spawn_file_actions_addclosefrom_np(&m_actions, STDERR_FILENO + 1);
    }
    ~SpawnFiles() { posix_spawn_file_actions_destroy(&m_actions); }
    void redirect(int file, const std::string& path) {
        if (!path.empty())
            posix_spawn_file_actions_addopen(&m_actions, file, path.c_str(), O_WRONLY | O_CREAT | O_EXCL,
                                             0600);
    }
    const posix_spawn_file_actions_t* get() const { return &m_actions; }

private:
    posix_spawn_file_actions_t m_actions;
};

} // namespace

std::unique_ptr<ChildProcess> ChildProcess::start(const std::string& program,
                                                  const std::vector<std::string>& arguments,
                                                  const std::string& outputPath,
                                                  const std::string& errorPath) {
    AbandonedChildren::instance().reap();
    std::vector<char*> argv{const_cast<char*>(program.c_str())};
    for (const std::string& argument : arguments)
        argv.push_back(const_cast<char*>(argument.c_str()));
    argv.push_back(nullptr);

    pid_t pid = 0;
    const SpawnAttributes attributes;
    SpawnFiles files;
    files.redirect(STDOUT_FILENO, outputPath);
    files.redirect(STDERR_FILENO, errorPath);
    if (posix_spawnp(&pid, program.c_str(), files.get(), attributes.get(), argv.data(), environ) != 0)
        return nullptr;
    return std::unique_ptr<ChildProcess>(new ChildProcess(pid));
}

ChildProcess::~ChildProcess() {
    if (isRunning()) AbandonedChildren::instance().add(m_pid);
}

bool ChildProcess::hasEnded() {
    if (m_ended) return true;
    int status = 0;
    const pid_t reaped = waitpid(m_pid, &status, WNOHANG);
    if (reaped == 0) return false;
    m_ended = true;
    // Without its status (somebody else has reaped it) the child counts as done.
    if (reaped == m_pid) m_exitCode = WIFEXITED(status) ? WEXITSTATUS(status) : WTERMSIG(status);
    return true;
}

bool ChildProcess::isRunning() {
    const std::lock_guard lock(m_mutex);
    return !hasEnded();
}

int ChildProcess::exitCode() {
    const std::lock_guard lock(m_mutex);
    hasEnded();
    return m_exitCode;
}

bool ChildProcess::wait() {
    return wait(Duration::max());
}

bool ChildProcess::wait(Duration atMost) {
    if (!isRunning()) return true;
    const int descriptor = pidfd_open(m_pid, 0);
    if (descriptor < 0) return !isRunning();
    const bool limited = atMost != Duration::max();
    const TimePoint deadline = limited ? now() + atMost : TimePoint::max();
    while (isRunning()) {
        int milliseconds = -1;
        if (limited) {
            const Duration left = deadline - now();
            if (left <= Duration::zero()) break;
            milliseconds =
                static_cast<int>(std::chrono::ceil<std::chrono::milliseconds>(realDuration(left)).count());
        }
        pollfd ended{descriptor, POLLIN, 0};
        poll(&ended, 1, milliseconds);
    }
    close(descriptor);
    return !isRunning();
}

} // namespace Platform
