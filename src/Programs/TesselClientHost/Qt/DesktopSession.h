#pragma once

#include "Programs/TesselClientHost/Startup/CommandLine.h"

#include <csignal>
#include <string>

namespace ClientHost {

// These two are the `Desktop` of the roles. Each makes the Qt application for as long as it runs.

void showAlert(const CommandLine& commandLine, const std::string& text);
void runDesktopSession(const CommandLine& commandLine, const sigset_t& endSignals);

} // namespace ClientHost
