#include "Updates/CvxCloudConnector/Sources/StatusReports.h"

#include "Api/Configuration/IConfigurationManager.h"
#include "Api/Devices/DevMgrExc.h"
#include "Api/Devices/IDeviceCache.h"
#include "Api/Devices/OwnedDeviceDecorator.h"
#include "Api/TesselRuntime.h"
#include "Base/JsonSerializer.h"
#include "Base/TypeConverter.h"
#include "Updates/Common/CloudCommon.h"
#include "Updates/Common/UpdatesStatus.h"
#include "Updates/CvxCloudConnector/Sources/TakenUpdates.h"
#include "Updates/CvxCloudConnector/Stores.h"
#include "Updates/CvxCloudConnector/Transport/IWebRequester.h"
#include "Updates/CvxCloudConnector/Transport/RequestRepeater.h"

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace Cloud {
namespace {

struct UpdateEvent {
    ScheduledUpdateStatusPayload record;
    std::map<std::string, std::string> details;

    static void serialize(JsonSerializer& writer, const UpdateEvent& event) {
        ScheduledUpdateStatusPayload::serialize(writer, event.record);
        writer.setStringMap("details", event.details);
    }
};

/// A report on its way. One that the requester refuses or drops never gets an answer, and goes to the
/// repeater when this object ends.
class PendingReport {
public:
    PendingReport(RequestRepeater& repeater, std::function<void()> sendAgain)
        : m_repeater(repeater), m_sendAgain(std::move(sendAgain)) {}
    ~PendingReport() { repeatLater(); }
    PendingReport(const PendingReport&) = delete;
    PendingReport& operator=(const PendingReport&) = delete;

    void settle() { m_sendAgain = nullptr; }
    void repeatLater() {
        if (m_sendAgain) m_repeater.AddRequest(std::exchange(m_sendAgain, nullptr));
    }

private:
    RequestRepeater& m_repeater;
    std::function<void()> m_sendAgain;
};

/// Whether the cloud has not looked at the report. Before the first authentication there is not even an
/// address to send it to.
bool isHiccup(const ServerResponse& response) {
    constexpr int64_t kTooManyRequests = 429, kServerError = 500;
    return response.returnType == RETURN_AUTH_ERROR ||
           (response.status == RESPONSE_FAILED &&
            (response.httpCode == 0 || response.httpCode == kTooManyRequests ||
             response.httpCode >= kServerError));
}

template <typename Record>
std::string bodyOf(const std::vector<Record>& records) {
    JsonSerializer body;
    body.setRootArray(records);
    return body.serialize();
}

/// The cache answers without asking the device.
std::wstring serialNumberOf(const IUpdateStatus::UpdateStatusInfo& status) {
    IDeviceCache* cache = nullptr;
    if (getDeviceCache(&cache) != 0) return status.serialNumber;
    for (const CachedDeviceInfo& device : cache->GetCachedDevicesInfo()) {
        if (device.productId == status.objId)
            return status.serialNumber.empty() ? device.serialNumber : status.serialNumber;
        for (const auto& [address, child] : device.connectedDevices)
            if (child.productId == status.objId) return child.serialNumber;
    }
    return status.serialNumber;
}

/// All versions are empty when the product is not attached directly.
FirmwareVersionPayload versionsOf(int32_t productId) try {
    const OwnedDeviceDecorator device(static_cast<eProductID>(productId));
    device.device()->attach();
    return FirmwareVersionPayload::Create(device);
} catch (const DevMgrExc&) {
    return {};
}

const char* notificationName(const UpdateNtfArgs& args) {
    return args.status ? "enabled" : "disabled";
}

} // namespace

void UpdateStatusHandler::SetError(UpdateStatusInfo status) {
    m_taken->noteFailure(status);
    report(status, GetErrorShortName(status.errorId));
}

void UpdateStatusHandler::SetDone(UpdateStatusInfo status) {
    m_taken->noteSuccess(status);
    if (status.updateType == utSoftwareSettings && status.phase == Phase::Completed)
        m_updatesData->SetSoftwareSettingsUpdateId(status.updateId);
    report(status, "");
}

void UpdateStatusHandler::SetUpdateNotificationStatus(const UpdateNtfArgs& args) {
    LOG_INFO("Notifications of update " + textOrEmpty(args.updateId) + ": " + notificationName(args));
}

void UpdateStatusHandler::report(const UpdateStatusInfo& status, const std::string& reason) {
    std::string line = "Status of update " + status.updateId + ": " + GetPhaseName(status.phase);
    if (!reason.empty()) line += " (" + reason + ")";
    for (const auto& [item, result] : status.details)
        line += ", " + item + ": " + result;
    LOG_INFO(line);
}

// --- To the cloud

void CloudUpdateStatusHandler::SetUpdateNotificationStatus(const UpdateNtfArgs& args) {
    UpdateStatusHandler::SetUpdateNotificationStatus(args);
    UpdateEvent event{newRecord("notification", textOrEmpty(args.updateId)), {}};
    event.record.name = notificationName(args);
    post(bodyOf(std::vector{event}));
}

void CloudUpdateStatusHandler::report(const UpdateStatusInfo& status, const std::string& reason) {
    UpdateStatusHandler::report(status, reason);
    UpdateEvent event{newRecord("status", status.updateId), status.details};
    event.record.name = GetPhaseName(status.phase);
    event.record.reason = reason;
    if (status.updateType == utFirmware && status.phase == Phase::Completed)
        event.record.fwVersion = versionsOf(status.objId);
    if (status.updateType == utFirmware || status.updateType == utDeviceSettings)
        event.record.deviceId = utf8(serialNumberOf(status));
    post(bodyOf(std::vector{event}));
}

ScheduledUpdateStatusPayload CloudUpdateStatusHandler::newRecord(const char* type,
                                                                 const std::string& updateId) const {
    ScheduledUpdateStatusPayload record;
    record.clientInstanceId = CloudCommon::GetClientId(m_configuration, L"", false);
    record.type = type;
    record.eventTime = CloudCommon::GetCurrentTimestampISOFormatted();
    record.updateId = updateId;
    return record;
}

void CloudUpdateStatusHandler::post(const std::string& body) {
    const auto pending = std::make_shared<PendingReport>(*m_repeater, [this, body] { post(body); });
    const std::string token = m_configuration->GetAuthInfo().authToken;
    const auto onAnswer = [this, pending, token](const ServerResponse& response) {
        if (isHiccup(response)) {
            pending->repeatLater();
            // The refresh begins before this callback, and may be over already.
            if (token != m_configuration->GetAuthInfo().authToken) m_repeater->RepeatOldest();
            return;
        }
        pending->settle();
        if (response.status == RESPONSE_OK)
            m_repeater->RepeatOldest();
        else
            LOG_ERROR("The cloud has not taken the status of an update");
    };
    m_webRequester->SendRequest(UPDATE_EVENTS, {}, body, POST, onAnswer, {});
}

void UpdateStatusReporter::postStoredStatuses() {
    if (m_isPosting.exchange(true)) return;
    // This guard clears `m_isPosting` when the request ends, also when it is dropped and never answered.
    const std::shared_ptr<void> posting(nullptr, [this](void*) { m_isPosting = false; });
    const std::vector<ScheduledUpdateStatusPayload> records = UpdatesStatusFile::read();
    if (records.size() <= m_refusedCount) return;
    const auto onAnswer = [this, posting, count = records.size()](const ServerResponse& response) {
        m_refusedCount = response.status == RESPONSE_OK || isHiccup(response) ? 0 : count;
        if (response.status != RESPONSE_OK)
            LOG_WARN("The cloud has not taken the statuses of unattended updates");
        else if (!UpdatesStatusFile::removeFirst(count))
            LOG_ERROR("The reported statuses could not be removed from their file");
    };
    m_webRequester->SendRequest(UPDATE_EVENTS, {}, bodyOf(records), POST, onAnswer, {});
}

} // namespace Cloud
