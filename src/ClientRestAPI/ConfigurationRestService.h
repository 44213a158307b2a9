#pragma once

#include "Api/Configuration/IConfigurationManager.h"
#include "ClientRestAPI/ChangeQueue.h"

#include <map>
#include <string>

namespace LocalApi {

/// The service "configuration": the user's preferences, and which plug-ins are switched on.
class ConfigurationRestService : public RestService, private IConfigurationChangedListener {
public:
    /// `configuration` may be null. Both outlive the service.
    ConfigurationRestService(IConfigurationManager* configuration, ChangeQueue& changes);
    ~ConfigurationRestService() override;

    Json::Value execute(const std::string& command, const Fields& fields) override;

private:
    Json::Value getPreferences(const Fields& fields);
    Json::Value setPreference(const Fields& fields);
    Json::Value setPlugin(const Fields& fields);

    void OnGeneralPreferencesChanged(const GeneralPreferences&) override { m_changes.add("connection"); }
    void OnUserPreferencesChanged(const UserPreferenceConfig&) override { m_changes.add("preferences"); }
    void OnPluginConfigChanged(const std::map<int32_t, PluginInfo>&) override { m_changes.add("plugins"); }

    IConfigurationManager* const m_configuration;
    ChangeQueue& m_changes;
};

} // namespace LocalApi
