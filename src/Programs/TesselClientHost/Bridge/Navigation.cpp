#include "Programs/TesselClientHost/Bridge/Navigation.h"

#include "Base/UriTools.h"
#include "Utility/Installation/TesselFrameworkUtil.h"

#include <cstring>
#include <string_view>

namespace ClientHost {
namespace {

namespace fs = std::filesystem;

/// Decodes what reads the same without its encoding, such as a blank. Delimiters would change the address,
/// and `openBrowser` would drop letters outside ASCII.
std::string decoded(const std::string& url) {
    constexpr std::string_view kDelimiters = "%;/?:@&=+$,#";
    std::string text;
    for (size_t place = 0; place < url.size();) {
        const std::string letter =
            url[place] == '%' ? Corvex::UriTools::UriDecode(url.substr(place, 3)) : std::string();
        const bool isPlain = letter.size() == 1 && letter[0] >= ' ' && letter[0] <= '~' &&
                             kDelimiters.find(letter[0]) == std::string_view::npos;
        text += isPlain ? letter[0] : url[place];
        place += isPlain ? 3 : 1;
    }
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
    // A number's "+" is looked for in its plain form.
    return scheme == "tel" ? Corvex::UriTools::UriDecode(url) : decoded(url);
}

} // namespace ClientHost
