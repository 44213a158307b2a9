#pragma once

#include "Api/Devices/DMResult.h"

/// Is notified before a firmware update runs and after it has ended. The callbacks run on the update's
/// thread, which waits for them: release the devices before returning.
class INotificationManagerIntEvents {
public:
    virtual void onFirmwareUpdateStarting() = 0;
    virtual void onFirmwareUpdateEnded() = 0;

protected:
    virtual ~INotificationManagerIntEvents() = default;
};

/// Tells its listeners of the start and the end of firmware updates. All operations may be called from any
/// thread.
class INotificationManagerInt {
public:
    /// Returns DM_RESULT_FAIL for a null listener or one that is registered already. The listener is not
    /// owned.
    virtual DMResult registerForNotificationEvents(INotificationManagerIntEvents* listener) = 0;
    /// Returns DM_RESULT_FAIL for a listener that is not registered.
    virtual DMResult unregisterForNotificationEvents(INotificationManagerIntEvents* listener) = 0;
    /// Both return when every listener has returned, and never throw.
    virtual void firmwareUpdateStarting() = 0;
    virtual void firmwareUpdateEnded() = 0;
    virtual ~INotificationManagerInt() = default;
};
