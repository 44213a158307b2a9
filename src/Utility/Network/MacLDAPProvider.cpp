#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Base/UriTools.h"
#include "Utility/Network/ILDAPProvider.h"
#include "Utility/Network/MacLdapProviderAPI.h"

#include <boost/algorithm/string/find.hpp>
#include <boost/algorithm/string/join.hpp>
#include <boost/algorithm/string/predicate.hpp>

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace {

constexpr uint32_t kPort = 389, kSecurePort = 636;

/// Returns "d1.d2.d3" for "CN=u1,OU=o1,DC=d1,DC=d2,DC=d3".
std::string domainOf(const std::string& distinguishedName) {
    constexpr std::string_view kComponent = "DC=";
    std::vector<std::string> domain;
    for (const std::string& part : splitDistinguishedName(distinguishedName))
        if (boost::istarts_with(part, kComponent)) domain.push_back(part.substr(kComponent.size()));
    return boost::join(domain, ".");
}

/// Returns the server's address as a log or the self-test may show it.
std::string forLog(const std::string& server) {
    return Corvex::UriTools::HideUserInfo(server, "***@");
}

struct UserGroups {
    std::vector<std::wstring> names;
    LDAP_RESULT result = LDAP_RESULT_FAIL;
    LDAPServersInformation servers;
};

class MacLDAPProvider : public ILDAPProvider {
public:
    explicit MacLDAPProvider(const LDAPParams& params)
        : m_providerApi(params.giveUp), m_port(params.secure ? kSecurePort : kPort) {
        FUNCLOG;
        m_host = utf8(params.host);
        UserDomainInfo user;
        if (m_host.empty() && m_providerApi.getUserDomainInfo(user) == 0) m_host = domainOf(user.dn);
        if (m_host.empty()) return;
        m_ldapUrl = (params.secure ? "ldaps://" : "ldap://") + m_host;
        m_providerApi.saveServerInfo(m_ldapUrl, std::to_string(m_port));
    }

    LDAP_RESULT isMemberOfGroup(bool& isMember, const std::wstring& query,
                                LDAPServersInformation* servers) override {
        FUNCLOG;
        isMember = false;
        if (!m_groups) {
            m_groups.emplace();
            m_groups->result = request(&m_groups->servers, [this](ServerInformation& server) {
                return m_providerApi.getUserGroups(m_groups->names, server);
            });
        }
        if (servers) *servers = m_groups->servers;
        if (m_groups->result != LDAP_RESULT_SUCCESS) return m_groups->result;

        const auto found = boost::ifind_first(query, L"memberOf=CN=");
        if (!found) {
            LOG_ERROR("MacLDAPProvider::isMemberOfGroup failed due unable to parse query");
            return LDAP_RESULT_FAIL;
        }
        const std::string name = utf8(std::wstring(found.end(), query.end()));
        const std::wstring group = wide(splitDistinguishedName(name).front());
        const std::locale unicode("C.UTF-8"); // the classic locale knows the case of English letters only
        isMember = std::ranges::any_of(m_groups->names, [&](const std::wstring& candidate) {
            return boost::iequals(candidate, group, unicode);
        });
        return LDAP_RESULT_SUCCESS;
    }

    LDAP_RESULT getUserInfo(UserLDAPInfo&) override { return LDAP_RESULT_FAIL; }

    LDAP_RESULT getUserGroups(std::vector<std::wstring>& groups) override {
        FUNCLOG;
        ServerInformation ignored;
        if (m_providerApi.getUserGroups(groups, ignored) == 0) return LDAP_RESULT_SUCCESS;
        switchToDefaultServer();
        return m_providerApi.getUserGroups(groups, ignored) == 0 ? LDAP_RESULT_SUCCESS : LDAP_RESULT_FAIL;
    }

    LDAP_RESULT getUserAttributes(LDAPAttributes& attributes, const std::vector<std::wstring>& names,
                                  LDAPServersInformation* servers) override {
        FUNCLOG;
        std::vector<QueryResult> found;
        const LDAP_RESULT result = request(servers, [&](ServerInformation& server) {
            return m_providerApi.getUserAttributes(found, server);
        });
        for (const QueryResult& attribute : found) {
            const std::wstring& name = LDAPToWellKnownAttributesMap.at(attribute.attributeType);
            if (std::ranges::find(names, name) != names.end()) attributes[name] = attribute.values;
        }
        return result;
    }

private:
    /// Runs the request, and after a failure once more on the default server.
    template <typename Request>
    LDAP_RESULT request(LDAPServersInformation* servers, const Request& run) {
        ServerInformation server;
        begin(servers);
        if (run(server) == 0) return LDAP_RESULT_SUCCESS;
        if (!server.error.empty()) noteError(servers, server.error);
        switchToDefaultServer();
        begin(servers);
        if (run(server) == 0) return LDAP_RESULT_SUCCESS;
        noteError(servers, server.error);
        return LDAP_RESULT_FAIL;
    }

    void switchToDefaultServer() {
        m_isServerInfo = false;
        m_providerApi.switchToDefaultProvider();
    }

    LDAPServerInformation& activeRecord(LDAPServersInformation& servers) const {
        return m_isServerInfo ? servers.configuredServer : servers.defaultServer;
    }

    void begin(LDAPServersInformation* servers) const {
        if (!servers) return;
        LDAPServerInformation& record = activeRecord(*servers);
        record.autodiscovered = m_host.empty();
        record.server = m_isServerInfo ? wide(forLog(m_ldapUrl)) : L"";
        record.port = m_isServerInfo ? m_port : kPort;
        record.domainController.clear();
        record.succeeded = true;
    }

    void noteError(LDAPServersInformation* servers, const std::string& error) const {
        LOG_DEBUG(error);
        if (!servers) return;
        LDAPServerInformation& record = activeRecord(*servers);
        record.errorText = wide(error);
        record.succeeded = false;
    }

    MacLdapProviderAPI m_providerApi;
    std::optional<UserGroups> m_groups; ///< once `isMemberOfGroup` has asked for them
    /// It is true until the first failure, even when no server is configured.
    bool m_isServerInfo = true;
    std::string m_host;
    std::string m_ldapUrl;
    const uint32_t m_port;
};

} // namespace

ILDAPProvider* LDAPProviderFactory::createLDAPProvider(const LDAPParams& params) {
    FUNCLOG;
    LOG_DEBUG(
        "LDAPProviderFactory::createLDAPProvider factory, params values: Provider: %s, host: %s, port: %u, "
        "version: %d, secure: %s",
        params.directoryType == 0 ? "Active Directory" : "OpenLDAP", forLog(utf8(params.host)).c_str(),
        params.port, params.version, params.secure ? "true" : "false");
    return new MacLDAPProvider(params);
}
