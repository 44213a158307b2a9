#pragma once

#include "Api/Devices/IDeviceEvents.h"
#include "Api/Devices/InterfaceOf.h"
#include "Base/Trace.h"

#include <type_traits>

namespace detail {

/// Calls the registration when the events object offers it and the listener has its callbacks.
template <typename Events, typename Callback, typename Listener>
void changeSubscription(IDeviceEvents* events, DMResult (Events::*operation)(Callback*), Listener* listener) {
    if constexpr (std::is_base_of_v<Callback, Listener>)
        if (Events* const extension = interfaceOf<Events>(events)) (extension->*operation)(listener);
}

} // namespace detail

/// Subscribes a device listener to all device events that it has callbacks for. Does nothing for null events.
template <typename Listener>
void RegisterForDeviceEvents(IDeviceEvents* events, Listener* listener) {
    FUNCLOG;
    using detail::changeSubscription;
    changeSubscription(events, &IDeviceEvents::regCbDeviceEvents, listener);
    changeSubscription(events, &IDeviceEventsExt::regCbDeviceEventsExt, listener);
    changeSubscription(events, &IBaseEvents::regCbBaseEvents, listener);
    changeSubscription(events, &IMobilePresenceEvents::regCbMobilePresenceEvents, listener);
    changeSubscription(events, &IHIDPipeEvents::regCbHIDPipeEvents, listener);
}

/// Ends these subscriptions; waits for calls of the listener that run on another thread.
template <typename Listener>
void UnRegisterForDeviceEvents(IDeviceEvents* events, Listener* listener) {
    FUNCLOG;
    using detail::changeSubscription;
    changeSubscription(events, &IDeviceEvents::unregCbDeviceEvents, listener);
    changeSubscription(events, &IDeviceEventsExt::unregCbDeviceEventsExt, listener);
    changeSubscription(events, &IBaseEvents::unregCbBaseEvents, listener);
    changeSubscription(events, &IMobilePresenceEvents::unregCbMobilePresenceEvents, listener);
    changeSubscription(events, &IHIDPipeEvents::unregCbHIDPipeEvents, listener);
}
