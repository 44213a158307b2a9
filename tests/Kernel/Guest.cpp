#include "tests/Kernel/Guest.h"

#include "Utility/Files/ArchiveUtils.h"

#include <filesystem>
#include <memory>
#include <string>

namespace {

constexpr const char* kOutput = "/tmp/output";

std::unique_ptr<Platform::ChildProcess> start(const std::string& user, const std::string& command) {
    return Platform::ChildProcess::start(
        "/usr/bin/setpriv",
        {"--reuid", user, "--regid", user, "--clear-groups", "env", "HOME=/home/user", "sh", "-c", command});
}

CommandResult runAs(const std::string& user, const std::string& command) {
    std::filesystem::remove(kOutput);
    const auto process = start(user, "(" + command + ") >" + kOutput);
    process->wait();
    return {process->exitCode(), Corvex::ArchiveUtils::getFileContents(kOutput)};
}

} // namespace

CommandResult run(const std::string& command) {
    return runAs("root", command);
}

CommandResult runAsUser(const std::string& command) {
    return runAs("user", command);
}

std::unique_ptr<Platform::ChildProcess> startAsUser(const std::string& command) {
    return start("user", command);
}
