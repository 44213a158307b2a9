#pragma once

#include "Api/Sessions/ICallEvents.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "CallManager/Sessions/Session.h"

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

/// Test helper: the part of the session manager that the call manager asks: which softphones run, and
/// dialling. Sessions join and leave while others dial; no lock is held while a softphone is called.
class FakeSessionManager : public ISessionManager, public ISessionManagerInt {
public:
    void add(int32_t pluginId, const Session& session);
    void remove(int32_t pluginId);

    SMResult getActive(int32_t pluginId, bool& active) override;
    SMResult MakeCall(int32_t pluginId, IContact* contact) override;

    // clang-format off
    // The call manager asks for nothing of this.
    SMResult registerSession(const wchar_t*, ISession**) override { return none; }
    SMResult unregisterSession(ISession*) override { return none; }
    SMResult setPluginStatus(int32_t, PluginState) override { return none; }
    SMResult setOption(eSessionMgrOption, int32_t) override { return none; }
    SMResult getOption(eSessionMgrOption, int32_t*, int16_t, int16_t*) override { return none; }
    SMResult registerCallback(ISessionManagerEvents*) override { return none; }
    SMResult unregisterCallback(ISessionManagerEvents*) override { return none; }
    SMResult getUserPreference(IUserPreference**) override { return none; }
    SMResult getCallManagerState(ICallManagerState**) override { return none; }
    SMResult getActiveDevice(IDevice**) override { return none; }
    SMResult getDeviceForPath(const wchar_t*, IDevice**) override { return none; }
    SMResult registerSession(const wchar_t*, int32_t, ISession**) override { return none; }
    SMResult regCbPluginEvents(ISessionManagerEventsExt*) override { return none; }
    SMResult unregCbPluginEvents(ISessionManagerEventsExt*) override { return none; }
    SMResult GetPluginProperties(int32_t, PluginMetadata&) override { return none; }
    SMResult LoadPlugin(int32_t) override { return none; }
    SMResult LoadLibfile(const std::string&) override { return none; }
    void SetPluginPaths(const std::vector<std::wstring>&) override {}
    const std::vector<std::wstring>& GetPluginPaths() override { return m_paths; }
    SMResult UnloadPlugin(int32_t) override { return none; }
    SMResult getDevices(IDeviceGroup**) override { return none; }
    SMResult getDevice(const wchar_t*, IDevice**) override { return none; }
    SMResult getHIDDevices(uint16_t, IDeviceGroup**) override { return none; }
    SMResult SetLogLevel(TesselLogLevel) override { return none; }
    SMResult SetCallControl(bool) override { return none; }
    SMResult SetActiveDevice(int32_t) override { return none; }
    SMResult SetActiveDevice(const std::wstring&) override { return none; }
    SMResult GetPluginId(int32_t&, const std::wstring&) override { return none; }
    SMResult GetPluginNameExternal(int32_t, wchar_t*, int32_t) override { return none; }
    SMResult GetPluginName(int32_t, std::wstring&) override { return none; }
    std::vector<ThirdPartyAppPluginEventArgs> GetThirdPartyApps() override { return {}; }
    SMResult regCbDevEvents(ISessionManagerIntDevEvents*) override { return none; }
    SMResult unregCbDevEvents(ISessionManagerIntDevEvents*) override { return none; }
    LogFunction GetLoggerProxy() override { return nullptr; }
    SMResult regVDIEvents(ISessionManagerIntVDIEvents*) override { return none; }
    SMResult unregVDIEvents(ISessionManagerIntVDIEvents*) override { return none; }
    SMResult regSoundscapeEvents(ISessionManagerIntSoundscapeEvents*) override { return none; }
    SMResult unregSoundscapeEvents(ISessionManagerIntSoundscapeEvents*) override { return none; }
    void setSoundscapeThemeDownloadStatus(SoundScaping::DownloadState) override {}
    void setSoundscapeThemePlayTime(double) override {}
    SMResult SetVDIInfo(const VDIInfo&) override { return none; }
    SMResult GetVDIInfo(VDIInfo&) override { return none; }
    bool isAnyCallActive() override { return false; }
    int32_t numOfCallsActive() override { return 0; }
    int32_t AddProcWatch(const wchar_t*, ProcWatch_Callback) override { return 0; }
    int32_t RemoveProcWatch(const wchar_t*, ProcWatch_Callback) override { return 0; }
    // clang-format on

private:
    static constexpr SMResult none = SM_RESULT_NOT_SUPPORTED;

    std::mutex m_mutex;
    std::map<int32_t, std::shared_ptr<Session>> m_sessions;
    const std::vector<std::wstring> m_paths;
};
