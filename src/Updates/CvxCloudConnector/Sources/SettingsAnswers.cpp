#include "Updates/CvxCloudConnector/Sources/SettingsAnswers.h"

#include "Api/Configuration/UserPreferenceTable.h"
#include "Base/Trace.h"

#include <json/reader.h>

#include <optional>
#include <string>
#include <vector>

namespace Cloud {
namespace {

/// Returns the symbol's text from the setting's definition, which outlives the answer, or null when the
/// setting has no such symbol.
const char* findSymbol(NDevSettingId id, const std::string& text) {
    const char* const* symbol = nullptr;
    DeviceSettingsDefs_GetSymbols(id, &symbol);
    while (symbol && *symbol && text != *symbol)
        ++symbol;
    return symbol ? *symbol : nullptr;
}

bool readValue(const Json::Value& value, DevSettingData& setting) {
    const int type = DeviceSettingsDefs_GetType(setting.id);
    if (type == DST_BOOL && value.isBool())
        setting.value.boolValue = value.asBool();
    else if (type == DST_INT && value.isInt())
        setting.value.intValue = value.asInt();
    else if (type == DST_TEXT && value.isString() && value.asString().size() < sizeof setting.value.text)
        value.asString().copy(setting.value.text, sizeof setting.value.text);
    else if (type == DST_SYMBOL && value.isString())
        return (setting.value.symbol = findSymbol(setting.id, value.asString())) != nullptr;
    else
        return false;
    return true;
}

std::optional<DevSettingDataLockable> readDeviceSetting(const Json::Value& entry) {
    DevSettingDataLockable setting;
    setting.id = DeviceSettingDefs_GetId(textOf(entry, "name").c_str());
    setting.lockState = flagOf(entry, "locked") ? LOCK_STATE_LOCKED : LOCK_STATE_UNLOCKED;
    const Json::Value& value = memberOf(entry, "value");
    // Only a setting that is locked gets written, so one that is unlocked needs no value.
    const bool onlyUnlocks = value.isNull() && setting.lockState == LOCK_STATE_UNLOCKED;
    if (setting.id == SETTING_NONE || !(onlyUnlocks || readValue(value, setting))) return {};
    return setting;
}

template <typename T>
std::any valueFor(UserPreferenceRow::Member<T>, const Json::Value& value) {
    return value.is<T>() ? std::any(value.as<T>()) : std::any();
}

std::optional<AnyUserPref> readPreference(const Json::Value& entry) {
    for (const UserPreferenceRow& row : kUserPreferences) {
        const std::any value =
            std::visit([&](auto member) { return valueFor(member, memberOf(entry, row.key)); }, row.member);
        if (value.has_value())
            return AnyUserPref{row.id, value, flagOf(entry, "locked") ? USER_PREF_LOCK : USER_PREF_UNLOCK};
    }
    return {};
}

std::optional<PluginConfig> readPluginSetting(const Json::Value& entry) {
    if (!memberOf(entry, "pluginId").isInt() || !memberOf(entry, "enabled").isBool()) return {};
    return PluginConfig{entry["pluginId"].asInt(), flagOf(entry, "enabled"), flagOf(entry, "locked")};
}

template <typename Item>
std::vector<Item> readList(const Json::Value& list, std::optional<Item> (*read)(const Json::Value&),
                           const char* what, std::vector<std::string>* leftOut = nullptr) {
    std::vector<Item> items;
    for (Json::ArrayIndex index = 0; list.isArray() && index < list.size(); ++index) {
        if (const std::optional<Item> item = read(list[index])) {
            items.push_back(*item);
            continue;
        }
        LOG_ERROR("Dropped %s %u of an update: it is unknown, or its value does not suit it", what,
                  index + 1);
        if (leftOut) leftOut->push_back(textOf(list[index], "name"));
    }
    return items;
}

} // namespace

std::vector<DevSettingDataLockable> readDeviceSettings(const Json::Value& list,
                                                       std::vector<std::string>& leftOut) {
    return readList(list, readDeviceSetting, "device setting", &leftOut);
}

std::vector<AnyUserPref> readPreferences(const Json::Value& list) {
    return readList(list, readPreference, "preference");
}

std::vector<PluginConfig> readPluginSettings(const Json::Value& list) {
    return readList(list, readPluginSetting, "plug-in setting");
}

const Json::Value& memberOf(const Json::Value& object, const char* key) {
    return object.isObject() ? object[key] : Json::Value::nullSingleton();
}

std::string textOf(const Json::Value& object, const char* key) {
    const Json::Value& value = memberOf(object, key);
    return value.isString() ? value.asString() : "";
}

bool flagOf(const Json::Value& object, const char* key) {
    return memberOf(object, key) == true;
}

Json::Value parseObject(const std::string& text) try {
    Json::Value root;
    return Json::Reader().parse(text, root) && root.isObject() ? root : Json::Value();
} catch (const Json::Exception&) { // It is nested too deeply.
    return {};
}

} // namespace Cloud
