#pragma once

#include "Portico/Export.h"

class IBatteryWatcher;
class IUpdateNotifier;

/// The services that exist only for the desktop program. May be called from any thread. What it hands out is
/// valid until the runtime's shutdown.
class ICorvexAtriumAPI {
public:
    virtual bool IsAnyDFUOngoing() = 0;
    virtual IBatteryWatcher* getBatteryWatcher() = 0;
    /// Returns null when there is no notifier.
    virtual IUpdateNotifier* getUpdateNotifier() = 0;
    virtual ~ICorvexAtriumAPI() = default;
};

/// Returns null before `InitTesselSupportModules`, in any running mode but the desktop program's, and once a
/// shutdown has begun.
extern "C" TESSEL_API ICorvexAtriumAPI* getCorvexAtriumAPI();
