#pragma once

#include "Base/Timer.h"
#include "DeviceManager/Common/DeviceMute.h"
#include "DeviceManager/Common/HostCommandQuery.h"

#include <atomic>
#include <initializer_list>
#include <mutex>

class IDevice;
class IDeviceAttributes;

/// The host command of devices with a request protocol of their own. While signed on, the host tells them
/// every second that it is still there. What the device reports reaches this object through `UloEvent`.
///
/// Any thread may use it. The device owns the object and outlives it; its attributes exist before.
class UloCommand final : public IHostCommandDisposable {
public:
    explicit UloCommand(IDevice* device);

    void Release() override { delete this; }

    IHostCommandQuery* getQuery() override { return &m_query; }
    DMResult setRing(bool on) override;
    DMResult getAudioState(AudioState& state) const override;
    DMResult setAudioState(AudioState state) override;
    DMResult getMute(bool& muted) const override;
    DMResult registerCommand(RegistrationType type) override;
    DMResult getVersion(VersionType type, wchar_t* text, uint32_t length) const override;
    bool isSupported(FeatureType) const override { return false; }

    DMResult SetSignOn(bool on); ///< starts and ends the heartbeat; switching it on again does no harm
    DMResult EnableAudio(bool on);
    void GetFirmwareVersion(); ///< asks the device, unless the version is known
    bool GetVoipReady() const { return m_voipReady; }

    // The device's events object calls these.
    void SetAudioEnabled(bool on) { m_audioEnabled = on; }
    void SetVoipReady(bool ready) { m_voipReady = ready; }
    void SetBaseVersion(int32_t version) { m_baseVersion = version; }

    /// Sends a request code with its parameters. Returns false when the device does not take it, or when it
    /// does not fit into a report.
    bool SendOutputRequest(std::initializer_list<uint8_t> request);

private:
    ~UloCommand() override = default;

    void KeepAlive();

    IDevice* const m_device;
    IDeviceAttributes* m_attributes = nullptr;
    const std::shared_ptr<DeviceMute> m_mute;
    std::atomic<bool> m_audioEnabled = false;
    std::atomic<bool> m_voipReady = false;
    std::atomic<int32_t> m_baseVersion = 0; ///< 0 until the device tells it
    HostCommandQuery m_query{this};

    std::mutex m_signOnMutex; ///< one sign-on or sign-off at a time; the heartbeat never takes it
    std::atomic<bool> m_signedOn = false;
    Corvex::Timer m_keepAliveTimer{"Timer_UloCommand_KeepAliveTimer"}; // declared last, so it stops first
};
