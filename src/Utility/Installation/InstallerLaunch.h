#pragma once

#include <cstdint>
#include <string>

namespace Corvex::SystemUtils {

/// Opens the disk image of a new version and starts the installer in it. Returns 0 when the installer was
/// started. Otherwise it logs the reason and returns -1. It blocks until then, and leaves the image open. The
/// caller ends the running program.
///
/// `sha512` is the digest that the image must have, in hexadecimal digits, from the check of its download:
/// nothing else is opened.
///
/// Which programs open images and start installers is up to whoever installs the product. The file
/// "Tessel.prop" beside the framework's resources names them, by paths without blanks:
///
///     attachProgram=…         called with: attach <image> -mountroot <folder> -nobrowse
///     installerProgram=…      called with: <package>; with its own windows
///     silentInstallerProgram=… called with: -package <package> -target /; gets its rights by itself
///
/// Each returns when its work is done or the installer runs, with exit status 0 only on success.
int32_t startInstallAndExitWithDMG(const std::string& image, bool interactive, const std::string& sha512);

} // namespace Corvex::SystemUtils
