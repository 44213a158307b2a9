// What users, the cloud and the network share change in the configuration.
#include "Api/Configuration/UserPreferenceTable.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "Api/Sessions/TesselUtils.h"
#include "Base/TypeConverter.h"
#include "Base/UriTools.h"
#include "Config/ConfigurationManager.h"

#include <algorithm>
#include <mutex>
#include <string>
#include <vector>

namespace {

template <typename T>
void setValue(SingleUserPref<T>& preference, const AnyUserPref& request) {
    if (const T* const value = std::any_cast<T>(&request.value))
        preference.value = *value;
    else
        LOG_WARN("Malformed user pref request, id: %d", request.id);
}

/// Locking sets the value. Unlocking sets it only when the preference still has the administrator's default.
template <typename T>
void setUserPref(SingleUserPref<T>& preference, const AnyUserPref& request, const T& defaultValue) {
    preference.locked = request.action == USER_PREF_LOCK;
    if (request.action == USER_PREF_LOCK ||
        (request.action == USER_PREF_UNLOCK && preference.value == defaultValue))
        setValue(preference, request);
}

/// Takes over what `wanted` changes in `before`, and leaves alone what others have changed since.
void takeOver(UserPreferenceConfig& preferences, const UserPreferenceConfig& before,
              const UserPreferenceConfig& wanted) {
    const auto apply = [&](auto member) {
        if (wanted.*member != before.*member) preferences.*member = wanted.*member;
    };
    for (const UserPreferenceRow& row : kUserPreferences)
        std::visit(apply, row.member);
}

/// Forgets what another tenant or server has given. Call it before storing what the configured one gives.
void forgetFormerTenant(ServerInfo& server) {
    if (server.isOfConfiguredTenant()) return;
    server.authInfo = {};
    server.softwareSettingsId.clear();
    server.currentTenantId = server.defaultTenantId;
    server.currentAuthUrl = server.authUrl;
}

bool CheckDefaultSPId(const std::vector<AnyUserPref>& requests) {
    for (const AnyUserPref& request : requests) {
        const auto* const id = std::any_cast<int32_t>(&request.value);
        if (request.id == USER_PREF_DEFAULT_SOFTPHONE && request.action == USER_PREF_LOCK && id)
            return TesselUtils::isPluginSupported(*id);
    }
    return true;
}

} // namespace

// --- Preferences -------------------------------------------------------------------------------------------

bool ConfigurationManager::SetUserPreferences(const UserPreferenceConfig& preferences, bool force) {
    FUNCLOG;
    // During a call the session manager refuses to end call control, so the preference must stay on too.
    const bool endsCallControl = GetCallControl() && !preferences.callControl.value;
    if ((!force || endsCallControl) && copyOf(m_sessions).HasActiveCalls()) return false;
    const UserPreferenceConfig before = GetUserPreferences();
    // Check the id only when it changes: the stored one may be unsupported, and have become the default only
    // because its softphone ran first.
    const int32_t softphone = preferences.defaultSoftPhone.value;
    if (softphone != before.defaultSoftPhone.value && !TesselUtils::isPluginSupported(softphone))
        return false;
    return storeAndApply(before, preferences);
}

bool ConfigurationManager::SetUserPreferences(const std::vector<AnyUserPref>& requests) {
    FUNCLOG;
    if (copyOf(m_sessions).HasActiveCalls()) {
        LOG_WARN("User is currently on a call. User preferences will not be applied");
        return false;
    }
    const bool takesSoftphone = CheckDefaultSPId(requests);
    if (!takesSoftphone) LOG_WARN("Default SP id is incorrect. User preferences will not be applied");
    const UserPreferenceConfig defaults = copyOf(m_default.userPreferences);
    const UserPreferenceConfig before = GetUserPreferences();
    UserPreferenceConfig wanted = before;
    for (const AnyUserPref& request : requests) {
        const auto row = std::ranges::find(kUserPreferences, request.id, &UserPreferenceRow::id);
        if (row == std::end(kUserPreferences) || request.id == USER_PREF_CALL_CONTROL) continue;
        if (request.id == USER_PREF_DEFAULT_SOFTPHONE && !takesSoftphone) continue;
        std::visit([&](auto member) { setUserPref(wanted.*member, request, (defaults.*member).value); },
                   row->member);
    }
    return storeAndApply(before, wanted);
}

bool ConfigurationManager::storeAndApply(const UserPreferenceConfig& before,
                                         const UserPreferenceConfig& wanted) {
    storeAndChange([&](Configuration& user) { takeOver(user.userPreferences, before, wanted); });
    UserPreferenceConfig preferences;
    bool applied = false;
    do { // Ending plug-ins takes time, so repeat if another thread changed the preferences meanwhile.
        preferences = GetUserPreferences();
        applied = ApplyConfiguration();
        if (!EnablePlugin(PluginId::SoundScape, preferences.enableSoundscaping.value)) {
            LOG_ERROR("Enabling/disabling Soundscaping plugin failed.");
            return false;
        }
    } while (preferences != GetUserPreferences());
    m_listeners.fire(&IConfigurationChangedListener::OnUserPreferencesChanged, preferences);
    return applied;
}

bool ConfigurationManager::SetGeneralPreferences(const GeneralPreferences& preferences) {
    FUNCLOG;
    {
        const std::lock_guard lock(m_mutex);
        m_user.generalPreferences = preferences;
    }
    OnConfigChanged();
    if (!EnablePlugin(PluginId::Citrix, preferences.enableCitrix)) {
        LOG_ERROR("Enabling/disabling Citrix plugin failed.");
        return false;
    }
    m_listeners.fire(&IConfigurationChangedListener::OnGeneralPreferencesChanged, preferences);
    return true;
}

// --- Plug-ins ----------------------------------------------------------------------------------------------

bool ConfigurationManager::SetPluginConfig(const std::vector<PluginConfig>& settings) {
    FUNCLOG;
    if (copyOf(m_sessions).HasActiveCalls()) {
        LOG_WARN("User is currently on a call. Plugin settings will not be applied");
        return false;
    }
    storeAndChange([&](Configuration& user) {
        for (const PluginConfig& setting : settings) {
            const auto found = user.plugins.find(setting.pluginId);
            if (found == user.plugins.end()) continue;
            found->second.enabled = setting.enabled;
            found->second.locked = setting.locked;
            if (!setting.enabled) found->second.active = false;
        }
    });
    const PluginMap plugins = GetPluginConfig();
    const bool applied = ApplyPluginsConfig(plugins);
    m_listeners.fire(&IConfigurationChangedListener::OnPluginConfigChanged, plugins);
    return applied;
}

bool ConfigurationManager::PluginUpdated(const PluginUpdateInfo& info) {
    FUNCLOG;
    bool isEnabled = false;
    {
        const std::lock_guard lock(m_mutex);
        m_user.plugins.insert(m_absentPlugins.extract(info.pluginId)); // keeps the user's choice
        const auto [record, isNew] = m_user.plugins.try_emplace(info.pluginId);
        if (isNew)
            record->second = {
                .name = info.name, .pluginId = info.pluginId, .pluginName = info.pluginName, .enabled = true};
        record->second.version = info.version;
        isEnabled = record->second.enabled;
    }
    // During a firmware update no plug-in answers. This one is loaded at its end, and is known again then.
    GetPluginsMetadata(info.pluginId);
    const bool succeeded = !isEnabled || !GetCallControl() || EnablePlugin(info.pluginId, true);

    OnConfigChanged();
    m_listeners.fire(&IConfigurationChangedListener::OnPluginConfigChanged, GetPluginConfig());
    return succeeded;
}

// --- Cloud, directory and share ----------------------------------------------------------------------------

void ConfigurationManager::SetAuthInfo(const AuthInfo& info) {
    FUNCLOG;
    {
        const std::lock_guard lock(m_mutex);
        forgetFormerTenant(m_user.serverInfo);
        m_user.serverInfo.authInfo = info;
    }
    OnConfigChanged();
}

void ConfigurationManager::SetSoftwareSettingsId(const std::string& id) {
    FUNCLOG;
    {
        const std::lock_guard lock(m_mutex);
        forgetFormerTenant(m_user.serverInfo);
        m_user.serverInfo.softwareSettingsId = id;
    }
    PersistUserConfiguration();
}

bool ConfigurationManager::SetLDAPInfo(LDAPInfo info) {
    FUNCLOG;
    LOG_DEBUG("*** LDAP Details ***");
    LOG_DEBUG("Directory Service: " + info.mode);
    LOG_DEBUG("Host Address: " + Corvex::UriTools::HideUserInfo(info.server, "***@"));
    LOG_DEBUG("Host Port: %d", info.port);
    LOG_DEBUG("Protocol Version: %d", info.version);
    LOG_DEBUG("SSL: %d", info.ssl);
    for (const std::string& attribute : info.attributes)
        LOG_DEBUG("Attribute: " + attribute);
    {
        const std::lock_guard lock(m_mutex);
        m_user.ldapRecord = info;
        m_default.ldapRecord = std::move(info);
    }
    if (PersistDefaultConfiguration()) return true;
    LOG_ERROR("The directory settings could not be stored");
    return false;
}

void ConfigurationManager::SetNetworkShare(const std::string& share) {
    FUNCLOG;
    {
        const std::lock_guard lock(m_mutex);
        m_user.serverInfo.networkShare = share;
        m_default.serverInfo.networkShare = share;
    }
    PersistDefaultConfiguration();
}

bool ConfigurationManager::SetSystemID(std::wstring id) {
    FUNCLOG;
    {
        const std::lock_guard lock(m_mutex);
        m_default.systemId = utf8(id);
    }
    if (PersistDefaultConfiguration()) return true;
    LOG_ERROR("The system id could not be stored");
    return false;
}

void ConfigurationManager::ChangeSoundscapeDefaultTheme(const std::string& theme) {
    FUNCLOG;
    {
        const std::lock_guard lock(m_mutex);
        std::string& current = m_default.userPreferences.defaultSoundscapeTheme.value;
        if (current == theme) return;
        current = theme;
    }
    PersistDefaultConfiguration();
}

void ConfigurationManager::SetPolicyName(UpdatePolicyType type, const std::string& name, int32_t key) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    if (type == UPDATE_POLICY_TYPE_0) m_policyNames.type0 = name;
    if (type == UPDATE_POLICY_TYPE_1) m_policyNames.type1 = name;
    if (key == -1) return;
    if (type == UPDATE_POLICY_TYPE_2) m_policyNames.type2[key] = name;
    if (type == UPDATE_POLICY_TYPE_3) m_policyNames.type3[key] = name;
}

void ConfigurationManager::RemovePolicyName(UpdatePolicyType type, int32_t key) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    if (type == UPDATE_POLICY_TYPE_0) m_policyNames.type0.clear();
    if (type == UPDATE_POLICY_TYPE_1) m_policyNames.type1.clear();
    if (type == UPDATE_POLICY_TYPE_2) m_policyNames.type2.erase(key);
    if (type == UPDATE_POLICY_TYPE_3) m_policyNames.type3.erase(key);
}
