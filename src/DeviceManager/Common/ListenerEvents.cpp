#include "DeviceManager/Common/ListenerEvents.h"

#include <iterator>

DeviceListenerEventArgs ListenerEvents::makeArgs(DeviceListenerEventType type) const {
    DeviceListenerEventArgs args{.eventType = type};
    m_devicePath.copy(args.devicePath, std::size(args.devicePath) - 1);
    return args;
}

void ListenerEvents::headsetButton(HeadsetButton button) {
    DeviceListenerEventArgs args = makeArgs(DL_EVENT_HEADSET_BUTTON);
    args.headsetButton = button;
    m_callbacks.fire(&IDeviceListenerCallback::onHeadsetButtonPressed, args);
}

void ListenerEvents::headsetState(HeadsetStateChange change) {
    DeviceListenerEventArgs args = makeArgs(DL_EVENT_HEADSET_STATE);
    args.headsetStateChange = change;
    m_callbacks.fire(&IDeviceListenerCallback::onHeadsetStateChanged, args);
}

void ListenerEvents::audioState(AudioState state) {
    switch (state) {
    case AUDIO_STATE_MONOON:
        return headsetState(HS_STATE_CHANGE_MONO_ON);
    case AUDIO_STATE_MONOOFF:
        return headsetState(HS_STATE_CHANGE_MONO_OFF);
    default:
        return headsetState(HS_STATE_CHANGE_UNKNOWN);
    }
}

void ListenerEvents::muteState(bool muted) {
    headsetState(muted ? HS_STATE_CHANGE_MUTE_ON : HS_STATE_CHANGE_MUTE_OFF);
}

void ListenerEvents::baseButton(BaseButton button, uint32_t dialedKey) {
    DeviceListenerEventArgs args = makeArgs(DL_EVENT_BASE_BUTTON);
    args.baseButton = button;
    args.dialedKey = dialedKey;
    m_callbacks.fire(&IDeviceListenerCallback::onBaseButtonPressed, args);
}

void ListenerEvents::baseState(BaseStateChange change) {
    DeviceListenerEventArgs args = makeArgs(DL_EVENT_BASE_STATE);
    args.baseStateChange = change;
    m_callbacks.fire(&IDeviceListenerCallback::onBaseStateChanged, args);
}

void ListenerEvents::atdState(ATDStateChange change) {
    DeviceListenerEventArgs args = makeArgs(DL_EVENT_ATD_STATE);
    args.atdStateChange = change;
    m_callbacks.fire(&IDeviceListenerCallback::onATDStateChanged, args);
}
