#pragma once

#include "DeviceManager/Interfaces/INotificationManager.h"
#include "Utility/Observable.h"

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
