#include "Programs/TesselClientHost/Bridge/Navigation.h"

#include "Base/UriTools.h"
#include "Utility/TesselFrameworkUtil.h"

#include <cstring>

namespace ClientHost {
namespace {

namespace fs = std::filesystem;

/// Letters outside ASCII stay encoded, because `openBrowser` would drop them.
std::string decoded(const std::string& url) {
    std::string text;
    for (const char byte : Corvex::UriTools::UriDecode(url))
        text += byte & 0x80 ? Corvex::UriTools::UriEncode(std::string(1, byte)) : std::string(1, byte);
    return text;
}

} // namespace

fs::path pageFolder() {
    return Corvex::TesselFrameworkUtil::instance().resourcePath() / "res/html";
}

bool isShippedFile(const fs::path& file) {
    std::error_code fileError, folderError;
    const std::string real = fs::weakly_canonical(file, fileError);
    const std::string folder = fs::weakly_canonical(pageFolder(), folderError);
    return !fileError && !folderError && real.starts_with(folder + "/");
}

std::optional<std::string> externalAddress(std::string url) {
    const std::string scheme = url.substr(0, url.find(':'));
    if (scheme == "exthttp" || scheme == "exthttps") return decoded(url.substr(std::strlen("ext")));
    if (scheme != "mailto" && scheme != "tel") return {};
    std::erase(url, '/');
    return decoded(url);
}

} // namespace ClientHost
