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
    std::string take(size_t count = 0);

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
    explicit DeviceEventsRecorder(IDeviceEvents& events);

    void onTalkButtonPressed(const DeviceEventArgs& args) override { log.add("talk ", args.button); }
    void onButtonPressed(const DeviceEventArgs& args) override { log.add("button ", args.button); }
    void onMuteStateChanged(const DeviceEventArgs& args) override { log.add("mute ", args.mute); }
    void onAudioStateChanged(const DeviceEventArgs& args) override { log.add("audio ", args.audioState); }
    void onFlashButtonPressed(const DeviceEventArgs& args) override { log.add("flash ", args.button); }
    void onSmartButtonPressed(const DeviceEventArgs& args) override { log.add("smart ", args.button); }
    void onBatteryLevelChanged(const BatteryLevelEventArgs& args) override;
    void onHeadsetStateChanged(const HeadsetStateEventArgs& args) override;
    void onBaseEventReceived(const BaseEventArgs& args) override;
    void onPresenceChanged(const MobilePresenceEventArgs& args) override;
    void onMOCStateChanged(const MOCEventArgs& args) override;
    void onMOCHookChanged(const MOCEventArgs& args) override;
    void onMOCEvent(const MOCEventArgs& args) override { log.add("moc ", args.on, " ", args.mocState); }
    void onAudioSenseChanged(const AudioSenseEventArgs& args) override;
    void onHIDPipeEventReceived(const HIDPipeEventArgs& args) override;
    void onDFUEventReceived(const DFUEventArgs& args) override;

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

    void onHeadsetButtonPressed(const DeviceListenerEventArgs& args) override;
    void onHeadsetStateChanged(const DeviceListenerEventArgs& args) override;
    void onBaseButtonPressed(const DeviceListenerEventArgs& args) override;
    void onBaseStateChanged(const DeviceListenerEventArgs& args) override;
    void onATDStateChanged(const DeviceListenerEventArgs& args) override;

    EventLog log;
    DeviceListenerEventArgs last;

private:
    void add(const char* kind, const DeviceListenerEventArgs& args, int value);

    std::mutex m_mutex; ///< several threads of a device tell events
};
