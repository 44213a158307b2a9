#pragma once

#include <string>
#include <vector>

class JsonDeSerializer;
class JsonSerializer;

/// The administrator's configuration, as the cloud and a network share give it. Texts are UTF-8. Reading
/// never fails: what is missing or of another type stays empty.
namespace Cloud {

struct TennantConfigSettingsResponsePayload {
    bool enableCitrix = false;
    long long refreshPeriod = 0;     ///< seconds
    long long reauthRetryPeriod = 0; ///< seconds
    std::string networkShare;
    bool anonymizeDisplayName = false;
    bool anonymizeHostName = false;

    static TennantConfigSettingsResponsePayload deserialize(JsonDeSerializer& reader);
};

struct LdapGroupUpdateResponsePayload {
    std::string groupName;
    std::string query;

    bool operator==(const LdapGroupUpdateResponsePayload&) const = default;
    static LdapGroupUpdateResponsePayload deserialize(JsonDeSerializer& reader);
    static void serialize(JsonSerializer& writer, const LdapGroupUpdateResponsePayload& group);
};

struct LdapConfigUpdateResponsePayload {
    std::string server;
    std::string mode;
    std::string port;
    std::string version;
    bool ssl = false;
    std::vector<LdapGroupUpdateResponsePayload> groups;
    std::vector<std::string> attributes;

    static LdapConfigUpdateResponsePayload deserialize(JsonDeSerializer& reader);
};

struct TenantConfigResponsePayload {
    std::string id;
    TennantConfigSettingsResponsePayload settings;
    LdapConfigUpdateResponsePayload ldap;

    static TenantConfigResponsePayload deserialize(JsonDeSerializer& reader);
    static TenantConfigResponsePayload deserialize(const std::string& text);
};

} // namespace Cloud
