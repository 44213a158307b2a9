#pragma once

#include "Api/Devices/IExtendedVersion.h"
#include "Api/Devices/IPeripheralDevice.h"
#include "DeviceManager/Common/DeviceMute.h"
#include "DeviceManager/Common/SharedByDevice.h"
#include "DeviceManager/FirstGeneration/SimpleHostCommand.h"

#include <atomic>

/// A USB adapter that takes sign-on, audio and ring in one feature report. It does not tell its mute state
/// nor its versions when asked, only by reports, which `Tq58Event` decodes.
class Tq58Command final : public SimpleHostCommand, public IExtendedVersion, public IPeripheralDevice {
public:
    explicit Tq58Command(IDevice* device)
        : SimpleHostCommand(device), m_mute(sharedByDevice<DeviceMute>(device)) {}

    // IHostCommand
    DMResult setRing(bool on) override;
    DMResult getAudioState(AudioState& state) const override;
    DMResult setAudioState(AudioState state) override;
    DMResult getMute(bool& muted) const override;
    /// With REGISTRATION_ATTACH it asks for the versions and returns DM_RESULT_FAIL.
    DMResult registerCommand(RegistrationType type) override;
    DMResult getVersion(VersionType type, wchar_t* text, uint32_t length) const override;
    bool isSupported(FeatureType feature) const override;

    // IExtendedVersion
    int32_t getProductId() const override { return m_productId; }
    int32_t getVersionNumber() const override { return m_versionNumber; }

    // IPeripheralDevice. The adapter cannot reach its host device, so the operations on that succeed and do
    // nothing.
    bool isPeripheralDevice() const override;
    DMResult getHostDeviceProductId(uint32_t&) const override { return DM_RESULT_SUCCESS; }
    DMResult getHostDeviceVersion(VersionType, uint32_t&) const override { return DM_RESULT_SUCCESS; }
    DMResult setHostDeviceDFUMode() override { return DM_RESULT_SUCCESS; }

    // The device's events object calls these.
    void setProductId(int32_t id) { m_productId = id; }
    void setVersionNumber(int32_t version) { m_versionNumber = version; }

private:
    /// Writes the feature report with these buttons on, all others off.
    DMResult writeFeatures(std::initializer_list<uint16_t> buttons, bool ring = false);
    DMResult SetTq58Usages(); ///< claims the adapter and sends `m_audio` and `m_ring`
    DMResult signOn(std::initializer_list<uint16_t> buttons);
    DMResult GetTavikVersion(); ///< asks for product id and version number; takes 100 ms

    const std::shared_ptr<DeviceMute> m_mute;
    std::atomic<AudioState> m_audioState = AUDIO_STATE_UNKNOWN; ///< the state that was last requested
    std::atomic<bool> m_audio = false;
    std::atomic<bool> m_ring = false;
    std::atomic<int32_t> m_productId = 0;
    std::atomic<int32_t> m_versionNumber = 0;
};
