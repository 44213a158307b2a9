#pragma once

#include "Updates/UpdateCoordinator/UpdateJob.h"

#include <string>

/// Prepares the update of a device with a Bluetooth chip: stores the archive's maps of the persistent store,
/// and fails when none is for the device's version. It touches no device.
class FWDownloadJob final : public UpdateJob {
public:
    FWDownloadJob(UpdateID id, const IUpdateHandler::FWDownload& download, const char* archiveUrl);

    std::wstring describe() const override { return {}; }
    std::string currentVersion() const override { return m_deviceVersion; }
    int execute(const std::string& archivePath, Progress progress) override;
    IUpdateHandler::DeployMode getDeployMode() const override { return IUpdateHandler::dmAdvertise; }

private:
    int fail(UpdFailReason reason, const char* message);

    const std::string m_deviceVersion; ///< lower-case hexadecimal
};

/// Puts a soundscape theme in its place, unless a file lies there already.
class VerdantThemeDownloadJob final : public UpdateJob {
public:
    VerdantThemeDownloadJob(UpdateID id, const IUpdateHandler::VerdantThemeDownload& download,
                            const char* themeUrl);

    std::wstring describe() const override { return {}; }
    int execute(const std::string& themePath, Progress progress) override;
    IUpdateHandler::DeployMode getDeployMode() const override { return IUpdateHandler::dmAdvertise; }

private:
    const std::string m_targetPath;
};
