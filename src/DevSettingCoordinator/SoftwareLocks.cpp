#include "DevSettingCoordinator/SoftwareLocks.h"

#include "Base/JsonDeSerializer.h"
#include "Base/JsonSerializer.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Utility/Files/FileReplacement.h"
#include "Utility/Files/StoredFile.h"
#include "Utility/Installation/PathUtils.h"

#include <filesystem>
#include <sstream>
#include <stdexcept>
#include <string>

namespace fs = std::filesystem;

namespace DeviceSettings {

namespace {

/// Returns the product's lock file, or an empty path when the user has no configuration folder.
fs::path fileOf(int32_t productId) {
    const std::wstring folder = Corvex::PathUtils::getDeviceConfigPath();
    if (folder.empty()) return {};
    return utf8(folder + L"/device" + Converter::ConvertToHexFormattedWStr(productId) + L".config");
}

/// The members are named by their positions, from "0" on. Throws when a member's value is not a number.
void readMembers(const JsonDeSerializer& json, Locks& locked) {
    const size_t count = json.getMemberNames().size();
    for (size_t position = 0; position < count; ++position) {
        const std::string name = std::to_string(position);
        if (!json.hasValue(name.c_str())) continue;
        float id = 0; // a float accepts a JSON number of any kind and size
        if (!json.tryGetValue(name.c_str(), id)) throw std::invalid_argument("not a setting id");
        if (id >= 0 && id < static_cast<float>(SETTING_NONE))
            locked.insert(static_cast<NDevSettingId>(static_cast<int>(id)));
    }
}

std::string textOf(const Locks& locked) {
    if (locked.empty()) return "null\n";
    JsonSerializer json;
    int position = 0;
    for (const int id : locked)
        json.setValue(std::to_string(position++), id);
    std::ostringstream text;
    json.serializeToFile(text);
    return text.str();
}

bool replace(const fs::path& file, const std::string& text) {
    if (file.empty()) return false;
    std::error_code ignored; // the replacement fails without the folder
    fs::create_directories(file.parent_path(), ignored);
    Corvex::FileReplacement replacement(file);
    return replacement.isOpen() && replacement.commit(text);
}

} // namespace

Locks loadswlocks(int32_t productId) {
    FUNCLOG;
    LOG_INFO("Loading software locks for device settings.");
    Locks locked;
    try {
        const std::optional<std::string> text = Corvex::readStoredFile(fileOf(productId));
        if (!text) return locked;
        if (const JsonDeSerializer json(*text); json.isSound()) readMembers(json, locked);
    } catch (const std::exception&) {
        LOG_ERROR("Failed to deserialize device settings lock data");
    }
    return locked;
}

void saveswlocks(const Locks& locked, int32_t productId) {
    FUNCLOG;
    LOG_INFO("Persisting software locks for device settings.");
    try {
        if (replace(fileOf(productId), textOf(locked))) return;
    } catch (const std::exception& exception) {
        LOG_DEBUG("%s", exception.what());
    }
    LOG_ERROR("Failed to save locks to file.");
}

} // namespace DeviceSettings
