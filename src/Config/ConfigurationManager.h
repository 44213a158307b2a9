#pragma once

#include "Api/Configuration/IConfigurationManager.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "Api/Sessions/SessionManagerDecorator.h"
#include "Base/Observable.h"

#include <filesystem>
#include <functional>
#include <json/value.h>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

/// Merges the administrator's default file and the user's file into the configuration that the system runs
/// with, keeps both files, and carries changes to the session manager and the listeners.
///
/// The runtime constructs one, calls `LoadConfiguration` and `Activate`, and deletes it before the session
/// manager. Code that only wants to read the files makes an instance of its own and does not activate it.
///
/// No lock is held while the session manager or a listener is called.
class ConfigurationManager final : public IConfigurationManager, public ISessionManagerEventsExt {
public:
    ConfigurationManager();
    ~ConfigurationManager() override; ///< does what `Exit` does

    /// Hands over the session manager; it is not owned. Both are null when there is none: then preferences
    /// and plug-in settings are only stored and told to the listeners.
    void Activate(ISessionManager* sessionManager, ISessionManagerInt* sessionManagerInt);

    // IConfigurationManager
    void Init() override;
    void Exit() override;
    void LoadConfiguration() override;
    void Apply() override;

    ClientMode GetClientMode() override;
    ServerInfo GetServerInfo() override;
    AuthInfo GetAuthInfo() override;
    GeneralPreferences GetGeneralPreferences() override;
    UserPreferenceConfig GetUserPreferences() override;
    std::map<int32_t, PluginInfo> GetPluginConfig() override;
    LDAPInfo GetLDAPInfo() override;
    std::string GetSystemID() override;
    bool GetCallControl() override;
    ActivePoliciesNames GetPolicyNames() override;

    void SetAuthInfo(const AuthInfo& info) override;
    bool SetGeneralPreferences(const GeneralPreferences& preferences) override;
    bool SetUserPreferences(const UserPreferenceConfig& preferences, bool force) override;
    bool SetPluginConfig(const std::vector<PluginConfig>& settings) override;
    bool SetLDAPInfo(LDAPInfo info) override;
    bool SetSystemID(std::wstring id) override;
    void SetNetworkShare(const std::string& share) override;
    bool SetUserPreferences(const std::vector<AnyUserPref>& requests) override;
    void SetPolicyName(UpdatePolicyType type, const std::string& name, int32_t key) override;
    void RemovePolicyName(UpdatePolicyType type, int32_t key) override;
    void SetSoftwareSettingsId(const std::string& id) override;
    bool PluginUpdated(const PluginUpdateInfo& info) override;

    void RegisterListener(IConfigurationChangedListener* listener) override;
    void UnregisterListener(IConfigurationChangedListener* listener) override;
    void ChangeSoundscapeDefaultTheme(const std::string& theme) override;

    // ISessionManagerEventsExt
    void onPluginStateChanged(const PluginEventArgs& args) override;
    void onCallControlChanged(const bool&) override {}
    void onThirdPartyAppRegisterStatusChanged(const ThirdPartyAppPluginEventArgs&) override {}

private:
    using PluginMap = std::map<int32_t, PluginInfo>;

    // ConfigurationManager.cpp
    std::error_code saveUserFile(Configuration configuration); ///< call it with `m_filesMutex` held
    bool PersistUserConfiguration();
    /// Makes the change once it is stored. Otherwise it throws std::system_error. Runs `change` twice.
    void storeAndChange(const std::function<void(Configuration&)>& change);
    bool PersistDefaultConfiguration();
    void OnConfigChanged();
    void LogConfiguration();

    // ConfigurationManagerPlugins.cpp
    void GetPluginsMetadata(std::optional<int32_t> onlyId = {});
    bool ApplyConfiguration();
    bool ApplyUserPrefsConfig(const UserPreferenceConfig& preferences);
    bool ApplyPluginsConfig(const PluginMap& plugins);
    bool EnablePlugin(int32_t id, bool enable) const;
    void CorrectDefaultSP(int32_t id);
    void ApplyDefaultSoftPhone(int32_t id);

    // ConfigurationManagerUpdates.cpp
    /// Changes the preferences that differ between the two records.
    bool storeAndApply(const UserPreferenceConfig& before, const UserPreferenceConfig& wanted);

    template <typename T>
    T copyOf(const T& member) const {
        const std::lock_guard lock(m_mutex);
        return member;
    }

    /// Either path is empty when it could not be determined.
    const std::filesystem::path m_defaultFile;
    const std::filesystem::path m_userFile;
    std::mutex m_filesMutex; ///< held while a file is written; taken before `m_mutex`
    /// The two configurations as they were last loaded or saved. A file only gets what has changed since.
    Json::Value m_savedUser, m_savedDefault;

    mutable std::mutex m_mutex; ///< guards all members below except the listeners
    Configuration m_user;       ///< what the system runs with
    Configuration m_default;
    /// Configured plug-ins that the session manager does not know right now: only the file has them.
    PluginMap m_absentPlugins;
    ActivePoliciesNames m_policyNames;
    SessionManagerDecorator m_sessions;
    Observable<IConfigurationChangedListener> m_listeners;
};
