#include "Updates/CvxCloudConnector/SignIn/SystemProfileManager.h"

#include "Api/Updates/SystemProfileProvider.h"
#include "Updates/CvxCloudConnector/Transport/IWebRequester.h"

#include <string>

namespace Cloud {

void SystemProfileManager::OnClientAuthenticated(const AuthArgs&) {
    FUNCLOG;
    if (!m_provider || !m_webRequester || !m_configManager) return;
    const auto send = [this](SERVER_REQUEST_TYPE type, const char* name, const std::string& profile) {
        const auto logOutcome = [name](const ServerResponse& response) {
            if (response.status == RESPONSE_OK)
                LOG_INFO("Successfully delivered %s profile information", name);
            else
                LOG_ERROR("Failed to deliver %s profile information", name);
        };
        m_webRequester->SendRequest(type, {}, profile, PUT, logOutcome, {});
    };
    send(HOST_PROFILE, "host",
         SystemProfile::serialize(m_provider->GetSystemProfile(HostNamePolicy::of(*m_configManager))));
    send(CLIENT_PROFILE, "client", ClientProfile::serialize(m_provider->GetClientProfile()));
}

} // namespace Cloud
