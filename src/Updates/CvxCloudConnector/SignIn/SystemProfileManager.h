#pragma once

#include "Updates/CvxCloudConnector/IAuthEventListener.h"
#include "Updates/CvxCloudConnector/Notificator.h"

class IConfigurationManager;
class ISystemProfileProvider;

namespace Cloud {

class IWebRequester;

/// Between `Init` and `Exit` it sends the host profile and the client profile after each authentication.
class SystemProfileManager final : private IAuthEventListener {
public:
    /// Nothing is owned. Nothing is sent when one of the pointers is null.
    SystemProfileManager(ISystemProfileProvider* provider, IWebRequester* webRequester,
                         Registrator<IAuthEventListener> registrator, IConfigurationManager* configManager)
        : m_provider(provider), m_webRequester(webRequester), m_registrator(registrator),
          m_configManager(configManager) {}

    void Init() { m_registrator.RegisterListener(this); }
    void Exit() { m_registrator.UnregisterListener(this); }

private:
    void OnClientAuthenticated(const AuthArgs& args) override;
    void OnAuthenticationError(const AuthError&) override {}

    ISystemProfileProvider* const m_provider;
    IWebRequester* const m_webRequester;
    const Registrator<IAuthEventListener> m_registrator;
    IConfigurationManager* const m_configManager;
};

} // namespace Cloud
