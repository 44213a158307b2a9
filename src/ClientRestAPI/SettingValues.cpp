#include "ClientRestAPI/SettingValues.h"

#include "Api/Devices/ProductIds.h"
#include "DevSettingCoordinator/SettingTable.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <limits>
#include <map>
#include <span>
#include <string>
#include <string_view>

namespace LocalApi {
namespace {

constexpr const char* kNoSuchSetting = "This device has no such setting.";
constexpr const char* kNoSuchValue = "The setting cannot have this value.";
constexpr const char* kTypeNames[] = {"bool", "int", "text", "symbol"};

// The module's mute reminder is one setting, which the user sees as these two.
constexpr const char* kReminderMode = "vMutePromptInternalParent";
constexpr const char* kReminderSeconds = "vMutePromptInternalValue";
constexpr int kUsualReminderSeconds = 900;
constexpr int kLargestModuleNumber = std::numeric_limits<uint16_t>::max();

/// Returns both halves of the reminder as the module will hold them. The module keeps only whole minutes, and
/// 0 means off.
std::map<std::string, std::string> reminderEvery(int seconds) {
    const int minutes = seconds > 0 ? std::max(seconds / 60, 1) : 0;
    return {{kReminderMode, minutes > 0 ? "timed" : "off"}, {kReminderSeconds, std::to_string(minutes * 60)}};
}

constexpr ProductRange kAllProducts[] = {{0, 0xFFFF}};

// clang-format off
/// Values that a device may report, but that have no effect when they are written.
constexpr struct {
    NDevSettingId id;
    std::string_view symbol;
    std::span<const ProductRange> products = kAllProducts;
} kWithoutEffect[] = {
    {SETTING_AUDIO_BANDWIDTH_PSTN,       "stereo"},
    {SETTING_AUDIO_BANDWIDTH_PSTN,       "widebandStereo"},
    {SETTING_AUDIO_BANDWIDTH_VOIP,       "stereo"},
    {SETTING_AUDIO_BANDWIDTH_VOIP,       "widebandStereo"},
    {SETTING_AUDIO_BANDWIDTH_MOBILE,     "stereo"},
    {SETTING_AUDIO_BANDWIDTH_MOBILE,     "widebandStereo"},
    {SETTING_TWA_PERIOD,                 "off"},
    {SETTING_DEFAULT_LINE_TYPE,          "mobile",                 ProductSet::kGorvath},
    {SETTING_VOLUME_CONTROL_ORIENTATION, "unknown"},
    {SETTING_DAISY_CHAIN_AUDIO,          "unknown"},
    {SETTING_RING_TONE_VOLUME_VOIP,      "standard",               ProductSet::kWithoutStandardVolume},
    {SETTING_RING_TONE_VOLUME_MOBILE,    "standard",               ProductSet::kWithoutStandardVolume},
    {SETTING_MUTE_TONE_VOLUME,           "standard",               ProductSet::kWithoutStandardVolume},
    {SETTING_MUTE_ALERT,                 "voiceVisible",           ProductSet::kWithoutVoiceMuteAlert},
    {SETTING_MUTE_ALERT,                 "voiceAudible",           ProductSet::kWithoutVoiceMuteAlert},
    {SETTING_MUTE_ALERT,                 "voiceVisibleAndAudible", ProductSet::kWithoutVoiceMuteAlert},
    {SETTING_MUTE_ALERT_MODE,            "voiceActivated",         ProductSet::kWithoutVoiceMuteAlert},
};
// clang-format on

/// Returns the values that the user can choose.
std::vector<const char*> symbolsOf(const DevSettingData& setting, int productId) {
    const char* const* symbol = nullptr;
    DeviceSettingsDefs_GetSymbols(setting.id, &symbol);
    std::vector<const char*> symbols;
    while (symbol && *symbol)
        symbols.push_back(*symbol++);
    std::erase_if(symbols, [&](std::string_view text) {
        return std::ranges::any_of(kWithoutEffect, [&](const auto& row) {
            return row.id == setting.id && row.symbol == text && isIn(row.products, productId);
        });
    });
    if (setting.id == SETTING_VOLUME_CONTROL_ORIENTATION) {
        // A headset has its controls on one side or on both, and its present value tells which.
        const auto isForBoth = [](std::string_view text) { return text.starts_with("leftRight"); };
        const bool hasBoth = setting.value.symbol && isForBoth(setting.value.symbol);
        std::erase_if(symbols, [&](std::string_view text) { return isForBoth(text) != hasBoth; });
    }
    return symbols;
}

/// SETTING_MUTE_ALERT has three values for a reminder when the user speaks. SETTING_MUTE_ALERT_MODE, which is
/// the same setting of the device, has one.
bool isVoiceAlert(std::string_view symbol) {
    return symbol.starts_with("voice");
}

/// Returns the entry of `symbols` that the field "value" names.
const char* requestedSymbol(const std::vector<const char*>& symbols, const Fields& fields) {
    const auto found = std::ranges::find(symbols, fields.text("value"));
    if (found == symbols.end()) throw Refusal(kNoSuchValue);
    return *found;
}

bool isLocked(const DevSettingDataLockable& setting) {
    return setting.lockState == LOCK_STATE_LOCKED || setting.isConstant;
}

int32_t largestOf(const DevSettingData& setting) {
    return std::min(LargestSettingNumber(setting.id), setting.largest);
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

Json::Value describeSetting(const DevSettingDataLockable& setting, const std::vector<uint16_t>& languages,
                            int productId) {
    const int type = DeviceSettingsDefs_GetType(setting.id);
    Json::Value described = object({{"name", DeviceSettingsDefs_GetName(setting.id)},
                                    {"group", DeviceSettingsDefs_GetGroup(setting.id)},
                                    {"type", kTypeNames[type]},
                                    {"value", valueOf(setting)},
                                    {"locked", isLocked(setting)}});
    if (type == DST_SYMBOL) described["symbols"] = arrayOf(symbolsOf(setting, productId), std::identity());
    if (type == DST_INT) described["max"] = largestOf(setting);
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
    if (type == DST_INT) {
        described["value"] = std::atoi(text.c_str());
        described["max"] = kLargestModuleNumber;
    }
    if (type == DST_SYMBOL) described["symbols"] = arrayOf(symbols, std::identity());
    return described;
}

} // namespace

Json::Value KnownSettings::describe(int productId) const {
    const auto describeOne = [&](const auto& setting) {
        return describeSetting(setting, languages, productId);
    };
    std::vector<DevSettingDataLockable> shown = values;
    std::ranges::sort(shown, {},
                      [](const DevSettingData& data) { return DeviceSettingsDefs_GetPlace(data.id); });
    return object({{"state", wereRead ? "ready" : "reading"},
                   {"settings", arrayOf(shown, describeOne)},
                   {"canRestoreDefaults", canRestoreDefaults}});
}

const DevSettingData& KnownSettings::changeable(NDevSettingId id) const {
    const auto known = std::ranges::find(values, id, &DevSettingData::id);
    if (known == values.end()) throw Refusal(kNoSuchSetting);
    if (isLocked(*known)) throw Refusal("This setting is locked.");
    return *known;
}

DevSettingData KnownSettings::requestedChange(const Fields& fields, int productId) const {
    DevSettingData change = changeable(DeviceSettingDefs_GetId(fields.text("name").c_str()));

    switch (DeviceSettingsDefs_GetType(change.id)) {
    case DST_BOOL:
        change.value.boolValue = fields.boolean("value");
        break;
    case DST_INT:
        change.value.intValue = fields.number("value", 0, largestOf(change));
        break;
    case DST_SYMBOL:
        change.value.symbol = requestedSymbol(symbolsOf(change, productId), fields);
        if (change.id == SETTING_MUTE_ALERT_MODE) return requestedAlert(change.value.symbol);
        break;
    default:
        if (fields.text("value").size() >= sizeof change.value.text) throw Refusal(kNoSuchValue);
        std::strcpy(change.value.text, fields.text("value").c_str());
    }
    return change;
}

/// Returns the mute alert that gives the device this mode.
DevSettingData KnownSettings::requestedAlert(const char* mode) const {
    DevSettingData alert = changeable(SETTING_MUTE_ALERT);
    if (!isVoiceAlert(mode))
        alert.value.symbol = mode;
    else if (!isVoiceAlert(alert.value.symbol))
        alert.value.symbol = "voiceAudible";
    return alert;
}

DevSettingData KnownSettings::assume(const DevSettingData& change) {
    DevSettingData former = change;
    for (DevSettingDataLockable& setting : values) {
        if (setting.id == change.id) std::swap(setting.value, former.value);
        if (setting.id == SETTING_MUTE_ALERT_MODE && change.id == SETTING_MUTE_ALERT)
            setting.value.symbol = isVoiceAlert(change.value.symbol) ? "voiceActivated" : change.value.symbol;
    }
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
    constexpr const char* kStateNames[] = {"unread", "reading", "ready", "failed", "noKeyMap"};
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
    if (type == DST_INT) change[name] = std::to_string(fields.number("value", 0, kLargestModuleNumber));
    if (type == DST_SYMBOL) change[name] = requestedSymbol(symbols, fields);
    if (name == kReminderSeconds) return reminderEvery(std::stoi(change[name]));
    if (name != kReminderMode) return change;

    if (change[name] == "off") return reminderEvery(0);
    const int seconds =
        values.contains(kReminderSeconds) ? std::atoi(values.at(kReminderSeconds).c_str()) : 0;
    return reminderEvery(seconds > 0 ? seconds : kUsualReminderSeconds);
}

} // namespace LocalApi
