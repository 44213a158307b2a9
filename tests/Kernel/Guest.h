#pragma once

#include "Platform/ChildProcess.h"

#include <memory>
#include <string>

// What the tests need of the emulated computer. They run as its root, and the commands are those of its
// shell.

struct CommandResult {
    int exitCode = -1;
    std::string output;
};

CommandResult run(const std::string& command);
/// These run as the ordinary user at the screen.
CommandResult runAsUser(const std::string& command);
std::unique_ptr<Platform::ChildProcess> startAsUser(const std::string& command);
