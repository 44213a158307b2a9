#include "Utility/Processes/SystemUtils.h"

#include "Base/Trace.h"
#include "Platform/BlockedSigpipe.h"
#include "Platform/Processes.h"

#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <memory>
#include <poll.h>
#include <string>
#include <sys/eventfd.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace Corvex::SystemUtils {
namespace {

constexpr char kFifo[] = "/tmp/fifoDaemonAtrium";
constexpr size_t kMessageSize = 256;

/// The FIFO, opened. Whoever may write to /tmp can put something else in its place; that is never used.
class Fifo {
public:
    explicit Fifo(int mode) : m_file(open(kFifo, mode | O_NOFOLLOW | O_CLOEXEC)) {
        struct stat status {};
        if (m_file < 0 || (fstat(m_file, &status) == 0 && S_ISFIFO(status.st_mode))) return;
        close(std::exchange(m_file, -1));
    }
    ~Fifo() {
        if (m_file >= 0) close(m_file);
    }
    Fifo(const Fifo&) = delete;
    Fifo& operator=(const Fifo&) = delete;

    bool isOpen() const { return m_file >= 0; }
    int file() const { return m_file; }
    /// Removes the FIFO, unless another waiter has replaced it meanwhile.
    void remove() const {
        struct stat own {
        }, named{};
        if (fstat(m_file, &own) == 0 && lstat(kFifo, &named) == 0 && own.st_ino == named.st_ino)
            unlink(kFifo);
    }

private:
    int m_file;
};

bool writeOnce(int file, const std::string& name) {
    const Platform::BlockedSigpipe blocked;
    return write(file, name.c_str(), name.size() + 1) >= 0;
}

void logErrno(const char* text) {
    LOG_ERROR(text + std::to_string(errno));
}

void CloseRunningAtrium() {
    FUNCLOG;
    for (const auto& [pid, name] : Platform::runningPrograms()) {
        if (name != "Corvex Atrium") continue;
        LOG_INFO("Found Atrium and terminating Atrium");
        kill(static_cast<pid_t>(pid), SIGTERM);
    }
}

class MacPlatformNamedEvent : public NamedEvent {
public:
    explicit MacPlatformNamedEvent(const char* name) : m_name(name, strnlen(name, kMessageSize - 1)) {}
    ~MacPlatformNamedEvent() override {
        if (isUsable()) close(m_cancelled);
    }

    bool isUsable() const { return m_cancelled >= 0; }
    void Cancel() override { eventfd_write(m_cancelled, 1); }

    SystemObject* GetNativeHandle() override { return this; }
    void Release() override { delete this; }

    void Set() override {
        FUNCLOG;
        {
            const Fifo fifo(O_WRONLY | O_NONBLOCK);
            if (fifo.isOpen() && !writeOnce(fifo.file(), m_name))
                logErrno("Failed to write to FIFO. ERRNO: ");
        }
        if (m_name != "Tessel_Close_Event") return;
        LOG_INFO("Received Tessel_Close_Event to shutdown Atrium");
        CloseRunningAtrium();
    }

    bool Wait() override {
        FUNCLOG;
        if (pollfd cancelled{m_cancelled, POLLIN, 0}; poll(&cancelled, 1, 0) > 0 || !createFifo())
            return false;
        const Fifo fifo(O_RDONLY | O_NONBLOCK);
        char message[kMessageSize];
        const ssize_t length = receive(fifo, message);
        fifo.remove();
        if (length < 0 || m_name != std::string(message, strnlen(message, static_cast<size_t>(length))))
            return false;
        LOG_INFO("Read Tessel_Scheduled_Event from Daemon");
        return true;
    }

private:
    /// Each wait creates a new FIFO, which also drops what a writer has left behind.
    static bool createFifo() {
        if (unlink(kFifo) == 0) {
            LOG_INFO("FIFO exists.");
        } else if (errno == ENOENT) {
            LOG_INFO("FIFO does not exist. ERRNO: %d", errno);
        } else {
            logErrno("Failed to remove previously created FIFO. ERRNO: ");
            return false;
        }
        if (mkfifo(kFifo, 0666) == 0) return true;
        logErrno("Failed to create FIFO. ERRNO: ");
        return false;
    }

    ssize_t receive(const Fifo& fifo, char (&message)[kMessageSize]) const {
        if (!fifo.isOpen()) return -1;
        pollfd awaited[] = {{m_cancelled, POLLIN, 0}, {fifo.file(), POLLIN, 0}};
        if (TEMP_FAILURE_RETRY(poll(awaited, std::size(awaited), -1)) < 0 || awaited[0].revents) return -1;
        const ssize_t length = read(fifo.file(), message, kMessageSize);
        LOG_INFO("Read a message from Daemon");
        return length;
    }

    const std::string m_name;
    const int m_cancelled = eventfd(0, EFD_CLOEXEC); ///< is never read, so it stays set
};

} // namespace

NamedEvent* NamedEvent::CreateNamedSystemEvent(const char* name) {
    FUNCLOG;
    std::unique_ptr<MacPlatformNamedEvent> event(new (std::nothrow) MacPlatformNamedEvent(name));
    if (event && event->isUsable()) return event.release();
    LOG_ERROR("Cannot create named event object.");
    return nullptr;
}

} // namespace Corvex::SystemUtils
