#include "Programs/TesselClientHost/Startup/UpdateShield.h"

#include "Base/Trace.h"
#include "Platform/Processes.h"
#include "Portico/Clock.h"

#include <algorithm>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <unistd.h>
#include <utility>
#include <vector>

namespace ClientHost {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

constexpr auto kTimeToQuit = 20s;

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
        if (Platform::isUpdatingFirmware(pid)) {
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
        if (m_mark) return;
        m_mark.emplace();
    }
    std::string error;
    auto shutdown = Platform::Inhibition::take("shutdown", "Corvex Atrium", "Updating firmware", error);
    if (!shutdown) LOG_WARN("The computer cannot be kept from shutting down: " + error);
    const std::lock_guard lock(m_mutex);
    if (m_mark) m_shutdown = std::move(shutdown);
}

void UpdateShield::onFirmwareUpdateEnded() {
    const std::lock_guard lock(m_mutex);
    m_mark.reset();
    m_shutdown.reset();
}

bool UpdateShield::isRaised() const {
    const std::lock_guard lock(m_mutex);
    return m_mark.has_value();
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
