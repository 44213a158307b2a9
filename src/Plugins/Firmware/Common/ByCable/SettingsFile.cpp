#include "Plugins/Firmware/Common/ByCable/SettingsFile.h"

#include "Base/Trace.h"
#include "Utility/Files/FileReplacement.h"
#include "Utility/Files/StoredFile.h"
#include "Utility/Installation/PathUtils.h"

#include <filesystem>
#include <json/reader.h>
#include <json/writer.h>
#include <optional>
#include <sstream>
#include <string>

namespace SettingsFile {

namespace {

std::optional<std::filesystem::path> pathOf(const char* name) {
    std::string directory;
    if (Corvex::PathUtils::getUserAppDataDirectory(directory) != 0) return std::nullopt;
    return std::filesystem::path(directory) / "Corvex" / name;
}

} // namespace

DMResult save(const char* name, const Json::Value& document, const char* failure) {
    const auto path = pathOf(name);
    if (!path) return DM_RESULT_FAIL;
    std::error_code ignored; // the replacement fails without the folder
    create_directories(path->parent_path(), ignored);
    std::ostringstream text;
    Json::StyledStreamWriter("\t").write(text, document);
    if (Corvex::FileReplacement file(*path); file.isOpen() && file.commit(text.str()))
        return DM_RESULT_SUCCESS;
    LOG_ERROR(failure);
    return DM_RESULT_FAIL;
}

DMResult load(const char* name, Json::Value& document, const char* failure) try {
    const auto path = pathOf(name);
    if (!path) return DM_RESULT_FAIL;
    std::istringstream text(Corvex::readStoredFile(*path).value_or(""));
    Json::CharReaderBuilder reader;
    reader["collectComments"] = false;
    Json::Value parsed;
    const bool isSound = Json::parseFromStream(reader, text, &parsed, nullptr) && parsed.isObject();
    document = isSound ? parsed : Json::Value();
    return DM_RESULT_SUCCESS;
} catch (const std::exception&) {
    LOG_ERROR(failure);
    return DM_RESULT_FAIL;
}

} // namespace SettingsFile
