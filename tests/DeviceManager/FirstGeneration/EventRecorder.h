#pragma once

#include "Api/Devices/IDeviceListener.h"
#include "DeviceManager/FirstGeneration/BaseDeviceEvents.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <sstream>
#include <string>
#include <vector>

/// Writes down events as short texts, in the order of their arrival, and wakes who waits for them.
class EventLog {
public:
    template <typename... Parts>
    void add(const Parts&... parts) {
        std::ostringstream line;
        (line << ... << parts);
        const std::lock_guard lock(m_mutex);
        m_lines.push_back(line.str());
        m_changed.notify_all();
    }
    /// All lines, joined by "; ", as soon as there are `count`; then forgets them.
    std::string take(size_t count = 0) {
        std::unique_lock lock(m_mutex);
        m_changed.wait_for(lock, std::chrono::seconds(10), [&] { return m_lines.size() >= count; });
        std::string text;
        for (const std::string& line : m_lines)
            text += (text.empty() ? "" : "; ") + line;
        m_lines.clear();
        return text;
    }

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::vector<std::string> m_lines;
};

/// Records everything that the events object of a first-generation device fires, as far as it is of the
/// common kinds.
class DeviceEventsRecorder : public IDeviceEventsCallback,
                             public IDeviceEventsExtCallback,
                             public IBaseEventsCallback,
                             public IMobilePresenceEventsCallback,
                             public IMOCEventsCallback,
                             public IAudioSenseEventsCallback,
                             public IHIDPipeEventsCallback,
                             public IDFUEventsCallback {
public:
    explicit DeviceEventsRecorder(IDeviceEvents& events) {
        subscribe(events, &IDeviceEvents::regCbDeviceEvents);
        subscribe(events, &IDeviceEventsExt::regCbDeviceEventsExt);
        subscribe(events, &IBaseEvents::regCbBaseEvents);
        subscribe(events, &IMobilePresenceEvents::regCbMobilePresenceEvents);
        subscribe(events, &IMOCEvents::regCbMOCEvents);
        subscribe(events, &IAudioSenseEvents::regCbAudioSenseEvents);
        subscribe(events, &IHIDPipeEvents::regCbHIDPipeEvents);
        subscribe(events, &IDFUEvents::registerCallback);
    }

    void onTalkButtonPressed(const DeviceEventArgs& args) override { log.add("talk ", args.button); }
    void onButtonPressed(const DeviceEventArgs& args) override { log.add("button ", args.button); }
    void onMuteStateChanged(const DeviceEventArgs& args) override { log.add("mute ", args.mute); }
    void onAudioStateChanged(const DeviceEventArgs& args) override { log.add("audio ", args.audioState); }
    void onFlashButtonPressed(const DeviceEventArgs& args) override { log.add("flash ", args.button); }
    void onSmartButtonPressed(const DeviceEventArgs& args) override { log.add("smart ", args.button); }
    void onBatteryLevelChanged(const BatteryLevelEventArgs& args) override {
        log.add("battery ", args.level);
    }
    void onHeadsetStateChanged(const HeadsetStateEventArgs& args) override {
        headsetState = args;
        log.add("state ", args.state);
    }
    void onBaseEventReceived(const BaseEventArgs& args) override {
        base = args;
        log.add("base ", args.type);
    }
    void onPresenceChanged(const MobilePresenceEventArgs& args) override {
        log.add("presence ", args.state, " '", args.callerId, "'");
    }
    void onMOCStateChanged(const MOCEventArgs& args) override {
        log.add("moc state ", args.on, " ", args.mocState);
    }
    void onMOCHookChanged(const MOCEventArgs& args) override {
        log.add("moc hook ", args.on, " ", args.mocState);
    }
    void onMOCEvent(const MOCEventArgs& args) override { log.add("moc ", args.on, " ", args.mocState); }
    void onAudioSenseChanged(const AudioSenseEventArgs& args) override {
        log.add("sense ", args.state, " ", args.kind);
    }
    void onHIDPipeEventReceived(const HIDPipeEventArgs& args) override {
        log.add("pipe ", args.type, " ", args.length, " ", int{args.data[3]});
    }
    void onDFUEventReceived(const DFUEventArgs& args) override {
        log.add("dfu ", args.getEventType(), " ", args.getEventStatus(), " ", args.getEventState());
    }

    EventLog log;
    HeadsetStateEventArgs headsetState; ///< the last ones
    BaseEventArgs base;

private:
    template <typename Events, typename Callback>
    void subscribe(IDeviceEvents& events, DMResult (Events::*operation)(Callback*)) {
        if (auto* const offered = dynamic_cast<Events*>(&events)) (offered->*operation)(this);
    }
};

/// Records the call-control events of a device listener.
class ListenerRecorder : public IDeviceListenerCallback {
public:
    explicit ListenerRecorder(IDeviceListener& listener) { listener.registerCallback(this); }

    void onHeadsetButtonPressed(const DeviceListenerEventArgs& args) override {
        add("button ", args, args.headsetButton);
    }
    void onHeadsetStateChanged(const DeviceListenerEventArgs& args) override {
        add("state ", args, args.headsetStateChange);
    }
    void onBaseButtonPressed(const DeviceListenerEventArgs& args) override {
        add("base button ", args, args.baseButton);
    }
    void onBaseStateChanged(const DeviceListenerEventArgs& args) override {
        add("base state ", args, args.baseStateChange);
    }
    void onATDStateChanged(const DeviceListenerEventArgs& args) override {
        add("atd ", args, args.atdStateChange);
    }

    EventLog log;
    DeviceListenerEventArgs last;

private:
    void add(const char* kind, const DeviceListenerEventArgs& args, int value) {
        last = args;
        log.add(kind, value);
    }
};
