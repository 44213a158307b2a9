#pragma once

#include "Portico/Export.h"

#include <filesystem>
#include <string>

namespace Platform {

/// The login name of the process's user; empty when the system knows none.
TESSEL_API std::string userName();
/// The name of the person; empty when the system knows none.
TESSEL_API std::string fullUserName();
/// $HOME, otherwise the folder that the system knows; empty when there is none.
TESSEL_API std::filesystem::path homeFolder();
/// The home folder of the user's account, whatever $HOME says.
TESSEL_API std::filesystem::path accountHomeFolder();
/// $XDG_CONFIG_HOME, otherwise ".config" in the home folder.
TESSEL_API std::filesystem::path configurationFolder();
/// Whether the user is root or listed as a member of this group.
TESSEL_API bool isRootOrInGroup(const std::string& group);
/// Creates the folder when it is missing. Returns whether it is a real folder that only this user may enter;
/// in a place such as /tmp somebody else may have made it first.
bool makePrivateFolder(const std::filesystem::path& folder);
/// The folder in which the user's processes on this computer find each other's sockets and locks. It lies in
/// the home folder, because $XDG_RUNTIME_DIR is not set for all of them, and in /tmp others could take its
/// name first. Returns an empty path when it cannot be made.
TESSEL_API std::filesystem::path meetingFolder();

} // namespace Platform
