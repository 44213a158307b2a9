#pragma once

#include "Programs/TesselClientHost/Startup/CommandLine.h"

#include <csignal>
#include <string>

namespace ClientHost {

// `showAlert` and `runDesktopSession` make up the `Desktop` that `runRoles` takes. Each creates the Qt
// application for as long as it runs.

void showAlert(const CommandLine& commandLine, const std::string& text);
bool runDesktopSession(const CommandLine& commandLine, const sigset_t& endSignals);

} // namespace ClientHost
