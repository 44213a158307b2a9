#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace ClientHost {

/// Returns the folder "res/html" in the program's resources. Only pages from there may make requests of the
/// program.
std::filesystem::path pageFolder();
/// Whether the file lies in that folder, after ".." and symbolic links have been resolved.
bool isShippedFile(const std::filesystem::path& file);

/// For a percent-encoded URL with the scheme "exthttp", "exthttps", "mailto" or "tel", returns the address
/// that the user's browser, mail or telephone program is to open. Returns nothing for any other scheme.
std::optional<std::string> externalAddress(std::string url);

} // namespace ClientHost
