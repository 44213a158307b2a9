#pragma once

#include "Api/Devices/DMEvent.h"
#include "Api/Devices/IDeviceListener.h"

#include <string>

/// The registered callbacks of one device listener; builds the record of each event and fires it on this
/// thread. Every record carries the device path.
class ListenerEvents {
public:
    explicit ListenerEvents(std::wstring devicePath) : m_devicePath(std::move(devicePath)) {}

    DMResult subscribe(IDeviceListenerCallback* callback) { return m_callbacks.subscribe(callback); }
    DMResult cancel(IDeviceListenerCallback* callback) { return m_callbacks.cancel_subscription(callback); }

    void headsetButton(HeadsetButton button);
    void headsetState(HeadsetStateChange change);
    void audioState(AudioState state); ///< fires the matching headset state
    void muteState(bool muted);
    void baseButton(BaseButton button, uint32_t dialedKey = 0);
    void baseState(BaseStateChange change);
    void atdState(ATDStateChange change);

    const std::wstring& devicePath() const { return m_devicePath; }

private:
    DeviceListenerEventArgs makeArgs(DeviceListenerEventType type) const;

    const std::wstring m_devicePath;
    DMEvent<IDeviceListenerCallback> m_callbacks;
};
