#pragma once

#include "Api/Devices/IDevice.h"
#include "Api/Devices/IDeviceListener.h"
#include "Api/Devices/IHostCommand.h"
#include "Base/SerialQueue.h"
#include "Plugins/Services/Foxglove/CJSONSerializer.h"
#include "Portico/Clock.h"

#include <array>
#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

using DevicePtr = std::shared_ptr<IDevice>;

/// Kinds of device events; also the bits of a registry or of a poll's "queue".
enum EventLogType : int32_t {
    EVENT_HEADSET_STATE = 2,
    EVENT_HEADSET_BUTTON = 4,
    EVENT_BASE_STATE = 8,
    EVENT_BASE_BUTTON = 16,
    EVENT_ATD_STATE = 64,
};

/// The device side of one session: buffers the active device's events until the client polls, and switches
/// its proximity and acoustic reports. May be used from any thread.
class CDeviceContainer : public IDeviceListenerCallback {
public:
    static constexpr int kAllQueues = 0xFFFF;

    /// `findDevice` returns a new object for the device that is active now, or null.
    explicit CDeviceContainer(std::function<DevicePtr()> findDevice);
    /// Detaches.
    ~CDeviceContainer();

    /// Listens to the device that is active now and no longer to an earlier one; buffered events and settings
    /// stay.
    void attach();
    /// Returns when no event is being delivered any more. Never call it under a lock that the device's
    /// listeners take.
    void detach();

    void onHeadsetButtonPressed(const DeviceListenerEventArgs& args) override;
    void onHeadsetStateChanged(const DeviceListenerEventArgs& args) override;
    void onBaseButtonPressed(const DeviceListenerEventArgs& args) override;
    void onBaseStateChanged(const DeviceListenerEventArgs& args) override;
    void onATDStateChanged(const DeviceListenerEventArgs& args) override;

    /// Returns the newest events of the kinds in `mask`, newest first, and empties the queues of these kinds.
    ListTextSerializable takeEvents(int mask);
    /// How old events may be when they are taken, and how many of a kind are handed out.
    void updateEventTTL(int mask, int milliseconds);
    void updateEventMaxCount(int mask, int count);

    /// The kinds that a poll without a mask takes.
    int getRegistry() const { return m_registry; }
    void setRegistry(int mask) { m_registry = mask; }
    int addRegistry(int mask) { return m_registry |= mask; }
    int removeRegistry(int mask) { return m_registry &= ~mask; }

    void touch() { m_lastActivity = Platform::now(); }
    Platform::Duration getIdle() const { return Platform::now() - m_lastActivity.load(); }

    // To the device.
    int registerForProximity(bool on);
    int registerForAudioIntelligence(bool on);
    std::string GetATDCallerId();

private:
    class CDeviceEvent;

    /// What the container is attached to; either may be null. Each keeps a device proxy of its own alive.
    /// That proxy is never called again: it could reach another device then, which would end the object that
    /// it handed out.
    struct Source {
        std::shared_ptr<IDeviceListener> listener;
        std::shared_ptr<IHostCommand> command;
    };

    /// The events of one kind. There is a queue for each of the sixteen mask bits, but only five get events.
    struct Queue {
        int timeToLive = 30'000;
        int maxCount = 64;
        std::deque<std::shared_ptr<CDeviceEvent>> events;
    };

    void buffer(EventLogType kind, int value, const std::string& suffix = "");
    template <typename Change>
    void changeQueues(int mask, Change change);
    template <typename Interface>
    std::shared_ptr<Interface> hostCommand();
    Source findSource() const;

    const std::function<DevicePtr()> m_findDevice;
    std::atomic<int> m_registry{kAllQueues};
    std::atomic<Platform::TimePoint> m_lastActivity{Platform::now()};
    /// The proximity setting, which is sent again when the headset comes back in range.
    std::atomic<bool> m_proximity{true};

    std::mutex m_attachMutex; ///< one attach or detach at a time
    std::mutex m_mutex;       ///< guards what follows; nothing is called under it
    Source m_source;
    std::array<Queue, 16> m_queues;
    int m_order = 0;

    /// Declared last, so that the requests end before the members that they use. After `detach` they find no
    /// device and return at once.
    Platform::SerialQueue m_requests{"Proximity"};
};
