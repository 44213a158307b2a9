#pragma once

#include "Api/Devices/DMEvent.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Firmware/IFWUpdate.h"

#include <atomic>
#include <thread>
#include <vector>

/// The base of every firmware-update handler, built in or in a plug-in: its observers, its SKU check and the
/// thread that runs the update. A handler implements `DoUpdateThread` and the callbacks of the device
/// manager.
class TESSEL_API BaseDFU : public IFWUpdate, public IDeviceManagerCallback {
public:
    DMResult registerCallback(IFWUEventsCallback* observer) override;
    DMResult unregisterCallback(IFWUEventsCallback* observer) override;
    /// Calls `listenToDeviceManager` and starts the worker. A second call does nothing.
    void Start() override;
    bool getEnableSKUValidation() const override { return m_enableSKUValidation; }
    void setEnableSKUValidation(bool on) override { m_enableSKUValidation = on; }
    /// With the check on, the name must hold the product id in hexadecimal, in either case.
    bool ValidateSKU(int pid, const wchar_t* fileName) override;
    void setRestoreState(const BTDeviceSettingParams*, unsigned long, int) override {}
    bool setClearTuningFileDirectory() override { return false; }
    void DFUFileDescriptorFilter(std::vector<DFUFileDescriptor>&,
                                 const std::vector<BTDeviceSettingParams>&) override {}

    /// Unregisters from the device manager, joins the worker, calls `stopThreads` and then destroys the
    /// handler. Never call it from one of the handler's own threads or callbacks.
    void Release() override;

protected:
    /// Without a device manager the handler hears of no arrivals and removals.
    explicit BaseDFU(IDeviceManager* deviceManager = nullptr) : m_deviceManager(deviceManager) {}
    ~BaseDFU() override;

    /// Hands the report to the observers, on the calling thread. Never throws.
    virtual void OnProgress(const FWUEventArgs& report);
    /// Runs the whole update of one component, on the worker thread. When it throws, or returns without
    /// having reported a completion or a failure, FWU_STATUS_ERROR is reported for it.
    virtual void DoUpdateThread() = 0;
    /// Ends whatever else could still call into the handler: further threads, timers, report readers and
    /// attached devices. It is called after the worker has ended and before any destructor runs.
    virtual void stopThreads() {}

    /// Registers with the device manager until `Release`. A handler that needs its callbacks outside an
    /// update calls this itself, but never from a constructor.
    void listenToDeviceManager();

    IDeviceManager* const m_deviceManager; ///< may be null

private:
    void runWorker();

    DMEvent<IFWUEventsCallback> m_observers;
    bool m_enableSKUValidation = false;
    std::atomic<bool> m_isListening = false;
    std::atomic<bool> m_hasReportedEnd = false;
    std::thread m_worker;
};
