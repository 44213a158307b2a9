#pragma once

#include "Api/Sessions/ISessionManagerInt.h"
#include "DeviceManager/Manager/BatteryWatcher.h"

class IConfigurationManager;

/// The battery watcher of the desktop program: it watches as the configuration says, and follows the session
/// manager when call control is switched. Any of the managers may be null; they outlive it.
class SessionBatteryWatcher final : public BatteryWatcher, private ISessionManagerEventsExt {
public:
    SessionBatteryWatcher(IDeviceManager* deviceManager, INotificationManagerInt* notificationManager,
                          ISessionManagerInt* sessionManager, IConfigurationManager* configurationManager);
    ~SessionBatteryWatcher() override;

    /// Starts watching. Call it once, after the construction.
    void Init();
    void Exit();

private:
    void onPluginStateChanged(const PluginEventArgs&) override {}
    void onCallControlChanged(const bool& enabled) override { BatteryWatcher::onCallControlChanged(enabled); }
    void onThirdPartyAppRegisterStatusChanged(const ThirdPartyAppPluginEventArgs&) override {}

    ISessionManagerInt* const m_sessionManager;
    IConfigurationManager* const m_configurationManager;
};
