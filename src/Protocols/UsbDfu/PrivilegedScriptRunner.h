#pragma once

#include "Platform/ChildProcess.h"

#include <algorithm>
#include <chrono>
#include <initializer_list>
#include <memory>
#include <string>

namespace xj {

/// Runs a shell script from the program's resources as root, through the launcher that "privilegedLauncher"
/// in "Tessel.prop" names by its path; the default is "/usr/bin/pkexec". The launcher asks the user. Only one
/// thread may use it at a time. Destroying it does not stop a running script.
class PrivilegedScriptRunner {
public:
    /// The label names the job in the log. Without `labelSuffix` it gets a random suffix, which makes it
    /// unique.
    explicit PrivilegedScriptRunner(std::string scriptName, const char* labelSuffix = nullptr);

    /// Returns false when there is no launcher.
    bool authorise();
    void deauthorise() { m_launcher.clear(); }
    bool isAuthorised() const { return !m_launcher.empty(); }

    const std::string& label() const { return m_label; }
    /// How long `stopScript` lets the script take to end.
    void setTimeout(int seconds) { m_timeout = std::chrono::seconds(std::max(seconds, 0)); }
    /// Where the script's output and errors go; null leaves one as it is. This process creates the files at
    /// the start, and fails when they exist, so name them in a fresh folder.
    void setRedirect(const char* outputPath, const char* errorPath);

    /// Stops an earlier script first. Returns false without authorisation, and unless the script and every
    /// folder above it belong to root and only root may write there. Null arguments are left out. The
    /// following arguments are replaced, by an empty text when nothing is found:
    ///
    ///     #$=NAME             the environment variable
    ///     #$?KEY              the value in the bundle's information
    ///     #$APPLICATION_PATH  the bundle
    ///     #$RESOURCE_PATH     its resources
    bool startScript(std::initializer_list<const char*> arguments = {});
    bool isRunning() { return m_process && m_process->isRunning(); }
    void wait();
    /// Asks the script to end, and kills it after the time-out. One that has become root may ignore both.
    void stopScript();

    /// Reads up to a newline or a zero byte. Returns false when the line is still incomplete one second after
    /// the time-out.
    static bool readLine(std::string& text, int file, int timeoutSeconds);

private:
    const std::string m_scriptName;
    const std::string m_label;
    std::string m_outputPath;
    std::string m_errorPath;
    std::string m_launcher;
    std::chrono::seconds m_timeout{20};
    std::unique_ptr<Platform::ChildProcess> m_process;
};

} // namespace xj
