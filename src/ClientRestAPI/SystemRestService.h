#pragma once

#include "ClientRestAPI/ChangeQueue.h"

class IConfigurationManager;
class IConnectionInfoManager;
class IEnterpriseConnectorRequester;

namespace LocalApi {

/// The service "tessel": the page's log lines, facts about the program and the computer, and the link to the
/// cloud.
class SystemRestService : public RestService {
public:
    /// The pointers may be null. All four outlive the service.
    SystemRestService(IConfigurationManager* configuration, IConnectionInfoManager* connectionInfo,
                      IEnterpriseConnectorRequester* connector, ChangeQueue& changes);

    Json::Value execute(const std::string& command, const Fields& fields) override;

private:
    Json::Value log(const Fields& fields);
    Json::Value info(const Fields& fields);

    IConfigurationManager* const m_configuration;
};

} // namespace LocalApi
