#include "Protocols/UsbDfu/PrivilegedScriptRunner.h"

#include "Base/Trace.h"
#include "Portico/BundleInfo.h"
#include "Utility/Files/PropertyFile.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Installation/TesselFrameworkUtil.h"

#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <poll.h>
#include <string>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace fs = std::filesystem;

namespace xj {
namespace {

fs::path resources() {
    return Corvex::TesselFrameworkUtil::instance().resourcePath();
}

fs::path bundle() {
    return resources().parent_path().parent_path();
}

std::string labelWith(const char* suffix) {
    const std::string identifier = Corvex::bundleInfo(bundle(), "CFBundleIdentifier");
    return (identifier.empty() ? "com.veltrix.id" : identifier) + ".script." +
           (suffix ? suffix : to_string(boost::uuids::random_generator()()));
}

std::string expand(const std::string& argument) {
    if (argument.starts_with("#$=")) {
        const char* const value = std::getenv(argument.c_str() + 3);
        return value ? value : "";
    }
    if (argument.starts_with("#$?")) return Corvex::bundleInfo(bundle(), argument.substr(3));
    if (argument == "#$APPLICATION_PATH") return bundle();
    if (argument == "#$RESOURCE_PATH") return resources();
    return argument.starts_with("#$") ? "" : argument;
}

/// Returns whether only root may change the file and every folder above it. `path` must contain no symbolic
/// links.
bool onlyRootMayChange(const fs::path& path) {
    struct stat status {};
    if (::lstat(path.c_str(), &status) != 0 || status.st_uid != 0 || (status.st_mode & (S_IWGRP | S_IWOTH)))
        return false;
    return path == path.root_path() || onlyRootMayChange(path.parent_path());
}

} // namespace

PrivilegedScriptRunner::PrivilegedScriptRunner(std::string scriptName, const char* labelSuffix)
    : m_scriptName(std::move(scriptName)), m_label(labelWith(labelSuffix)) {}

bool PrivilegedScriptRunner::authorise() {
    std::string folder;
    Corvex::PathUtils::getTesselPropFileDirectory(folder);
    m_launcher = Corvex::PropertyFile(folder + "Tessel.prop")
                     .read("privilegedLauncher", std::string("/usr/bin/pkexec"));
    if (!m_launcher.starts_with('/') || ::access(m_launcher.c_str(), X_OK) != 0) deauthorise();
    return isAuthorised();
}

void PrivilegedScriptRunner::setRedirect(const char* outputPath, const char* errorPath) {
    m_outputPath = outputPath ? outputPath : "";
    m_errorPath = errorPath ? errorPath : "";
}

bool PrivilegedScriptRunner::startScript(std::initializer_list<const char*> arguments) {
    if (!isAuthorised()) return false;
    stopScript();
    std::error_code error;
    const fs::path script = fs::canonical(resources() / m_scriptName, error);
    if (error || !onlyRootMayChange(script)) {
        LOG_ERROR("%s: %s is missing, or others than root may change it", m_label.c_str(),
                  m_scriptName.c_str());
        return false;
    }
    std::vector<std::string> command{"/bin/sh", script};
    for (const char* const argument : arguments)
        if (argument) command.push_back(expand(argument));
    m_process = Platform::ChildProcess::start(m_launcher, command, m_outputPath, m_errorPath);
    return m_process != nullptr;
}

void PrivilegedScriptRunner::wait() {
    if (m_process) m_process->wait();
}

void PrivilegedScriptRunner::stopScript() {
    if (isRunning() && ::kill(m_process->pid(), SIGTERM) == 0 && !m_process->wait(m_timeout) &&
        ::kill(m_process->pid(), SIGKILL) == 0)
        m_process->wait();
    m_process.reset();
}

bool PrivilegedScriptRunner::readLine(std::string& text, int file, int timeoutSeconds) {
    constexpr int kPollMilliseconds = 50;
    text.clear();
    const auto deadline = Platform::now() + std::chrono::seconds(timeoutSeconds + 1LL);
    while (Platform::now() <= deadline) {
        pollfd readable{file, POLLIN, 0};
        if (::poll(&readable, 1, kPollMilliseconds) <= 0) continue;
        char letter = 0;
        if (::read(file, &letter, 1) != 1) return false;
        if (letter == '\n' || letter == '\0') return true;
        text += letter;
    }
    return false;
}

} // namespace xj
