#pragma once

#include "Api/Devices/INotificationManager.h"
#include "Base/Observable.h"

/// Tells its listeners when a firmware update starts and ends. The runtime makes and owns the only one.
class NotificationManager : public INotificationManagerInt {
public:
    DMResult registerForNotificationEvents(INotificationManagerIntEvents* listener) override;
    DMResult unregisterForNotificationEvents(INotificationManagerIntEvents* listener) override;
    void firmwareUpdateStarting() override;
    void firmwareUpdateEnded() override;

private:
    Observable<INotificationManagerIntEvents> m_listeners;
};
