#include "Utility/Network/MacLdapProviderAPI.h"

#include "Base/Trace.h"
#include "Base/TypeConverter.h"
#include "Platform/Users.h"
#include "Portico/Clock.h"

#include <boost/algorithm/string/predicate.hpp>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <condition_variable>
#include <map>
#include <string_view>

using namespace std::chrono_literals;

namespace {

using Records = Platform::DirectoryRecords;

constexpr auto kQueryLimit = 4s;
constexpr auto kGiveUpCheck = 100ms;

/// One attribute with its names: the one that administrators use, its type in `QueryResult`, and the names
/// that LDAP servers use for it.
struct DirectoryAttribute {
    const wchar_t* wellKnownName;
    const wchar_t* type;
    const char* names[2];
};
// clang-format off
constexpr DirectoryAttribute kAttributes[] = {
    {L"Division",              L"dsAttrTypeNative:division",                   {"division"}},
    {L"CountryAbbreviation",   L"dsAttrTypeNative:c",                          {"c"}},
    {L"CountryRegion",         L"dsAttrTypeNative:co",                         {"co"}},
    {L"EmployeeType",          L"dsAttrTypeNative:employeeType",               {"employeeType"}},
    {L"City",                  L"dsAttrTypeNative:I",                          {"l"}},
    {L"Company",               L"dsAttrTypeNative:company",                    {"company"}},
    {L"CountryCode",           L"dsAttrTypeNative:countryCode",                {"countryCode"}},
    {L"Department",            L"dsAttrTypeNative:department",                 {"department"}},
    {L"DepartmentNumber",      L"dsAttrTypeStandard:Department",               {"departmentNumber"}},
    {L"Office",                L"dsAttrTypeNative:physicalDeliveryOfficeName", {"physicalDeliveryOfficeName"}},
    {L"ZipPostalCode",         L"dsAttrTypeNative:countryCode",                {"countryCode"}},
    {L"StateProvince",         L"dsAttrTypeNative:st",                         {"st"}},
    {L"givenName",             L"dsAttrTypeStandard:FirstName",                {"givenName"}},
    {L"initials",              L"dsAttrTypeStandard:initials",                 {"initials"}},
    {L"sn",                    L"dsAttrTypeStandard:LastName",                 {"sn"}},
    {L"userPrincipalName",     L"dsAttrTypeStandard:RecordName",               {"sAMAccountName", "uid"}},
    {L"displayname",           L"dsAttrTypeStandard:RealName",                 {"displayName", "cn"}},
    {L"name",                  L"dsAttrTypeStandard:RealName",                 {"displayName", "cn"}},
    {L"cn",                    L"dsAttrTypeNative:cn",                         {"cn"}},
    {L"description",           L"dsAttrTypeStandard:JobTitle",                 {"title"}},
    {L"telephoneNumber",       L"dsAttrTypeStandard:PhoneNumber",              {"telephoneNumber"}},
    {L"mail",                  L"dsAttrTypeStandard:EMailAddress",             {"mail"}},
    {L"streetAddress",         L"dsAttrTypeStandard:Street",                   {"streetAddress", "street"}},
    {L"mobile",                L"dsAttrTypeStandard:MobileNumber",             {"mobile"}},
    {L"ipPhone",               L"dsAttrTypeStandard:IP",                       {"ipPhone"}},
    {L"titile",                L"dsAttrTypeStandard:personalTitle",            {"personalTitle"}},
    {L"displayNamePrintable",  L"dsAttrTypeStandard:displayNamePrintable",     {"displayNamePrintable"}},
    {L"O365userPrincipalName", L"dsAttrTypeStandard:userPrincipalName",        {"userPrincipalName"}},
    {L"extensionAttribute1",   L"dsAttrTypeNative:extensionAttribute1",        {"extensionAttribute1"}},
    {L"extensionAttribute2",   L"dsAttrTypeNative:extensionAttribute2",        {"extensionAttribute2"}},
    {L"extensionAttribute3",   L"dsAttrTypeNative:extensionAttribute3",        {"extensionAttribute3"}},
    {L"extensionAttribute4",   L"dsAttrTypeNative:extensionAttribute4",        {"extensionAttribute4"}},
    {L"extensionAttribute5",   L"dsAttrTypeNative:extensionAttribute5",        {"extensionAttribute5"}},
    {L"extensionAttribute6",   L"dsAttrTypeNative:extensionAttribute6",        {"extensionAttribute6"}},
    {L"extensionAttribute7",   L"dsAttrTypeNative:extensionAttribute7",        {"extensionAttribute7"}},
    {L"extensionAttribute8",   L"dsAttrTypeNative:extensionAttribute8",        {"extensionAttribute8"}},
    {L"extensionAttribute9",   L"dsAttrTypeNative:extensionAttribute9",        {"extensionAttribute9"}},
    {L"extensionAttribute10",  L"dsAttrTypeNative:extensionAttribute10",       {"extensionAttribute10"}},
    {L"extensionAttribute11",  L"dsAttrTypeNative:extensionAttribute11",       {"extensionAttribute11"}},
    {L"extensionAttribute12",  L"dsAttrTypeNative:extensionAttribute12",       {"extensionAttribute12"}},
    {L"extensionAttribute13",  L"dsAttrTypeNative:extensionAttribute13",       {"extensionAttribute13"}},
    {L"extensionAttribute14",  L"dsAttrTypeNative:extensionAttribute14",       {"extensionAttribute14"}},
    {L"extensionAttribute15",  L"dsAttrTypeNative:extensionAttribute15",       {"extensionAttribute15"}},
};
// clang-format on

/// The attribute's first value; empty when the record has none.
std::string firstValue(const Platform::DirectoryRecord& record, const char* name) {
    const auto found = record.find(name);
    return found == record.end() || found->second.empty() ? std::string() : found->second.front();
}

std::string firstValue(const Records& records, const char* name) {
    for (const Platform::DirectoryRecord& record : records)
        if (std::string value = firstValue(record, name); !value.empty()) return value;
    return {};
}

/// Returns "Sales" for "CN=Sales,OU=Groups". Servers differ in the case of "CN".
std::string groupName(const std::string& distinguishedName) {
    constexpr std::string_view kCommonName = "CN=";
    for (const std::string& part : splitDistinguishedName(distinguishedName))
        if (part.size() > kCommonName.size() && boost::istarts_with(part, kCommonName))
            return part.substr(kCommonName.size());
    return {};
}

std::vector<std::wstring> groupsOf(const Records& records) {
    std::vector<std::wstring> groups;
    for (const Platform::DirectoryRecord& record : records) {
        const auto memberOf = record.find("memberOf");
        if (memberOf == record.end()) continue;
        for (const std::string& value : memberOf->second) {
            const std::string name = groupName(value);
            const std::wstring group = wide(name);
            if (group.empty() || std::ranges::find(groups, group) != groups.end()) continue;
            groups.push_back(group);
            LOG_DEBUG("MacLdapProviderAPI:query:foundResults: group is found: " + name);
        }
    }
    return groups;
}

std::vector<QueryResult> attributesOf(const Platform::DirectoryRecord& record) {
    std::vector<QueryResult> attributes;
    for (const DirectoryAttribute& attribute : kAttributes) {
        // A type that occurs twice belongs to its first name.
        if (LDAPToWellKnownAttributesMap.at(attribute.type) != attribute.wellKnownName) continue;
        std::string value;
        for (const char* name : attribute.names)
            if (name && value.empty()) value = firstValue(record, name);
        if (!value.empty()) attributes.push_back({attribute.type, {wide(value)}});
    }
    return attributes;
}

} // namespace

const std::map<std::wstring, std::wstring> LDAPToWellKnownAttributesMap = [] {
    std::map<std::wstring, std::wstring> names;
    for (const DirectoryAttribute& attribute : kAttributes)
        names.emplace(attribute.type, attribute.wellKnownName);
    return names;
}();

std::vector<std::string> splitDistinguishedName(std::string_view name) {
    std::vector<std::string> parts(1);
    for (size_t index = 0; index < name.size(); ++index) {
        const char* const next = name.data() + index + 1;
        const size_t left = name.size() - index - 1;
        unsigned char code = 0;
        if (name[index] == ',') {
            parts.emplace_back();
        } else if (name[index] != '\\' || left == 0) {
            parts.back() += name[index];
        } else if (left >= 2 && std::from_chars(next, next + 2, code, 16).ptr == next + 2) {
            parts.back() += static_cast<char>(code);
            index += 2;
        } else {
            parts.back() += *next;
            ++index;
        }
    }
    return parts;
}

/// One question to a server. When the caller has given up, nobody looks at a late answer.
struct MacLdapProviderAPI::Query {
    enum class State { Running, Finished, Abandoned };

    std::mutex mutex;
    std::condition_variable changed;
    State state = State::Running;
    Records records;
    std::string error;

    void run(const std::string& server, const std::string& name) {
        Records found;
        std::string failure;
        try {
            found = Platform::findUsers(server, name, [this] {
                const std::lock_guard lock(mutex);
                return state == State::Running;
            });
        } catch (const std::exception& exception) {
            failure = exception.what();
        }
        LOG_DEBUG("MacLdapProviderAPI:query:foundResults");
        if (finish(std::move(found), std::move(failure)))
            LOG_DEBUG("MacLdapProviderAPI:query:foundResults: finished");
        else
            LOG_ERROR("MacLdapProviderAPI:query:foundResults unknown query");
    }

    bool finish(Records found, std::string failure) {
        const std::lock_guard lock(mutex);
        if (state == State::Abandoned) return false;
        records = std::move(found);
        error = std::move(failure);
        state = State::Finished;
        changed.notify_all();
        return true;
    }

    bool isFinishedWithin(Platform::Duration time) {
        std::unique_lock lock(mutex);
        return Platform::waitFor(changed, lock, time, [this] { return state == State::Finished; });
    }
    void abandon() {
        const std::lock_guard lock(mutex);
        state = State::Abandoned;
    }
};

void MacLdapProviderAPI::saveServerInfo(const std::string& url, const std::string& port) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    m_server = url + ":" + port;
}

void MacLdapProviderAPI::switchToDefaultProvider() {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    m_server.clear();
}

int32_t MacLdapProviderAPI::getUserInfo(UserLDAPInfo& info) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    return startRequest("requestUserInfoWithName", [&](const Records& records) {
        info.email = firstValue(records, "mail");
        if (info.email.empty()) return false;
        LOG_DEBUG("MacLdapProviderAPI:query:foundResults: email is found: " + info.email);
        return true;
    });
}

int32_t MacLdapProviderAPI::getUserGroups(std::vector<std::wstring>& groups, ServerInformation& server) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    const int32_t result = startRequest("requestUserGroupsWithName", [&](const Records& records) {
        groups = groupsOf(records);
        return !groups.empty();
    });
    server = m_serverInfo;
    return result;
}

int32_t MacLdapProviderAPI::getUserDomainInfo(UserDomainInfo& info) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    info = {};
    const int32_t result = startRequest("requestUserDomainInfoWithName", [&](const Records& records) {
        info.dn = firstValue(records, "distinguishedName");
        if (info.dn.empty()) return false;
        LOG_DEBUG("MacLdapProviderAPI:query:foundResults: DN is found: " + info.dn);
        return true;
    });
    if (result == 0) info.name = *m_userName;
    return result;
}

int32_t MacLdapProviderAPI::getUserAttributes(std::vector<QueryResult>& attributes,
                                              ServerInformation& server) {
    FUNCLOG;
    const std::lock_guard lock(m_mutex);
    const int32_t result = startRequest(nullptr, [&](const Records& records) {
        if (firstValue(records, "mail").empty()) return false;
        std::ranges::move(attributesOf(records.front()), std::back_inserter(attributes));
        return true;
    });
    server = m_serverInfo;
    return result;
}

template <typename Collect>
int32_t MacLdapProviderAPI::startRequest(const char* method, const Collect& collect) {
    m_serverInfo = {};
    for (const std::string& name : {m_userName.value_or(Platform::userName()), Platform::fullUserName()}) {
        if (name.empty()) continue;
        if (method) LOG_DEBUG("MacLdapProvider:%s: %s", method, name.c_str());
        const bool found = collect(startRequestForQuery(name));
        LOG_DEBUG("MacLdapProviderAPI:startRequestForQuery: result:%d", !found);
        if (!found) continue;
        if (!m_userName) {
            m_userName = name;
            LOG_DEBUG("MacLdapProviderAPI:startRequestWithSelector: Found userName = " + name);
        }
        return 0;
    }
    return 1;
}

Platform::DirectoryRecords MacLdapProviderAPI::startRequestForQuery(const std::string& name) {
    FUNCLOG;
    if (isGivenUp()) {
        m_serverInfo.error = "given up";
        return {};
    }
    if (!m_thread) m_thread = std::make_unique<CvxRLThread>("LDAP_Worker_Thread");
    const auto query = std::make_shared<Query>();
    CvxRLThread::asyncRunBlock([query, server = m_server, name] { query->run(server, name); },
                               *m_thread->getRunLoop());
    const Platform::TimePoint deadline = Platform::deadlineAfter(kQueryLimit);
    while (!query->isFinishedWithin(kGiveUpCheck)) {
        if (!isGivenUp() && Platform::now() < deadline) continue;
        query->abandon();
        LOG_ERROR("MacLdapProviderAPI:startRequestForQuery: request timeout");
        m_serverInfo.error = "request timeout";
        // The thread may still be trying to connect, so the next query gets a new one.
        m_lateThreads.push_back(std::move(m_thread));
        return {};
    }
    if (!query->error.empty()) m_serverInfo.error = query->error;
    return std::move(query->records);
}
