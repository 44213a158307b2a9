#include "Utility/Installation/InstallerLaunch.h"

#include "Base/Crypto.h"
#include "Base/Trace.h"
#include "Platform/ChildProcess.h"
#include "Utility/Files/PropertyFile.h"
#include "Utility/Installation/PathUtils.h"

#include <boost/algorithm/string/predicate.hpp>

#include <filesystem>
#include <fstream>
#include <vector>

namespace Corvex::SystemUtils {
namespace {

namespace fs = std::filesystem;

bool hasDigest(const std::string& file, const std::string& sha512) {
    std::ifstream stream(file, std::ios::binary);
    const std::string digest = Crypto::sha512(stream);
    return !digest.empty() && boost::iequals(digest, sha512);
}

/// Runs the program that this setting names, and returns whether it reported success.
bool run(const char* setting, const std::vector<std::string>& arguments) {
    std::string folder;
    PathUtils::getTesselPropFileDirectory(folder);
    const std::string program = PropertyFile(folder + "Tessel.prop").read(setting, std::string());
    if (program.empty()) {
        LOG_ERROR("Tessel.prop names no %s", setting);
        return false;
    }
    const auto process = Platform::ChildProcess::start(program, arguments);
    return process && process->wait() && process->exitCode() == 0;
}

/// Runs the steps of the installation. Returns the log's text for the first step that fails, or null when all
/// succeed.
const char* failingStep(const std::string& image, bool interactive, const std::string& sha512) {
    if (!hasDigest(image, sha512)) return "the installer is not the one that was checked";
    std::string mountRoot;
    if (!PathUtils::getUniqueTemporaryFolder(mountRoot)) return "Can't create unique temporary folder";
    if (!run("attachProgram", {"attach", image, "-mountroot", mountRoot, "-nobrowse"}))
        return "dmg attach error";

    const fs::path package = fs::path(mountRoot) / "Corvex Software/Corvex Software.pkg";
    std::error_code error;
    const bool isThere = fs::exists(package, error);
    if (interactive)
        return isThere && run("installerProgram", {package}) ? nullptr : "Can't open 'Corvex Software.pkg'";
    return isThere && run("silentInstallerProgram", {"-package", package, "-target", "/"})
               ? nullptr
               : "Can't launch silent update with applescript";
}

} // namespace

int32_t startInstallAndExitWithDMG(const std::string& image, bool interactive, const std::string& sha512) {
    FUNCLOG;
    const char* const step = failingStep(image, interactive, sha512);
    if (!step) return 0;
    LOG_ERROR("Atrium update error: %s", step);
    return -1;
}

} // namespace Corvex::SystemUtils
