#pragma once

#include <string>

/// The engine's own log and its stopwatch. Both exist once in a process, and may be used from any thread.
namespace Dect {

struct LogTopic {
    int level; ///< a message is written if its level is less than the verbosity plus 6
    int category;
};

constexpr LogTopic kErrorLog{3, 2};
constexpr LogTopic kFileLog{5, 2};
constexpr LogTopic kStopwatchLog{5, 4};
constexpr LogTopic kDetailLog{6, 10};
constexpr LogTopic kStatusLog{5, 11};
constexpr LogTopic kProgressLog{5, 12};
constexpr LogTopic kProtocolLog{5, 13};

/// The low 7 bits of `flags` are the verbosity; 0x80 copies every message to the standard output.
void setLogPathFile(const std::string& path, int flags);
/// The file is opened at the first line. A line that cannot be written is dropped.
void logPrintf(LogTopic topic, const char* format, ...) __attribute__((format(printf, 2, 3)));
void flushLog();
void closeLog();

enum class CvxFwuDfuTimer {
    DFUstart = 1,
    Erase,
    Checking,
    Writing,
    Verifying,
    Flashing,
    Validation,
    Complete,
    UpToDate,
    Absent,
    Restart,
    DFUend, ///< logs how long each stage has taken
    EngineOff,
};

void cvxStopWatchSet(CvxFwuDfuTimer point);

} // namespace Dect
