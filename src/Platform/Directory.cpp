#include "Platform/Directory.h"

#include "Platform/BlockedSigpipe.h"

#include <cstdio>
#include <ldap.h>
#include <memory>
#include <stdexcept>
#include <string_view>

namespace Platform {
namespace {

constexpr int kSecondsToConnect = 4;
constexpr timeval kPause = {.tv_sec = 0, .tv_usec = 100'000};

struct Free {
    void operator()(LDAP* connection) const { ldap_unbind_ext_s(connection, nullptr, nullptr); }
    void operator()(LDAPMessage* message) const { ldap_msgfree(message); }
    void operator()(BerElement* element) const { ber_free(element, 0); }
    void operator()(berval** values) const { ldap_value_free_len(values); }
    void operator()(char* text) const { ldap_memfree(text); }
};
template <typename T>
using Owned = std::unique_ptr<T, Free>;

/// Escapes the characters that have a meaning in an LDAP filter, so that the name cannot change the filter.
std::string escaped(const std::string& name) {
    std::string text;
    for (const char character : name) {
        if (std::string_view("*()\\\0", 5).find(character) == std::string_view::npos) {
            text += character;
            continue;
        }
        char code[4];
        std::snprintf(code, sizeof code, "\\%02x", character);
        text += code;
    }
    return text;
}

/// Called between connecting and the TLS handshake. For blocking connections libldap 2.5 does not limit the
/// handshake: with a server that says nothing it would never end.
int limitHandshake(LDAP* connection, Sockbuf* socket, LDAPURLDesc*, sockaddr*, ldap_conncb*) {
    ber_sockbuf_ctrl(socket, LBER_SB_OPT_SET_NONBLOCK, socket);
    return ldap_set_option(connection, LDAP_OPT_CONNECT_ASYNC, LDAP_OPT_ON);
}
constexpr ldap_conncb kConnectionCallbacks = {&limitHandshake, [](LDAP*, Sockbuf*, ldap_conncb*) {}, nullptr};

DirectoryRecord recordOf(LDAP* connection, LDAPMessage* entry) {
    DirectoryRecord record;
    BerElement* next = nullptr;
    Owned<char> name(ldap_first_attribute(connection, entry, &next));
    const Owned<BerElement> position(next);
    for (; name; name.reset(ldap_next_attribute(connection, entry, position.get()))) {
        const Owned<berval*> values(ldap_get_values_len(connection, entry, name.get()));
        for (berval** value = values.get(); value && *value; ++value)
            record[name.get()].emplace_back((*value)->bv_val, (*value)->bv_len);
    }
    const Owned<char> path(ldap_get_dn(connection, entry));
    record["distinguishedName"] = {path ? path.get() : ""};
    return record;
}

class Connection {
public:
    Connection(const std::string& url, const std::function<bool()>& isWanted) : m_isWanted(isWanted) {
        LDAP* connection = nullptr;
        check(ldap_initialize(&connection, url.empty() ? nullptr : url.c_str()));
        m_connection.reset(connection);
        const timeval limit{.tv_sec = kSecondsToConnect, .tv_usec = 0};
        const int version = LDAP_VERSION3;
        check(ldap_set_option(connection, LDAP_OPT_PROTOCOL_VERSION, &version));
        check(ldap_set_option(connection, LDAP_OPT_NETWORK_TIMEOUT, &limit));
        check(ldap_set_option(connection, LDAP_OPT_CONNECT_CB, &kConnectionCallbacks));
        check(ldap_set_option(connection, LDAP_OPT_REFERRALS, LDAP_OPT_OFF));
        if (url.starts_with("ldaps:")) demandCertificate();
    }

    DirectoryRecords search(const std::string& base, int scope, const std::string& filter,
                            std::vector<const char*> attributes) {
        attributes.push_back(nullptr);
        int id = 0;
        check(ldap_search_ext(m_connection.get(), base.c_str(), scope, filter.c_str(),
                              const_cast<char**>(attributes.data()), 0, nullptr, nullptr, nullptr,
                              LDAP_NO_LIMIT, &id));
        const Owned<LDAPMessage> answer = wait(id);
        DirectoryRecords records;
        for (LDAPMessage* entry = ldap_first_entry(m_connection.get(), answer.get()); entry;
             entry = ldap_next_entry(m_connection.get(), entry))
            records.push_back(recordOf(m_connection.get(), entry));
        return records;
    }

    /// Returns the base of the search: for the default server the one that ldap.conf names, if any, and
    /// otherwise the server's default or first naming context.
    std::string base(bool isDefaultServer) {
        char* configured = nullptr;
        if (isDefaultServer) ldap_get_option(m_connection.get(), LDAP_OPT_DEFBASE, &configured);
        const Owned<char> owner(configured);
        if (configured && *configured) return configured;
        for (DirectoryRecord& server : search("", LDAP_SCOPE_BASE, "(objectClass=*)", {"*", "+"}))
            for (const char* name : {"defaultNamingContext", "namingContexts"})
                if (!server[name].empty()) return server[name].front();
        return {};
    }

private:
    /// Requires a valid server certificate, whatever ldap.conf says. That needs a new TLS context, which must
    /// be told again which authorities ldap.conf trusts.
    void demandCertificate() {
        for (const int authorities : {LDAP_OPT_X_TLS_CACERTFILE, LDAP_OPT_X_TLS_CACERTDIR}) {
            char* path = nullptr;
            ldap_get_option(nullptr, authorities, &path);
            const Owned<char> owner(path);
            if (path) check(ldap_set_option(m_connection.get(), authorities, path));
        }
        const int demand = LDAP_OPT_X_TLS_DEMAND, isServer = 0;
        check(ldap_set_option(m_connection.get(), LDAP_OPT_X_TLS_REQUIRE_CERT, &demand));
        check(ldap_set_option(m_connection.get(), LDAP_OPT_X_TLS_NEWCTX, &isServer)); // applies the options
    }

    Owned<LDAPMessage> wait(int id) {
        while (m_isWanted()) {
            LDAPMessage* message = nullptr;
            timeval pause = kPause;
            const int type = ldap_result(m_connection.get(), id, LDAP_MSG_ALL, &pause, &message);
            Owned<LDAPMessage> answer(message);
            if (type == 0) continue;
            int result = LDAP_SERVER_DOWN;
            if (type > 0)
                check(ldap_parse_result(m_connection.get(), message, &result, nullptr, nullptr, nullptr,
                                        nullptr, 0));
            // An answer that exceeds the size limit still holds entries.
            if (result != LDAP_SIZELIMIT_EXCEEDED) check(result);
            return answer;
        }
        throw std::runtime_error("nobody waits for the answer");
    }

    static void check(int result) {
        if (result != LDAP_SUCCESS) throw std::runtime_error(ldap_err2string(result));
    }

    const std::function<bool()>& m_isWanted;
    Owned<LDAP> m_connection;
};

} // namespace

DirectoryRecords findUsers(const std::string& url, const std::string& name,
                           const std::function<bool()>& isWanted) {
    const BlockedSigpipe blocked;
    Connection connection(url, isWanted);
    const std::string value = escaped(name);
    const std::string filter = "(&(|(objectClass=person)(objectClass=posixAccount))(|(uid=" + value +
                               ")(sAMAccountName=" + value + ")(cn=" + value + ")))";
    // Some servers tell the groups only when asked by name.
    return connection.search(connection.base(url.empty()), LDAP_SCOPE_SUBTREE, filter, {"*", "memberOf"});
}

} // namespace Platform
