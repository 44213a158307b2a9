#pragma once

#include "Utility/Installation/PathUtils.h"

#include <filesystem>
#include <string>
#include <system_error>

namespace Corvex {

/// A new folder among the temporary ones, which is removed with its files when this object is destroyed.
class WorkFolder {
public:
    WorkFolder() { PathUtils::getUniqueTemporaryFolder(path); }
    ~WorkFolder() {
        std::error_code ignored;
        if (!path.empty()) std::filesystem::remove_all(path, ignored);
    }
    WorkFolder(const WorkFolder&) = delete;
    WorkFolder& operator=(const WorkFolder&) = delete;

    std::string path; ///< empty when it could not be made
};

} // namespace Corvex
