#pragma once

#include <filesystem>
#include <fstream>
#include <string>

namespace Corvex {

/// Returns one value of the bundle's information file, ".../Corvex Atrium/Contents/Info.txt", or an empty
/// text when there is none. The file's lines are "key=value":
///
///     CFBundleName=Corvex Atrium
///     CFBundleVersion=3.25.0.0         the file version: four numbers
///     CVXDisplayVersion=3.25
inline std::string bundleInfo(const std::filesystem::path& bundle, const std::string& key) {
    std::ifstream file(bundle / "Contents" / "Info.txt");
    for (std::string line; std::getline(file, line);) {
        if (line.starts_with(key + "=")) return line.substr(key.size() + 1);
    }
    return {};
}

} // namespace Corvex
