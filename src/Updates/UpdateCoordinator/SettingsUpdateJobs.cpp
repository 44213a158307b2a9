#include "Updates/UpdateCoordinator/SettingsUpdateJobs.h"

#include "Api/Devices/OwnedDeviceDecorator.h"
#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "DevSettingCoordinator/DeviceSettingsCoordinator.h"

#include <map>
#include <optional>
#include <string>

namespace {

const char* textOf(SetReturnCode result) {
    if (result == SET_RETURN_SUCCESS) return "success";
    return result == SET_RETURN_UNSUPPORTED ? "unsupported" : "fail";
}

} // namespace

std::map<std::string, std::string> UpdFailReasonInfo(const std::map<NDevSettingId, SetReturnCode>& results) {
    std::map<std::string, std::string> details;
    for (const auto& [id, result] : results)
        details.emplace(textOrEmpty(DeviceSettingsDefs_GetName(id)), textOf(result));
    return details;
}

std::wstring GetDeviceSettingEventData(Corvex::EventLogData& data, unsigned productId) {
    FUNCLOG;
    try {
        const OwnedDeviceDecorator device(static_cast<eProductID>(productId));
        const std::wstring name = device.getProductName();
        const std::wstring serialNumber = device.getSerialNumber();
        data.productName = utf8(name);
        data.pid = productId;
        data.serialNumber = utf8(serialNumber);
        return name + L"  Product ID: 0x" + longtowstr(productId, 16) + L"  Serial: " + serialNumber;
    } catch (...) {
        return {};
    }
}

DevSettUpdateJob::DevSettUpdateJob(UpdateID id, const IUpdateHandler::DevSettUpdate& update,
                                   DeviceSettingsCoordinator* coordinator)
    : UpdateJob(id, update.pid, update.url, update.notesPath, utDeviceSettings, 0, false, nullptr),
      m_coordinator(coordinator), m_newPassword(textOrEmpty(update.newPassword)),
      m_settings(update.settings, update.settings + (update.settings ? update.settingsCount : 0)),
      m_impossibleSettings(update.impossibleSettings), m_productId(update.pid),
      m_deployMode(update.deployMode) {
    serialNumber = update.serialNumber;
}

int DevSettUpdateJob::execute(const std::string&, Progress) {
    FUNCLOG;
    Corvex::EventLogData event;
    const std::wstring description = GetDeviceSettingEventData(event, m_productId);
    if (m_settings.empty()) {
        LOG_INFO("Received empty setting message for PID%d", m_productId);
        noteOutcome({});
        return 0;
    }
    try {
        if (writeSettings()) {
            m_eventLogger.LogEvent(Corvex::EventLogType::DeviceSettingsUpdateSucceeded, L"", description,
                                   &event);
            LOG_INFO("Update done.");
            return 0;
        }
        LOG_ERROR("Update failed.");
    } catch (...) {
        LOG_ERROR("Exception was thrown by job.");
    }
    m_eventLogger.LogEvent(Corvex::EventLogType::DeviceSettingsUpdateFailed, L"", description, &event);
    return -1;
}

/// Returns false when there is no device to write to.
bool DevSettUpdateJob::writeSettings() {
    if (!m_coordinator) return false;
    LOG_INFO("Creating Start Device Settings for PID%d", m_productId);
    DeviceSettingSetter setter =
        m_coordinator->StartDeviceOrConnectedDeviceSettings(m_productId, serialNumber);
    LOG_INFO("Start Device Settings created for PID%d", m_productId);
    if (!m_newPassword.empty()) {
        LOG_INFO("New password is not empty. Setting new password...");
        setter.SetPassword(m_newPassword.c_str());
    }
    const std::optional<DeviceSettingSetter::Failures> failures = setter.GroupSet(m_settings, false);
    if (!failures) return false;
    hasWritten = true;
    noteOutcome(UpdFailReasonInfo(*failures));
    return true;
}

void DevSettUpdateJob::noteOutcome(std::map<std::string, std::string> failures) {
    for (const std::string& name : m_impossibleSettings)
        failures.emplace(name, textOf(SET_RETURN_UNSUPPORTED));
    UpdateExecutionInfo record = executionInfo.get();
    record.state = failures.empty()     ? UpdateState::Done
                   : m_settings.empty() ? UpdateState::Failed
                                        : UpdateState::Partial;
    record.details = std::move(failures);
    executionInfo.set(record);
}

SwSettUpdateJob::SwSettUpdateJob(UpdateID id, const IUpdateHandler::SwSettUpdate& update)
    : UpdateJob(id, 1, update.url, update.notesPath, utSoftwareSettings, 0, false, nullptr),
      m_userPreferences(update.userPreferences), m_pluginSettings(update.pluginSettings),
      m_configurationManager(update.configurationManager) {}

int SwSettUpdateJob::execute(const std::string&, Progress) {
    FUNCLOG;
    LOG_INFO("Handling software settings update");
    if (!m_configurationManager) return -1;
    const bool hasPreferences = m_configurationManager->SetUserPreferences(m_userPreferences);
    hasWritten = true;
    const bool hasPluginSettings = m_configurationManager->SetPluginConfig(m_pluginSettings);
    executionInfo.set({UpdateState::Done});
    return hasPreferences && hasPluginSettings ? 0 : -1;
}
