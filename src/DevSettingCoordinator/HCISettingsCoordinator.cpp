#include "DevSettingCoordinator/HCISettingsCoordinator.h"

#include "Api/Devices/IDisposable.h"
#include "Api/Devices/ProductIds.h"
#include "Api/Firmware/IHCISettings.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace {

using Text = const std::string&;

constexpr unsigned kMostSettings = 30;
constexpr int kSecondsPerMinute = 60;

// The user sees the mute reminder as a mode and an interval in seconds. The module has only minutes.
constexpr char kReminderMode[] = "vMutePromptInternalParent";
constexpr char kReminderSeconds[] = "vMutePromptInternalValue";
constexpr char kReminderKey[] = "muteReminderTimeout";
constexpr char kReminderKeyOfJ4XX[] = "SetMuteOnFrequency";

int fromHex(Text text) {
    return ConvertTo<int>::From(text, base::hex);
}

int fromDecimal(Text text) {
    return ConvertTo<int>::From(text, base::dec);
}

/// The J4XX series writes decimal digits as hexadecimal ones: 0x10 is ten.
int fromPackedDecimal(Text text) {
    return fromDecimal(ConvertTo<std::string>::From(fromHex(text), base::hex));
}

std::string minutesOf(Text seconds) {
    return std::to_string(fromDecimal(seconds) / kSecondsPerMinute);
}

struct Conversion {
    std::string (*forUI)(Text moduleValue);
    std::string (*fromUI)(Text uiValue);
};

// clang-format off
constexpr Conversion kSwitch{
    [](Text value) -> std::string { return value == "enabled" ? "true" : "false"; },
    [](Text value) -> std::string { return value == "true" ? "enabled" : "disabled"; }};
constexpr Conversion kBandwidth{
    [](Text value) -> std::string { return value == "enabled" ? "wideband" : "narrowband"; },
    [](Text value) -> std::string { return value == "wideband" ? "enabled" : "disabled"; }};
/// The module reports its numbers as hexadecimal, but takes a text without "0x" as decimal.
constexpr Conversion kNumber{
    [](Text value) { return std::to_string(fromHex(value)); },
    [](Text value) { return value; }};
constexpr Conversion kMinutes{
    [](Text value) -> std::string { return fromHex(value) ? "timed" : "off"; },
    minutesOf};
constexpr Conversion kPackedMinutes{
    kMinutes.forUI,
    [](Text value) { return value == "off" ? "0" : "0x" + minutesOf(value); }};

constexpr struct Row {
    std::string_view moduleName;
    std::string_view uiName;
    Conversion conversion;
    int (*reminderMinutes)(Text moduleValue) = nullptr;
} HCItoUISettingName[] = {
    {"enableA2DP",                       "A2DP",                      kSwitch},
    {"enableAnswerIgnoreVR",             "spokenAnswerIgnore",        kSwitch},
    {"enableDonDoff",                    "wearingStateSensorEnabled", kSwitch},
    {"enableIncomingCallerAnnouncement", "callerID",                  kSwitch},
    {"enableMuteVoicePrompt",            "muteOffVP",                 kSwitch},
    {"enableUnMuteVoicePrompt",          "muteOffVPHCI",              kSwitch},
    {"enablemSBCWidebandMobile",         "audioBandwidthMobile",      kBandwidth},
    {"language",                         "language",                  kNumber},
    {kReminderKey,                       kReminderMode,               kMinutes,       fromHex},
    {kReminderKeyOfJ4XX,                 kReminderMode,               kPackedMinutes, fromPackedDecimal},
};
// clang-format on

const Row* findRow(std::string_view Row::*column, std::string_view name) {
    const Row* const row = std::ranges::find(HCItoUISettingName, name, column);
    return row == std::end(HCItoUISettingName) ? nullptr : row;
}

template <size_t size>
std::string textIn(const char (&field)[size]) {
    return {field, strnlen(field, size)};
}

void addForUI(const HCISetting& entry, HCISettingsCoordinator::Settings& settings) {
    const Row* const row = findRow(&Row::moduleName, textIn(entry.name));
    if (!row) return;
    const std::string value = textIn(entry.value);
    settings[std::string(row->uiName)] = row->conversion.forUI(value);
    if (row->reminderMinutes)
        settings[kReminderSeconds] = std::to_string(int64_t{row->reminderMinutes(value)} * kSecondsPerMinute);
}

} // namespace

HCISettingsCoordinator::HCISettingsCoordinator(int productId, IDeviceManager* deviceManager,
                                               HandlerMaker makeHandler)
    : m_productId(productId), m_deviceManager(deviceManager), m_makeHandler(std::move(makeHandler)) {}

HCISettingsCoordinator::HCISettingsCoordinator(const std::string& productId, IDeviceManager* deviceManager,
                                               HandlerMaker makeHandler)
    : HCISettingsCoordinator(fromHex(productId), deviceManager, std::move(makeHandler)) {}

DMResult HCISettingsCoordinator::getSettings(const std::vector<std::string>&, Settings& settings) {
    FUNCLOG;
    std::vector<HCISetting> entries(kMostSettings);
    unsigned count = kMostSettings;
    const DMResult result =
        withModule([&](IHCISettings& module) { return module.getHCISettings(entries.data(), count); });
    if (result != DM_RESULT_SUCCESS) return result;
    entries.resize(std::min(count, kMostSettings));
    for (const HCISetting& entry : entries)
        addForUI(entry, settings);
    return DM_RESULT_SUCCESS;
}

DMResult HCISettingsCoordinator::setSettings(const Settings& settings) {
    FUNCLOG;
    if (settings.size() > kMostSettings) return DM_RESULT_FAIL;
    std::vector<HCISetting> entries(kMostSettings);
    unsigned count = 0;
    for (const auto& [uiName, uiValue] : settings) {
        HCISetting& entry = entries[count++];
        if (uiName.size() >= sizeof entry.name || uiValue.size() >= sizeof entry.value) return DM_RESULT_FAIL;
        const std::string name = deviceSettingFromUIsetting(uiName);
        name.copy(entry.name, sizeof entry.name - 1);
        ConvertValuesFromUI(name, uiValue).copy(entry.value, sizeof entry.value - 1);
    }
    return withModule([&](IHCISettings& module) { return module.setHCISettings(entries.data(), count); });
}

std::string HCISettingsCoordinator::deviceSettingFromUIsetting(const std::string& uiName) const {
    if (uiName == kReminderMode || uiName == kReminderSeconds)
        return isIn(ProductSet::kJ4XX, m_productId) ? kReminderKeyOfJ4XX : kReminderKey;
    const Row* const row = findRow(&Row::uiName, uiName);
    return row ? std::string(row->moduleName) : std::string();
}

std::string HCISettingsCoordinator::ConvertValuesForUI(const std::string& uiName,
                                                       const std::string& moduleValue) {
    const Row* const row = findRow(&Row::uiName, uiName);
    return row ? row->conversion.forUI(moduleValue) : moduleValue;
}

std::string HCISettingsCoordinator::ConvertValuesFromUI(const std::string& moduleName,
                                                        const std::string& uiValue) {
    const Row* const row = findRow(&Row::moduleName, moduleName);
    return row ? row->conversion.fromUI(uiValue) : uiValue;
}

DMResult HCISettingsCoordinator::withModule(const std::function<DMResult(IHCISettings&)>& operation) const {
    if (!m_deviceManager) return DM_RESULT_FAIL;
    try {
        const auto handler = m_makeHandler ? m_makeHandler(m_productId, *m_deviceManager) : nullptr;
        if (auto* const module = dynamic_cast<IHCISettings*>(handler.get())) return operation(*module);
        LOG_ERROR(handler ? "Could not find HCI  settings interface" : "Could not find handler");
    } catch (const std::exception& exception) {
        LOG_ERROR("Could not reach the Bluetooth module: %s", exception.what());
    } catch (...) {
        LOG_ERROR("Could not reach the Bluetooth module");
    }
    return DM_RESULT_FAIL;
}
