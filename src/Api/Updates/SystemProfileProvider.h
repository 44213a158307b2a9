#pragma once

#include <cstdint>
#include <string>

class IConfigurationManager;
class JsonSerializer;

/// The facts about the computer and its user that are not sent in every case.
enum DataType : int32_t {
    LAST_REBOOT = 1,
    PROCESSOR_INFO = 2,
    PERMISSION_LEVEL = 5,
    LDAP_GROUPS = 6,
    LDAP_ATTRIBUTES = 7,
};

/// Returns whether this fact may be sent. An enterprise tenant gets all of them. Any other tenant gets only
/// PROCESSOR_INFO, and that only while the user's preference "kmtp" is on. Returns false when the runtime has
/// no configuration manager.
bool ShouldSendDataType(DataType type);

struct HostNamePolicy {
    bool anonymize = false;
    std::string key; ///< the salt for the host name's digest

    /// Makes the policy from the preference "anonymizeHostName", with the tenant token as the key.
    static HostNamePolicy of(IConfigurationManager& configuration);
};

/// The computer. Texts are UTF-8; what cannot be read stays empty or 0.
struct SystemProfile {
    std::string hostName;
    bool anonymizedHostName = false;
    std::string platform;
    std::string model;
    std::string os;
    std::string osVer;
    std::string processorInfo;
    std::string soundCardInfo;
    std::string defaultAudioDevice; ///< always empty
    std::string defaultCommDevice;  ///< always empty
    int64_t lastReboot = 0;         ///< milliseconds since 1970 UTC

    /// Returns one line of JSON that ends with a newline. Facts that `ShouldSendDataType` refuses are left
    /// out.
    static std::string serialize(const SystemProfile& profile);
    static void serialize(JsonSerializer& json, const SystemProfile& profile);
};

/// This program and its user's rights.
struct ClientProfile {
    std::string appName;
    std::string appVersion;
    std::string displayVersion;
    std::string permissionLevel;
    std::string locale;

    /// Works like `SystemProfile::serialize`.
    static std::string serialize(const ClientProfile& profile);
    static void serialize(JsonSerializer& json, const ClientProfile& profile);
};

/// Collects the profiles anew at each call, on any thread.
class ISystemProfileProvider {
public:
    virtual SystemProfile GetSystemProfile(HostNamePolicy policy) = 0;
    virtual ClientProfile GetClientProfile() = 0;
    virtual ~ISystemProfileProvider() = default;
};

/// Takes the facts from `Corvex::SystemInfo`.
class SystemProfileProviderImpl final : public ISystemProfileProvider {
public:
    SystemProfile GetSystemProfile(HostNamePolicy policy) override;
    ClientProfile GetClientProfile() override;
};
