#pragma once

#include "Api/Devices/DMResult.h"
#include "Api/Devices/IDisposable.h"
#include "Api/Firmware/BTDeviceSettingParams.h"
#include "Api/Firmware/FirmwareTypes.h"
#include "Portico/Export.h"

#include <vector>

/// Receives the reports of a handler, on whichever thread reports. It must not block, and must not release
/// the handler.
class IFWUEventsCallback {
public:
    virtual void onDFUProgress(const FWUEventArgs& report) = 0;

protected:
    ~IFWUEventsCallback() = default;
};

class IFWUEvents {
public:
    /// The observer is not owned. Returns DM_RESULT_ILLEGAL_ARGUMENT for null, and DM_RESULT_FAIL when it is
    /// registered already.
    virtual DMResult registerCallback(IFWUEventsCallback* observer) = 0;
    /// Waits for a call of the observer that runs on another thread.
    virtual DMResult unregisterCallback(IFWUEventsCallback* observer) = 0;

protected:
    ~IFWUEvents() = default;
};

/// A firmware-update handler: it writes one component into one device. It is built into the framework or
/// comes from a plug-in's `GetDfuHandler`, so the order of the operations is fixed. Its owner calls it from
/// one thread at a time, and ends it with `Release`, which waits for a running update.
class TESSEL_API IFWUpdate : public IFWUEvents, public IDisposable {
public:
    /// Starts the update on a thread of its own and returns. Call it once. The observers then get at least
    /// one report that is completed or a failure; the first of these counts.
    virtual void Start() = 0;

    /// The SKU check is off unless it is switched on before `Start`.
    virtual bool getEnableSKUValidation() const = 0;
    virtual void setEnableSKUValidation(bool on) = 0;
    /// Whether the file is meant for this product. Always true while the check is off.
    virtual bool ValidateSKU(int pid, const wchar_t* fileName) = 0;

    /// Hands over the request's settings before `Start`, for a handler that restores them after the update.
    virtual void setRestoreState(const BTDeviceSettingParams* settings, unsigned long count, int mode) = 0;
    /// Asks the handler to clear its folder of tuning files. After one has returned true, the later handlers
    /// of the run are not asked.
    virtual bool setClearTuningFileDirectory() = 0;
    /// Lets the handler of a plan's first component change the plan before it runs. That handler is not
    /// started.
    virtual void DFUFileDescriptorFilter(std::vector<DFUFileDescriptor>& plan,
                                         const std::vector<BTDeviceSettingParams>& settings) = 0;

protected:
    ~IFWUpdate() override = default;
};
