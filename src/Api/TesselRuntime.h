#pragma once

#include "Api/Sessions/SMResult.h"
#include "Portico/Export.h"

class EnterpriseConnector;
class IConfigurationManager;
class IDeviceCache;
class INotificationManagerInt;
class ISessionManager;
class ISessionManagerInt;
class ISilentUpdater;
class IUpdateHandler;

/// Starts and stops the framework. A host program chooses a running mode, starts the framework in two steps,
/// reaches the services through the accessors and shuts it down. The runtime owns every object that it hands
/// out: never delete one, and do not use it after the shutdown.
extern "C" {
/// Chooses the mode of the desktop program, with all services. Call it before `InitTesselRuntime`.
TESSEL_API void SetAtriumRunningMode();
/// Chooses the mode of the short run that only reports to the cloud. Call it before `InitTesselRuntime`.
TESSEL_API void SetMetricsRunningMode();

/// The first step of the start. Returns 0 on success or when the framework is already running. Returns -1 on
/// failure, and leaves nothing running then.
TESSEL_API int InitTesselRuntime();
/// The second step of the start. Call it once, after `InitTesselRuntime` and in one of the two modes above;
/// otherwise it only logs an error.
TESSEL_API void InitTesselSupportModules();
/// Replaces both steps for unattended updates, and starts only the device services.
TESSEL_API void InitTesselUpdateModules();
/// Stops the framework, after letting a running update finish. Returns when all threads of the framework have
/// ended. The framework can be started again.
TESSEL_API void ShutDownTesselRuntime();

// The accessors may be called from any thread. While `InitTesselRuntime` runs they wait for it to finish.
// Once a shutdown has begun they hand out nothing.

/// Stores the session manager in `*out`. Returns SM_RESULT_INVALID_ARGUMENT when `out` is null. Stores null
/// and returns SM_RESULT_NO_SESSION_MANAGER when there is no session manager.
TESSEL_API SMResult getSessionManager(ISessionManager** out);
/// Works like `getSessionManager`, but leaves `*out` unchanged when there is no session manager.
TESSEL_API SMResult getSessionManagerInt(ISessionManagerInt** out);
/// Each of these stores its service in `*out` and returns 0. It returns -1 and stores nothing when
/// `out` is null or the service does not exist.
TESSEL_API int getConfigManager(IConfigurationManager** out);
TESSEL_API int getNotificationManager(INotificationManagerInt** out);
TESSEL_API int getDeviceCache(IDeviceCache** out);
TESSEL_API int getUpdateCoordinator(IUpdateHandler** out);
TESSEL_API int getEnterpriseConnector(EnterpriseConnector** out);
TESSEL_API int getSilentUpdater(ISilentUpdater** out);
}
