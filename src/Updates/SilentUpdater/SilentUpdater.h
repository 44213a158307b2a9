#pragma once

#include "Api/Firmware/IUpdateRequester.h"
#include "Api/Updates/ISilentUpdater.h"
#include "Api/Updates/IUpdateStatus.h"
#include "Api/Updates/ScheduledUpdates.h"
#include "Updates/UpdateCoordinator/UnattendedUpdate.h"
#include "Updates/UpdateCoordinator/UpdateJob.h"

#include <mutex>
#include <optional>
#include <string>
#include <vector>

class UpdateCoordinator;

/// Queues unattended firmware updates, and is the coordinator's status sink for them. A run with an archive
/// folder writes its update, or the recovery that takes its place, into the update log. A scheduled one goes
/// into "UpdatesStatus.json". Once it is done or its archive proves damaged, it leaves the schedule together
/// with its archive. It holds no lock while it calls anything else.
class SilentUpdater final : public ISilentUpdater, public IUpdateStatus {
public:
    /// Does nothing with a null coordinator. The coordinator must have stopped before this object is
    /// destroyed.
    explicit SilentUpdater(UpdateCoordinator* coordinator);

    // ISilentUpdater
    void Init(const char* logPath) override;
    void Exit() override;
    void Execute(const char* archiveFolder) override;

    // IUpdateStatus
    void SetProgress(UpdateStatusInfo status) override;
    void SetError(UpdateStatusInfo status) override;
    void SetDone(UpdateStatusInfo status) override;

private:
    using Entry = ScheduledUpdatePayload;

    void DoUnbrick(const IUpdateRequester::DeviceRecoveryData& recovery);
    void DoQuorvanDFU(const std::string& folder);
    void DoScheduledDFU();
    void logArchive(const char* headline, const char* state, const char* error = "N/A",
                    const char* errorFlag = "N/A") const;
    void noteDevice(const std::string& updateId, uint16_t pid, const std::string& serialNumber);
    std::optional<Entry> findEntry(const std::string& updateId) const;
    void SaveUpdates(ScheduledUpdates& stored) const;
    void finish(const Entry& entry);

    UpdateCoordinator* const m_coordinator;
    Synchronized<UnattendedUpdate::ArchiveFacts> m_archive; ///< the one that the update log tells of
    Synchronized<std::string> m_loggedId;                   ///< of the update that it tells of
    mutable std::mutex m_mutex;                             ///< guards the entries
    std::vector<Entry> m_scheduledUpdates;
};
