#include "Firmware/Handlers/Dect/FwuLog.h"

#include "Portico/Clock.h"

#include <array>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <mutex>
#include <optional>
#include <utility>

namespace Dect {

namespace {

constexpr size_t kLongestLine = 4096;
constexpr const char* kUnnamedPoint = "<unknownDFUts>";
constexpr std::array kPointNames = {
    kUnnamedPoint, "DFUstart", "Erase",    "Checking", "Writing", "Verifying", "Flashing",
    "Validation",  "Complete", "UpToDate", "Absent",   "Restart", "DFUend",    kUnnamedPoint,
};

using Seconds = std::array<int, kPointNames.size()>;

struct Log {
    std::recursive_mutex mutex;
    std::string path = "fwuapi.log";
    int verbosity = 0;
    bool isCopied = false;
    FILE* file = nullptr;

    std::optional<Platform::TimePoint> start;
    Seconds seconds = {};
    int lastPoint = 0;
};

Log& theLog() {
    static Log log;
    return log;
}

bool open(Log& log, const tm& now) {
    log.file = fopen(log.path.c_str(), "ae");
    if (!log.file) {
        perror(" +++ error open logfile ");
        return false;
    }
    fprintf(log.file,
            "\r\n==============================================\r\n"
            "%04u-%02u-%02u %02u:%02u:%02u fwuAPI 4.20.6.2 (vl=%d)\r\n\r\n",
            now.tm_year + 1900, now.tm_mon + 1, now.tm_mday, now.tm_hour, now.tm_min, now.tm_sec,
            log.verbosity);
    return true;
}

void logDurations(Seconds& at) {
    logPrintf(
        {kDetailLog.level, kStopwatchLog.category},
        " stopwatch timestamps[0]=%d [s1]=%d [eras2]=%d [chk3]=%d [wr4]=%d [vrf5]=%d [fl6]=%d [vld7]=%d "
        "[4fb8]=%d [abs10]=%d [res11]=%d [end12]=%d \n",
        at[0], at[1], at[2], at[3], at[4], at[5], at[6], at[7], at[8], at[10], at[11], at[12]);
    using enum CvxFwuDfuTimer;
    const auto of = [&](CvxFwuDfuTimer point) -> int& { return at[static_cast<size_t>(point)]; };
    const auto span = [&](CvxFwuDfuTimer from, CvxFwuDfuTimer to) { return of(to) ? of(to) - of(from) : 0; };
    if (of(Erase) == 0) of(Erase) = of(Checking);
    const bool hasFlashed = of(Flashing) != 0 || of(Validation) != 0;
    logPrintf(kStopwatchLog,
              "*** DFU%s durations overall=%d init=%d eras=%d chk=%d w=%d, ver=%d flsh=%d val=%d up2d=%d "
              "restart=0\n",
              hasFlashed ? "f" : "", span(DFUstart, DFUend), span(DFUstart, Erase), span(Erase, Checking),
              span(Checking, Writing), span(Writing, Verifying),
              span(Verifying, hasFlashed ? Flashing : Complete), span(Flashing, Validation),
              hasFlashed ? span(Flashing, Complete) : 0, span(Complete, UpToDate));
}

} // namespace

void setLogPathFile(const std::string& path, int flags) {
    Log& log = theLog();
    const std::lock_guard lock(log.mutex);
    closeLog();
    log.path = path;
    log.verbosity = flags & 0x7F;
    log.isCopied = (flags & 0x80) != 0;
}

void logPrintf(LogTopic topic, const char* format, ...) {
    Log& log = theLog();
    const std::lock_guard lock(log.mutex);
    if (topic.level >= log.verbosity + 6) return;
    const time_t seconds = time(nullptr);
    tm now{};
    localtime_r(&seconds, &now);
    if (!log.file && !open(log, now)) return;

    char line[kLongestLine];
    const int head = snprintf(line, sizeof line, "%02u:%02u:%02u: %d %02d ", now.tm_hour, now.tm_min,
                              now.tm_sec, topic.level, topic.category);
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(line + head, sizeof line - static_cast<size_t>(head), format, arguments);
    va_end(arguments);
    fputs(line, log.file);
    if (log.isCopied) fputs(line + head, stdout);
}

void flushLog() {
    Log& log = theLog();
    const std::lock_guard lock(log.mutex);
    if (log.file) fflush(log.file);
}

void closeLog() {
    Log& log = theLog();
    const std::lock_guard lock(log.mutex);
    if (log.file) fclose(log.file);
    log.file = nullptr;
}

void cvxStopWatchSet(CvxFwuDfuTimer point) {
    Log& log = theLog();
    const std::lock_guard lock(log.mutex);
    if (!log.start) log.start = Platform::now();
    const int index = static_cast<int>(point);
    const int previous = std::exchange(log.lastPoint, index);
    if (index == previous) return;
    log.seconds[index] = static_cast<int>((Platform::now() - *log.start) / std::chrono::seconds(1));
    if (previous != 0)
        logPrintf(kStopwatchLog, "*** dfuStopWatch: start '%s',   duration[%d-%d] = %d sec\n",
                  kPointNames[index], index, previous, log.seconds[index] - log.seconds[previous]);
    if (point == CvxFwuDfuTimer::DFUend) logDurations(log.seconds);
}

} // namespace Dect
