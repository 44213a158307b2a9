// labels: threads
// Look-ups in a real directory server.
#include "Utility/Network/ILDAPProvider.h"
#include "Utility/Network/MacLdapProviderAPI.h"

#include "Platform/ChildProcess.h"
#include "Platform/Directory.h"
#include "Platform/Users.h"
#include "Portico/Clock.h"
#include "tests/Support/DirectoryServer.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/Namespaces.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <arpa/inet.h>
#include <chrono>
#include <csignal>
#include <ldap.h>
#include <memory>
#include <stdexcept>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

namespace {

using namespace std::chrono_literals;

class LdapProviderTest : public ::testing::Test {
protected:
    void SetUp() override {
        static const bool hasOwnNetwork = enterOwnNamespace(CLONE_NEWNET) && startLoopback();
        if (!hasOwnNetwork) GTEST_SKIP() << "the server needs port 389 of a network of its own";
        setenv("LDAPTLS_REQCERT", "never", true); // not for the product's own connections
        server = startDirectoryServer(home.path());
        ASSERT_TRUE(server);
    }

    static size_t find(const std::string& url, const std::string& name) {
        return Platform::findUsers(url, name, [] { return true; }).size();
    }
    static std::unique_ptr<ILDAPProvider> provider(const std::wstring& host) {
        return std::unique_ptr<ILDAPProvider>(LDAPProviderFactory().createLDAPProvider({.host = host}));
    }

    const TemporaryHome home;
    std::shared_ptr<Platform::ChildProcess> server;
};

TEST_F(LdapProviderTest, KnowsTheUsersGroups) {
    // clang-format off
    const std::tuple<const wchar_t*, LDAP_RESULT, bool> cases[] = {
        {L"memberof=cn=SALES,OU=x",              LDAP_RESULT_SUCCESS, true},
        {L"(&(a=b)(memberOf=CN=Sales,OU=Groups", LDAP_RESULT_SUCCESS, true},
        {L"memberOf=CN=SÜD,OU=x",                LDAP_RESULT_SUCCESS, true},
        {L"memberOf=CN=Team\\, emea,OU=x",       LDAP_RESULT_SUCCESS, true},
        {L"memberOf=CN=Team\\2C EMEA,OU=x",      LDAP_RESULT_SUCCESS, true},
        {L"memberOf=CN=Team\\, APAC,OU=x",       LDAP_RESULT_SUCCESS, false},
        {L"memberOf=CN=Team,OU=x",               LDAP_RESULT_SUCCESS, false},
        {L"memberOf=CN=Sale",                    LDAP_RESULT_SUCCESS, false},
        {L"memberOf=CN=,OU=Groups",              LDAP_RESULT_SUCCESS, false},
        {L"CN=Sales,OU=Groups",                  LDAP_RESULT_FAIL,    false},
    };
    // clang-format on
    const auto directory = provider(L"127.0.0.1");
    LDAPServersInformation servers;
    for (const auto& [query, result, isMember] : cases) {
        bool answer = !isMember;
        EXPECT_EQ(directory->isMemberOfGroup(answer, query, &servers), result) << query;
        EXPECT_EQ(answer, isMember) << query;
    }
    EXPECT_EQ(servers.configuredServer.server, L"ldap://127.0.0.1");
    EXPECT_EQ(servers.configuredServer.port, 389u);
    EXPECT_TRUE(servers.configuredServer.succeeded);
    std::vector<std::wstring> groups;
    EXPECT_EQ(directory->getUserGroups(groups), LDAP_RESULT_SUCCESS);
    EXPECT_EQ(groups, (std::vector<std::wstring>{L"Sales", L"Süd", L"Team, EMEA"}));
}

TEST_F(LdapProviderTest, ReadsAttributesByTheirWellKnownNames) {
    LDAPAttributes attributes;
    EXPECT_EQ(provider(L"localhost")
                  ->getUserAttributes(
                      attributes,
                      {L"City", L"DepartmentNumber", L"telephoneNumber", L"name", L"mobile", L"Sn"}, nullptr),
              LDAP_RESULT_SUCCESS);
    EXPECT_EQ(attributes,
              (LDAPAttributes{
                  {L"City", {L"Zürich"}}, {L"DepartmentNumber", {L"12"}}, {L"telephoneNumber", {L"1"}}}));
}

TEST_F(LdapProviderTest, FallsBackToTheDefaultServer) {
    LDAPServersInformation servers;
    bool isMember = false;
    EXPECT_EQ(provider(L"127.0.0.2:1")->isMemberOfGroup(isMember, L"memberOf=CN=Sales", &servers),
              LDAP_RESULT_SUCCESS);
    EXPECT_TRUE(isMember);
    EXPECT_FALSE(servers.configuredServer.succeeded);
    EXPECT_FALSE(servers.configuredServer.errorText.empty());
    EXPECT_TRUE(servers.defaultServer.succeeded);

    servers = {};
    EXPECT_EQ(provider(L"")->isMemberOfGroup(isMember, L"memberOf=CN=Sales", &servers), LDAP_RESULT_SUCCESS);
    EXPECT_EQ(servers.configuredServer.server, L"ldap://localhost") << "from the user's domain";
}

TEST_F(LdapProviderTest, TellsNoPasswordOfTheServersAddress) {
    const LogCapture log;
    LDAPServersInformation servers;
    LDAPAttributes attributes;
    provider(L"me:open-sesame@127.0.0.1")->getUserAttributes(attributes, {}, &servers);
    EXPECT_EQ(servers.configuredServer.server, L"ldap://***@127.0.0.1");
    for (const std::string& message : log.messages())
        EXPECT_EQ(message.find("open-sesame"), std::string::npos) << message;
}

TEST_F(LdapProviderTest, NamesAreNoPatternsAndCertificatesAreChecked) {
    for (const char* url : {"", "ldap://localhost"}) {
        EXPECT_EQ(find(url, "anna"), 1u);
        EXPECT_EQ(find(url, "a*"), 0u);
        EXPECT_EQ(find(url, "x)(uid=*"), 0u);
    }
    const std::string secure = "ldaps://127.0.0.1";
    const auto search = Platform::ChildProcess::start(
        "ldapsearch", {"-x", "-LLL", "-H", secure, "-b", "", "-s", "base", "1.1"});
    EXPECT_TRUE(search && search->wait() && search->exitCode() == 0);
    EXPECT_THROW(find(secure, "anna"), std::runtime_error) << "nobody vouches for its certificate";
    const std::string authority = home.path() / "certificate";
    ldap_set_option(nullptr, LDAP_OPT_X_TLS_CACERTFILE, authority.c_str());
    EXPECT_EQ(find(secure, "anna"), 1u);
    EXPECT_THROW(find("ldaps://127.0.0.2", "anna"), std::runtime_error) << "the certificate is another one's";
    ldap_set_option(nullptr, LDAP_OPT_X_TLS_CACERTFILE, "");
}

TEST_F(LdapProviderTest, ASilentHandshakeEndsAndHoldsUpNoOtherServer) {
    constexpr uint16_t kPort = 1636;
    sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(kPort)};
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const int silent = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    ASSERT_EQ(bind(silent, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    ASSERT_EQ(listen(silent, 9), 0);

    const Platform::FasterClock fast(4); // the query ends long before the attempt to connect
    MacLdapProviderAPI directory;
    std::vector<std::wstring> groups;
    ServerInformation server;
    directory.saveServerInfo("ldaps://127.0.0.1", std::to_string(kPort));
    EXPECT_EQ(directory.getUserGroups(groups, server), 1);
    EXPECT_EQ(server.error, "request timeout");
    directory.switchToDefaultProvider();
    EXPECT_EQ(directory.getUserGroups(groups, server), 0) << server.error;
    EXPECT_EQ(groups, (std::vector<std::wstring>{L"Sales", L"Süd", L"Team, EMEA"}));
}

TEST_F(LdapProviderTest, StopsAskingASilentServerWhenItsCallerGivesUp) {
    kill(server->pid(), SIGSTOP);
    const LogCapture log(LogLevelError);
    bool hasBegun = false;
    const std::unique_ptr<ILDAPProvider> directory(LDAPProviderFactory().createLDAPProvider(
        {.host = L"localhost", .giveUp = [&] { return std::exchange(hasBegun, true); }}));
    LDAPServersInformation servers;
    bool isMember = true;
    EXPECT_EQ(directory->isMemberOfGroup(isMember, L"memberOf=CN=Sales", &servers), LDAP_RESULT_FAIL);
    EXPECT_EQ(log.count("MacLdapProviderAPI:startRequestForQuery: request timeout"), 1);
    EXPECT_FALSE(servers.configuredServer.succeeded || servers.defaultServer.succeeded);
    kill(server->pid(), SIGCONT);
}

TEST_F(LdapProviderTest, GivesUpOnASilentServer) {
    const Platform::FasterClock fast(3);
    auto directory = provider(L"localhost");
    kill(server->pid(), SIGSTOP);
    const LogCapture log(LogLevelError);
    const auto begin = Platform::now();
    bool isMember = true;
    EXPECT_EQ(directory->isMemberOfGroup(isMember, L"memberOf=CN=Sales", nullptr), LDAP_RESULT_FAIL);
    const auto duration = Platform::now() - begin;
    const int queries = log.count("MacLdapProviderAPI:startRequestForQuery: request timeout");
    EXPECT_GE(queries, 2);
    EXPECT_GE(duration, queries * 4s);
    EXPECT_LT(duration, queries * 4s + 10s);
    EXPECT_FALSE(isMember);
    EXPECT_EQ(directory->isMemberOfGroup(isMember, L"memberOf=CN=Purchase", nullptr), LDAP_RESULT_FAIL);
    EXPECT_EQ(log.count("MacLdapProviderAPI:startRequestForQuery: request timeout"), queries)
        << "the directory is asked once, however many groups there are";
    directory.reset();

    kill(server->pid(), SIGCONT);
    EXPECT_EQ(provider(L"localhost")->isMemberOfGroup(isMember, L"memberOf=CN=Sales", nullptr),
              LDAP_RESULT_SUCCESS);
    EXPECT_TRUE(isMember);
}

} // namespace
