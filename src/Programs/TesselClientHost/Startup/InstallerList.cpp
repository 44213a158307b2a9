#include "Programs/TesselClientHost/Startup/InstallerList.h"

#include "Base/TypeConverter.h"
#include "Platform/Users.h"
#include "Utility/Files/FileReplacement.h"
#include "Utility/Files/StoredFile.h"
#include "Utility/Installation/PathUtils.h"

#include <boost/property_tree/xml_parser.hpp>
#include <json/json.h>

#include <map>
#include <string>

namespace ClientHost {
namespace {

namespace fs = std::filesystem;
namespace tree = boost::property_tree;

/// The booleans in the dictionary of an XML property list.
std::map<std::string, bool> readChoices(const fs::path& list) {
    std::map<std::string, bool> choices;
    try {
        tree::ptree document;
        tree::read_xml(list, document, tree::xml_parser::no_comments);
        std::string key;
        for (const auto& [element, content] : document.get_child("plist.dict")) {
            if (element == "true" || element == "false") choices[key] = element == "true";
            key = element == "key" ? content.data() : "";
        }
    } catch (const tree::ptree_error&) {
        // A list that cannot be read holds no choice.
    }
    return choices;
}

/// Sets every member of that name, at any depth. Returns whether there is one.
bool setEverywhere(Json::Value& value, const char* name, bool choice) {
    bool isFound = value.isObject() && value.isMember(name);
    if (isFound) value[name] = choice;
    for (Json::Value& inner : value)
        isFound |= setEverywhere(inner, name, choice);
    return isFound;
}

/// Returns what a new user file takes over. Its preferences replace all those of the default file, not only
/// the ones that it names.
Json::Value defaultPreferences() {
    const auto text = Corvex::readStoredFile(utf8(Corvex::PathUtils::getDefaultConfigFilePath()));
    Json::Value defaults, taken(Json::objectValue);
    if (!Json::Reader().parse(text.value_or(""), defaults) || !defaults.isObject()) return taken;
    for (const char* key : {"preferences", "enableCitrix"})
        if (defaults.isMember(key)) taken[key] = defaults[key];
    return taken;
}

/// What to do when there is no such file.
enum class WhenMissing { Leave, Create };

/// Adds the preference to a file that lacks it, because its absence counts as consent. Returns whether the
/// file was written.
bool storeStatisticsChoice(const std::wstring& file, bool isAllowed, WhenMissing whenMissing) {
    const fs::path path = utf8(file);
    std::error_code error;
    const bool isNew = !fs::exists(path, error);
    if (isNew) {
        if (whenMissing == WhenMissing::Leave) return false;
        fs::create_directories(path.parent_path(), error);
    }
    // The replacement is opened first, so that nobody replaces the file between reading and writing.
    Corvex::FileReplacement replacement(path);
    const std::string text = Corvex::readStoredFile(path).value_or("");
    try {
        Json::Value configuration = isNew ? defaultPreferences() : Json::Value();
        if (!replacement.isOpen() || (!isNew && !Json::Reader().parse(text, configuration)) ||
            !configuration.isObject())
            return false;
        setEverywhere(configuration, "metricsFilter", isAllowed);
        if (!setEverywhere(configuration, "kmtp", isAllowed)) {
            Json::Value& added = configuration["preferences"].append(Json::objectValue);
            added["kmtp"] = isAllowed;
            added["locked"] = false;
        }
        return replacement.commit(configuration.toStyledString());
    } catch (const Json::Exception&) {
        return false; // It is no configuration file, and stays as it is.
    }
}

/// Quotes a path as one argument of a desktop entry's "Exec" line. Characters are escaped twice: for the
/// argument, and then for the entry's value.
std::string quotedForExec(const std::string& path) {
    std::string quoted = "\"";
    for (const char letter : path) {
        if (letter == '\\')
            quoted += R"(\\\)";
        else if (letter == '"' || letter == '`' || letter == '$')
            quoted += R"(\\)";
        else if (letter == '%')
            quoted += '%';
        quoted += letter == '\n' ? "\\n" : std::string(1, letter);
    }
    return quoted + '"';
}

void setLoginItem(const fs::path& program, bool isEnabled) {
    const fs::path entry = Platform::configurationFolder() / "autostart/corvex-atrium.desktop";
    std::error_code error;
    if (!isEnabled) {
        fs::remove(entry, error);
        return;
    }
    fs::create_directories(entry.parent_path(), error);
    Corvex::FileReplacement file(entry);
    if (file.isOpen())
        file.commit("[Desktop Entry]\nType=Application\nName=Corvex Atrium\nIcon=corvex-atrium\nExec=" +
                    quotedForExec(program) + " -min\n");
}

} // namespace

void applyInstallerList(const fs::path& program) {
    const fs::path list =
        Platform::homeFolder() / "Library/Application Support/Corvex/cvxatrium_install.plist";
    const std::map<std::string, bool> choices = readChoices(list);
    if (const auto metrics = choices.find("ALLOW_METRICS"); metrics != choices.end()) {
        // Without a user's file the default one holds, unless that belongs to the administrator and could not
        // be changed.
        const bool isDefault = storeStatisticsChoice(Corvex::PathUtils::getDefaultConfigFilePath(),
                                                     metrics->second, WhenMissing::Leave);
        storeStatisticsChoice(Corvex::PathUtils::getUserConfigFilePath(), metrics->second,
                              isDefault ? WhenMissing::Leave : WhenMissing::Create);
    }
    if (const auto login = choices.find("ENABLE_LOGIN_ITEM"); login != choices.end())
        setLoginItem(program, login->second);
    std::error_code error;
    fs::remove(list, error);
}

} // namespace ClientHost
