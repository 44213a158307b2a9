#pragma once

#include "Api/Updates/EnterpriseConnector.h"

#include <memory>

class IConfigurationManager;
class IDeviceManager;
class INotificationManagerInt;
class ISessionManager;
class ISessionManagerInt;
class IUpdateHandler;

namespace Cloud {

enum class CloudConnectorMode {
    Full = 0,
    Metrics = 1, ///< signs in and delivers stored reports, but looks for no updates
};

/// The services must outlive the connector. `configuration` is required, and so is `updateHandler` in the
/// full mode; the others may be null.
struct ConnectorServices {
    IDeviceManager* deviceManager = nullptr;
    ISessionManager* sessionManager = nullptr;
    ISessionManagerInt* sessionManagerInt = nullptr;
    IConfigurationManager* configuration = nullptr;
    IUpdateHandler* updateHandler = nullptr;
    INotificationManagerInt* notificationManager = nullptr;
};

/// Makes the connector to the cloud in the client mode "XQPRO", and otherwise the one to a network share.
/// Returns null for a share in the metrics mode.
///
/// A connector is stopped at first. It stops itself while a firmware update runs or the computer sleeps, and
/// starts afterwards. All its operations may be called from any thread, except that its listeners must not
/// call `Init`, `Exit` or the destructor. `Init` returns at once. `Exit` waits for the requests that are
/// queued, 10 seconds at most, and for the device, directory or share that a poll is just asking. The
/// destructor stops it first.
std::unique_ptr<EnterpriseConnector> makeConnector(const ConnectorServices& services,
                                                   CloudConnectorMode mode);

} // namespace Cloud
