#pragma once

#include "Api/Updates/ScheduledUpdates.h"
#include "Updates/UpdateCoordinator/CommonJobExecution.h"
#include "Updates/UpdateCoordinator/UpdateJob.h"

#include <string>
#include <vector>

/// Installs nothing: it keeps a sound firmware archive and enters it into the user's schedule, in place of an
/// entry of the same id. The constructor calls an accessor of the runtime.
class ScheduledUpdateJob final : public UpdateJob, private CommonJobExecution<FWUpdateJobTag> {
public:
    ScheduledUpdateJob(UpdateID id, const IUpdateHandler::ScheduledUpdate& update);

    std::wstring describe() const override { return {}; }
    int inspect(const std::string& archivePath, const Progress& progress) override;
    int execute(const std::string& archivePath, Progress progress) override;
    IUpdateHandler::DeployMode getDeployMode() const override { return IUpdateHandler::dmScheduled; }

    /// Returns no entries when the file cannot be read.
    static std::vector<ScheduledUpdatePayload> getScheduledUpdateInfo(const std::string& path);

private:
    bool SaveArchive(const std::string& archivePath);
    void enterInto(ScheduledUpdates& schedule) const;

    ScheduledUpdatePayload m_payload;
};
