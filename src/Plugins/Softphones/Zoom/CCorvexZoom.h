#pragma once

#include "Api/Sessions/SoftphoneTable.h"
#include "Plugins/Softphones/Common/TesselPlugin.h"
#include "Plugins/Softphones/Zoom/ZoomAPIConnector.h"
#include "Portico/Clock.h"

#include <atomic>
#include <memory>

namespace Zoom {

/// Ties the active headset to the Zoom client, which knows it as an audio device. Zoom names neither calls
/// nor callers, so there is one call, always with the same id and without a contact.
class CCorvexZoom final : private ZoomAPIConnectorListener, public TesselPlugin {
public:
    static constexpr int32_t kId = PluginId::Zoom;
    CCorvexZoom();

private:
    bool OnSoftphoneAttach(int32_t& retryInterval) override;
    void OnSoftphoneDetach() override;
    void OnActiveDeviceChanged(const DeviceStateEventArgs&) override { RegisterAudioDevice(); }
    void OnSessionCallStateChanged(const CallStateEventArgs& args) override;
    void audioCommandCallback(ZMAudioCmdData command) override;
    bool RegisterAudioDevice();

    std::atomic<bool> m_incomingPending = false;  ///< a call rings, so off-hook means that it was answered
    std::atomic<ZMAudioCmdData> m_askedFor{};     ///< the last request to hold or to resume
    std::atomic<Platform::TimePoint> m_askedAt{}; ///< the time of that, until Zoom has answered
    // Used by the worker thread only.
    int32_t m_productId = 0; ///< of the device last registered
    std::unique_ptr<ZoomAPIConnector> m_connector;
};

} // namespace Zoom
