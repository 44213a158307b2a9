#pragma once

#include "Api/Devices/INotificationManager.h"
#include "Base/Observable.h"

/// One per process, made and owned by the runtime.
class NotificationManager : public INotificationManagerInt {
public:
    DMResult registerForNotificationEvents(INotificationManagerIntEvents* listener) override;
    DMResult unregisterForNotificationEvents(INotificationManagerIntEvents* listener) override;
    void firmwareUpdateStarting() override;
    void firmwareUpdateEnded() override;

private:
    Observable<INotificationManagerIntEvents> m_listeners;
};
