#pragma once

#include <filesystem>

namespace ClientHost {

/// Applies the choices that the installer left in "cvxatrium_install.plist", then deletes that list: usage
/// statistics go into both configuration files, and the login item starts `program`. A step that fails is
/// skipped. Call it before the framework reads its configuration.
void applyInstallerList(const std::filesystem::path& program);

} // namespace ClientHost
