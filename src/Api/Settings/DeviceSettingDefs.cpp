#include "Api/Settings/DeviceSettingDefs.h"

#include "Api/Settings/SettingSymbols.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <iterator>
#include <type_traits>

namespace {

struct Definition {
    const char* name = nullptr;
    const char* group = nullptr;
    int place = SETTING_NONE;
    DevSettingDataType type = DST_UNKNOWN;
    const char* symbols[8] = {}; ///< ends with a null
};

template <typename Value>
constexpr DevSettingDataType kType = std::is_enum_v<Value> ? DST_SYMBOL : DST_INT;
template <>
constexpr DevSettingDataType kType<bool> = DST_BOOL;
template <>
constexpr DevSettingDataType kType<SensorControl> = DST_BOOL;
template <>
constexpr DevSettingDataType kType<AALReportingThreshold> = DST_TEXT;

template <typename Value>
constexpr Definition define(const char* name, const char* group, int place) {
    Definition made{name, group, place, kType<Value>};
    if constexpr (kType<Value> == DST_SYMBOL)
        std::ranges::transform(DeviceSettings::kSymbols<Value>.entries, made.symbols,
                               [](const auto& entry) { return entry.text; });
    return made;
}

/// The settings that list other texts than the rest of their type.
constexpr struct {
    NDevSettingId id;
    const char* symbols[8];
} kOwnSymbols[] = {
    {SETTING_RING_TONE_PSTN, {"sound1", "sound2", "sound3"}},
    {SETTING_TWA_PERIOD, {"off", "2", "4", "6", "8"}},
    {SETTING_MUTE_EARCON, {"doubleTone", "singleTone"}},
    {SETTING_DAISY_CHAIN_AUDIO, {"unknown", "party", "stereo"}},
};

/// The index is the setting's id.
constexpr auto kDefinitions = [] {
    std::array<Definition, SETTING_NONE> all;
    int place = 0;
#define SETTING(id, ID, name, group, Type, ...) all[id] = define<Type>(name, #group, place++);
#include "Api/Settings/DeviceSettingList.inc"
    for (const auto& own : kOwnSymbols)
        std::ranges::copy(own.symbols, all[own.id].symbols);
    return all;
}();
static_assert(std::ranges::all_of(kDefinitions, &Definition::name), "the ids of the settings have a gap");

// clang-format off
/// The rows are in ascending order of the parents. For a setting with two parents,
/// `DeviceSettingsDefs_GetParent` returns the later one.
const struct {
    NDevSettingId parent;
    std::vector<NDevSettingId> children;
} kFamilies[] = {
    {SETTING_AUTO_CONNECT_TO_MOBILE,       {SETTING_STOP_AUTO_CONNECT_ON_DOCK}},
    {SETTING_TWA,                          {SETTING_TWA_PERIOD}},
    {SETTING_WEARING_STATE_SENSOR_ENABLED, {SETTING_ACTIVE_CALL_AUDIO_ON_DOFF, SETTING_AUTO_ANSWER_ON_DON, SETTING_AUTO_MUTE_CALL, SETTING_AUTO_PAUSE_MEDIA, SETTING_AUTO_LOCK_CALL_BUTTON, SETTING_AUTO_TRANSFER_CALL}},
    {SETTING_MUTE_ALERT,                   {SETTING_MUTE_REMINDER_FREQUENCY}},
    {SETTING_MUTE_ALERT2,                  {SETTING_MUTE_REMINDER_FREQUENCY2}},
    {SETTING_MUTE_ALERT_MODE,              {SETTING_MUTE_ALERT, SETTING_MUTE_REMINDER_FREQUENCY}},
    {SETTING_MUTE_ALERT_MODE2,             {SETTING_MUTE_ALERT2, SETTING_MUTE_REMINDER_FREQUENCY2}},
    {SETTING_MUTE_TONE_ENABLED,            {SETTING_MUTE_TONE_BEHAVIOR}},
};
// clang-format on

const Definition* find(NDevSettingId id) {
    return id >= 0 && id < SETTING_NONE ? &kDefinitions[id] : nullptr;
}

} // namespace

int DeviceSettingsDefs_GetType(NDevSettingId id) {
    const Definition* definition = find(id);
    return definition ? definition->type : DST_UNKNOWN;
}

const char* DeviceSettingsDefs_GetName(NDevSettingId id) {
    const Definition* definition = find(id);
    return definition ? definition->name : nullptr;
}

const char* DeviceSettingsDefs_GetGroup(NDevSettingId id) {
    const Definition* definition = find(id);
    return definition ? definition->group : nullptr;
}

int DeviceSettingsDefs_GetPlace(NDevSettingId id) {
    const Definition* definition = find(id);
    return definition ? definition->place : SETTING_NONE;
}

void DeviceSettingsDefs_GetSymbols(NDevSettingId id, const char* const** out) {
    const Definition* definition = find(id);
    *out = definition ? definition->symbols : nullptr;
}

NDevSettingId DeviceSettingDefs_GetId(const char* name) {
    const auto found = std::find_if(std::begin(kDefinitions), std::end(kDefinitions),
                                    [&](const Definition& each) { return !std::strcmp(each.name, name); });
    return static_cast<NDevSettingId>(found - std::begin(kDefinitions));
}

std::vector<NDevSettingId> DeviceSettingsDefs_GetChildren(NDevSettingId id) {
    for (const auto& family : kFamilies)
        if (family.parent == id) return family.children;
    return {};
}

NDevSettingId DeviceSettingsDefs_GetParent(NDevSettingId id) {
    NDevSettingId parent = SETTING_NONE;
    for (const auto& family : kFamilies)
        if (std::count(family.children.begin(), family.children.end(), id)) parent = family.parent;
    return parent;
}
