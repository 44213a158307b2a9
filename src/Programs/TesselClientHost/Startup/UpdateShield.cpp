#include "Programs/TesselClientHost/Startup/UpdateShield.h"

#include "Base/Trace.h"
#include "Platform/Processes.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <sys/mman.h>
#include <unistd.h>
#include <utility>
#include <vector>

namespace ClientHost {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

/// The mark is an open memory file of this name. It cannot outlive its process, and it is seen by a copy with
/// another environment too, such as one that an administrator starts over the network.
constexpr char kMark[] = "corvex-firmware-update";
constexpr auto kTimeToQuit = 20s;

bool isUpdating(uint32_t pid) {
    std::error_code error, ignored;
    for (fs::directory_iterator file("/proc/" + std::to_string(pid) + "/fd", error), end;
         !error && file != end; file.increment(error)) {
        if (fs::read_symlink(*file, ignored).string().starts_with(std::string("/memfd:").append(kMark)))
            return true;
    }
    return false;
}

bool runs(uint32_t pid, const std::string& fileName) {
    const std::string name = fs::path(Platform::programOfProcess(pid)).filename();
    // An installation replaces the file under a running copy.
    return name == fileName || name == fileName + " (deleted)";
}

std::vector<uint32_t> otherCopies(const std::string& fileName, bool ofAllUsers = false) {
    std::vector<uint32_t> copies;
    for (const auto& [pid, name] : Platform::runningPrograms(ofAllUsers))
        if (pid != uint32_t(getpid()) && runs(pid, fileName)) copies.push_back(pid);
    return copies;
}

void waitOrKill(uint32_t pid, const std::string& fileName) {
    Platform::TimePoint deadline = Platform::now() + kTimeToQuit;
    for (; runs(pid, fileName); Platform::sleepFor(100ms)) {
        if (isUpdating(pid)) {
            deadline = Platform::now() + kTimeToQuit;
        } else if (Platform::now() >= deadline) {
            kill(pid, SIGKILL);
            return;
        }
    }
}

} // namespace

UpdateShield::UpdateShield(INotificationManagerInt* notifications) : m_notifications(notifications) {
    if (m_notifications) m_notifications->registerForNotificationEvents(this);
}

UpdateShield::~UpdateShield() {
    if (m_notifications) m_notifications->unregisterForNotificationEvents(this);
    onFirmwareUpdateEnded();
}

void UpdateShield::onFirmwareUpdateStarting() {
    {
        const std::lock_guard lock(m_mutex);
        if (std::exchange(m_isRaised, true)) return;
        m_mark = memfd_create(kMark, MFD_CLOEXEC);
    }
    std::string error;
    auto shutdown = Platform::Inhibition::take("shutdown", "Corvex Atrium", "Updating firmware", error);
    if (!shutdown) LOG_WARN("The computer cannot be kept from shutting down: " + error);
    const std::lock_guard lock(m_mutex);
    if (m_isRaised) m_shutdown = std::move(shutdown);
}

void UpdateShield::onFirmwareUpdateEnded() {
    const std::lock_guard lock(m_mutex);
    m_isRaised = false;
    if (m_mark >= 0) close(std::exchange(m_mark, -1));
    m_shutdown.reset();
}

bool UpdateShield::isRaised() const {
    const std::lock_guard lock(m_mutex);
    return m_isRaised;
}

void CloseOrKillRunningAtrium(const std::string& fileName) {
    const auto find = [&] { return otherCopies(fileName, getuid() == 0); };
    // Another copy may have waited for these to end.
    for (auto copies = find(); !copies.empty(); copies = find()) {
        for (const uint32_t pid : copies)
            kill(pid, SIGTERM);
        for (const uint32_t pid : copies)
            waitOrKill(pid, fileName);
    }
}

bool isRunningAtriumEnding(const std::string& fileName) {
    return std::ranges::any_of(otherCopies(fileName),
                               [](uint32_t pid) { return Platform::isAskedToEnd(pid); });
}

} // namespace ClientHost
