#pragma once

#include <string>

class ISessionManager;

namespace Meadowsong {

/// Returns the path of the theme that the user has chosen. Logs an error and returns an empty path when the
/// name is not in the list of themes or is not a bare file name.
std::string getThemeFilePath(ISessionManager& sessionManager);

} // namespace Meadowsong
