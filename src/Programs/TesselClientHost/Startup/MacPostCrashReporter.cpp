#include "Programs/TesselClientHost/Startup/MacPostCrashReporter.h"

#include "Platform/Users.h"
#include "Utility/Installation/PathUtils.h"

#include <atomic>
#include <charconv>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <execinfo.h>
#include <fcntl.h>
#include <filesystem>
#include <string_view>
#include <unistd.h>

namespace ClientHost {
namespace {

namespace fs = std::filesystem;

constexpr int kFatalSignals[] = {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT, SIGTRAP};

/// All that the handler needs, because it can neither allocate nor take a lock.
struct PreparedReport {
    int folder = -1;
    /// This file has no name until a crash, so that no other exit leaves it behind. It is -1 where the file
    /// system does not support O_TMPFILE.
    int file = -1;
    char fileLink[32] = {};
    char name[256] = {};
    size_t prefixLength = 0;
    std::atomic_flag isTaken;
    alignas(16) char stack[64 * 1024] = {}; ///< for the main thread, whose own may be what has overflowed
} report;

fs::path reportsFolder() {
    return Platform::homeFolder() / "Library/Logs/DiagnosticReports";
}

/// Gives the report its name and returns its descriptor.
int nameReport() {
    char* const end =
        std::to_chars(report.name + report.prefixLength, std::end(report.name), time(nullptr)).ptr;
    std::strcpy(end, ".crash");
    if (linkat(AT_FDCWD, report.fileLink, report.folder, report.name, AT_SYMLINK_FOLLOW) == 0)
        return report.file;
    return openat(report.folder, report.name, O_WRONLY | O_CREAT | O_APPEND, S_IRUSR | S_IWUSR);
}

void writeText(int file, std::string_view text) {
    [[maybe_unused]] const ssize_t written = write(file, text.data(), text.size());
}

void mac_post_crash_reporter_callback(int signal) {
    if (report.isTaken.test_and_set()) {
        sleep(2); // Another thread has crashed too, and is writing the report.
    } else {
        const int file = nameReport();
        char number[16];
        writeText(file, "MacPostCrashReporter::mac_post_crash_reporter_callback\nSignal ");
        writeText(file, {number, std::to_chars(number, std::end(number), signal).ptr});
        writeText(file, "\n");
        void* frames[64];
        backtrace_symbols_fd(frames, backtrace(frames, std::size(frames)), file);
    }
    std::signal(signal, SIG_DFL);
    raise(signal);
}

bool prepareReport(const std::string& processName) {
    std::error_code error;
    fs::create_directories(reportsFolder(), error);
    report.folder = open(reportsFolder().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (report.folder < 0) return false;
    report.file = openat(report.folder, ".", O_TMPFILE | O_WRONLY | O_CLOEXEC, S_IRUSR | S_IWUSR);
    std::snprintf(report.fileLink, sizeof report.fileLink, "/proc/self/fd/%d", report.file);
    report.prefixLength = (processName + "_").copy(report.name, 200);
    // The first call of `backtrace` loads a library, which the signal handler could not do safely.
    void* frame = nullptr;
    backtrace(&frame, 1);
    return true;
}

} // namespace

bool MacPostCrashReporter::setupPostCrashReporter(const std::string& processName) {
    saveCrashReports(processName);
    if (!prepareReport(processName)) {
        std::fprintf(stderr, "Could not enable crash reporter: %s\n", std::strerror(errno));
        return false;
    }
    const stack_t stack{.ss_sp = report.stack, .ss_flags = 0, .ss_size = sizeof report.stack};
    sigaltstack(&stack, nullptr);
    struct sigaction action {};
    action.sa_handler = mac_post_crash_reporter_callback;
    action.sa_flags = SA_ONSTACK;
    for (const int signal : kFatalSignals)
        sigaction(signal, &action, nullptr);
    return true;
}

void MacPostCrashReporter::saveCrashReports(const std::string& processName) {
    std::string userData;
    if (Corvex::PathUtils::getUserAppDataDirectory(userData) != 0) return;
    const fs::path logs = fs::path(userData) / "Corvex/Logs";
    const std::string prefix =
        processName == "CorvexDFU" || processName == "Plover" ? "CorvexDFU.log." : "Tessel.log.";
    std::error_code error, ignored;
    for (fs::directory_iterator entry(reportsFolder(), error), end; !error && entry != end;
         entry.increment(error)) {
        const std::string name = entry->path().filename();
        const fs::path target = logs / (prefix + name);
        if (!name.starts_with(processName) || fs::exists(target, ignored)) continue;
        fs::create_directories(logs, ignored);
        fs::rename(entry->path(), target, ignored);
    }
}

} // namespace ClientHost
