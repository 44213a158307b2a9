#pragma once

#include <string>

namespace ClientHost {

/// A crash leaves "<process>_<time>.crash" in "~/Library/Logs/DiagnosticReports". The next start moves it
/// into the logs folder, from where it goes into the support archive.
class MacPostCrashReporter {
public:
    /// Collects the reports of earlier runs and installs the handler of the fatal signals. Call it once, on
    /// the main thread. When it fails it says so on standard error and returns false.
    static bool setupPostCrashReporter(const std::string& processName);
    /// Moves that process's reports. One whose name is taken in the logs folder stays where it is.
    static void saveCrashReports(const std::string& processName);
};

} // namespace ClientHost
