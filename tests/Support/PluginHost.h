#pragma once

#include "Api/Sessions/IPlugin.h"
#include "Utility/Installation/TesselFrameworkUtil.h"
#include "tests/CallManager/CallManagerFixture.h"
#include "tests/Support/CallHeadset.h"
#include "tests/Support/FakeSessionManager.h"
#include "tests/Support/TemporaryHome.h"

#include <atomic>
#include <filesystem>
#include <string>

/// Test helper: the running framework with a headset, and one softphone plug-in from its module. It stands
/// between the two, so it knows the plug-in's states, session and log lines. One at a time; make it before
/// threads. What cannot be set up throws.
class PluginHost : private FakeSessionManager, private ISessionManagerEvents {
public:
    /// The program lies below a folder named "Resources".
    PluginHost(const char* module, const wchar_t* className, uint16_t productId = 0x0C10);
    ~PluginHost() override;

    const std::filesystem::path& home() const { return m_home.path(); }
    std::filesystem::path framework() const { return bundle() / "Contents/Frameworks/Tesselkit.framework"; }
    /// What the module exports.
    int32_t pluginCount() const;
    PluginProperties properties(int32_t index) const;

    /// The states that the plug-in has reported, one digit each, such as "125".
    std::string states() const;
    [[nodiscard]] bool statesComeTo(const std::string& expected) const;
    /// How many of the plug-in's log lines hold the text.
    int logged(const std::string& text) const;
    /// Gives the plug-in a command for its session's call, or a notice of the session manager. Returns false
    /// when the plug-in refuses the command.
    bool command(const CallStateEventArgs& args) { return session.load()->fireCallStateChanged(args); }
    void notice(const CallStateEventArgs& args) { m_listener.load()->OnCallStateChanged(args); }
    std::wstring headsetPath() const;
    [[nodiscard]] bool headsetComesTo(CallHeadset::Output output, bool isOn = true) const;

    ISessionManager* sessions = nullptr;
    ISessionManagerInt* sessionsInt = nullptr;
    std::atomic<Session*> session = nullptr; ///< the plug-in's, while it has one
    EventRecord calls;                       ///< what the session manager's listeners hear

private:
    std::filesystem::path bundle() const { return home() / "Resources/Corvex Atrium"; }

    bool OnCallStateChanged(const CallStateEventArgs& args) override;
    bool OnDeviceStateChanged(const DeviceStateEventArgs&) override { return true; }

    SMResult setPluginStatus(int32_t id, PluginState state) override;
    SMResult registerSession(const wchar_t* name, int32_t id, ISession** made) override;
    SMResult unregisterSession(ISession* ended) override;
    SMResult registerCallback(ISessionManagerEvents* events) override;
    LogFunction GetLoggerProxy() override;
    // clang-format off
    SMResult unregisterCallback(ISessionManagerEvents* events) override          { return sessions->unregisterCallback(events); }
    SMResult getUserPreference(IUserPreference** preference) override            { return sessions->getUserPreference(preference); }
    SMResult getActiveDevice(IDevice** device) override                          { return sessions->getActiveDevice(device); }
    SMResult getDeviceForPath(const wchar_t* path, IDevice** device) override    { return sessions->getDeviceForPath(path, device); }
    SMResult getDevices(IDeviceGroup** devices) override                         { return sessionsInt->getDevices(devices); }
    SMResult SetActiveDevice(int32_t productId) override                         { return sessionsInt->SetActiveDevice(productId); }
    int32_t AddProcWatch(const wchar_t* name, ProcWatch_Callback to) override    { return sessionsInt->AddProcWatch(name, to); }
    int32_t RemoveProcWatch(const wchar_t* name, ProcWatch_Callback to) override { return sessionsInt->RemoveProcWatch(name, to); }
    // clang-format on

    const TemporaryHome m_home{TemporaryHome::Tmp::Own};
    const Corvex::InstalledProgram m_program{bundle()};
    const VirtualBus m_bus;
    void* const m_module;
    IPlugin* m_plugin = nullptr;
    std::atomic<ISessionManagerEvents*> m_listener = nullptr;

public:
    CallHeadset headset; ///< after the bus
};
