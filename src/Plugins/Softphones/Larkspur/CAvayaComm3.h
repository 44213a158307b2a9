#pragma once

#include "Api/Sessions/SoftphoneTable.h"
#include "Plugins/Softphones/Common/TesselPlugin.h"
#include "Plugins/Softphones/Larkspur/AvayaCallIDMap.h"
#include "Plugins/Softphones/Larkspur/CAvayaPipeClient.h"

#include <atomic>
#include <cstdint>
#include <set>

/// Connects an Avaya softphone: its calls are reported to call control, whose commands become requests to the
/// softphone. Commands have an effect only while the softphone has registered us.
class CAvayaComm3 : public TesselPlugin {
protected:
    CAvayaComm3(int32_t pluginId, const wchar_t* name, const wchar_t* executable,
                ProcWatch_Callback processCallback);

    bool OnSoftphoneAttach(int32_t& retryInterval) override;
    void OnSoftphoneDetach() override;
    void OnSessionCallStateChanged(const CallStateEventArgs& args) override;
    void OnSessionCallRequested(const CallRequestEventArgs& args) override;

private:
    void HandleAvayaCommand(const AvayaArgs& args); ///< on the pipe's thread
    void reportCall(const AvayaArgs& args, ICallCommand& commands);

    AvayaCallIDMap m_callIds;
    std::set<int32_t> m_heardCalls; ///< the ids that the client has named since the pipe was started
    std::atomic<bool> m_registered = false;
    CAvayaPipeClient m_pipeClient; ///< last, so that its threads end first
};

class CLarkspurPlugin : public CAvayaComm3 {
public:
    CLarkspurPlugin()
        : CAvayaComm3(3600, PluginName::Larkspur, PluginExecutable::Larkspur,
                      &ProcWatcher_Callback<CLarkspurPlugin>) {}
};

class CAvayaIXWorkspacePlugin : public CAvayaComm3 {
public:
    CAvayaIXWorkspacePlugin()
        : CAvayaComm3(4500, PluginName::AvayaIXWorkplace, PluginExecutable::AvayaIXWorkPlace,
                      &ProcWatcher_Callback<CAvayaIXWorkspacePlugin>) {}
};
