#include "Firmware/Manager/DFURulesFile.h"

#include "Base/Trace.h"
#include "Utility/Files/ArchiveUtils.h"
#include "Utility/Files/Unzipper.h"
#include "Utility/Installation/PathUtils.h"

#include <json/json.h>

#include <cstdlib>
#include <filesystem>
#include <limits>
#include <memory>
#include <stdexcept>
#include <string_view>
#include <system_error>

namespace fs = std::filesystem;
using Corvex::ArchiveUtils;

namespace {

// clang-format off
constexpr struct {
    std::string_view kind;
    bool byFileTransfer;
    DFUFileType type;
} kKinds[] = {
    {"usb",           false, DFU_FILE_USB},
    {"bt",            false, DFU_FILE_BLUETOOTH},
    {"bt",            true,  DFU_FILE_HEADSET_OTA},
    {"base",          false, DFU_FILE_BASE},
    {"hs",            false, DFU_FILE_HEADSET},
    {"bc5",           false, DFU_FILE_BC5},
    {"bc05",          false, DFU_FILE_BC5},
    {"tuning",        false, DFU_FILE_TUNING},
    {"lang",          false, DFU_FILE_LANGUAGE},
    {"lang",          true,  DFU_FILE_LANGUAGE_OTA},
    {"hslang",        false, DFU_FILE_HEADSET_LANGUAGE},
    {"pic",           false, DFU_FILE_PIC},
    {"dcx",           false, DFU_FILE_USB},
    {"bootloader",    false, DFU_FILE_USB},
    {"setid",         false, DFU_FILE_USB},
    {"tuningpackage", false, DFU_FILE_USB},
    {"tm4c",          false, DFU_FILE_BASE},
    {"eeprom",        false, DFU_FILE_LANGUAGE},
    {"spiflash",      false, DFU_FILE_BC5},
};
// clang-format on

/// Returns the text under `key`, and throws for a number, an array or an object. `asString` alone would
/// accept a number.
std::string text(const Json::Value& object, const char* key) {
    const Json::Value& value = object[key];
    if (!value.isNull() && !value.isString() && !value.isBool())
        throw std::runtime_error(std::string("The rules file's \"") + key + "\" is no text");
    return value.asString();
}

bool flag(const Json::Value& object, const char* key) {
    const Json::Value& value = object[key];
    if (value.isString()) return !value.asString().empty();
    return value.isArray() || value.isObject() ? !value.empty() : value.asBool();
}

uint32_t number(const std::string& digits, int base) {
    return static_cast<uint32_t>(std::strtoll(digits.c_str(), nullptr, base));
}

/// Returns what the reader has parsed, even when it stopped at a syntax error. The result is null for a text
/// that is nested too deeply.
Json::Value parse(const std::string& json) try {
    Json::CharReaderBuilder builder;
    builder["collectComments"] = false;
    const std::unique_ptr<Json::CharReader> reader(builder.newCharReader());
    Json::Value root;
    reader->parse(json.data(), json.data() + json.size(), &root, nullptr);
    return root;
} catch (const Json::Exception&) {
    return {};
}

bool holdsOnlyObjects(const Json::Value& list) {
    for (const Json::Value& element : list)
        if (!element.empty() && !element.isObject()) return false;
    return true;
}

/// Fills in a component's descriptor, except for its file and its type.
DFUFileDescriptor describe(const Json::Value& entry, const Json::Value& root) {
    DFUFileDescriptor component;
    component.pid = static_cast<uint16_t>(number(text(entry, "pid"), 16));
    component.shouldReplug = flag(entry, "shouldReplug");
    component.headsetId = static_cast<int32_t>(number(text(entry, "headsetId"), 10));
    component.kind = text(entry, "type");
    component.language = text(entry, "language");
    component.version = text(entry, "version");
    const std::string languageId = text(entry, "languageId");
    component.languageId = static_cast<int32_t>(number(languageId, languageId.starts_with("0x") ? 16 : 10));
    component.full = !entry.isMember("DFUFileType") || text(entry, "DFUFileType") == "full";
    component.csrReverseCrc32 = number(text(entry, "CSRReverseCrc32"), 16);
    component.csrVersion = number(text(root, "CSRVersion"), 16);
    return component;
}

bool isFile(const std::string& path) {
    std::error_code error;
    return fs::is_regular_file(path, error);
}

/// Whether only a lack of room keeps the entry from being unpacked. One in a folder is never unpacked.
bool isSound(const std::string& entry, const std::string& archivePath) {
    constexpr size_t kNoLimit = std::numeric_limits<size_t>::max();
    return !fs::path(entry).has_parent_path() &&
           !Corvex::readEntry(archivePath, entry, kNoLimit).value_or("").empty();
}

/// Returns the path of the unpacked entry, which is empty when the archive lacks it or is damaged. Throws
/// std::system_error when there is no room.
std::string unpack(const std::string& entry, const std::string& archivePath, const std::string& workFolder) {
    std::string path;
    if (ArchiveUtils::getUnzippedFile(entry, archivePath, workFolder, path, "")) return path;
    if (isSound(entry, archivePath))
        throw std::system_error(std::make_error_code(std::errc::no_space_on_device), entry);
    return {};
}

bool refuse(const char* reason) {
    LOG_WARN(reason);
    return false;
}

} // namespace

std::pair<bool, DFUFileType> dfuFileType(const std::string& type, const std::string& transport) {
    for (const auto& known : kKinds)
        if (known.kind == type && known.byFileTransfer == (transport == "wqftp")) return {true, known.type};
    return {false, DFU_FILE_USB};
}

std::string unpackRulesFile(const std::string& archivePath, const std::string& workFolder) {
    const bool isUsable = !Corvex::readEntry(archivePath, kRulesFileName).value_or("").empty();
    return isUsable ? unpack(kRulesFileName, archivePath, workFolder) : "";
}

bool decodeRulesFile(std::string archivePath, std::string rulesPath, std::string workFolder,
                     DFURulesFile& rules) {
    FUNCLOG;
    const std::string json = ArchiveUtils::getFileContents(rulesPath);
    LOG_INFO("Rules file:\n" + json);
    const Json::Value root = parse(json);
    rules = {};
    if (!root.isObject()) return false;
    rules.setId = text(root, "setId");
    rules.releaseDate = text(root, "releaseDate");
    rules.shouldReplug = flag(root, "shouldReplug");
    const Json::Value& components = root["components"];
    const Json::Value& maps = root["pstoremap"];
    if (!components.isArray() || !holdsOnlyObjects(components) || !holdsOnlyObjects(maps)) return false;

    for (const Json::Value& entry : components) {
        if (entry.empty()) continue;
        DFUFileDescriptor component = describe(entry, root);
        const auto [isKnown, type] = dfuFileType(component.kind, text(entry, "transport"));
        component.type = type;
        if (const std::string name = text(entry, "filename"); !name.empty()) {
            component.file = unpack(name, archivePath, workFolder);
            if (component.file.empty()) return refuse("Could not unzip archive");
            if (!isFile(component.file)) {
                rules.components.clear();
                return refuse("Cannot locate unzipped file");
            }
        }
        if (isKnown) rules.components.push_back(std::move(component));
    }
    for (const Json::Value& entry : maps)
        if (!entry.empty()) rules.pstoreMaps.push_back({text(entry, "version"), text(entry, "filename")});
    return !rules.components.empty();
}

bool unpackPstoreMaps(const std::string& archivePath, const std::string& workFolder,
                      const DFURulesFile& rules) {
    FUNCLOG;
    std::string folder;
    if (rules.components.empty() || Corvex::PathUtils::getPstorePath(folder) != 0) return false;
    std::error_code error;
    if (!rules.pstoreMaps.empty()) fs::create_directories(folder, error);
    for (const pstoreEntry& map : rules.pstoreMaps) {
        std::string unpacked;
        if (!ArchiveUtils::getUnzippedFile(map.filename, archivePath, workFolder, unpacked, ""))
            return refuse("Could not unzip psmap from archive");
        if (!isFile(unpacked)) return refuse("Cannot locate unzipped psmap file");
        std::string name;
        Corvex::PathUtils::getPstoreFilename(rules.components.front().pid, number(map.version, 10), name);
        if (!fs::copy_file(unpacked, folder + name, fs::copy_options::overwrite_existing, error))
            return false;
    }
    return true;
}
