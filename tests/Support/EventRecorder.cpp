#include "tests/Support/EventRecorder.h"

#include "tests/Support/Eventually.h"

std::string EventLog::take(size_t count) {
    std::unique_lock lock(m_mutex);
    m_changed.wait_for(lock, kWaitLimit, [&] { return m_lines.size() >= count; });
    std::string text;
    for (const std::string& line : m_lines)
        text += (text.empty() ? "" : "; ") + line;
    m_lines.clear();
    return text;
}

DeviceEventsRecorder::DeviceEventsRecorder(IDeviceEvents& events) {
    subscribe(events, &IDeviceEvents::regCbDeviceEvents);
    subscribe(events, &IDeviceEventsExt::regCbDeviceEventsExt);
    subscribe(events, &IBaseEvents::regCbBaseEvents);
    subscribe(events, &IMobilePresenceEvents::regCbMobilePresenceEvents);
    subscribe(events, &IMOCEvents::regCbMOCEvents);
    subscribe(events, &IAudioSenseEvents::regCbAudioSenseEvents);
    subscribe(events, &IHIDPipeEvents::regCbHIDPipeEvents);
    subscribe(events, &IDFUEvents::registerCallback);
}

void DeviceEventsRecorder::onBatteryLevelChanged(const BatteryLevelEventArgs& args) {
    log.add("battery ", args.level);
}

void DeviceEventsRecorder::onHeadsetStateChanged(const HeadsetStateEventArgs& args) {
    headsetState = args;
    log.add("state ", args.state);
}

void DeviceEventsRecorder::onBaseEventReceived(const BaseEventArgs& args) {
    base = args;
    log.add("base ", args.type);
}

void DeviceEventsRecorder::onPresenceChanged(const MobilePresenceEventArgs& args) {
    log.add("presence ", args.state, " '", args.callerId, "'");
}

void DeviceEventsRecorder::onMOCStateChanged(const MOCEventArgs& args) {
    log.add("moc state ", args.on, " ", args.mocState);
}

void DeviceEventsRecorder::onMOCHookChanged(const MOCEventArgs& args) {
    log.add("moc hook ", args.on, " ", args.mocState);
}

void DeviceEventsRecorder::onAudioSenseChanged(const AudioSenseEventArgs& args) {
    log.add("sense ", args.state, " ", args.kind);
}

void DeviceEventsRecorder::onHIDPipeEventReceived(const HIDPipeEventArgs& args) {
    log.add("pipe ", args.type, " ", args.length, " ", int{args.data[3]});
}

void DeviceEventsRecorder::onDFUEventReceived(const DFUEventArgs& args) {
    log.add("dfu ", args.getEventType(), " ", args.getEventStatus(), " ", args.getEventState());
}

void ListenerRecorder::onHeadsetButtonPressed(const DeviceListenerEventArgs& args) {
    add("button ", args, args.headsetButton);
}

void ListenerRecorder::onHeadsetStateChanged(const DeviceListenerEventArgs& args) {
    add("state ", args, args.headsetStateChange);
}

void ListenerRecorder::onBaseButtonPressed(const DeviceListenerEventArgs& args) {
    add("base button ", args, args.baseButton);
}

void ListenerRecorder::onBaseStateChanged(const DeviceListenerEventArgs& args) {
    add("base state ", args, args.baseStateChange);
}

void ListenerRecorder::onATDStateChanged(const DeviceListenerEventArgs& args) {
    add("atd ", args, args.atdStateChange);
}

void ListenerRecorder::add(const char* kind, const DeviceListenerEventArgs& args, int value) {
    {
        const std::lock_guard lock(m_mutex);
        last = args;
    }
    log.add(kind, value);
}
