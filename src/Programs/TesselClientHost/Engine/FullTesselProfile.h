#pragma once

#include <string>

class IConfigurationManager;
class IDeviceManager;
class ISessionManager;

namespace ClientHost {

/// The text that tells support about this installation: configuration, plug-ins, devices and computer. It
/// holds no token and no password. The services are borrowed; what a null one would have told is left out.
class FullTesselProfile {
public:
    FullTesselProfile(IDeviceManager* devices, ISessionManager* sessions,
                      IConfigurationManager* configuration)
        : m_devices(devices), m_sessions(sessions), m_configuration(configuration) {}

    /// Returns the text in UTF-8. It asks every attached device, which takes time.
    std::string GetProfile() const;

private:
    std::string GetDeviceInfo() const;
    std::string GetSystemProfile() const;

    IDeviceManager* const m_devices;
    ISessionManager* const m_sessions;
    IConfigurationManager* const m_configuration;
};

} // namespace ClientHost
