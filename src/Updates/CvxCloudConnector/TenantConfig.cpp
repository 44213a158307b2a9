#include "Updates/CvxCloudConnector/TenantConfig.h"

#include "Base/JsonTextMembers.h"

namespace Cloud {
namespace {

using Settings = TennantConfigSettingsResponsePayload;
using Group = LdapGroupUpdateResponsePayload;
using Ldap = LdapConfigUpdateResponsePayload;

// clang-format off
constexpr JsonTextMember<Group> kGroupTexts[] = {
    {"groupName", &Group::groupName},
    {"query",     &Group::query},
};

constexpr JsonTextMember<Ldap> kLdapTexts[] = {
    {"server",  &Ldap::server},
    {"mode",    &Ldap::mode},
    {"port",    &Ldap::port},
    {"version", &Ldap::version},
};
// clang-format on

} // namespace

Settings TennantConfigSettingsResponsePayload::deserialize(JsonDeSerializer& reader) {
    Settings settings;
    reader.getValue("enableCitrix", settings.enableCitrix);
    reader.getValue("refreshPeriod", settings.refreshPeriod);
    reader.getValue("reauthRetryPeriod", settings.reauthRetryPeriod);
    reader.getValue("networkShare", settings.networkShare);
    reader.getValue("anonymizeDisplayName", settings.anonymizeDisplayName);
    reader.getValue("anonymizeHostName", settings.anonymizeHostName);
    return settings;
}

Group LdapGroupUpdateResponsePayload::deserialize(JsonDeSerializer& reader) {
    return readTextMembers(reader, kGroupTexts);
}

void LdapGroupUpdateResponsePayload::serialize(JsonSerializer& writer, const Group& group) {
    writeTextMembers(writer, kGroupTexts, group);
}

Ldap LdapConfigUpdateResponsePayload::deserialize(JsonDeSerializer& reader) {
    Ldap ldap = readTextMembers(reader, kLdapTexts);
    reader.getValue("ssl", ldap.ssl);
    reader.getArray("groups", ldap.groups);
    reader.getArray("attributes", ldap.attributes);
    return ldap;
}

TenantConfigResponsePayload TenantConfigResponsePayload::deserialize(JsonDeSerializer& reader) {
    TenantConfigResponsePayload config;
    reader.getValue("settings", config.settings);
    reader.getValue("ldap", config.ldap);
    reader.getValue("id", config.id);
    return config;
}

TenantConfigResponsePayload TenantConfigResponsePayload::deserialize(const std::string& text) {
    JsonDeSerializer reader(text);
    return deserialize(reader);
}

} // namespace Cloud
