#pragma once

#include "Api/Devices/DMResult.h"
#include "DeviceManager/Families/Gorvath/VessaEventArgs.h"

/// What only the wireless DECT family reports. Its threads and registration are those of `IDeviceEvents`.
class IVessaEventsCallback {
public:
    /// Every event of the base comes here, not only its buttons.
    virtual void onBaseButtonPressed(const VessaBaseEventArgs& args) = 0;
    virtual void onCallMuteChanged(const CallMuteEventArgs& args) = 0;
    virtual void onDeviceConfigReceived(const DeviceConfigEventArgs& args) = 0;
    virtual void onDeviceVersionReceived(const DeviceVersionEventArgs& args) = 0;

protected:
    virtual ~IVessaEventsCallback() = default;
};

class IVessaEvents {
public:
    virtual DMResult regCbVessaEvents(IVessaEventsCallback* callback) = 0;
    virtual DMResult unregCbVessaEvents(IVessaEventsCallback* callback) = 0;

protected:
    virtual ~IVessaEvents() = default;
};
