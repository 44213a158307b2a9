#pragma once

#include "Base/SerialQueue.h"
#include "ClientRestAPI/CloudLink.h"

#include <mutex>
#include <string>
#include <vector>

namespace LocalApi {

/// The service "tessel": the page's log lines, facts about the program and the computer, and the test of the
/// link to the cloud.
class SystemRestService : public RestService {
public:
    /// `configuration` may be null. All three outlive the service, whose end waits for a running validation.
    SystemRestService(IConfigurationManager* configuration, CloudLink& cloud, ChangeQueue& changes)
        : m_configuration(configuration), m_cloud(cloud), m_changes(changes) {}

    Json::Value execute(const std::string& command, const Fields& fields) override;

private:
    Json::Value log(const Fields& fields);
    Json::Value info(const Fields& fields);
    Json::Value connection(const Fields&) { return m_cloud.describe(); }
    Json::Value validate(const Fields& fields);
    Json::Value validation(const Fields& fields);
    Json::Value createCSVTempFile(const Fields& fields);

    IConfigurationManager* const m_configuration;
    CloudLink& m_cloud;
    ChangeQueue& m_changes;

    std::mutex m_mutex; ///< guards m_isValidating and m_rows
    bool m_isValidating = false;
    std::vector<Json::Value> m_rows; ///< of the last validation
    Platform::SerialQueue m_validator{"CloudValidation"};
};

} // namespace LocalApi
