#pragma once

class ICloudValidation;
class IConnectedDeviceProvider;
class IConnectionInfoManager;
class IUpdateStatus;

struct FWUpdReqArgs {
    const char* pid = nullptr; ///< the product whose firmware is to be checked
};

struct UpdateNtfArgs {
    const char* updateId = nullptr;
    bool status = false;
};

/// What the page's API asks of the cloud connector.
class IEnterpriseConnectorRequester {
public:
    /// Returns null for a client that gets its updates from a network share.
    virtual ICloudValidation* getCloudValidator() = 0;
    virtual void SetConnectedDeviceProvider(IConnectedDeviceProvider* provider) = 0;
    virtual void SetUpdateNotificationStatus(const UpdateNtfArgs& args) = 0;
    virtual void CheckForUpdates() = 0;
    virtual void CheckForFWUpdate(const FWUpdReqArgs& args) = 0;

protected:
    ~IEnterpriseConnectorRequester() = default;
};

/// The way to the cloud service, or to a network share of updates. The runtime makes it; the host program
/// starts it, and stops it before the runtime's shutdown.
class EnterpriseConnector : public IEnterpriseConnectorRequester {
public:
    virtual void Init() = 0;
    virtual void Exit() = 0;
    virtual IUpdateStatus* GetUpdateStatusHandler() = 0;
    virtual IConnectionInfoManager* GetConnectionInfoManager() = 0;
    virtual ~EnterpriseConnector() = default;
};
