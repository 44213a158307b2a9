#pragma once

#include "Programs/TesselClientHost/Startup/CommandLine.h"

#include <csignal>
#include <string>

class ISilentUpdater;

namespace ClientHost {

/// The two things for which the program needs a display.
struct Desktop {
    /// Shows a modal alert with the program's own `text`, given in English.
    void (*alert)(const CommandLine& commandLine, const std::string& text);
    /// Starts the framework, runs the session until the user quits or one of the blocked `endSignals` comes,
    /// and shuts the framework down. Returns false when the framework cannot start.
    bool (*runSession)(const CommandLine& commandLine, const sigset_t& endSignals);
};

/// The name of the port at which a session on this process's display takes any message as the wish to see its
/// window. A window on another display would not be seen here.
std::string reopenPort();

/// Runs the roles that the command line chooses, and returns the exit code. That is 0 also for a second copy,
/// which lets the first one show its window, and after a failed update; it is 1 when the framework cannot
/// start or the desktop session finds no display. Call it before any other thread exists.
int runRoles(const CommandLine& commandLine, const Desktop& desktop);

/// Starts the framework in the role that has been set, and returns whether it runs.
bool startFramework();

/// Runs the update from the folder that "archive" names, with the separate log that "logdfu" asks for.
void updateFromArchive(ISilentUpdater& updater, const CommandLine& commandLine);

} // namespace ClientHost
