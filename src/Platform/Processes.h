#pragma once

#include <csignal>
#include <cstdint>
#include <map>
#include <string>

namespace Platform {

/// The programs that run for this process's user, or for all users: process id and file name. A program's
/// helper processes, those started by a process of the same name, are left out.
std::map<uint32_t, std::string> runningPrograms(bool ofAllUsers = false);

/// Returns the file that a process runs, or an empty text when the process is gone or, unless this one is
/// root's, belongs to somebody else.
std::string programOfProcess(uint32_t pid);

/// Blocks the signals that ask a program to end and returns them, so that it can wait for them and end
/// cleanly. Also ignores SIGPIPE. Call it before any other thread exists.
sigset_t blockEndSignals();

/// Whether one of these signals has come since they were blocked. It stays pending.
bool isAskedToEnd();
bool isAskedToEnd(uint32_t pid); ///< the same for another process

/// While it lives, `isUpdatingFirmware` tells others that this process must not be killed.
class FirmwareUpdateMark {
public:
    FirmwareUpdateMark();
    ~FirmwareUpdateMark();
    FirmwareUpdateMark(const FirmwareUpdateMark&) = delete;
    FirmwareUpdateMark& operator=(const FirmwareUpdateMark&) = delete;

private:
    const int m_file;
};

bool isUpdatingFirmware(uint32_t pid);

} // namespace Platform
