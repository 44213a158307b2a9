#include "TesselRuntime/SessionBatteryWatcher.h"

#include "Api/Configuration/IConfigurationManager.h"

SessionBatteryWatcher::SessionBatteryWatcher(IDeviceManager* deviceManager,
                                             INotificationManagerInt* notificationManager,
                                             ISessionManagerInt* sessionManager,
                                             IConfigurationManager* configurationManager)
    : BatteryWatcher(deviceManager, notificationManager), m_sessionManager(sessionManager),
      m_configurationManager(configurationManager) {}

SessionBatteryWatcher::~SessionBatteryWatcher() {
    if (m_sessionManager) m_sessionManager->unregCbPluginEvents(this);
}

void SessionBatteryWatcher::Init() {
    FUNCLOG;
    if (m_sessionManager) m_sessionManager->regCbPluginEvents(this);
    Settings settings;
    if (m_configurationManager) {
        settings.callControl = m_configurationManager->GetCallControl();
        settings.updatesOnly = m_configurationManager->GetClientMode() == CLIENT_MODE_DFU;
    }
    BatteryWatcher::Init(settings);
}

void SessionBatteryWatcher::Exit() {
    FUNCLOG;
    BatteryWatcher::Exit();
    if (m_sessionManager) m_sessionManager->unregCbPluginEvents(this);
}
