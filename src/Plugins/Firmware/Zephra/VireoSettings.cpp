#include "Plugins/Firmware/Zephra/VireoSettings.h"

#include "Api/Devices/IAdvanceSettings.h"
#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceSettings.h"
#include "Api/Devices/IHostCommand.h"
#include "Api/Devices/IWQCommandInternal.h"
#include "Api/Devices/IWQSettings.h"
#include "Api/Devices/InterfaceOf.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Plugins/Firmware/Common/ByCable/SettingsFile.h"

#include <algorithm>
#include <functional>
#include <span>
#include <string>

namespace {

constexpr const char* kSerialNumberKey = "serialNumber";

/// Which values of a setting's type are stored as true and false.
template <typename T>
constexpr std::pair<T, T> kOnAndOff{true, false};
template <>
constexpr std::pair kOnAndOff<AudioBandwidth>{AUDIO_BANDWIDTH_WIDE_BAND, AUDIO_BANDWIDTH_NARROW_BAND};
template <>
constexpr std::pair kOnAndOff<SensorControl>{SENSOR_CONTROL_ENABLED, SENSOR_CONTROL_DISABLED};

/// Returns null when the host command does not offer the interface. `IWQCommands` is reached through the
/// command's WQ settings.
template <typename Interface>
Interface* as(IHostCommand* command) {
    if constexpr (std::is_same_v<Interface, IWQCommands>)
        if (auto* const internal = interfaceOf<IWQCommandInternal>(command)) return internal->getWQSettings();
    return interfaceOf<Interface>(command);
}

struct Access {
    bool isFlag;
    std::function<DMResult(IHostCommand&, uint16_t&)> read;
    std::function<DMResult(IHostCommand&, uint16_t)> write; ///< empty for one that is only saved
};

template <typename Interface, typename T>
Access by(DMResult (Interface::*getter)(T&) const, std::type_identity_t<DMResult (Interface::*)(T)> setter) {
    constexpr bool isFlag = !std::is_same_v<T, uint16_t>;
    const auto read = [getter](IHostCommand& command, uint16_t& stored) {
        T value{};
        const DMResult result = (as<Interface>(&command)->*getter)(value);
        if (result == DM_RESULT_SUCCESS)
            stored = isFlag ? value == kOnAndOff<T>.first : static_cast<uint16_t>(value);
        return result;
    };
    const auto write = [setter](IHostCommand& command, uint16_t stored) {
        const auto [on, off] = kOnAndOff<T>;
        return (as<Interface>(&command)->*setter)(!isFlag ? static_cast<T>(stored) : stored ? on : off);
    };
    return setter ? Access{isFlag, read, write} : Access{isFlag, read, nullptr};
}

struct Setting {
    const char* key;
    const char* name; ///< in the log
    Access access;
};

struct Need {
    bool (*isMet)(IHostCommand*);
    const char* failure;
};

template <typename Interface>
bool offers(IHostCommand* command) {
    return as<Interface>(command) != nullptr;
}

DMResult fail(const std::string& text) {
    LOG_ERROR(text);
    return DM_RESULT_FAIL;
}

bool meets(IHostCommand* command, std::span<const Need> needs) {
    const auto unmet = std::ranges::find_if(needs, [=](const Need& need) { return !need.isMet(command); });
    if (unmet != needs.end()) LOG_ERROR(unmet->failure);
    return unmet == needs.end();
}

bool readSerialNumber(IDevice& device, std::string& serialNumber) {
    wchar_t text[512] = {};
    if (device.getSerialNumber(text, std::size(text)) != DM_RESULT_SUCCESS) return false;
    serialNumber = utf8(text);
    return true;
}

} // namespace

struct VireoSettings::Family {
    const char* file;
    bool logsSuccess;
    std::vector<Need> needs; ///< the interfaces that `settings` go through
    std::vector<Setting> settings;
};

namespace {

using WQ = IWQCommands;
using Advanced = IAdvanceSettings;
using Basic = IDeviceSettings;
using Ext = IDeviceSettingsExt;

// clang-format off
const VireoSettings::Family kVireo = {"VireoSettings.json", true, {
    {offers<WQ>,       "Failed to get WQ commands."},
    {offers<Advanced>, "Failed to get advanced settings."},
    {offers<Basic>,    "Failed to get device settings."},
}, {
    {"languageID",               "language",                      by(&WQ::getLanguage,                 &WQ::setLanguage)},
    {"wideBand",                 "bandwidth",                     by(&Basic::getMobileBandwidth,       &Basic::setMobileBandwidth)},
    {"A2DP",                     "A2DP setting",                  by(&Basic::getA2DPEnabled,           &Basic::setA2DPEnabled)},
    {"VoiceCommandAnswerIgnore", "voice command setting",         by(&WQ::getAnswerIgnoreVoiceCommand, &WQ::setAnswerIgnoreVoiceCommand)},
    {"CallerNameAnnounce",       "caller anouncement setting",    by(&WQ::getCallerNameAnnouncement,   &WQ::setCallerNameAnnouncement)},
    {"MuteVoiceAlert",           "mute off voice prompt setting", by(&WQ::getMuteOffVoicePrompt,       &WQ::setMuteOffVoicePrompt)},
    {"MuteReminder",             "mute prompt interval setting",  by(&WQ::getMutePromptInterval,       &WQ::setMutePromptInterval)},
    {"AutoAnswer",               "auto answer setting",           by(&Advanced::getAnswerOnDon,        &Advanced::setAnswerOnDon)},
    {"SmartCallTransfer",        "auto transfer setting",         by(&Advanced::getAutoTransfer,       &Advanced::setAutoTransfer)},
    {"AutoPause",                "auto pause setting",            by(&Advanced::getAutoPause,          &Advanced::setAutoPause)},
    {"CallButtonLock",           "call button lock setting",      by(&WQ::getCallButtonLock,           &WQ::setCallButtonLock)},
}};

const VireoSettings::Family kSelvane = {"SelvaneSettings.json", false, {
    {offers<Ext>,      "Failed to get WQ commands."},
    {offers<Advanced>, "Failed to get advanced settings."},
}, {
    {"autoPause",       "auto pause music",      by(&Advanced::getAutoPause,       &Advanced::setAutoPause)},
    {"SCOTone",         "SCO Tone",              by(&Ext::getSCOTone,              &Ext::setSCOTone)},
    {"MuteReminder",    "mute interval",         by(&Ext::getMutePromptInterval,   &Ext::setMutePromptInterval)},
    {"WearingSensor",   "wearing sensor",        by(&Ext::getWearingSensorEnabled, &Ext::setWearingSensorEnabled)},
    {"MutePrompt",      "mute off voice prompt", by(&Ext::getMuteOffVoicePrompt,   &Ext::setMuteOffVoicePrompt)},
    {"CurrentLanguage", "current language",      by(&Ext::getLanguage,             nullptr)},
}};
// clang-format on

} // namespace

VireoSettings::VireoSettings() : VireoSettings(kVireo) {}

SelvaneSettings::SelvaneSettings() : VireoSettings(kSelvane) {}

VireoSettings::VireoSettings(const Family& family) : m_family(family), m_values(family.settings.size()) {}

DMResult VireoSettings::get(IDevice* device) {
    if (!device) return fail("Device pointer is empty.");
    IHostCommand* command = nullptr;
    if (device->getHostCommand(&command) != DM_RESULT_SUCCESS) return fail("Failed to get host command.");
    if (!readSerialNumber(*device, m_serialNumber)) return fail("Failed to read serial number");
    if (!meets(command, m_family.needs)) return DM_RESULT_FAIL;
    for (size_t i = 0; i < m_values.size(); ++i)
        if (const Setting& setting = m_family.settings[i];
            setting.access.read(*command, m_values[i]) != DM_RESULT_SUCCESS)
            return fail(std::string("Failed to get ") + setting.name + ".");
    if (m_family.logsSuccess) LOG_INFO("Settings retrieved successfully.");
    return DM_RESULT_SUCCESS;
}

DMResult VireoSettings::set(IDevice* device) {
    if (!device) return fail("Device pointer is empty.");
    std::string serialNumber;
    if (!readSerialNumber(*device, serialNumber)) return fail("Failed to read serial number from device.");
    if (serialNumber.empty() ||
        serialNumber != SettingsFile::member<std::string>(m_document, kSerialNumberKey))
        return fail("Serial number of device doesn't match saved serial number.");
    IHostCommand* command = nullptr;
    if (device->getHostCommand(&command) != DM_RESULT_SUCCESS) return fail("Failed to get host command.");
    if (!meets(command, m_family.needs)) return DM_RESULT_FAIL;
    for (size_t i = 0; i < m_values.size(); ++i) {
        const Setting& setting = m_family.settings[i];
        if (setting.access.write && setting.access.write(*command, m_values[i]) != DM_RESULT_SUCCESS)
            return fail(std::string("Failed to set ") + setting.name + ".");
    }
    if (m_family.logsSuccess) LOG_INFO("Settings restored successfully.");
    return DM_RESULT_SUCCESS;
}

void VireoSettings::Serialize() {
    m_document = Json::objectValue;
    m_document[kSerialNumberKey] = m_serialNumber;
    for (size_t i = 0; i < m_values.size(); ++i) {
        const Setting& setting = m_family.settings[i];
        m_document[setting.key] =
            setting.access.isFlag ? Json::Value(m_values[i] != 0) : Json::Value(m_values[i]);
    }
}

void VireoSettings::Deserialize() {
    using SettingsFile::member;
    m_serialNumber = member<std::string>(m_document, kSerialNumberKey);
    for (size_t i = 0; i < m_values.size(); ++i)
        if (const auto& [key, name, access] = m_family.settings[i]; access.write)
            m_values[i] = access.isFlag ? member<bool>(m_document, key) : member<uint16_t>(m_document, key);
}

DMResult VireoSettings::serializeToFile() {
    Serialize();
    return SettingsFile::save(m_family.file, m_document, "Failed to save vireo settings to file.");
}

DMResult VireoSettings::deserializeFromFile() {
    const DMResult result = SettingsFile::load(m_family.file, m_document, "Deserializing from file failed.");
    if (result == DM_RESULT_SUCCESS) Deserialize();
    return result;
}
