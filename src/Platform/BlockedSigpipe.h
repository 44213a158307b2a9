#pragma once

#include <cerrno>
#include <csignal>
#include <ctime>

namespace Platform {

/// While it lives, this thread may write to a reader that has gone without ending the program.
class BlockedSigpipe {
public:
    BlockedSigpipe() {
        sigemptyset(&m_sigpipe);
        sigaddset(&m_sigpipe, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &m_sigpipe, &m_before);
    }
    ~BlockedSigpipe() {
        const int result = errno;
        constexpr timespec kNoWait{};
        if (!sigismember(&m_before, SIGPIPE)) sigtimedwait(&m_sigpipe, nullptr, &kNoWait);
        pthread_sigmask(SIG_SETMASK, &m_before, nullptr);
        errno = result;
    }
    BlockedSigpipe(const BlockedSigpipe&) = delete;
    BlockedSigpipe& operator=(const BlockedSigpipe&) = delete;

private:
    sigset_t m_sigpipe;
    sigset_t m_before;
};

} // namespace Platform
