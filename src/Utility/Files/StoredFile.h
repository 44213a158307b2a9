#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace Corvex {

/// Reads a file that the product keeps; `FileReplacement` writes it. Returns nothing when it cannot be
/// opened, as when there is none. A file that cannot be read, such as a folder of its name or one on a broken
/// disk, gives an empty text, which every format takes for damaged.
std::optional<std::string> readStoredFile(const std::filesystem::path& file);

} // namespace Corvex
