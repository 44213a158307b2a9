#include "ClientRestAPI/ConfigurationRestService.h"

#include "Api/Configuration/UserPreferenceTable.h"
#include "Api/Sessions/TesselUtils.h"

#include <algorithm>
#include <limits>
#include <map>
#include <string>
#include <string_view>
#include <system_error>

namespace LocalApi {
namespace {

constexpr int32_t kLargestNumber = std::numeric_limits<int32_t>::max();
constexpr size_t kLongestText = 4096; ///< measured as JSON; all preferences must fit into one answer
constexpr const char* kLocked = "An administrator has locked this setting.";

template <typename T>
T requestedValue(const Fields& fields) {
    if constexpr (std::is_same_v<T, bool>) {
        return fields.boolean("value");
    } else if constexpr (std::is_integral_v<T>) {
        return static_cast<T>(fields.number("value", 0, kLargestNumber));
    } else {
        if (compactText(fields.text("value")).size() > kLongestText) throw Refusal("The value is too long.");
        return fields.text("value");
    }
}

void checkValue(UserPrefId id, const UserPreferenceConfig& wanted) {
    constexpr std::string_view kLogLevels[] = {"off", "low", "medium", "high", "verbose"};
    if (id == USER_PREF_LOG_LEVEL && std::ranges::count(kLogLevels, wanted.logLevel.value) == 0)
        throw Refusal("There is no such log level.");
    if (id == USER_PREF_DEFAULT_SOFTPHONE && !TesselUtils::isPluginSupported(wanted.defaultSoftPhone.value))
        throw Refusal("This softphone cannot be the default one.");
}

} // namespace

ConfigurationRestService::ConfigurationRestService(IConfigurationManager* configuration, ChangeQueue& changes)
    : m_configuration(configuration), m_changes(changes) {
    if (m_configuration) m_configuration->RegisterListener(this);
}

ConfigurationRestService::~ConfigurationRestService() {
    if (m_configuration) m_configuration->UnregisterListener(this);
}

Json::Value ConfigurationRestService::execute(const std::string& command, const Fields& fields) {
    // clang-format off
    static constexpr Command<ConfigurationRestService> kCommands[] = {
        {"getpreferences", &ConfigurationRestService::getPreferences},
        {"setpreference",  &ConfigurationRestService::setPreference},
        {"setplugin",      &ConfigurationRestService::setPlugin},
    };
    // clang-format on
    try {
        return dispatch(*this, kCommands, command, fields);
    } catch (const std::system_error& error) { // The change could not be stored.
        throw Refusal(error.what());
    }
}

Json::Value ConfigurationRestService::getPreferences(const Fields&) {
    const UserPreferenceConfig all = required(m_configuration).GetUserPreferences();
    const auto describe = [&](auto member) {
        const auto& one = all.*member;
        return object({{"value", one.value}, {"locked", one.locked}, {"wireless", one.wireless}});
    };
    Json::Value preferences;
    for (const UserPreferenceRow& row : kUserPreferences)
        preferences[row.key] = std::visit(describe, row.member);
    return object({{"preferences", preferences}});
}

Json::Value ConfigurationRestService::setPreference(const Fields& fields) {
    const auto row = std::ranges::find(kUserPreferences, fields.text("name"), &UserPreferenceRow::key);
    if (row == std::end(kUserPreferences)) throw Refusal("There is no such preference.");

    UserPreferenceConfig wanted = required(m_configuration).GetUserPreferences();
    const auto change = [&]<typename T>(UserPreferenceRow::Member<T> member) {
        if ((wanted.*member).locked) throw Refusal(kLocked);
        (wanted.*member).value = requestedValue<T>(fields);
    };
    std::visit(change, row->member);
    checkValue(row->id, wanted);
    if (!m_configuration->SetUserPreferences(wanted, true))
        throw Refusal(row->id == USER_PREF_CALL_CONTROL ? "Call control cannot be switched off during a call."
                                                        : "The preference could not be applied.");
    return done();
}

Json::Value ConfigurationRestService::setPlugin(const Fields& fields) {
    const PluginConfig wanted{.pluginId = static_cast<int32_t>(fields.number("id", 0, kLargestNumber)),
                              .enabled = fields.boolean("enabled")};
    const std::map<int32_t, PluginInfo> plugins = required(m_configuration).GetPluginConfig();
    if (!plugins.contains(wanted.pluginId)) throw Refusal("There is no such plug-in.");
    if (plugins.at(wanted.pluginId).locked) throw Refusal(kLocked);

    // The result also covers all other plug-ins, so the stored state says whether this change was taken.
    m_configuration->SetPluginConfig({wanted});
    if (m_configuration->GetPluginConfig().at(wanted.pluginId).enabled != wanted.enabled)
        throw Refusal("Softphones cannot be switched on or off during a call.");
    return done();
}

} // namespace LocalApi
