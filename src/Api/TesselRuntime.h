#pragma once

#include "Api/Sessions/SMResult.h"
#include "Portico/Export.h"

class IConfigurationManager;
class IDeviceCache;
class INotificationManagerInt;
class ISessionManager;
class ISessionManagerInt;

/// The framework's front door. A host chooses a role, starts the framework in two steps, reaches the services
/// through the accessors and shuts it down. Everything handed out stays the runtime's: never delete it, and
/// do not use it after the shut-down.
extern "C" {
/// The desktop program: all services. Before `InitTesselRuntime`, as the next one.
TESSEL_API void SetAtriumRunningMode();
/// The short run that only reports to the cloud.
TESSEL_API void SetMetricsRunningMode();

/// First step. 0, also when the framework runs already; -1 when it failed, and then nothing of it is left.
TESSEL_API int InitTesselRuntime();
/// Second step, once, after the first and in one of the two modes above; otherwise only an error in the log.
TESSEL_API void InitTesselSupportModules();
/// Instead of the two steps, for unattended updates: no more than the devices.
TESSEL_API void InitTesselUpdateModules();
/// Returns when all threads of the framework have ended. The framework can be started again.
TESSEL_API void ShutDownTesselRuntime();

// Accessors, from any thread. During the first step they wait for its end; from the beginning of a shut-down
// on there is nothing to hand out.

/// 0; 2 for null; 6, and null written, when there is no session manager.
TESSEL_API SMResult getSessionManager(ISessionManager** out);
/// The same, but `*out` stays untouched when there is none.
TESSEL_API SMResult getSessionManagerInt(ISessionManagerInt** out);
/// 0, or -1 with `*out` untouched for null and when there is none; so are the next two.
TESSEL_API int getConfigManager(IConfigurationManager** out);
TESSEL_API int getNotificationManager(INotificationManagerInt** out);
TESSEL_API int getDeviceCache(IDeviceCache** out);
}
