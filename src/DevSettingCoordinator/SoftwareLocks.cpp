#include "DevSettingCoordinator/SoftwareLocks.h"

#include "Base/Guarded.h"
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

constexpr wchar_t kLocks[] = L"/device";
constexpr wchar_t kValues[] = L"/lockedValues";

/// Returns one of the product's two files, or an empty path when the user has no configuration folder.
fs::path fileOf(int32_t productId, const wchar_t* kind) {
    const std::wstring folder = Corvex::PathUtils::getDeviceConfigPath();
    if (folder.empty()) return {};
    return utf8(folder + kind + Converter::ConvertToHexFormattedWStr(productId) + L".config");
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

/// Returns false when the member is no value of this setting.
bool readValue(const JsonDeSerializer& json, const char* name, DevSettingData& data) {
    std::string text;
    const char* const* symbol = nullptr;
    switch (DeviceSettingsDefs_GetType(data.id)) {
    case DST_BOOL:
        return json.tryGetValue(name, data.value.boolValue);
    case DST_INT:
        return json.tryGetValue(name, data.value.intValue);
    case DST_TEXT:
        if (!json.tryGetValue(name, text) || text.size() >= sizeof data.value.text) return false;
        text.copy(data.value.text, text.size());
        return true;
    case DST_SYMBOL:
        if (!json.tryGetValue(name, text)) return false;
        DeviceSettingsDefs_GetSymbols(data.id, &symbol);
        while (*symbol && text != *symbol)
            ++symbol;
        return (data.value.symbol = *symbol) != nullptr;
    default:
        return false;
    }
}

void addValue(JsonSerializer& json, const DevSettingData& data) {
    const std::string name = DeviceSettingsDefs_GetName(data.id);
    const int type = DeviceSettingsDefs_GetType(data.id);
    if (type == DST_BOOL) json.setValue(name, data.value.boolValue);
    if (type == DST_INT) json.setValue(name, data.value.intValue);
    if (type == DST_TEXT) json.setValue(name, data.value.text);
    if (type == DST_SYMBOL && data.value.symbol) json.setValue(name, data.value.symbol);
}

std::string textOf(const JsonSerializer& json) {
    std::ostringstream text;
    json.serializeToFile(text);
    return text.str();
}

std::string textOf(const Locks& locked) {
    if (locked.empty()) return "null\n";
    JsonSerializer json;
    int position = 0;
    for (const int id : locked)
        json.setValue(std::to_string(position++), id);
    return textOf(json);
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
        const std::optional<std::string> text = Corvex::readStoredFile(fileOf(productId, kLocks));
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
        if (replace(fileOf(productId, kLocks), textOf(locked))) return;
    } catch (const std::exception& exception) {
        LOG_DEBUG("%s", exception.what());
    }
    LOG_ERROR("Failed to save locks to file.");
}

LockedValues loadLockedValues(int32_t productId) {
    LockedValues values;
    guarded("Failed to read the values of locked settings: ", [&] {
        const JsonDeSerializer json(Corvex::readStoredFile(fileOf(productId, kValues)).value_or("{}"));
        for (const std::string& name : json.getMemberNames()) {
            DevSettingData data;
            data.id = DeviceSettingDefs_GetId(name.c_str());
            if (readValue(json, name.c_str(), data)) values[data.id] = data;
        }
    });
    return values;
}

void saveLockedValues(const LockedValues& values, int32_t productId) {
    const bool isSaved = guarded("The values of locked settings: ", false, [&] {
        JsonSerializer json;
        for (const auto& [id, data] : values)
            addValue(json, data);
        return replace(fileOf(productId, kValues), textOf(json));
    });
    if (!isSaved) LOG_ERROR("Failed to save the values of locked settings");
}

} // namespace DeviceSettings
