#pragma once

#include "Api/ITesselRestAPI.h"

#include <memory>
#include <mutex>

class DeviceSettingsCoordinator;
class IConfigurationManager;
class IConnectionInfoManager;
class IDeviceManager;
class IEnterpriseConnectorRequester;
class INotificationManagerInt;
class ISessionManager;
class ISessionManagerInt;
class IUpdateRequester;
class UpdateCoordinator;
class UpdateNotifier;

/// The local REST API: it takes a request apart and hands it to one of its services. The runtime owns it.
///
/// One mutex serves the callers in turn. It is held while a command calls into the framework, which is safe
/// because no listener of the services takes it.
class TesselRestAPI : public ITesselRestAPI {
public:
    /// Each may be null; the commands that need it then answer an error. They outlive this object.
    TesselRestAPI(ISessionManager* sessions, ISessionManagerInt* sessionsInternal,
                  IDeviceManager* deviceManager, IConfigurationManager* configuration,
                  IUpdateRequester* updateRequester, UpdateCoordinator* updateCoordinator,
                  DeviceSettingsCoordinator* settingsCoordinator, UpdateNotifier* updateNotifier,
                  IConnectionInfoManager* connectionInfo, IEnterpriseConnectorRequester* connector,
                  INotificationManagerInt* notifications);
    ~TesselRestAPI() override;

    /// Makes the services. With `withoutCloud` they leave the cloud connector and its connection alone.
    void Init(bool withoutCloud);
    /// Ends what `Init` has made, whatever the argument; every command is unknown afterwards.
    void Exit(bool withoutCloud);

    RTResult Execute(const wchar_t* path, ITesselPostData* postData, wchar_t* answer,
                     int answerSize) override;
    void setPageOpener(std::function<void()> openPage) override;

private:
    struct Services;

    ISessionManager* const m_sessions;
    ISessionManagerInt* const m_sessionsInternal;
    IDeviceManager* const m_deviceManager;
    IConfigurationManager* const m_configuration;
    IUpdateRequester* const m_updateRequester;
    UpdateCoordinator* const m_updateCoordinator;
    DeviceSettingsCoordinator* const m_settingsCoordinator;
    UpdateNotifier* const m_updateNotifier;
    IConnectionInfoManager* const m_connectionInfo;
    IEnterpriseConnectorRequester* const m_connector;
    INotificationManagerInt* const m_notifications;

    std::mutex m_mutex;
    std::unique_ptr<Services> m_services;
};
