// What the configuration gives the session manager, and what it hears of the plug-ins.
#include "Api/Calls/IUserPreference.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "Base/TypeConverter.h"
#include "Config/ConfigurationFormat.h"
#include "Config/ConfigurationManager.h"
#include "Utility/Log/Logger.h"

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

namespace {

/// The session manager's answer about one plug-in.
struct PluginFacts {
    PluginMetadata metadata;
    std::wstring name;

    void copyTo(PluginInfo& info) const {
        info.pluginId = metadata.pluginId;
        info.pluginName = utf8(name);
        info.version = metadata.fileVersion;
        info.softphoneVersion = utf8(metadata.softphoneVersion);
        info.canBeDefault = metadata.canBeDefault;
        info.canEscalateToVoice = metadata.canEscalateToVoice;
        info.hasMetadata = true;
    }
};

std::optional<PluginFacts> GetMetadataForPlugin(ISessionManagerInt* sessions, int32_t id) {
    FUNCLOG;
    PluginFacts facts;
    if (!sessions || sessions->GetPluginProperties(id, facts.metadata) != SM_RESULT_SUCCESS) return {};
    sessions->GetPluginName(id, facts.name);
    return facts;
}

void noteState(PluginInfo& info, int32_t state) {
    if (state == PLUGIN_STATE_ACTIVE) info.loaded = info.active = true;
    if (state == PLUGIN_STATE_INACTIVE) info.loaded = info.active = false;
    if (state == PLUGIN_STATE_ONLINE) info.status = "Online";
    if (state == PLUGIN_STATE_OFFLINE) info.status = "Offline";
}

bool isSuccess(SMResult result) {
    return result == SM_RESULT_SUCCESS || result == SM_RESULT_NOT_FOUND;
}

IUserPreference* userPreferenceOf(const SessionManagerDecorator& sessions) {
    IUserPreference* preference = nullptr;
    if (sessions.sessionManager->getUserPreference(&preference) == SM_RESULT_SUCCESS && preference)
        return preference;
    LOG_ERROR("Could not retrieve user preferences instance");
    return nullptr;
}

} // namespace

// --- To the session manager --------------------------------------------------------------------------------

void ConfigurationManager::Apply() {
    FUNCLOG;
    GetPluginsMetadata();
    ApplyConfiguration();
    LogConfiguration();
}

void ConfigurationManager::GetPluginsMetadata(std::optional<int32_t> onlyId) {
    FUNCLOG;
    ISessionManagerInt* const sessions = copyOf(m_sessions).sessionManagerInt;
    if (!sessions) return;
    PluginMap asked = copyOf(m_user.plugins);
    asked.merge(copyOf(m_absentPlugins));

    std::map<int32_t, std::optional<PluginFacts>> answers;
    for (const auto& [id, info] : asked) {
        if (onlyId && id != *onlyId) continue;
        answers[id] = GetMetadataForPlugin(sessions, id);
        if (!answers[id]) LOG_WARN("Could not retrieve metadata for plugin: %d", id);
    }

    // Others may have changed the records meanwhile, so the answers go into those that are there now.
    const std::lock_guard lock(m_mutex);
    for (const auto& [id, facts] : answers) {
        PluginMap& target = facts ? m_user.plugins : m_absentPlugins;
        PluginMap& source = facts ? m_absentPlugins : m_user.plugins;
        target.insert(source.extract(id));
        if (facts) facts->copyTo(target[id]);
    }
}

bool ConfigurationManager::ApplyConfiguration() {
    FUNCLOG;
    const UserPreferenceConfig preferences = GetUserPreferences();
    const bool preferencesApplied = ApplyUserPrefsConfig(preferences);
    const bool pluginsApplied = !preferences.callControl.value || ApplyPluginsConfig(GetPluginConfig());
    return preferencesApplied && pluginsApplied;
}

bool ConfigurationManager::ApplyUserPrefsConfig(const UserPreferenceConfig& preferences) {
    FUNCLOG;
    SetLogLevel(GetTesselLogLevel(preferences.logLevel.value));
    const SessionManagerDecorator sessions = copyOf(m_sessions);
    if (!sessions.sessionManager || !sessions.sessionManagerInt) return true; // there is nobody to tell
    IUserPreference* const target = userPreferenceOf(sessions);
    if (!target) return false;

    LOG_DEBUG("Updating user preferences");
    target->setAutoPresence(preferences.autoPresence.value);
    target->setKeepLinkUp(preferences.keepLinkUp.value);
    target->setRingPCAndHS(preferences.ringPCAndHeadset.value);
    target->setDefaultSoftphone(preferences.defaultSoftPhone.value);
    target->setEscalateToVoiceSoftPhone(preferences.etvSoftphone.value);
    target->setMediaPlayerActionCallEnded(wide(preferences.callEnded.value).c_str());
    target->setMediaPlayerActionIncomingCall(wide(preferences.incomingCall.value).c_str());
    target->setSmartLock(preferences.smartLock.value);
    target->setKmtp(preferences.kmtp.value);
    target->setSmartHold(preferences.smartHold.value);
    target->setEnableCitrix(preferences.enableCitrix.value);
    target->setEnableMeadowsong(preferences.enableSoundscaping.value);
    target->setMeadowsongTheme(wide(preferences.defaultSoundscapeTheme.value).c_str());
    target->setMeadowsongActivation(preferences.activateSoundscaping.value);
    target->setPlayGreeting(preferences.playGreeting.value);
    target->setPlayGreetingFile(wide(preferences.playGreetingFile.value).c_str());

    if (sessions.sessionManagerInt->SetCallControl(preferences.callControl.value) == SM_RESULT_SUCCESS)
        return true;
    LOG_DEBUG("Updating call control failed");
    return false;
}

bool ConfigurationManager::ApplyPluginsConfig(const PluginMap& plugins) {
    FUNCLOG;
    if (!GetCallControl()) {
        LOG_INFO("Call control is disabled; enabled plugins will not be loaded");
        return true;
    }
    LOG_DEBUG("Updating plugins");
    bool succeeded = true;
    for (const auto& [id, info] : plugins)
        if (!EnablePlugin(id, info.enabled)) succeeded = false;
    return succeeded;
}

bool ConfigurationManager::EnablePlugin(int32_t id, bool enable) const {
    FUNCLOG;
    ISessionManagerInt* const sessions = copyOf(m_sessions).sessionManagerInt;
    if (!sessions) return true; // there is no plug-in to switch
    return isSuccess(enable ? sessions->LoadPlugin(id) : sessions->UnloadPlugin(id));
}

// --- From the session manager ------------------------------------------------------------------------------

void ConfigurationManager::onPluginStateChanged(const PluginEventArgs& args) {
    FUNCLOG;
    const int32_t state = args.pluginState;
    std::optional<PluginFacts> facts;
    if (state == PLUGIN_STATE_ACTIVE || state == PLUGIN_STATE_PROCESSED)
        facts = GetMetadataForPlugin(copyOf(m_sessions).sessionManagerInt, args.pluginId);

    // The plug-in was absent: its library was missing, or it was paused for a firmware update.
    bool isBack = false;
    const bool isKnown = [&] {
        const std::lock_guard lock(m_mutex);
        if (facts) isBack = m_user.plugins.insert(m_absentPlugins.extract(args.pluginId)).inserted;
        const auto found = m_user.plugins.find(args.pluginId);
        if (found == m_user.plugins.end()) return false;
        if (facts) facts->copyTo(found->second);
        noteState(found->second, state);
        return true;
    }();
    if (!isKnown) {
        LOG_WARN("Plugin State changed: unknown plugin, id = %d", args.pluginId);
        return;
    }

    // A service must not become the default softphone, although it is active before any softphone.
    const bool isService = facts && std::string_view(facts->metadata.type) == "service";
    if (state == PLUGIN_STATE_ACTIVE && !isService) CorrectDefaultSP(args.pluginId);
    if (isBack || (state >= PLUGIN_STATE_ACTIVE && state <= PLUGIN_STATE_INACTIVE))
        m_listeners.fire(&IConfigurationChangedListener::OnPluginConfigChanged, GetPluginConfig());
}

/// The first softphone that runs becomes the default one.
void ConfigurationManager::CorrectDefaultSP(int32_t id) {
    FUNCLOG;
    if (id == PluginId::MicrosoftLync2013) id = PluginId::MicrosoftSkypeForBusiness;
    {
        const std::lock_guard lock(m_mutex);
        int32_t& softphone = m_user.userPreferences.defaultSoftPhone.value;
        if (softphone != 0) return;
        softphone = id;
    }
    LOG_INFO("Changing default softphone.");
    ApplyDefaultSoftPhone(id);
    OnConfigChanged();
    m_listeners.fire(&IConfigurationChangedListener::OnUserPreferencesChanged, GetUserPreferences());
}

void ConfigurationManager::ApplyDefaultSoftPhone(int32_t id) {
    FUNCLOG;
    const SessionManagerDecorator sessions = copyOf(m_sessions);
    if (!sessions.sessionManager || !sessions.sessionManagerInt) return;
    IUserPreference* const preference = userPreferenceOf(sessions);
    if (!preference) return;
    LOG_DEBUG("Updating default softphone");
    preference->setDefaultSoftphone(id);
}
