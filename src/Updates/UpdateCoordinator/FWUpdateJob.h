#pragma once

#include "Api/Devices/IDeviceCache.h"
#include "Api/Firmware/IUpdateRequester.h"
#include "Base/BlockingQueue.h"
#include "Base/EventLogger.h"
#include "Updates/UpdateCoordinator/CommonJobExecution.h"

#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

/// Returns the reason that the user is shown when the requester has refused an update.
UpdFailReason ToUpdFailReason(IUpdateRequester::RequestResult result, DFUStartStatus status);
/// Returns the reason that the status sink is given for a refusal. It is UpdFailReason::None for
/// DFU_START_UP_TO_DATE and for the statuses that have no reason of their own, which the user is shown as a
/// missing device.
UpdFailReason ToUpdFailReason(DFUStartStatus status);

/// Returns the description and the record of an update for the system's event log. Both are empty when the
/// device is neither in the cache nor waits for its recovery. `requester` may be null.
std::pair<std::wstring, Corvex::EventLogData>
GetFWEventData(const FirmwareUpdate& update, const IDeviceCache* cache, IUpdateRequester* requester);

/// Stands in when the runtime has no device cache.
class NullDeviceCache final : public IDeviceCache {
public:
    std::vector<CachedDeviceInfo> GetCachedDevicesInfo() const override { return {}; }
    std::optional<CachedDeviceInfo> GetCachedDevice(unsigned int) const override { return {}; }
    std::optional<CachedDeviceInfo> GetCachedDevice(const std::wstring&) const override { return {}; }
};

/// Answers in the user's place during a silent update.
class SilentFWUpdateHandler final : public IDFU_UI_Handler {
public:
    void AskToPlugIn(PID_T, IDFU_UI_EventReceiver* receiver) override { receiver->PluggedIn(); }
    void AskToRePlug(IDFU_UI_EventReceiver* receiver) override { receiver->RePlugged(); }
};

/// Checks a firmware archive, hands it to the update requester and follows the update to its end, without a
/// time limit. The device cache outlives it.
class FWUpdateJob : public UpdateJob, public IDFUObserver, private CommonJobExecution<FWUpdateJobTag> {
public:
    FWUpdateJob(UpdateID id, const IUpdateHandler::FWUpdate& update, const FWUpdateJobPrereq& prerequisite,
                IDeviceCache* deviceCache);

    // UpdateJob
    std::wstring describe() const override { return m_update.displayName; }
    std::string updateVersion() const override { return m_update.newVersion.get(); }
    int inspect(const std::string& archivePath, const Progress& progress) override;
    int execute(const std::string& archivePath, Progress progress) override;
    WaitResult wait() const override { return m_prerequisite.wait(); }
    void cancel_wait() const override; ///< also ends the wait for the user to plug the device in again
    IUpdateHandler::DeployMode getDeployMode() const override { return m_update.deployMode; }
    int checkPrereq(UpdFailReason& reason) override;

    // IDFUObserver
    void DFUstarted(const PID_T& pid, const DFUFileType& type) override;
    void DFUprogress(const ProgressArg& progress) override;
    void DFUfailed(const DFUPhase& phase) override;
    void DFUdone() override;

    /// `setLanguage` and `setRecovery` take effect at the job's next run.
    void setLanguage(std::wstring language) { m_language.set(std::move(language)); }
    void setRecovery(bool recovery) { m_recovery.set(recovery); }

protected:
    bool isRecovery() const;

    const FWUpdateJobPrereq m_prerequisite;

private:
    using Queue = Corvex::BlockingQueue<UpdateExecutionInfo>;

    bool isAnotherDevice() const;
    bool flash(const std::string& archivePath, const Progress& progress);
    std::optional<DFUStartStatus> request(const std::string& archivePath, uint32_t options,
                                          const Progress& progress);
    int logEnd(bool isDone); ///< in the system's event log; returns the result of the job
    std::vector<BTDeviceSettingParams> parameters() const;
    void post(const UpdateExecutionInfo& record);

    FirmwareUpdate m_update;
    std::vector<Rules::FWComponent> m_components; ///< of the archive that `inspect` has judged
    IUpdateRequester* m_DFUreq = nullptr;
    const std::shared_ptr<Queue> m_progressQueue = std::make_shared<Queue>();
    std::pair<std::wstring, Corvex::EventLogData> m_event;
    Corvex::EventLogger m_eventLogger{Corvex::TesselEventLogSource};
    IDeviceCache* const m_deviceCache;
    Synchronized<std::wstring> m_language;
    Synchronized<bool> m_recovery;
};

/// A firmware job that first writes the settings which its product needs for an update. A recovery needs
/// none.
class FWUpdateJobPersistSett final : public FWUpdateJob {
public:
    FWUpdateJobPersistSett(UpdateID id, const IUpdateHandler::FWUpdate& update,
                           const FWUpdateJobPrereq& prerequisite, DeviceSettingsCoordinator* settings,
                           IDeviceCache* deviceCache)
        : FWUpdateJob(id, update, prerequisite, deviceCache), m_settings(settings) {}

    int execute(const std::string& archivePath, Progress progress) override;

private:
    DeviceSettingsCoordinator* const m_settings;
};
