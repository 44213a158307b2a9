#pragma once

#include "Plugins/Softphones/Common/MacCommonPipe.h"
#include "Plugins/Softphones/Common/TesselPlugin.h"

#include <cstdint>
#include <set>
#include <string>

namespace Jabber {

/// The host's half of the Jabber link. It passes the session's commands and the headset's notices to
/// `Bramble`, and reports the calls of which `Bramble` tells. It listens, and counts as active, while one of
/// the softphone's programs runs, whether or not `Bramble` is there.
class CThistle : public TesselPlugin {
protected:
    using TesselPlugin::TesselPlugin;

private:
    bool OnSoftphoneAttach(int32_t& retryInterval) override;
    void OnSoftphoneDetach() override;
    void OnSessionCallStateChanged(const CallStateEventArgs& args) override;
    bool mustRefuse(const CallStateEventArgs& args) const override;
    void OnTesselCallStateChanged(const CallStateEventArgs& args) override;
    void OnSessionCallRequested(const CallRequestEventArgs& args) override;
    void OnActiveDeviceChanged(const DeviceStateEventArgs& args) override;
    /// Returns an empty text when no attached device has the path.
    std::string GetDeviceNameFromTesselPath(const std::wstring& path) const;
    void sendDeviceMessage(DeviceState state, const std::wstring& path) const;
    void sendActiveDevice() const; ///< also on the pipe's thread

    // On the pipe's thread.
    void HandleJabberCommand(const Message& message);
    void reportCall(const Message& message);

    std::set<int32_t> m_heardCalls; ///< the ids that Jabber has named since the pipe was started
    MacCommonPipe m_pipe{MacCommonPipe::kHostEnd,
                         [this](const Message& message) { HandleJabberCommand(message); }};
};

class CThistlePlugin : public CThistle {
public:
    static constexpr int32_t kId = 3100;
    CThistlePlugin();
};

/// Jabber in a virtual desktop.
class CCorvexVXMEPlugin : public CThistle {
public:
    static constexpr int32_t kId = 3900;
    CCorvexVXMEPlugin();
};

} // namespace Jabber
