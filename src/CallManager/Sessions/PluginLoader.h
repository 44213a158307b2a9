#pragma once

#include "Api/Sessions/IPlugin.h"
#include "Api/Sessions/ISessionManager.h"
#include "CallManager/Sessions/LyncInterface.h"

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <thread>
#include <vector>

struct SharedLibrary;

/// What is known of one plug-in. A record is made when its library is loaded for the first time, and stays.
struct Plugin {
    std::string name() const;
    bool isActive() const { return state >= PLUGIN_STATE_ACTIVE && state <= PLUGIN_STATE_OFFLINE; }
    bool needsLibrary() const { return initialized || mayStillRun || callsInFlight > 0; }

    std::filesystem::path path; ///< of its library
    PluginProperties properties{};
    IPlugin* plugin = nullptr;        ///< null while the library is closed, and after a failed `init`
    SharedLibrary* library = nullptr; ///< null while it is closed
    int32_t state = 0;                ///< ePluginState
    bool initialized = false;
    /// These two flags are what the library reported at the last initialisation.
    bool canBeDefault = false;
    bool canEscalateToVoice = false;

    bool mayStillRun = false; ///< its last `exit` failed
    int callsInFlight = 0;    ///< running calls of `ExitPlugin`, which does not wait for its turn
    /// Held during the plug-in's `init` and `exit` only, because `ExitPlugin` may come while another thread
    /// is in one of them. It is the loader's only lock that is held across a call.
    std::shared_ptr<std::mutex> callMutex = std::make_shared<std::mutex>();
};

/// Loads, starts, ends and unloads the plug-ins of the session manager. Only one thread at a time does so: it
/// "has the turn", and the plug-ins are called on it. All operations may be called from any thread. Those
/// that need the turn are refused when the thread has it already. They are also refused while all plug-ins
/// are being ended, because the caller may be a plug-in's thread whose end is awaited.
///
/// A library is closed only when nothing of it can run any more. A plug-in that fails to end stays in memory.
class PluginLoader {
public:
    /// What the loader needs of its session manager.
    struct Host {
        ISessionManager* sessionManager;
        ISessionManagerInt* sessionManagerInt;
        std::function<bool(int32_t pluginId)> mayRun; ///< see SessionManager; may be empty
        std::function<bool(const std::wstring& displayName)> isInCall;
        std::function<void(int32_t pluginId, int32_t state)> tellState; ///< to the listeners
    };
    explicit PluginLoader(Host host) : m_host(std::move(host)) {}

    void SetPluginPaths(const std::vector<std::wstring>& directories) { m_directories = directories; }
    const std::vector<std::wstring>& GetPluginPaths() const { return m_directories; }

    /// Loads the Lync interface module, then every library of the plug-in directories. Returns SM_RESULT_FAIL
    /// when plug-ins have been loaded already.
    SMResult LoadPlugins();
    /// While a firmware update pauses the plug-ins, the library is loaded only when the update ends.
    SMResult LoadLibfile(const std::string& path);
    /// While a firmware update pauses the plug-ins, these two only decide whether the plug-in runs
    /// afterwards.
    SMResult LoadPlugin(int32_t pluginId);
    SMResult UnloadPlugin(int32_t pluginId);
    /// Ends the plug-in's work without unloading it.
    void ExitPlugin(int32_t pluginId);

    /// Ends all plug-ins for a firmware update; `resume` starts those that ran.
    void pause();
    void resume();
    /// Ends all plug-ins for good.
    void exit();
    void keepLyncLibrary() { m_keepLyncLibrary = true; }

    /// Plug-ins report their states while they run; not while all of them are being ended.
    bool acceptsReports() const { return m_phase == Phase::Running; }
    /// Stores a reported state and returns the previous one, or nothing when the plug-in has no record.
    std::optional<int32_t> setState(int32_t pluginId, int32_t state);

    std::optional<Plugin> find(int32_t pluginId) const; ///< a copy
    std::vector<int32_t> ids() const;                   ///< also of paused plug-ins

private:
    enum class Phase { Running, Pausing, Ended };
    class Turn;
    using Records = std::vector<std::shared_ptr<Plugin>>;

    /// What a firmware update interrupted.
    struct Paused {
        std::set<int32_t> running;
        std::vector<std::filesystem::path> libraries;
        std::vector<std::filesystem::path> added; ///< by `LoadLibfile` meanwhile
    };
    /// Which plug-ins of a library to initialise: one, those of a set, or all that ask for it.
    struct Selection {
        std::optional<int32_t> id;
        const std::set<int32_t>* ids = nullptr;

        bool wants(const PluginProperties& properties) const;
    };
    enum class Outcome {
        Good,
        Failed,
        Ignored,
        Excluded, ///< by a plug-in that serves the same softphone
    };

    // PluginLoader.cpp
    void setPhase(Phase phase);
    /// Call it with `m_mutex` held, or while having the turn.
    std::shared_ptr<Plugin> record(int32_t pluginId) const;
    /// These note whether a plug-in is to run after the firmware update. They return false when no update is
    /// going on.
    bool changePaused(int32_t pluginId, bool run);
    bool addToPaused(const std::filesystem::path& library);

    // PluginLoaderLibraries.cpp. Only the thread that has the turn calls these.
    bool loadDirectory(const std::wstring& directory);
    bool loadLibrary(std::filesystem::path path, const Selection& selection);
    Outcome loadEntry(SharedLibrary* library, const std::filesystem::path& path, int32_t index,
                      const Selection& selection);
    Plugin& addRecord(SharedLibrary* library, const std::filesystem::path& path,
                      const PluginProperties& properties, IPlugin* object);
    void forgetObject(Plugin& plugin);
    bool isAllowed(const Plugin& plugin) const;
    bool initialize(Plugin& plugin, const PluginProperties& properties);
    void end(Plugin& plugin);
    void exitAll();
    /// Closes the library, unless one of `records` still needs it.
    void closeLibrary(SharedLibrary* library, const std::filesystem::path& path, const Records& records);
    /// Returns the result of a call into a plug-in, or -1 when the call throws.
    static int32_t call(const std::function<int32_t()>& work);
    /// Works like `call`, for `init` and `exit`, which only one thread at a time may be in.
    static int32_t startOrEnd(const Plugin& plugin, const std::function<int32_t()>& work);

    const Host m_host;
    std::vector<std::wstring> m_directories;

    /// Guards the records; nothing is called under it. Apart from the reported states and `callsInFlight`,
    /// only the thread that has the turn writes them, so that thread may read them without the lock.
    mutable std::mutex m_mutex;
    Records m_plugins; ///< in the order of their first loading
    std::optional<Paused> m_paused;

    std::mutex m_turnMutex; ///< guards the turn's owner, the wanted turns and changes of the phase
    std::condition_variable m_turnChanged;
    std::thread::id m_turnOwner;
    std::deque<const Turn*> m_turnsWanted; ///< served in this order
    std::atomic<Phase> m_phase = Phase::Running;

    LyncInterface m_lyncInterface; ///< used only by the thread that has the turn
    std::atomic<bool> m_keepLyncLibrary = false;
};
