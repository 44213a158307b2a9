#include "ClientRestAPI/SettingValues.h"

#include "DevSettingCoordinator/SettingSymbols.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <limits>
#include <map>
#include <string>

namespace LocalApi {
namespace {

constexpr const char* kNoSuchSetting = "This device has no such setting.";
constexpr const char* kNoSuchValue = "The setting cannot have this value.";
constexpr const char* kTypeNames[] = {"bool", "int", "text", "symbol"};

// The module's mute reminder is one setting, which the user sees as these two.
constexpr const char* kReminderMode = "vMutePromptInternalParent";
constexpr const char* kReminderSeconds = "vMutePromptInternalValue";
constexpr int kUsualReminderSeconds = 900;

/// Returns both halves of the reminder as the module will hold them. The module keeps only whole minutes, and
/// 0 means off.
std::map<std::string, std::string> reminderEvery(int seconds) {
    const int minutes = seconds > 0 ? std::max(seconds / 60, 1) : 0;
    return {{kReminderMode, minutes > 0 ? "timed" : "off"}, {kReminderSeconds, std::to_string(minutes * 60)}};
}

/// Returns the values that the user can choose.
std::vector<const char*> symbolsOf(NDevSettingId id) {
    const char* const* symbol = nullptr;
    DeviceSettingsDefs_GetSymbols(id, &symbol);
    std::vector<const char*> symbols;
    while (symbol && *symbol)
        symbols.push_back(*symbol++);
    const bool isBandwidth = id == SETTING_AUDIO_BANDWIDTH_PSTN || id == SETTING_AUDIO_BANDWIDTH_VOIP ||
                             id == SETTING_AUDIO_BANDWIDTH_MOBILE;
    if (isBandwidth)
        std::erase_if(symbols, [](const char* text) {
            return !DeviceSettings::valueOfSymbol<AudioBandwidth>(text); // stereo
        });
    return symbols;
}

/// Returns the entry of `symbols` that the field "value" names.
const char* requestedSymbol(const std::vector<const char*>& symbols, const Fields& fields) {
    const auto found = std::ranges::find(symbols, fields.text("value"));
    if (found == symbols.end()) throw Refusal(kNoSuchValue);
    return *found;
}

/// Devices store the periods of their reports in 32 bits and all other numbers in 16.
int32_t largestValueOf(NDevSettingId id) {
    const bool isPeriod = id == SETTING_AAL_TWA_REPORTING_TIME_PERIOD ||
                          id == SETTING_CONVERSATION_DYNAMICS_REPORTING_TIME_PERIOD ||
                          id == SETTING_LINK_QUALITY_REPORTING_TIME_PERIOD;
    return isPeriod ? std::numeric_limits<int32_t>::max() : std::numeric_limits<uint16_t>::max();
}

bool isLocked(const DevSettingDataLockable& setting) {
    return setting.lockState == LOCK_STATE_LOCKED || setting.isConstant;
}

Json::Value valueOf(const DevSettingData& setting) {
    switch (DeviceSettingsDefs_GetType(setting.id)) {
    case DST_BOOL:
        return setting.value.boolValue;
    case DST_INT:
        return setting.value.intValue;
    case DST_TEXT:
        return setting.value.text;
    default:
        return setting.value.symbol ? Json::Value(setting.value.symbol) : Json::Value();
    }
}

Json::Value describeSetting(const DevSettingDataLockable& setting, const std::vector<uint16_t>& languages) {
    const int type = DeviceSettingsDefs_GetType(setting.id);
    Json::Value described = object({{"name", DeviceSettingsDefs_GetName(setting.id)},
                                    {"type", kTypeNames[type]},
                                    {"value", valueOf(setting)},
                                    {"locked", isLocked(setting)}});
    if (type == DST_SYMBOL) described["symbols"] = arrayOf(symbolsOf(setting.id), std::identity());
    if (setting.id == SETTING_LANGUAGE) described["symbols"] = arrayOf(languages, std::identity());
    if (const NDevSettingId parent = DeviceSettingsDefs_GetParent(setting.id); parent != SETTING_NONE)
        described["parent"] = DeviceSettingsDefs_GetName(parent);
    if (const auto children = DeviceSettingsDefs_GetChildren(setting.id); !children.empty())
        described["children"] = arrayOf(children, DeviceSettingsDefs_GetName);
    return described;
}

/// The type of a module setting, and its symbols when it has some.
std::pair<DevSettingDataType, std::vector<const char*>> kindOfModuleSetting(const std::string& name) {
    if (name == kReminderMode) return {DST_SYMBOL, {"off", "timed"}};
    if (name == "audioBandwidthMobile") return {DST_SYMBOL, {"narrowband", "wideband"}};
    return {name == kReminderSeconds || name == "language" ? DST_INT : DST_BOOL, {}};
}

Json::Value describeModuleSetting(const std::pair<const std::string, std::string>& setting) {
    const auto& [name, text] = setting;
    const auto [type, symbols] = kindOfModuleSetting(name);
    // Only a firmware update brings the voice prompts of another language.
    Json::Value described =
        object({{"name", name}, {"type", kTypeNames[type]}, {"value", text}, {"locked", name == "language"}});
    if (type == DST_BOOL) described["value"] = text == "true";
    if (type == DST_INT) described["value"] = std::atoi(text.c_str());
    if (type == DST_SYMBOL) described["symbols"] = arrayOf(symbols, std::identity());
    return described;
}

} // namespace

Json::Value KnownSettings::describe() const {
    const auto describeOne = [this](const auto& setting) { return describeSetting(setting, languages); };
    return object({{"state", wereRead ? "ready" : "reading"}, {"settings", arrayOf(values, describeOne)}});
}

DevSettingData KnownSettings::requestedChange(const Fields& fields) const {
    DevSettingData change;
    change.id = DeviceSettingDefs_GetId(fields.text("name").c_str());
    const auto known = std::ranges::find(values, change.id, &DevSettingData::id);
    if (known == values.end()) throw Refusal(kNoSuchSetting);
    if (isLocked(*known)) throw Refusal("This setting is locked.");

    switch (DeviceSettingsDefs_GetType(change.id)) {
    case DST_BOOL:
        change.value.boolValue = fields.boolean("value");
        break;
    case DST_INT:
        change.value.intValue = fields.number("value", 0, largestValueOf(change.id));
        break;
    case DST_SYMBOL:
        change.value.symbol = requestedSymbol(symbolsOf(change.id), fields);
        break;
    default:
        if (fields.text("value").size() >= sizeof change.value.text) throw Refusal(kNoSuchValue);
        std::strcpy(change.value.text, fields.text("value").c_str());
    }
    return change;
}

DevSettingData KnownSettings::assume(const DevSettingData& change) {
    DevSettingData former = change;
    for (DevSettingDataLockable& setting : values)
        if (setting.id == change.id) std::swap(setting.value, former.value);
    return former;
}

void KnownSettings::store(const DevSettingDataLockable& setting) {
    const auto place = std::ranges::lower_bound(values, setting.id, {}, &DevSettingData::id);
    if (place != values.end() && place->id == setting.id)
        *place = setting;
    else
        values.insert(place, setting);
}

void KnownSettings::remove(NDevSettingId id) {
    std::erase_if(values, [id](const DevSettingData& setting) { return setting.id == id; });
}

Json::Value KnownModuleSettings::describe() const {
    constexpr const char* kStateNames[] = {"unread", "reading", "ready", "failed"};
    return object({{"state", kStateNames[static_cast<int>(state)]},
                   {"settings", arrayOf(values, describeModuleSetting)}});
}

std::map<std::string, std::string> KnownModuleSettings::requestedChange(const Fields& fields) const {
    const std::string& name = fields.text("name");
    if (state != State::Ready || !values.contains(name)) throw Refusal(kNoSuchSetting);
    if (name == "language") throw Refusal("This setting is locked.");

    std::map<std::string, std::string> change;
    const auto [type, symbols] = kindOfModuleSetting(name);
    if (type == DST_BOOL) change[name] = fields.boolean("value") ? "true" : "false";
    if (type == DST_INT)
        change[name] = std::to_string(fields.number("value", 0, std::numeric_limits<uint16_t>::max()));
    if (type == DST_SYMBOL) change[name] = requestedSymbol(symbols, fields);
    if (name == kReminderSeconds) return reminderEvery(std::stoi(change[name]));
    if (name != kReminderMode) return change;

    if (change[name] == "off") return reminderEvery(0);
    const int seconds =
        values.contains(kReminderSeconds) ? std::atoi(values.at(kReminderSeconds).c_str()) : 0;
    return reminderEvery(seconds > 0 ? seconds : kUsualReminderSeconds);
}

} // namespace LocalApi
