#pragma once

#include "Api/Devices/IHostCommand.h"
#include "DeviceManager/Common/HostCommandQuery.h"

class IDevice;

/// The host command of a video device: it tells the device's version and supports nothing else.
class VideoBaseHostCommand final : public IHostCommandDisposable {
public:
    /// The device owns this object and outlives it.
    explicit VideoBaseHostCommand(IDevice* device) : m_device(device) {}

    void Release() override { delete this; }

    IHostCommandQuery* getQuery() override { return &m_query; }
    DMResult setRing(bool) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getAudioState(AudioState&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult setAudioState(AudioState) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getMute(bool&) const override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult registerCommand(RegistrationType) override { return DM_RESULT_NOT_SUPPORTED; }
    DMResult getVersion(VersionType type, wchar_t* text, uint32_t length) const override;
    bool isSupported(FeatureType feature) const override { return feature == FEATURE_TYPE_NO_CALL_CONTROL; }

private:
    ~VideoBaseHostCommand() override = default;

    IDevice* const m_device;
    HostCommandQuery m_query{this};
};
