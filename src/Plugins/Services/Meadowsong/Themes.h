#pragma once

#include <string>

class ISessionManager;

namespace Meadowsong {

/// The file of the theme that the user has chosen. Empty, with a line in the log, unless the list of themes
/// has that name and it is a bare file name.
std::string getThemeFilePath(ISessionManager& sessionManager);

} // namespace Meadowsong
