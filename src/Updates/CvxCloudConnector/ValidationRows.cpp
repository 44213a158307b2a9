#include "Updates/CvxCloudConnector/ValidationRows.h"

#include "Api/Configuration/IConfigurationManager.h"
#include "Base/Crypto.h"
#include "Base/TypeConverter.h"
#include "Updates/Common/FileTransferUtils.h"
#include "Updates/CvxCloudConnector/TenantConfig.h"
#include "Utility/Computer/SystemInfo.h"

#include <ctime>
#include <string>
#include <vector>

namespace Cloud::ValidationRows {
namespace {

constexpr char ENTRY_STATUS_FAIL[] = "Fail";
constexpr size_t kAnonymousHostLength = 10;
constexpr size_t kAnonymousUserLength = 6;

std::wstring quotes(const std::wstring& text) {
    return L'"' + text + L'"';
}

TestEnvironmentEntry wideRow(const std::string& element, const std::wstring& result, bool failed = false) {
    TestEnvironmentEntry entry{wide(element), result, failed};
    if (failed) entry.statusText = ENTRY_STATUS_FAIL;
    return entry;
}

TestEnvironmentEntry serverRow(const LDAPServerInformation& server) {
    return wideRow("LDAP Server",
                   quotes((server.autodiscovered ? L"Autodiscovered, " : L"") + server.server + L", port " +
                          std::to_wstring(server.port)),
                   !server.succeeded);
}

std::string policyOfProduct(const std::string& name, int32_t productId, const char* kind) {
    return ValidationRows::quotes(name + " (PID=" + ConvertTo<std::string>::From(productId, base::hex) +
                                  ", " + kind + ")");
}

} // namespace

TestEnvironmentEntry row(const std::string& element, const std::string& result, bool failed) {
    return wideRow(element, wide(result), failed);
}

std::string quotes(const std::string& text) {
    return '"' + text + '"';
}

std::string getDateAndTime(int64_t seconds) {
    const std::time_t time = seconds;
    std::tm local{};
    char text[80] = {};
    if (localtime_r(&time, &local)) std::strftime(text, sizeof text, "%a %x %X", &local);
    return text;
}

Rows general(IConfigurationManager& configuration) {
    const ServerInfo server = configuration.GetServerInfo();
    const GeneralPreferences preferences = configuration.GetGeneralPreferences();
    const auto name = [&](bool (*read)(std::wstring&), bool anonymize, size_t length) {
        std::wstring text;
        if (!read(text) || !anonymize) return text;
        return wide(Corvex::anonymize(text, server.tenantToken).substr(0, length));
    };
    using Corvex::SystemInfo;
    // clang-format off
    const std::pair<const char*, std::wstring> facts[] = {
        {"Timestamp", wide(getDateAndTime(std::time(nullptr)))},
        {"Tenant",    wide(server.defaultTenantId)},
        {"Region",    wide(server.authInfo.region)},
        {"Hostname",  name(SystemInfo::getComputerName, preferences.anonymizeHostName, kAnonymousHostLength)},
        {"Username",  name(SystemInfo::getCurrentUserId, preferences.anonymizeDisplayName, kAnonymousUserLength)},
    };
    // clang-format on
    Rows rows;
    for (const auto& [element, result] : facts)
        rows.push_back(wideRow(element, result, result.empty()));
    return rows;
}

Rows policies(IConfigurationManager& configuration) {
    const auto [software, softwareSettings, firmware, deviceSettings] = configuration.GetPolicyNames();
    Rows rows;
    if (!softwareSettings.empty()) rows.push_back(row(softwareSettings + " (Software Settings)"));
    if (!software.empty()) rows.push_back(row(software + " (Software Update)"));
    for (const auto& [productId, name] : firmware)
        rows.push_back(row(policyOfProduct(name, productId, "Device Firmware Update")));
    for (const auto& [productId, name] : deviceSettings)
        rows.push_back(row(policyOfProduct(name.empty() ? "<Default device policy>" : name, productId,
                                           "Device Settings Update")));
    return rows;
}

Rows proxies(const std::string& url) {
    Rows rows;
    for (const std::string& proxy : Corvex::FileTransferUtils::getProxyForURL(url))
        if (!proxy.empty()) rows.push_back(row("Proxy Detection", proxy));
    return rows;
}

Rows ldapServers(const LDAPServersInformation& servers) {
    Rows rows;
    for (const LDAPServerInformation& server : {servers.configuredServer, servers.defaultServer}) {
        rows.push_back(serverRow(server));
        if (!server.succeeded) continue;
        rows.push_back(wideRow("Domain Controller", quotes(server.domainController)));
        break;
    }
    // A failure of the configured server alone is no error, since the default server stands in.
    rows.front().failed = 0;
    return rows;
}

Rows ldapAttributes(const std::vector<std::wstring>& names, const LDAPAttributes& values) {
    if (names.empty()) return {row("None found")};
    Rows rows;
    for (const std::wstring& name : names) {
        TestEnvironmentEntry& entry = rows.emplace_back();
        entry.elementTested = L"Attribute" + std::to_wstring(rows.size()) + L": " + name;
        const auto found = values.find(name);
        if (found == values.end()) {
            entry.result = L"<attribute not found on LDAP server>";
        } else if (!found->second.empty()) {
            std::wstring joined = found->second.front();
            for (size_t index = 1; index < found->second.size(); ++index)
                joined += L"  |  " + found->second[index];
            entry.result = quotes(joined);
        }
    }
    return rows;
}

TestEnvironmentEntry ldapGroup(ILDAPProvider& provider, const LdapGroupUpdateResponsePayload& group) {
    const std::string element = quotes("LDAPQuery: " + group.groupName + " - " + group.query);
    bool isMember = false;
    if (provider.isMemberOfGroup(isMember, wide(group.query), nullptr) != LDAP_RESULT_SUCCESS)
        return row(element, "Error occurred while querying for the membership status", true);
    return row(element, isMember ? "Membership=Yes" : "Membership=No");
}

} // namespace Cloud::ValidationRows
