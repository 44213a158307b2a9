#include "DeviceManager/Manager/NotificationManager.h"

DMResult NotificationManager::registerForNotificationEvents(INotificationManagerIntEvents* listener) {
    FUNCLOG;
    return m_listeners.subscribe(listener) == m_listeners.RESULT_DONE ? DM_RESULT_SUCCESS : DM_RESULT_FAIL;
}

DMResult NotificationManager::unregisterForNotificationEvents(INotificationManagerIntEvents* listener) {
    FUNCLOG;
    return m_listeners.cancel_subscription(listener) == m_listeners.RESULT_DONE ? DM_RESULT_SUCCESS
                                                                                : DM_RESULT_FAIL;
}

void NotificationManager::firmwareUpdateStarting() {
    FUNCLOG;
    m_listeners.fire_to_all(&INotificationManagerIntEvents::onFirmwareUpdateStarting);
}

void NotificationManager::firmwareUpdateEnded() {
    FUNCLOG;
    m_listeners.fire_to_all(&INotificationManagerIntEvents::onFirmwareUpdateEnded);
}
