#pragma once

#include "CallManager/Sessions/SMResult.h"

class IConfigurationManager;
class IDeviceCache;
class INotificationManagerInt;
class ISessionManager;
class ISessionManagerInt;

#define TESSEL_API __attribute__((visibility("default")))

/// The framework's front door. A host chooses a role, starts the framework in two steps, reaches the services
/// through the accessors and shuts it down. Everything handed out stays the runtime's: never delete it, and
/// do not use it after the shut-down.
extern "C" {
/// The desktop program: all services. Before `InitTesselRuntime`, as the next one.
TESSEL_API void SetAtriumRunningMode();
/// The short run that only reports to the cloud.
TESSEL_API void SetMetricsRunningMode();

/// First step; always 0. Does nothing when the framework runs.
TESSEL_API int InitTesselRuntime();
/// Second step, once, after the first and in one of the two modes above.
TESSEL_API void InitTesselSupportModules();
TESSEL_API void ShutDownTesselRuntime();

// Accessors. While a start or a shut-down runs they wait for its end: never call them from what it waits for.

/// 0; 2 for null; 6, and null written, when there is no session manager.
TESSEL_API SMResult getSessionManager(ISessionManager** out);
/// The same, but `*out` stays untouched when there is none.
TESSEL_API SMResult getSessionManagerInt(ISessionManagerInt** out);
/// 0, or -1 with `*out` untouched for null and when there is none; so are the next two.
TESSEL_API int getConfigManager(IConfigurationManager** out);
TESSEL_API int getNotificationManager(INotificationManagerInt** out);
TESSEL_API int getDeviceCache(IDeviceCache** out);
}
