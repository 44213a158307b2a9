#include "TesselRuntime/CorvexAtriumAPI.h"

#include "Api/Firmware/IUpdateRequester.h"
#include "Base/Guarded.h"
#include "Base/Trace.h"

CorvexAtriumAPI::CorvexAtriumAPI(IDeviceManager* deviceManager, std::weak_ptr<IUpdateNotifier> updateNotifier,
                                 INotificationManagerInt* notificationManager,
                                 ISessionManagerInt* sessionManager,
                                 IConfigurationManager* configurationManager)
    : m_batteryWatcher(deviceManager, notificationManager, sessionManager, configurationManager),
      m_updateNotifier(std::move(updateNotifier)) {}

void CorvexAtriumAPI::Init() {
    FUNCLOG;
    m_start = std::async(std::launch::async, [this] { m_batteryWatcher.Init(); });
}

void CorvexAtriumAPI::Exit() {
    FUNCLOG;
    if (!m_start.valid()) return;
    guarded("The battery watcher had failed to start: ", [this] { m_start.get(); });
    m_batteryWatcher.Exit();
}

bool CorvexAtriumAPI::IsAnyDFUOngoing() {
    IUpdateRequester* requester = nullptr;
    return getUpdateRequester(&requester) == 0 && requester->IsAnyDFUongoing();
}
