#pragma once

#include "Updates/UpdateCoordinator/CommonJobExecution.h"
#include "Updates/UpdateCoordinator/UpdateServiceServices.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

/// Whether software of this version is newer than the running program.
bool SWVersionAcceptable(const std::string& version);

/// Holds an upgrade back during a call, and knows how its installer is started.
class AdvertiseSilentJobPrereq : public CallManagerPrereq, public ActiveProcessListPrereq {
public:
    explicit AdvertiseSilentJobPrereq(UpdateServiceServices::SrvUpdateType type);

    /// Returns whether the installer, which must have this digest, has started.
    std::function<bool(const std::string& installer, const std::string& sha512)> runUpdate;
};

/// Upgrades the desktop program: checks the archive, notes the running version in the file "currentversion"
/// and starts the installer. It succeeds in the state `Executing`, since only `SWcheckJob` can tell after the
/// next start how the installation went.
class MajorUpdateJob final : public UpdateJob, private CommonJobExecution<MajorUpdateJobTag> {
public:
    MajorUpdateJob(UpdateID id, const IUpdateHandler::SWUpdate& update,
                   const AdvertiseSilentJobPrereq& prerequisite, std::vector<std::wstring> processNames);

    std::wstring describe() const override { return m_update.displayName; }
    std::string currentVersion() const override { return m_update.currentVersion; }
    std::string updateVersion() const override { return m_update.newVersion.get(); }
    int execute(const std::string& archivePath, Progress progress) override;
    WaitResult wait() const override { return m_prerequisite.wait(); }
    void cancel_wait() const override { m_prerequisite.cancel_wait(); }
    IUpdateHandler::DeployMode getDeployMode() const override { return m_update.deployMode; }

private:
    bool writeCurrentVersion() const;

    Update m_update;
    const AdvertiseSilentJobPrereq m_prerequisite;
    const std::vector<std::wstring> m_processNames;
};

/// Reports an upgrade that the program's previous run has started, under that upgrade's id. It has succeeded
/// when another version runs now.
class SWcheckJob final : public UpdateJob {
public:
    /// Reads and deletes the file "currentversion". Returns null when there is none.
    static std::shared_ptr<SWcheckJob> fromCurrentVersionFile();

    /// `emptyFile` stands in for a package, and is deleted with the job.
    SWcheckJob(UpdateID id, const char* emptyFile, std::string previousVersion);
    ~SWcheckJob() override;

    std::wstring describe() const override { return {}; }
    std::string currentVersion() const override { return m_previousVersion; }
    int execute(const std::string& packagePath, Progress progress) override;
    IUpdateHandler::DeployMode getDeployMode() const override { return IUpdateHandler::dmInvalid; }

private:
    const std::string m_previousVersion;
};
