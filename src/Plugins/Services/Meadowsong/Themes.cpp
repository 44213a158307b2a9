#include "Plugins/Services/Meadowsong/Themes.h"

#include "Api/Calls/IUserPreference.h"
#include "Api/Sessions/ISessionManager.h"
#include "Base/JsonDeSerializer.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Utility/Files/StoredFile.h"
#include "Utility/Installation/PathUtils.h"

#include <algorithm>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace Meadowsong {
namespace {

struct Theme {
    std::string fileName;

    static Theme deserialize(JsonDeSerializer& reader) {
        Theme theme;
        reader.tryGetValue("fileName", theme.fileName);
        return theme;
    }
};

bool isListed(const std::string& name, const std::string& list) {
    const JsonDeSerializer reader(list);
    std::vector<Theme> themes;
    if (reader.isSound()) reader.getArray("themes", themes);
    return std::ranges::count(themes, name, &Theme::fileName) > 0;
}

bool isBareFileName(const std::string& name) {
    return !name.empty() && name != "." && name != ".." && name.find('/') == std::string::npos;
}

} // namespace

std::string getThemeFilePath(ISessionManager& sessionManager) {
    FUNCLOG;
    IUserPreference* preference = nullptr;
    if (sessionManager.getUserPreference(&preference) != SM_RESULT_SUCCESS || !preference) {
        LOG_ERROR("Cannot get user preferences.");
        return {};
    }
    const std::string name = utf8(preference->getMeadowsongTheme());
    const std::string listPath = utf8(Corvex::PathUtils::getThemesConfigFilePath());
    const std::optional<std::string> list = Corvex::readStoredFile(listPath);
    if (!list) {
        LOG_ERROR("Cannot open file " + listPath);
        return {};
    }
    if (!isBareFileName(name) || !isListed(name, *list)) {
        LOG_ERROR("Cannot find file for theme: " + name);
        return {};
    }
    LOG_DEBUG("Found file " + name + "for theme: " + name);
    return std::filesystem::path(utf8(Corvex::PathUtils::getThemesDirectory())) / name;
}

} // namespace Meadowsong
