#include "Api/Updates/SystemProfileProvider.h"

#include "Api/Configuration/IConfigurationManager.h"
#include "Api/TesselRuntime.h"
#include "Base/Crypto.h"
#include "Base/JsonSerializer.h"
#include "Base/TypeConverter.h"
#include "Utility/Computer/SystemInfo.h"

using Corvex::SystemInfo;

namespace {

void read(bool (*fact)(std::wstring&), std::string& text) {
    if (std::wstring value; fact(value)) text = utf8(value);
}

void read(bool (*facts)(std::wstring&, std::wstring&), std::string& first, std::string& second) {
    std::wstring one, other;
    if (!facts(one, other)) return;
    first = utf8(one);
    second = utf8(other);
}

} // namespace

bool ShouldSendDataType(DataType type) {
    IConfigurationManager* configuration = nullptr;
    if (getConfigManager(&configuration) != 0) return false;
    return configuration->GetServerInfo().tenantType == TENANT_TYPE_ENTERPRISE ||
           (type == PROCESSOR_INFO && configuration->GetUserPreferences().kmtp.value);
}

HostNamePolicy HostNamePolicy::of(IConfigurationManager& configuration) {
    return {configuration.GetGeneralPreferences().anonymizeHostName,
            configuration.GetServerInfo().tenantToken};
}

std::string SystemProfile::serialize(const SystemProfile& profile) {
    JsonSerializer json;
    serialize(json, profile);
    return json.serialize();
}

void SystemProfile::serialize(JsonSerializer& json, const SystemProfile& profile) {
    json.setValue("platform", profile.platform);
    json.setValue("model", profile.model);
    json.setValue("os", profile.os);
    json.setValue("osVer", profile.osVer);
    json.setValue("hostName", profile.hostName);
    json.setValue("anonymizedHostName", profile.anonymizedHostName);
    if (ShouldSendDataType(PROCESSOR_INFO)) json.setValue("processorInfo", profile.processorInfo);
    if (ShouldSendDataType(LAST_REBOOT)) json.setValue<long long>("lastReboot", profile.lastReboot);
    json.setValue("soundCardInfo", profile.soundCardInfo);
    json.setValue("defaultAudioDevice", profile.defaultAudioDevice);
    json.setValue("defaultCommDevice", profile.defaultCommDevice);
}

std::string ClientProfile::serialize(const ClientProfile& profile) {
    JsonSerializer json;
    serialize(json, profile);
    return json.serialize();
}

void ClientProfile::serialize(JsonSerializer& json, const ClientProfile& profile) {
    json.setValue("appName", profile.appName);
    json.setValue("appVersion", profile.appVersion);
    json.setValue("displayVersion", profile.displayVersion);
    if (ShouldSendDataType(PERMISSION_LEVEL)) json.setValue("permissionLevel", profile.permissionLevel);
    json.setValue("locale", profile.locale);
}

SystemProfile SystemProfileProviderImpl::GetSystemProfile(HostNamePolicy policy) {
    SystemProfile profile;
    read(SystemInfo::getComputerSystemInfo, profile.model, profile.platform);
    read(SystemInfo::getOSInfo, profile.os, profile.osVer);
    read(SystemInfo::getProcessorInfo, profile.processorInfo);
    read(SystemInfo::getSoundCardInfo, profile.soundCardInfo);
    read(SystemInfo::getComputerName, profile.hostName);
    if (policy.anonymize && !profile.hostName.empty())
        profile.hostName = Corvex::anonymize(profile.hostName, policy.key);
    profile.anonymizedHostName = policy.anonymize;
    SystemInfo::getLastBootUpTime(profile.lastReboot);
    return profile;
}

ClientProfile SystemProfileProviderImpl::GetClientProfile() {
    ClientProfile profile{.appName = "Corvex Atrium"};
    SystemInfo::getTesselVersion(profile.appVersion, "3.4");
    SystemInfo::getTesselDisplayVersion(profile.displayVersion, "");
    profile.locale = utf8(SystemInfo::getLocale());
    profile.permissionLevel = SystemInfo::isUserAdmin() ? "Administrator" : "User";
    return profile;
}
