#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

enum LDAP_RESULT : int32_t { LDAP_RESULT_SUCCESS = 0, LDAP_RESULT_FAIL = 1 };

/// The names that administrators use ("Department") with the user's values.
using LDAPAttributes = std::map<std::wstring, std::vector<std::wstring>>;

struct UserLDAPInfo {
    std::string email;
};

struct LDAPParams {
    std::wstring host; ///< when it is empty, the user's domain is used
    /// It is only logged. The port that is used is 636 with `secure`, and 389 without.
    uint32_t port = 389;
    int32_t globalCatalogPort = 0;
    int32_t version = 3;
    bool secure = false;
    /// It is only logged: 0 as Active Directory, and any other value as OpenLDAP.
    int32_t directoryType = 0;
    /// Is asked several times a second; true ends the running query and all later ones as failures. May be
    /// empty.
    std::function<bool()> giveUp = {};
};

/// The outcome of asking one server, for the cloud's self-test.
struct LDAPServerInformation {
    bool autodiscovered = false;
    std::wstring server; ///< its address; empty for the system's default
    uint32_t port = 0;
    std::wstring domainController;
    bool succeeded = false;
    std::wstring errorText;
};
struct LDAPServersInformation {
    LDAPServerInformation configuredServer;
    LDAPServerInformation defaultServer;
};

/// What the directory knows of the user who runs the program. It asks the configured server and, from the
/// first failure on, the system's default one. Use it from one thread at a time. An operation makes up to
/// four queries, each of which takes 4 seconds at most. The destructor waits for attempts to connect, which
/// are limited to the same time.
class ILDAPProvider {
public:
    virtual ~ILDAPProvider() = default;
    /// `query` contains "memberOf=CN=" and the group's name, in any case. The directory is asked for the
    /// user's groups once; its answer, or its silence, holds for all later calls. `servers` may be null, here
    /// and in `getUserAttributes`.
    virtual LDAP_RESULT isMemberOfGroup(bool& isMember, const std::wstring& query,
                                        LDAPServersInformation* servers) = 0;
    /// Always returns LDAP_RESULT_FAIL.
    virtual LDAP_RESULT getUserInfo(UserLDAPInfo& info) = 0;
    virtual LDAP_RESULT getUserGroups(std::vector<std::wstring>& groups) = 0;
    /// Adds those of the named attributes that the directory holds. It fails for a user without an e-mail
    /// address.
    virtual LDAP_RESULT getUserAttributes(LDAPAttributes& attributes, const std::vector<std::wstring>& names,
                                          LDAPServersInformation* servers) = 0;
};

class AbstractLDAPProviderFactory {
public:
    /// The caller owns the new provider. Without a host this takes up to two queries.
    virtual ILDAPProvider* createLDAPProvider(const LDAPParams& params) = 0;
    virtual ~AbstractLDAPProviderFactory() = default;
};

class LDAPProviderFactory : public AbstractLDAPProviderFactory {
public:
    ILDAPProvider* createLDAPProvider(const LDAPParams& params) override;
};
