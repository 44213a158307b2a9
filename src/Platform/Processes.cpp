#include "Platform/Processes.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <optional>
#include <sstream>
#include <string_view>
#include <sys/mman.h>
#include <unistd.h>

namespace Platform {
namespace {

namespace fs = std::filesystem;

/// The mark is an open memory file of this name. It cannot outlive its process, and it is seen by a copy with
/// another environment too, such as one that an administrator starts over the network.
constexpr char kFirmwareUpdateMark[] = "corvex-firmware-update";

struct ProcessEntry {
    uint32_t parent = 0;
    std::string name;
};

std::optional<uint32_t> processId(const std::string& folder) {
    uint32_t pid = 0;
    const char* end = folder.data() + folder.size();
    const auto [stop, error] = std::from_chars(folder.data(), end, pid);
    if (error != std::errc() || stop != end) return {};
    return pid;
}

/// Returns the id of the parent process, or nothing when the process belongs to a user who does not count.
std::optional<uint32_t> parentOf(const fs::path& process, bool ofAllUsers) {
    std::ifstream status(process / "status");
    uint32_t parent = 0;
    for (std::string line; std::getline(status, line);) {
        std::istringstream fields(line);
        std::string key;
        uint32_t value = 0;
        fields >> key >> value;
        if (key == "PPid:") parent = value;
        if (key == "Uid:") return ofAllUsers || value == getuid() ? std::optional(parent) : std::nullopt;
    }
    return {};
}

/// Takes the name from the command line, because the kernel's own short name is cut to 15 characters.
std::string nameOfProcess(const fs::path& process) {
    std::ifstream commandLine(process / "cmdline");
    std::string program;
    std::getline(commandLine, program, '\0');
    std::error_code error;
    if (program.empty()) program = fs::read_symlink(process / "exe", error).string();
    return fs::path(program).filename().string();
}

} // namespace

std::map<uint32_t, std::string> runningPrograms(bool ofAllUsers) {
    std::map<uint32_t, ProcessEntry> processes;
    std::error_code error;
    for (fs::directory_iterator entry("/proc", error), end; !error && entry != end; entry.increment(error)) {
        const std::optional<uint32_t> pid = processId(entry->path().filename().string());
        if (!pid) continue;
        const std::optional<uint32_t> parent = parentOf(entry->path(), ofAllUsers);
        if (!parent) continue;
        std::string name = nameOfProcess(entry->path());
        if (!name.empty()) processes[*pid] = {*parent, std::move(name)};
    }
    std::map<uint32_t, std::string> programs;
    for (const auto& [pid, process] : processes) {
        const auto parent = processes.find(process.parent);
        if (parent == processes.end() || parent->second.name != process.name) programs[pid] = process.name;
    }
    return programs;
}

std::string programOfProcess(uint32_t pid) {
    std::error_code error;
    return fs::read_symlink("/proc/" + std::to_string(pid) + "/exe", error).string();
}

sigset_t blockEndSignals() {
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGINT);
    sigaddset(&signals, SIGTERM);
    struct sigaction atHangUp {};
    sigaction(SIGHUP, nullptr, &atHangUp);
    if (atHangUp.sa_handler != SIG_IGN) sigaddset(&signals, SIGHUP); // nohup ignores it
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    std::signal(SIGPIPE, SIG_IGN); // Whoever read the output may have left.
    return signals;
}

bool isAskedToEnd() {
    return isAskedToEnd(getpid());
}

bool isAskedToEnd(uint32_t pid) {
    constexpr std::string_view kPending = "ShdPnd:";
    std::ifstream status("/proc/" + std::to_string(pid) + "/status");
    for (std::string line; std::getline(status, line);) {
        if (!line.starts_with(kPending)) continue;
        const uint64_t pending = std::stoull(line.substr(kPending.size()), nullptr, 16);
        return std::ranges::any_of(std::array{SIGINT, SIGTERM, SIGHUP},
                                   [&](int signal) { return pending >> (signal - 1) & 1; });
    }
    return false;
}

FirmwareUpdateMark::FirmwareUpdateMark() : m_file(memfd_create(kFirmwareUpdateMark, MFD_CLOEXEC)) {}

FirmwareUpdateMark::~FirmwareUpdateMark() {
    close(m_file);
}

bool isUpdatingFirmware(uint32_t pid) {
    std::error_code error, ignored;
    for (fs::directory_iterator file("/proc/" + std::to_string(pid) + "/fd", error), end;
         !error && file != end; file.increment(error)) {
        const std::string target = fs::read_symlink(*file, ignored);
        if (target.starts_with(std::string("/memfd:").append(kFirmwareUpdateMark))) return true;
    }
    return false;
}

} // namespace Platform
