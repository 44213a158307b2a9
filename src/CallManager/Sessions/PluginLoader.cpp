// Taking turns, the records, and the operations on plug-ins.
#include "CallManager/Sessions/PluginLoader.h"

#include "Api/Devices/DevMgrExc.h"
#include "Api/Sessions/ISessionManager.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Installation/SharedLibrary.h"

#include <algorithm>
#include <utility>

namespace {

/// These run as long as the product does.
constexpr int32_t kServicePlugins[] = {PluginId::COM_SERVER, PluginId::Rest};

} // namespace

std::string Plugin::name() const {
    return utf8(properties.name);
}

/// The right to load and end plug-ins. Ending a plug-in waits for its threads, and one of them may be waiting
/// here. The wait therefore fails once the loader's phase is later than `latest`. It also fails for a thread
/// that has the turn already.
class PluginLoader::Turn {
public:
    Turn(PluginLoader& loader, Phase latest) : m_loader(loader) {
        std::unique_lock lock(loader.m_turnMutex);
        const std::thread::id self = std::this_thread::get_id();
        if (loader.m_turnOwner == self) return;
        const auto tooLate = [&] { return loader.m_phase > latest; };
        loader.m_turnsWanted.push_back(this);
        loader.m_turnChanged.wait(lock, [&] {
            const bool isNext = loader.m_turnsWanted.front() == this;
            return tooLate() || (isNext && loader.m_turnOwner == std::thread::id());
        });
        std::erase(loader.m_turnsWanted, this);
        if (tooLate()) {
            loader.m_turnChanged.notify_all(); // another one may be the next now
            return;
        }
        loader.m_turnOwner = self;
        m_taken = true;
    }
    ~Turn() {
        if (!m_taken) return;
        const std::lock_guard lock(m_loader.m_turnMutex);
        m_loader.m_turnOwner = {};
        m_loader.m_turnChanged.notify_all();
    }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;
    explicit operator bool() const { return m_taken; }

private:
    PluginLoader& m_loader;
    bool m_taken = false;
};

void PluginLoader::setPhase(Phase phase) {
    const std::lock_guard lock(m_turnMutex);
    if (m_phase != Phase::Ended) m_phase = phase;
    m_turnChanged.notify_all();
}

// --- Records -----------------------------------------------------------------------------------------------

std::shared_ptr<Plugin> PluginLoader::record(int32_t pluginId) const {
    for (const auto& plugin : m_plugins)
        if (plugin->properties.id == pluginId) return plugin;
    return nullptr;
}

std::optional<Plugin> PluginLoader::find(int32_t pluginId) const {
    const std::lock_guard lock(m_mutex);
    const auto plugin = record(pluginId);
    return plugin ? std::optional(*plugin) : std::nullopt;
}

std::vector<int32_t> PluginLoader::ids() const {
    const std::lock_guard lock(m_mutex);
    std::vector<int32_t> ids;
    for (const auto& plugin : m_plugins)
        ids.push_back(plugin->properties.id);
    if (m_paused) ids.insert(ids.end(), m_paused->running.begin(), m_paused->running.end());
    return ids;
}

std::optional<int32_t> PluginLoader::setState(int32_t pluginId, int32_t state) {
    const std::lock_guard lock(m_mutex);
    const auto plugin = record(pluginId);
    if (!plugin) return std::nullopt;
    plugin->properties.active = state == PLUGIN_STATE_ACTIVE;
    return std::exchange(plugin->state, state);
}

bool PluginLoader::changePaused(int32_t pluginId, bool run) {
    const std::lock_guard lock(m_mutex);
    if (!m_paused) return false;
    if (run)
        m_paused->running.insert(pluginId);
    else
        m_paused->running.erase(pluginId);
    return true;
}

bool PluginLoader::addToPaused(const std::filesystem::path& library) {
    const std::lock_guard lock(m_mutex);
    if (!m_paused) return false;
    // `resume` looks here for plug-ins that were asked for by their ids meanwhile.
    m_paused->libraries.push_back(library);
    m_paused->added.push_back(library);
    return true;
}

// --- All plug-ins ------------------------------------------------------------------------------------------

SMResult PluginLoader::LoadPlugins() {
    FUNCLOG;
    const Turn turn(*this, Phase::Running);
    if (!turn) return SM_RESULT_FAIL;
    std::wstring resources;
    Corvex::PathUtils::getTesselDllDirectory(resources);
    m_lyncInterface.load(utf8(resources), m_host.sessionManager, m_host.sessionManagerInt);

    LOG_INFO("Loading tessel plugins");
    if (!ids().empty()) {
        LOG_ERROR("We already loaded plugins. ");
        return SM_RESULT_FAIL;
    }
    bool good = true;
    for (const std::wstring& directory : m_directories)
        good = loadDirectory(directory) && good;
    return good ? SM_RESULT_SUCCESS : SM_RESULT_FAIL;
}

void PluginLoader::pause() {
    FUNCLOG;
    // The turn also covers the reports at the end of this function, so that `exit` waits for them.
    const Turn turn(*this, Phase::Pausing);
    if (!turn) return;
    std::vector<int32_t> active;
    {
        const std::lock_guard lock(m_mutex);
        if (!m_paused) m_paused.emplace();
        if (m_plugins.empty()) return; // none were loaded, or they pause already
        for (const auto& plugin : m_plugins) {
            if (plugin->initialized) m_paused->running.insert(plugin->properties.id);
            if (plugin->isActive()) active.push_back(plugin->properties.id);
            if (std::ranges::find(m_paused->libraries, plugin->path) == m_paused->libraries.end())
                m_paused->libraries.push_back(plugin->path);
        }
    }
    setPhase(Phase::Pausing);
    void_xcptnet([this] { exitAll(); });
    setPhase(Phase::Running);
    for (const int32_t pluginId : active) // their own reports were refused
        m_host.tellState(pluginId, PLUGIN_STATE_INACTIVE);
}

void PluginLoader::resume() {
    FUNCLOG;
    const Turn turn(*this, Phase::Pausing);
    if (!turn) return;
    std::optional<Paused> paused;
    {
        const std::lock_guard lock(m_mutex);
        paused.swap(m_paused);
    }
    if (!paused) return;
    for (const std::filesystem::path& library : paused->libraries)
        void_xcptnet([&] { loadLibrary(library, {.ids = &paused->running}); });
    for (const std::filesystem::path& library : paused->added)
        void_xcptnet([&] { loadLibrary(library, {}); });
}

void PluginLoader::exit() {
    FUNCLOG;
    setPhase(Phase::Ended);
    const Turn turn(*this, Phase::Ended);
    exitAll();
    m_lyncInterface.exit(m_keepLyncLibrary);
}

// --- Single plug-ins ---------------------------------------------------------------------------------------

SMResult PluginLoader::LoadLibfile(const std::string& path) {
    FUNCLOG;
    const Turn turn(*this, Phase::Running);
    std::error_code missing;
    if (std::filesystem::exists(MangleSharedLibraryFileName(path), missing) && addToPaused(path))
        return SM_RESULT_SUCCESS;
    return turn && loadLibrary(path, {}) ? SM_RESULT_SUCCESS : SM_RESULT_FAIL;
}

SMResult PluginLoader::LoadPlugin(int32_t pluginId) {
    FUNCLOG;
    const Turn turn(*this, Phase::Running);
    if (changePaused(pluginId, true)) return SM_RESULT_SUCCESS;
    if (!turn) return SM_RESULT_FAIL;
    const std::shared_ptr<Plugin> plugin = record(pluginId);
    if (!plugin) return SM_RESULT_NOT_FOUND;
    if (plugin->initialized) return SM_RESULT_SUCCESS;
    LOG_INFO("Loading plugin " + plugin->name());
    return loadLibrary(plugin->path, {.id = pluginId}) ? SM_RESULT_SUCCESS : SM_RESULT_FAIL;
}

SMResult PluginLoader::UnloadPlugin(int32_t pluginId) {
    FUNCLOG;
    if (std::ranges::find(kServicePlugins, pluginId) != std::end(kServicePlugins)) {
        LOG_INFO("UnloadPlugin. Plugin with id %d is service plugin and won't be unlaoded. Return SUCCESS.",
                 pluginId);
        return SM_RESULT_SUCCESS;
    }
    const Turn turn(*this, Phase::Running);
    if (changePaused(pluginId, false)) return SM_RESULT_SUCCESS;
    if (!turn) return SM_RESULT_FAIL;
    const std::shared_ptr<Plugin> plugin = record(pluginId);
    if (!plugin) return SM_RESULT_NOT_FOUND;
    if (m_host.isInCall(plugin->properties.name)) {
        LOG_ERROR("Unloading plugin with id %d failed because it is in a call", pluginId);
        return SM_RESULT_FAIL;
    }
    if (!plugin->initialized) return SM_RESULT_SUCCESS;

    LOG_INFO("UnLoading plugin " + plugin->name());
    end(*plugin);
    setState(pluginId, PLUGIN_STATE_UNLOADED);
    m_host.tellState(pluginId, PLUGIN_STATE_UNLOADED);
    closeLibrary(plugin->library, plugin->path, m_plugins);
    return SM_RESULT_SUCCESS;
}

void PluginLoader::ExitPlugin(int32_t pluginId) {
    FUNCLOG;
    std::shared_ptr<Plugin> plugin;
    IPlugin* object = nullptr;
    {
        const std::lock_guard lock(m_mutex);
        plugin = record(pluginId);
        if (plugin) object = plugin->plugin;
        if (object) ++plugin->callsInFlight; // keeps the library open
    }
    if (!plugin) LOG_ERROR("Plugin not found: %d", pluginId);
    if (!object) return;

    const std::string name = plugin->name();
    LOG_INFO("Exiting plugin: " + name);
    const int32_t result = startOrEnd(*plugin, [&] { return object->exit(); });
    if (result == 0)
        LOG_INFO("Plugin: " + name + " was unloaded/exited");
    else
        LOG_INFO("Failed to exit plugin: " + name + "Return code : " + std::to_string(result));
    const std::lock_guard lock(m_mutex);
    --plugin->callsInFlight;
}
