#pragma once

#include "Api/Sessions/IPlugin.h"
#include "Api/Sessions/ISessionManager.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "Api/Sessions/Singleton.h"
#include "Base/SerialQueue.h"
#include "Base/Timer.h"
#include "Plugins/Services/Foxglove/CDeviceContainer.h"
#include "Plugins/Services/Foxglove/CUserPlugin.h"
#include "Plugins/Services/Foxglove/Http/HttpServer.h"
#include "Plugins/Services/Foxglove/IConfigSafeServerHost.h"

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

/// The web-service plug-in: it owns the two servers, the registered clients and the device sessions. The
/// services reach it through `plugin()`.
///
/// Its mutexes guard tables only: the framework is never called under them, because it calls back with locks
/// of its own held.
class CPluginInterface : public IPlugin, public IConfigSafeServerHost {
public:
    int32_t init(ISessionManager* sessionManager, ISessionManagerInt* sessionManagerInt) override;
    int32_t exit() override;
    int32_t getPluginName(wchar_t* buffer, int32_t capacity) override;

    CSResult setSettings(const wchar_t* path, const wchar_t* address, const wchar_t* port,
                         Protocol protocol) override;
    CSResult getSettings(wchar_t* path, wchar_t* address, wchar_t* port, int32_t pathSize,
                         int32_t addressSize, int32_t portSize, Protocol protocol) const override;

    /// Returns null before `init` and after `exit`. Commands must expect that, because other programs may
    /// start a server by `setSettings` alone.
    ISessionManager* sessionManager() { return m_sessionManager; }
    ISessionManagerInt& sessionManagerInt() { return *m_sessionManagerInt; }
    /// Returns a proxy for the active device, or null while none is attached. All threads share it, so ask it
    /// only for values: the objects that it hands out end when another device becomes active.
    DevicePtr getActiveDevice();
    /// Returns a new object, for the caller alone, for the device that is active now, or null.
    DevicePtr findActiveDevice();
    bool hasActiveDevice();
    /// The state of every call, for whichever program polls first.
    EventQueue<int>& callStates() { return m_events.states; }

    // Registered clients, by name.

    static constexpr size_t kLongestName = 1024;
    enum class Registration { Done, NameTaken, TooMany };
    Registration addPlugin(const std::wstring& name);
    bool removePlugin(const std::wstring& name);
    /// For the client's own requests: the client is no longer silent.
    CUserPluginPtr getPluginByName(const std::wstring& name);
    std::vector<std::string> getPluginNameList();

    // Device sessions, by session id or client name.

    /// Makes a session and returns its id. Returns an empty text when no device is attached or there are too
    /// many sessions.
    std::wstring internalAttach();
    bool internalRelease(const std::wstring& id);
    /// Returns null when there is no such session. For a registered client it makes one, provided that a
    /// device is attached.
    std::shared_ptr<CDeviceContainer> getDeviceContainerBySession(const std::wstring& id);

private:
    using CDeviceContainerPtr = std::shared_ptr<CDeviceContainer>;
    using ContainerTable = std::map<std::wstring, CDeviceContainerPtr>;

    struct ServerInfo {
        std::unique_ptr<Http::Server> server;
        std::wstring path, address, port;
    };
    struct SMEvents : ISessionManagerEvents {
        explicit SMEvents(CPluginInterface& plugin) : plugin(plugin) {}
        bool OnCallStateChanged(const CallStateEventArgs& args) override;
        bool OnDeviceStateChanged(const DeviceStateEventArgs& args) override;
        CPluginInterface& plugin;
        EventQueue<int> states;
    };

    /// Starts or restarts the server. Throws when that fails.
    CSResult startServer(const wchar_t* path, const wchar_t* address, const wchar_t* port, Protocol protocol);
    /// Starts the servers that do not run yet, unless another program has their ports. Throws when that
    /// fails.
    void startServers();
    void registerAtTessel();
    void unregisterFromTessel();
    void shutdownSystem();

    /// Adds the name to the clients, still without a client.
    Registration reserve(const std::wstring& name);
    /// Removes the client that has been silent longest, if that is over a minute. One with a call stays.
    bool dropSilentClient();

    void attachToDevice();
    void detachFromDevice(const std::wstring& path);
    /// Makes a session with this id. Returns false when the id is taken, no device is attached or there are
    /// too many sessions.
    bool internalAttach(const std::wstring& id);
    CDeviceContainerPtr findContainer(const std::wstring& id);
    /// Drops device sessions that no client has used for a minute, and tries again for missing ports.
    void TimerElapsed();

    ISessionManager* m_sessionManager = nullptr;
    ISessionManagerInt* m_sessionManagerInt = nullptr;
    ISession* m_session = nullptr;
    SMEvents m_events{*this};
    /// Device changes are handled on this queue, because the framework reports them while it holds its
    /// call-control lock.
    std::unique_ptr<Platform::SerialQueue> m_deviceChanges;
    mutable std::mutex m_serversMutex;        ///< held while a server starts or stops; no request takes it
    std::map<Protocol, ServerInfo> m_servers; ///< that run
    bool m_waitsForPorts = false;             ///< guarded by the same mutex
    std::string m_certificate; ///< that of the HTTPS server, from its first start on; guarded by it too
    Corvex::Timer m_deadSessionsTimer{"Timer_CPluginInterface_DeadSessions"};

    std::mutex m_deviceMutex;
    DevicePtr m_activeDevice;
    std::wstring m_activeDevicePath;

    std::mutex m_clientsMutex;
    std::map<std::wstring, CUserPluginPtr> m_clients; ///< null while one is being made

    std::mutex m_containersMutex;
    ContainerTable m_containers;
};

/// The one object of the module.
inline CPluginInterface& plugin() {
    return *Singleton<CPluginInterface>::GetInstance();
}
