#pragma once

#include "Api/Updates/EnterpriseConnector.h"
#include "Api/Updates/IUpdateStatus.h"
#include "Updates/CvxCloudConnector/IAuthEventListener.h"
#include "Updates/CvxCloudConnector/Notificator.h"

#include <atomic>
#include <string>

struct ScheduledUpdateStatusPayload;

/// These classes report how updates went. They may be used from any thread, and own nothing that they are
/// given.
namespace Cloud {

class IWebRequester;
class RequestRepeater;
class TakenUpdates;
class UpdatesDataPersistance;

/// The coordinator's sink. It logs each report, notes how each run has ended, and keeps the id of a completed
/// software-settings update in the store.
class UpdateStatusHandler : public IUpdateStatus {
public:
    UpdateStatusHandler(UpdatesDataPersistance* updatesData, TakenUpdates* taken)
        : m_updatesData(updatesData), m_taken(taken) {}
    virtual ~UpdateStatusHandler() = default;

    void SetProgress(UpdateStatusInfo status) final { report(status, ""); }
    void SetError(UpdateStatusInfo status) final;
    void SetDone(UpdateStatusInfo status) final;
    virtual void SetUpdateNotificationStatus(const UpdateNtfArgs& args);

protected:
    virtual void report(const UpdateStatusInfo& status, const std::string& reason);

private:
    UpdatesDataPersistance* const m_updatesData;
    TakenUpdates* const m_taken;
};

/// Also queues each report for the cloud. One that finds the connector stopped, the client not signed in or
/// the cloud in trouble is left to the repeater. Only the report of a completed firmware update waits: it
/// asks the device for its new versions.
class CloudUpdateStatusHandler final : public UpdateStatusHandler {
public:
    CloudUpdateStatusHandler(UpdatesDataPersistance* updatesData, TakenUpdates* taken,
                             IWebRequester* webRequester, RequestRepeater* repeater,
                             IConfigurationManager* configuration)
        : UpdateStatusHandler(updatesData, taken), m_webRequester(webRequester), m_repeater(repeater),
          m_configuration(configuration) {}

    void SetUpdateNotificationStatus(const UpdateNtfArgs& args) override;

private:
    void report(const UpdateStatusInfo& status, const std::string& reason) override;
    ScheduledUpdateStatusPayload newRecord(const char* type, const std::string& updateId) const;
    void post(const std::string& body);

    IWebRequester* const m_webRequester;
    RequestRepeater* const m_repeater;
    IConfigurationManager* const m_configuration;
};

/// Posts the records that unattended updates have left in "UpdatesStatus.json", also after each
/// authentication, and takes them out of the file once the cloud has them.
class UpdateStatusReporter final : private IAuthEventListener {
public:
    UpdateStatusReporter(IWebRequester* webRequester, Registrator<IAuthEventListener> registrator)
        : m_webRequester(webRequester), m_registrator(registrator) {}

    void Init() { m_registrator.RegisterListener(this); }
    void Exit() { m_registrator.UnregisterListener(this); }
    /// Does nothing while it is still posting, and when the cloud has refused the records since the last
    /// authentication and no new one has come.
    void postStoredStatuses();

private:
    void OnClientAuthenticated(const AuthArgs&) override {
        m_refusedCount = 0;
        postStoredStatuses();
    }
    void OnAuthenticationError(const AuthError&) override {}

    IWebRequester* const m_webRequester;
    const Registrator<IAuthEventListener> m_registrator;
    std::atomic<bool> m_isPosting = false;
    std::atomic<size_t> m_refusedCount = 0; ///< of the file's records
};

} // namespace Cloud
