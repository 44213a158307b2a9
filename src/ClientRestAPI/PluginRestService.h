#pragma once

#include "Api/Configuration/IConfigurationManager.h"
#include "Api/Sessions/ISessionManagerInt.h"
#include "ClientRestAPI/ChangeQueue.h"

#include <string>

namespace LocalApi {

/// The service "plugins": the softphone plug-ins, and the other programs that have a session.
class PluginRestService : public RestService, private ISessionManagerEventsExt {
public:
    /// The pointers may be null. All three outlive the service.
    PluginRestService(ISessionManagerInt* sessions, IConfigurationManager* configuration,
                      ChangeQueue& changes);
    ~PluginRestService() override;

    Json::Value execute(const std::string& command, const Fields& fields) override;

private:
    Json::Value getSoftphoneList(const Fields& fields);
    Json::Value load(const Fields& fields);
    Json::Value unload(const Fields& fields);

    Json::Value describe(const PluginInfo& plugin);
    int32_t changeablePlugin(const Fields& fields);

    void onPluginStateChanged(const PluginEventArgs&) override { m_changes.add("plugins"); }
    void onCallControlChanged(const bool&) override { m_changes.add("preferences"); }
    void onThirdPartyAppRegisterStatusChanged(const ThirdPartyAppPluginEventArgs&) override {
        m_changes.add("plugins");
    }

    ISessionManagerInt* const m_sessions;
    IConfigurationManager* const m_configuration;
    ChangeQueue& m_changes;
};

} // namespace LocalApi
