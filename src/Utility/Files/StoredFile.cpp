#include "Utility/Files/StoredFile.h"

#include <fstream>
#include <sstream>
#include <string>

namespace Corvex {

std::optional<std::string> readStoredFile(const std::filesystem::path& file) {
    const std::ifstream content(file, std::ios::binary);
    if (!content) return {};
    std::ostringstream text;
    // This operator catches what the file's buffer throws, and then sets the fail bit.
    text << content.rdbuf();
    return text.fail() ? "" : text.str();
}

} // namespace Corvex
