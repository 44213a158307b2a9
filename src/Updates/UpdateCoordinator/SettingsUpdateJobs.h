#pragma once

#include "Api/Settings/DeviceSettingDefs.h"
#include "Base/EventLogger.h"
#include "Updates/UpdateCoordinator/JobPrereqs.h"

#include <map>
#include <string>
#include <vector>

/// The result of each setting as a text, by the setting's name.
std::map<std::string, std::string> UpdFailReasonInfo(const std::map<NDevSettingId, SetReturnCode>& results);

/// Describes the first attached device of this product for the event log. Returns an empty text when there is
/// none.
std::wstring GetDeviceSettingEventData(Corvex::EventLogData& data, unsigned productId);

/// Writes and locks an administrator's settings on one device, once there is no call. The job succeeds also
/// when some of them fail: its state is then `Partial`, or `Failed` when no device could take any, and its
/// details name them.
class DevSettUpdateJob final : public UpdateJob {
public:
    DevSettUpdateJob(UpdateID id, const IUpdateHandler::DevSettUpdate& update,
                     DeviceSettingsCoordinator* coordinator);

    std::wstring describe() const override { return L"Device settings"; }
    std::string currentVersion() const override { return "!??"; }
    int execute(const std::string& packagePath, Progress progress) override;
    WaitResult wait() const override { return m_prerequisite.wait(); }
    void cancel_wait() const override { m_prerequisite.cancel_wait(); }
    IUpdateHandler::DeployMode getDeployMode() const override { return m_deployMode; }

private:
    bool writeSettings();
    void noteOutcome(std::map<std::string, std::string> failures);

    DeviceSettingsCoordinator* const m_coordinator;
    const std::string m_newPassword;
    const std::vector<DevSettingDataLockable> m_settings;
    const std::vector<std::string> m_impossibleSettings;
    const uint16_t m_productId;
    const IUpdateHandler::DeployMode m_deployMode;
    Corvex::EventLogger m_eventLogger{Corvex::TesselEventLogSource};
    DevSettJobPrereq m_prerequisite;
};

/// Hands an administrator's preferences and plug-in settings to the configuration manager, once there is no
/// call.
class SwSettUpdateJob final : public UpdateJob {
public:
    SwSettUpdateJob(UpdateID id, const IUpdateHandler::SwSettUpdate& update);

    std::wstring describe() const override { return L"Software settings"; }
    int execute(const std::string& packagePath, Progress progress) override;
    WaitResult wait() const override { return m_prerequisite.wait(); }
    void cancel_wait() const override { m_prerequisite.cancel_wait(); }
    IUpdateHandler::DeployMode getDeployMode() const override { return IUpdateHandler::dmSilent; }

private:
    const std::vector<AnyUserPref> m_userPreferences;
    const std::vector<PluginConfig> m_pluginSettings;
    IConfigurationManager* const m_configurationManager;
    SwSettJobPrereq m_prerequisite;
};
