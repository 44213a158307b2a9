#pragma once

#include "Base/CvxRLThread.h"
#include "Platform/Directory.h"
#include "Utility/Network/ILDAPProvider.h"

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

/// Splits a distinguished name at its commas. A comma that is escaped belongs to its part. The parts have no
/// escapes: "CN=a\, b" and "CN=a\2C b" both give "CN=a, b".
std::vector<std::string> splitDistinguishedName(std::string_view name);

struct UserDomainInfo {
    std::string name; ///< the one by which the user was found
    std::string dn;
};

/// `error` is the directory's description of what failed last. It is empty when all queries worked but found
/// nothing.
struct ServerInformation {
    std::string error;
};

struct QueryResult {
    std::wstring attributeType; ///< a key of LDAPToWellKnownAttributesMap
    std::vector<std::wstring> values;
};

/// The directory's attribute types with the names that administrators use for them. Read-only.
extern const std::map<std::wstring, std::wstring> LDAPToWellKnownAttributesMap;

/// Asks a directory server about the user who runs the program, by the login name and then by the full name.
/// The getters return 0 when the directory holds what was asked for, and 1 otherwise. Each name takes 4
/// seconds at most. Calls from several threads wait for each other.
class MacLdapProviderAPI {
public:
    /// `giveUp` may be empty; see `LDAPParams`.
    explicit MacLdapProviderAPI(std::function<bool()> giveUp = {}) : m_giveUp(std::move(giveUp)) {}

    /// Sends all later queries to this server. Before this call, and after `switchToDefaultProvider`, they go
    /// to the system's default server.
    void saveServerInfo(const std::string& url, const std::string& port);
    void switchToDefaultProvider();

    int32_t getUserInfo(UserLDAPInfo& info);
    int32_t getUserGroups(std::vector<std::wstring>& groups, ServerInformation& server);
    int32_t getUserDomainInfo(UserDomainInfo& info);
    /// Appends to `attributes`.
    int32_t getUserAttributes(std::vector<QueryResult>& attributes, ServerInformation& server);

private:
    struct Query;

    /// Tries the names until `collect` finds something in the user's records.
    template <typename Collect>
    int32_t startRequest(const char* method, const Collect& collect);
    Platform::DirectoryRecords startRequestForQuery(const std::string& name);
    bool isGivenUp() const { return m_giveUp && m_giveUp(); }

    const std::function<bool()> m_giveUp;
    std::mutex m_mutex;                    ///< held for a whole call, guards all below
    std::string m_server;                  ///< empty for the system's default server
    std::optional<std::string> m_userName; ///< the first name by which the user was found
    ServerInformation m_serverInfo;
    std::unique_ptr<CvxRLThread> m_thread;
    std::vector<std::unique_ptr<CvxRLThread>> m_lateThreads; ///< those of queries that ran out of time
};
