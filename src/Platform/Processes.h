#pragma once

#include <cstdint>
#include <map>
#include <string>

namespace Platform {

/// The programs that run for this process's user: process id and file name. A program's helper processes,
/// those started by a process of the same name, are left out.
std::map<uint32_t, std::string> runningPrograms();

/// The file that a process runs; empty when it is gone or belongs to somebody else.
std::string programOfProcess(uint32_t pid);

} // namespace Platform
