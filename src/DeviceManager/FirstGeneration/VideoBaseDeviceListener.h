#pragma once

#include "Api/Devices/DMEvent.h"
#include "Base/Trace.h"
#include "DeviceManager/Common/DeviceListenerQuery.h"

class IDevice;

/// The call-control view of a video device, which takes no part in calls: it does nothing and fires nothing.
class VideoBaseDeviceListener final : public IDeviceListenerDisposable {
public:
    explicit VideoBaseDeviceListener(IDevice*) {}

    void Release() override { delete this; }

    IDeviceListenerQuery* getQuery() override { return &m_query; }
    DMResult registerCallback(IDeviceListenerCallback* cb) override { return m_callbacks.subscribe(cb); }
    DMResult unregisterCallback(IDeviceListenerCallback* cb) override {
        return m_callbacks.cancel_subscription(cb);
    }

    DMResult ring(bool) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getAudioState(AudioState&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setAudioState(AudioState) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getMute(bool&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setMute(bool) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult refreshMute() override { return unsupported(__PRETTY_FUNCTION__); }
    bool ignoresMute() const override { return false; }
    bool hasLostMute() const override { return false; }
    AudioCommand lastAudioCommand() const override { return {}; }
    DMResult getDeskrest(bool&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setDeskrest(bool) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getAudioMixerState(int32_t&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setAudioMixerState(int32_t) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getDefaultLine(LineType&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setDefaultLine(LineType) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult inCall(bool) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setActiveLink(LineType, bool) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult isLineActive(LineType, bool&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult hold(LineType, bool) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getHoldState(LineType, bool&) override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getAudioLinkState(AudioLinkState&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult getAudioLocation(AudioLocation&) const override { return unsupported(__PRETTY_FUNCTION__); }
    DMResult setInterfaceMixing(LineType, LineType, bool) override {
        return unsupported(__PRETTY_FUNCTION__);
    }

private:
    ~VideoBaseDeviceListener() override = default;

    static DMResult unsupported(const char* operation) {
        const funclog guard(operation);
        return DM_RESULT_NOT_SUPPORTED;
    }

    DMEvent<IDeviceListenerCallback> m_callbacks;
    DeviceListenerQuery m_query{this};
};
