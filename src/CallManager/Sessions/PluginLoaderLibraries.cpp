// Finding, opening and closing plug-in libraries, and starting and ending their plug-ins.
#include "CallManager/Sessions/PluginLoader.h"

#include "Api/Sessions/SoftphoneTable.h"
#include "Base/Guarded.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Portico/FileInfo.h"
#include "Utility/Installation/SharedLibrary.h"

#include <dlfcn.h>

#include <algorithm>
#include <iomanip>
#include <map>
#include <sstream>

namespace {

/// Plug-ins that the configuration may switch off.
constexpr struct {
    int32_t id;
    const char* name;
} kConfiguredPlugins[] = {
    {PluginId::Citrix, "Citrix"},
    {PluginId::SoundScape, "Soundscaping"},
};

std::string quoted(const std::filesystem::path& path) {
    std::ostringstream text;
    text << std::quoted(path.string(), '"', '&');
    return text.str();
}

/// Follows links, because the system opens a linked library only once. The file may have been removed
/// meanwhile.
bool isSameFile(const std::filesystem::path& one, const std::filesystem::path& other) {
    std::error_code missing;
    return one == other || std::filesystem::equivalent(one, other, missing);
}

/// Libraries of plug-ins that did not end when all were ended. Their code runs on: they are used again when
/// their plug-ins are loaded again, but stay open for good.
std::mutex keptLibrariesMutex;
auto& keptLibraries = *new std::map<std::filesystem::path, SharedLibrary*>;

SharedLibrary* keptLibrary(const std::filesystem::path& path) {
    const std::lock_guard lock(keptLibrariesMutex);
    const auto kept = keptLibraries.find(path);
    return kept == keptLibraries.end() ? nullptr : kept->second;
}

template <typename Function>
Function* exported(SharedLibrary* library, const char* name) {
    return reinterpret_cast<Function*>(GetFunction(library, name));
}

} // namespace

bool PluginLoader::Selection::wants(const PluginProperties& properties) const {
    if (id) return properties.id == *id;
    if (ids) return ids->contains(properties.id);
    return properties.initOnLoad;
}

int32_t PluginLoader::call(const std::function<int32_t()>& work) {
    return guarded("a plug-in failed: ", -1, work);
}

int32_t PluginLoader::startOrEnd(const Plugin& plugin, const std::function<int32_t()>& work) {
    const std::lock_guard oneCall(*plugin.callMutex);
    return call(work);
}

// --- Load --------------------------------------------------------------------------------------------------

bool PluginLoader::loadDirectory(const std::wstring& directory) {
    FUNCLOG;
    const std::string folder = utf8(directory);
    std::error_code missing;
    if (!std::filesystem::is_directory(folder, missing)) {
        LOG_INFO("Plugin directory " + folder + " not found ");
        return true;
    }
    LOG_INFO("Using Plugins directory as " + folder);
    std::error_code unreadable;
    const std::filesystem::directory_iterator entries(folder, unreadable);
    if (unreadable) LOG_ERROR("Plugin directory " + folder + " cannot be read: " + unreadable.message());
    bool good = !unreadable;
    for (const auto& entry : entries) {
        try {
            const std::string extension = entry.path().extension();
            if (!entry.is_regular_file() || (extension != ".dll" && extension != ".so")) continue;
            good = loadLibrary(entry.path(), {}) && good;
        } catch (const std::exception& error) {
            LOG_ERROR("SessionManager::LoadPluginsFromPluginDir: " + quoted(entry.path()) +
                      " threw exception " + error.what());
            good = false;
        }
    }
    return good;
}

bool PluginLoader::loadLibrary(std::filesystem::path path, const Selection& selection) {
    FUNCLOG;
    path = MangleSharedLibraryFileName(std::move(path));
    const auto known = std::ranges::find_if(
        m_plugins, [&](const auto& plugin) { return plugin->library && isSameFile(plugin->path, path); });
    SharedLibrary* library = known == m_plugins.end() ? keptLibrary(path) : (*known)->library;
    if (!library) {
        LOG_INFO("Loading library " + quoted(path) +
                 " version: " + Corvex::FileInfo::getFileVersion(path, "unknown"));
        library = LoadSharedLibrary(path, RTLD_NOW);
    }
    if (!library) {
        LOG_ERROR("SessionManager::LoadModules: Unable to load dynamic library " + quoted(path));
        return false;
    }

    const auto getPluginCount = exported<PluginCountFunction>(library, "getPluginCount");
    if (!getPluginCount || !GetFunction(library, "getPluginProperties") ||
        !GetFunction(library, "getPlugin")) {
        LOG_INFO("SessionManager::LoadModules:In Library " + quoted(path) +
                 ", getPluginCount, getPluginProperties and getPlugin is not implemented");
        FreeSharedLibrary(library);
        return true;
    }

    const int32_t count = getPluginCount();
    bool good = count > 0 && !selection.id; // a plug-in that was asked for must be there
    for (int32_t index = 0; index < count; ++index) {
        const Outcome outcome = loadEntry(library, path, index, selection);
        if (outcome == Outcome::Excluded) return true;
        if (outcome != Outcome::Ignored) good = outcome == Outcome::Good;
    }
    const bool isUsed =
        std::ranges::any_of(m_plugins, [library](const auto& plugin) { return plugin->library == library; });
    if (good && isUsed) return true;
    if (!good) // what went wrong with a plug-in has been logged
        TESSEL_LOG(count > 0 ? LogLevelInfo : LogLevelError,
                   "SessionManager::LoadModules error: Unloading Library " + quoted(path) +
                       ", plugin count: " + std::to_string(count));
    closeLibrary(library, path, m_plugins);
    return good;
}

PluginLoader::Outcome PluginLoader::loadEntry(SharedLibrary* library, const std::filesystem::path& path,
                                              int32_t index, const Selection& selection) {
    const PluginProperties properties =
        exported<PluginPropertiesFunction>(library, "getPluginProperties")(index);
    const std::string name = utf8(properties.name);
    const std::string className = utf8(properties.className);
    IPlugin* object = nullptr;
    exported<PluginFunction>(library, "getPlugin")(properties.className, &object);
    if (!object) {
        LOG_ERROR("SessionManager::LoadModules plugin:" + name + " getPlugin returned NULL in library " +
                  quoted(path) + "for className " + className);
        return Outcome::Ignored;
    }

    const int32_t id = properties.id;
    // This library replaces the plug-in's earlier one, unless that is still in use.
    if (const auto known = record(id); known && known->library && known->library != library)
        closeLibrary(known->library, known->path, m_plugins);
    Plugin& plugin = addRecord(library, path, properties, object);
    const bool isOfOtherLibrary = plugin.library != library; // two libraries may have a plug-in in common
    if (isOfOtherLibrary || plugin.initialized || !selection.wants(properties)) {
        LOG_INFO("SessionManager::LoadModules:A plugin with Id: " + std::to_string(id) +
                 " is not initialize in library: " + quoted(path));
        m_host.tellState(id, PLUGIN_STATE_PROCESSED);
        return selection.id ? Outcome::Ignored : Outcome::Good;
    }
    if (id == PluginId::BroadsoftUCOne) { // serves the same softphone as its web variant
        const std::optional<Plugin> web = find(PluginId::BroadsoftUCOneWeb);
        if (web && web->properties.active) {
            LOG_INFO("Skipped init for plugin " + name + " because " + utf8(PluginName::BroadsoftUCOneWeb) +
                     " plugin is active.");
            return Outcome::Excluded;
        }
    }

    const bool isWanted = isAllowed(plugin);
    const bool good = isWanted && initialize(plugin, properties);
    if (good) {
        m_host.tellState(id, PLUGIN_STATE_INITIALIZED);
        if (properties.active) m_host.tellState(id, PLUGIN_STATE_ACTIVE);
        LOG_INFO("SessionManager::LoadModules Loaded plugin (" + name + ", " +
                 std::to_string(properties.active) + ")");
    } else {
        forgetObject(plugin);
        if (isWanted)
            LOG_ERROR("SessionManager::LoadModules plugin:" + name + " was not initialized in library " +
                      quoted(path) + " for className " + className);
    }
    m_host.tellState(id, PLUGIN_STATE_PROCESSED);
    return good ? Outcome::Good : Outcome::Failed;
}

Plugin& PluginLoader::addRecord(SharedLibrary* library, const std::filesystem::path& path,
                                const PluginProperties& properties, IPlugin* object) {
    const std::lock_guard lock(m_mutex);
    std::shared_ptr<Plugin> plugin = record(properties.id);
    if (!plugin) {
        plugin = std::make_shared<Plugin>(Plugin{.properties = properties});
        m_plugins.push_back(plugin);
    }
    if (!plugin->needsLibrary()) {
        plugin->path = path;
        plugin->plugin = object;
        plugin->library = library;
    }
    return *plugin;
}

void PluginLoader::forgetObject(Plugin& plugin) {
    const std::lock_guard lock(m_mutex);
    plugin.plugin = nullptr;
}

bool PluginLoader::isAllowed(const Plugin& plugin) const {
    for (const auto& [id, name] : kConfiguredPlugins) {
        if (id != plugin.properties.id || !m_host.mayRun || m_host.mayRun(id)) continue;
        LOG_INFO("Skipped init for plugin%s; reason: %s plugin on System tenant or %s disabled.",
                 plugin.name().c_str(), name, name);
        return false;
    }
    return true;
}

bool PluginLoader::initialize(Plugin& plugin, const PluginProperties& properties) {
    {
        const std::lock_guard lock(m_mutex);
        // Reset the state before `init`, so that a state reported from inside it is kept.
        plugin.state = PLUGIN_STATE_UNKNOWN;
    }
    const int32_t result = startOrEnd(
        plugin, [&] { return plugin.plugin->init(m_host.sessionManager, m_host.sessionManagerInt); });
    if (result != 0) {
        end(plugin); // it may have begun to work
        setState(properties.id, PLUGIN_STATE_UNKNOWN);
        return false;
    }
    const std::lock_guard lock(m_mutex);
    plugin.initialized = true;
    plugin.canBeDefault = properties.canBeDefault;
    plugin.canEscalateToVoice = properties.canEscalateToVoice;
    if (plugin.state == PLUGIN_STATE_UNKNOWN) plugin.state = PLUGIN_STATE_INITIALIZED;
    if (properties.active) {
        plugin.state = PLUGIN_STATE_ACTIVE;
        plugin.properties.active = true;
    }
    return true;
}

// --- Unload ------------------------------------------------------------------------------------------------

void PluginLoader::end(Plugin& plugin) {
    const int32_t result = startOrEnd(plugin, [&] { return plugin.plugin->exit(); });
    if (result != 0)
        LOG_INFO("Failed to exit plugin: " + plugin.name() + "Return code : " + std::to_string(result));
    const std::lock_guard lock(m_mutex);
    plugin.initialized = false;
    plugin.mayStillRun = result != 0;
}

void PluginLoader::exitAll() {
    FUNCLOG;
    Records records;
    {
        const std::lock_guard lock(m_mutex);
        records.swap(m_plugins);
    }
    for (const auto& plugin : records) {
        if (plugin->initialized) {
            LOG_INFO("Exiting plugin: " + plugin->name());
            end(*plugin);
        } else {
            LOG_INFO("Plugin: " + plugin->name() + " was already unloaded/exited");
        }
    }
    for (const auto& plugin : records) {
        if (plugin->library) closeLibrary(plugin->library, plugin->path, records);
        if (!plugin->library) continue;
        const std::lock_guard lock(keptLibrariesMutex);
        keptLibraries[plugin->path] = plugin->library;
    }
}

void PluginLoader::closeLibrary(SharedLibrary* library, const std::filesystem::path& path,
                                const Records& records) {
    if (keptLibrary(path) == library) return;
    Records ofLibrary;
    std::ranges::copy_if(records, std::back_inserter(ofLibrary),
                         [library](const auto& plugin) { return plugin->library == library; });
    {
        const std::lock_guard lock(m_mutex);
        for (const auto& plugin : ofLibrary)
            if (plugin->needsLibrary()) return;
        for (const auto& plugin : ofLibrary) {
            plugin->plugin = nullptr;
            plugin->library = nullptr;
        }
    }
    if (const auto releasePlugin = exported<PluginReleaseFunction>(library, "releasePlugin"))
        call(releasePlugin);
    LOG_INFO("Unloading library " + quoted(path));
    FreeSharedLibrary(library);
}
