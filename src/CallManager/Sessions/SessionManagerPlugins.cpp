// The session manager's answers about plug-ins, their reports, and what switches them.
#include "CallManager/Sessions/SessionManager.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "Base/TypeConverter.h"
#include "CallManager/CallManager.h"
#include "CallManager/SessionName.h"
#include "CallManager/Sessions/PluginLoader.h"
#include "CallManager/Sessions/Session.h"
#include "CallManager/Sessions/SessionDevices.h"
#include "Portico/FileInfo.h"
#include "Utility/Log/Logger.h"

#include <algorithm>

namespace {

constexpr int32_t kOtherCorvexPlugin = 3300; ///< has no name of its own

std::mutex softphoneVersionsMutex;

/// Copies as much of the text as fits, and always terminates it.
template <typename Character, size_t N>
void copyString(Character (&target)[N], const std::basic_string<Character>& text) {
    target[text.copy(target, N - 1)] = 0;
}

} // namespace

// --- What plug-ins report ----------------------------------------------------------------------------------

SMResult SessionManager::setPluginStatus(int32_t pluginId, PluginState state) {
    FUNCLOG;
    return xcptnet(SM_RESULT_FAIL, [&] {
        if (!m_plugins->acceptsReports()) {
            LOG_INFO("Sessionmanager: setPluginStatus called during exit, plugin id %d", pluginId);
            return SM_RESULT_FAIL;
        }
        if (pluginId < 1) {
            LOG_ERROR("Sessionmanager: setPluginStatus Invalid id %d", pluginId);
            return SM_RESULT_INVALID_ARGUMENT;
        }
        const std::optional<int32_t> previous = m_plugins->setState(pluginId, state);
        if (previous == state) {
            LOG_INFO("Sessionmanager: setPluginStatus. This plugin already reported this state %d", state);
            return SM_RESULT_SUCCESS;
        }
        if (!previous && !sessionOf(pluginId)) {
            LOG_ERROR("Sessionmanager: setPluginStatus Unable to find plugin with id %d", pluginId);
            return SM_RESULT_NOT_FOUND;
        }

        const bool active = state == PLUGIN_STATE_ACTIVE;
        if (previous && active && pluginId == PluginId::BroadsoftUCOneWeb)
            m_plugins->ExitPlugin(PluginId::BroadsoftUCOne);
        if (active && previous != PLUGIN_STATE_ATTACHED) tellPluginState(pluginId, PLUGIN_STATE_ATTACHED);
        tellPluginState(pluginId, state);
        if (active || state == PLUGIN_STATE_INACTIVE)
            if (const auto manager = callManager()) manager->pluginActive(pluginId, active);
        return SM_RESULT_SUCCESS;
    });
}

void SessionManager::tellPluginState(int32_t pluginId, int32_t state) {
    m_pluginEvents.fire_to_all(&ISessionManagerEventsExt::onPluginStateChanged,
                               PluginEventArgs{pluginId, state});
}

SMResult SessionManager::getActive(int32_t pluginId, bool& active) {
    FUNCLOG;
    return xcptnet(SM_RESULT_FAIL, [&] {
        if (const std::optional<Plugin> plugin = m_plugins->find(pluginId))
            active = plugin->properties.active;
        else if (sessionOf(pluginId))
            active = true;
        else
            return SM_RESULT_FAIL;
        return SM_RESULT_SUCCESS;
    });
}

/// Records the version of a softphone's process. When two plug-ins serve that process, both get it.
void SessionManager::noteSoftphoneVersion(ProcWatch_Args args) {
    const auto plugin = pluginExecutables.find(args.name);
    if (plugin == pluginExecutables.end() || !*args.version) return;
    const int32_t pluginId = plugin->second;
    const std::lock_guard lock(softphoneVersionsMutex);
    softphoneVersions[pluginId] = args.version;
    if (pluginId == PluginId::BroadsoftUCOne) softphoneVersions[PluginId::BroadsoftUCOneWeb] = args.version;
    if (pluginId == PluginId::MicrosoftLync2013)
        softphoneVersions[PluginId::MicrosoftSkypeForBusiness] = args.version;
}

std::wstring SessionManager::softphoneVersion(int32_t pluginId) {
    const std::lock_guard lock(softphoneVersionsMutex);
    const auto version = softphoneVersions.find(pluginId);
    return version == softphoneVersions.end() ? std::wstring() : version->second;
}

// --- Queries -----------------------------------------------------------------------------------------------

bool SessionManager::isCorvexPlugin(int32_t pluginId) {
    return pluginId == kOtherCorvexPlugin || corvexPlugins.contains(pluginId);
}

SMResult SessionManager::GetPluginProperties(int32_t pluginId, PluginMetadata& metadata) {
    FUNCLOG;
    return xcptnet(SM_RESULT_FAIL, [&] {
        const std::optional<Plugin> plugin = m_plugins->find(pluginId);
        if (!plugin) return SM_RESULT_NOT_FOUND;
        std::string type = utf8(plugin->properties.type);
        std::ranges::transform(type, type.begin(), [](unsigned char letter) { return std::tolower(letter); });

        copyString(metadata.fileVersion, Corvex::FileInfo::getFileVersion(plugin->path, "3.0"));
        copyString(metadata.libraryPath, wide(plugin->path));
        copyString(metadata.type, type);
        metadata.state = plugin->state;
        metadata.inCall = isPluginInCall(plugin->properties.name);
        metadata.loaded = true;
        metadata.active = plugin->isActive();
        metadata.softphoneVersion = softphoneVersion(pluginId);
        metadata.canBeDefault = plugin->canBeDefault;
        metadata.canEscalateToVoice = plugin->canEscalateToVoice;
        metadata.pluginId = pluginId;
        return SM_RESULT_SUCCESS;
    });
}

SMResult SessionManager::GetPluginId(int32_t& pluginId, const std::wstring& name) {
    FUNCLOG;
    return xcptnet(SM_RESULT_FAIL, [&] {
        const auto known =
            std::ranges::find(corvexPlugins, name, [](const auto& entry) { return entry.second; });
        if (known != corvexPlugins.end()) {
            pluginId = known->first;
            return SM_RESULT_SUCCESS;
        }
        pluginId = 0;
        const std::lock_guard lock(m_sessionsMutex);
        Session* const session = sessionNamed(name);
        return session ? session->getPluginId(&pluginId) : SM_RESULT_FAIL;
    });
}

SMResult SessionManager::GetPluginName(int32_t pluginId, std::wstring& name) {
    FUNCLOG;
    return xcptnet(SM_RESULT_FAIL, [&] {
        const auto known = corvexPlugins.find(pluginId);
        if (known != corvexPlugins.end()) {
            name = known->second;
        } else if (const std::optional<Plugin> plugin = m_plugins->find(pluginId)) {
            name = plugin->properties.name;
        } else if (const std::unique_ptr<Session> session = sessionOf(pluginId)) {
            name = Corvex::pluginNameOf(session.get()).value_or(L"");
        } else {
            return SM_RESULT_NOT_FOUND;
        }
        return SM_RESULT_SUCCESS;
    });
}

SMResult SessionManager::GetPluginNameExternal(int32_t pluginId, wchar_t* buffer, int32_t length) {
    FUNCLOG;
    if (!buffer || length <= 0) return SM_RESULT_INVALID_ARGUMENT;
    std::wstring name;
    const SMResult result = GetPluginName(pluginId, name);
    if (result != SM_RESULT_SUCCESS) return result;
    if (name.size() >= static_cast<size_t>(length)) return SM_RESULT_FAIL;
    buffer[name.copy(buffer, name.size())] = L'\0';
    return SM_RESULT_SUCCESS;
}

// --- Switches ----------------------------------------------------------------------------------------------

SMResult SessionManager::setOption(eSessionMgrOption option, int32_t value) {
    FUNCLOG;
    return xcptnet(SM_RESULT_FAIL, [&] {
        switch (option) {
        case SM_OPTION_SUPPRESS_DIAL_TONE: {
            const auto manager = callManager();
            if (!manager) return SM_RESULT_FAIL;
            LOG_INFO("SessionManager::setOption, Suppressing dialtone : %d", value);
            manager->setOption(option, value);
            return SM_RESULT_SUCCESS;
        }
        case SM_OPTION_PLUGINS:
            if (value == 1) return m_plugins->LoadPlugins();
            if (value == 2) m_plugins->keepLyncLibrary();
            return SM_RESULT_NOT_SUPPORTED;
        case SM_OPTION_SOUNDSCAPE_PLAY_STATE:
            m_soundscapeEvents.fire_to_all(
                &ISessionManagerIntSoundscapeEvents::onSoundscapeChangePlayingState,
                SoundScaping::PlayState{value});
            return SM_RESULT_SUCCESS;
        case SM_OPTION_SOUNDSCAPE_MENU_STATE:
            m_soundscapeEvents.fire_to_all(&ISessionManagerIntSoundscapeEvents::onSoundscapeChangeMenuState,
                                           SoundScaping::MenuState{value});
            return SM_RESULT_SUCCESS;
        default:
            return SM_RESULT_NOT_SUPPORTED;
        }
    });
}

SMResult SessionManager::getOption(eSessionMgrOption, int32_t*, int16_t, int16_t*) {
    return SM_RESULT_NOT_SUPPORTED;
}

SMResult SessionManager::SetCallControl(bool enable) {
    FUNCLOG;
    return xcptnet(SM_RESULT_FAIL, [&] {
        if (!callManager()) return SM_RESULT_FAIL;
        if (!enable && !unloadForCallControl()) return SM_RESULT_FAIL;
        const auto manager = callManager();
        if (!manager) return SM_RESULT_FAIL;
        const SMResult result = CMtoSMResult(manager->setCallControl(enable));
        if (result == SM_RESULT_SUCCESS)
            m_pluginEvents.fire_to_all(&ISessionManagerEventsExt::onCallControlChanged, enable);
        return result;
    });
}

bool SessionManager::unloadForCallControl() {
    LOG_INFO("Disabling call control");
    if (isPluginInCall(L"")) {
        LOG_INFO("Disabling call control failed because we have plugin inCall");
        return false;
    }
    for (const int32_t pluginId : m_plugins->ids()) {
        if (m_plugins->UnloadPlugin(pluginId) == SM_RESULT_SUCCESS) continue;
        std::wstring name;
        GetPluginName(pluginId, name);
        LOG_ERROR("Unloading plugin " + utf8(name) +
                  "  during disabling call control failed. Continuing... ");
    }
    return true;
}

SMResult SessionManager::LoadPlugin(int32_t pluginId) {
    return xcptnet(SM_RESULT_FAIL, [&] { return m_plugins->LoadPlugin(pluginId); });
}

SMResult SessionManager::UnloadPlugin(int32_t pluginId) {
    return xcptnet(SM_RESULT_FAIL, [&] { return m_plugins->UnloadPlugin(pluginId); });
}

SMResult SessionManager::LoadLibfile(const std::string& path) {
    return xcptnet(SM_RESULT_FAIL, [&] { return m_plugins->LoadLibfile(path); });
}

void SessionManager::SetPluginPaths(const std::vector<std::wstring>& directories) {
    m_plugins->SetPluginPaths(directories);
}

const std::vector<std::wstring>& SessionManager::GetPluginPaths() {
    return m_plugins->GetPluginPaths();
}

SMResult SessionManager::SetLogLevel(TesselLogLevel level) {
    return ::SetLogLevel(level) == 0 ? SM_RESULT_SUCCESS : SM_RESULT_FAIL;
}

LogFunction SessionManager::GetLoggerProxy() {
    return getLogWriterProxy();
}

int32_t SessionManager::AddProcWatch(const wchar_t* processName, ProcWatch_Callback callback) {
    return ProcWatch_Add(processName, callback);
}

int32_t SessionManager::RemoveProcWatch(const wchar_t* processName, ProcWatch_Callback callback) {
    return ProcWatch_Remove(processName, callback);
}
