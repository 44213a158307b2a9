#include "DeviceManager/Manager/NotificationManager.h"

#include "DeviceManager/HID/HidAccess.h"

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
    hidal_set_patient(true); // The listeners have let go of the devices.
}

void NotificationManager::firmwareUpdateEnded() {
    FUNCLOG;
    hidal_set_patient(false);
    m_listeners.fire_to_all(&INotificationManagerIntEvents::onFirmwareUpdateEnded);
}
