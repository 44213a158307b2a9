// labels: threads
#include "Updates/CvxCloudConnector/SignIn/SystemProfileManager.h"
#include "Updates/CvxCloudConnector/Sources/SettingsAnswers.h"
#include "tests/Support/LogCapture.h"
#include "tests/Updates/CvxCloudConnector/SignIn/SignInTest.h"

#include <gmock/gmock.h>

#include <sys/mount.h>

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <set>
#include <string>
#include <tuple>
#include <vector>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using AuthenticationTest = SignInTest;

constexpr char kPolicy[] = "/policy/client";

TEST_F(AuthenticationTest, SignsInWithFourRequestsAndThenSendsTheProfiles) {
    files.write(folder / "tenant.json",
                R"({"type": "tenantConfig", "settings": {"anonymizeDisplayName": true}})");
    SignInClient client;
    SystemProfileManager profiles(&client.profiles, &client.requester, client.events.GetRegistrator(),
                                  &client.configuration);
    profiles.Init();
    ASSERT_TRUE(client.signsIn());
    ASSERT_TRUE(eventually([&] { return cloud->requests().size() == 6; }));
    profiles.Exit();

    std::vector<std::string> lines;
    for (const auto& request : cloud->requests())
        lines.push_back(request.method + " " + request.path);
    std::sort(lines.begin() + 4, lines.end());
    EXPECT_THAT(lines, ElementsAre("POST /oauth/token", "GET /updates/tenantConfig", "POST /clientInstances",
                                   "POST /oauth/token", "PUT /clientProfiles/me", "PUT /hostProfiles/me"));
    const std::string registration = cloud->requests()[2].body;
    EXPECT_THAT(registration, testing::ContainsRegex(R"("displayName":"[0-9a-f]{128}")"));
    EXPECT_THAT(registration, HasSubstr(R"("clientProfile":{"appName":"Corvex Atrium")"));
    EXPECT_EQ(client.configuration.GetAuthInfo().region, "local");
    EXPECT_THAT(client.authentication.GetSystemProfile(),
                HasSubstr(R"({"systemProfile":{"anonymizedHostName":false)"));

    for (const std::string& body : {std::string("<html>"), StandInCloud::errorBody("IGNORED", "Not you")}) {
        cloud->setFault("/updates/tenantConfig", {200, body});
        ASSERT_TRUE(client.signsIn(true));
        EXPECT_THAT(cloud->requests("/clientInstances").back().body,
                    HasSubstr(R"("anonymizedDisplayName":true)"))
            << body << " is no configuration";
    }
}

TEST_F(AuthenticationTest, StoredTokensDecideHowItBegins) {
    configure(R"("refreshPeriod": 60,)");
    const std::vector<std::string> full{"client_credentials", "password"};
    const int64_t soon = (wallTime() + 30s).time_since_epoch().count();
    // clang-format off
    const std::pair<std::function<void(AuthInfo&)>, std::vector<std::string>> cases[] = {
        {[](AuthInfo&) {},                                          {}},
        {[=](AuthInfo& info) { info.accessTokenExpiration = soon; }, {"refresh_token"}},
        {[](AuthInfo& info) { info.accessTokenExpiration = 0; },    full},
        {[](AuthInfo& info) { info.apiVersion = "5"; },             full},
        {[](AuthInfo& info) { info.refreshToken = ""; },            full},
        {[](AuthInfo& info) { info.vdiAuth = true; },               full},
    };
    // clang-format on
    ASSERT_TRUE(SignInClient().signsIn());
    for (const auto& [change, expected] : cases) {
        SignInClient client;
        AuthInfo info = client.configuration.GetAuthInfo();
        change(info);
        client.configuration.SetAuthInfo(info);
        const size_t before = grants().size();
        ASSERT_TRUE(client.signsIn());
        const auto all = grants();
        EXPECT_EQ(std::vector(all.begin() + std::ptrdiff_t(before), all.end()), expected);
    }
}

TEST_F(AuthenticationTest, AShortLivedTokenIsRefreshedAgainAndAgain) {
    const Platform::FasterClock fast(1000);
    cloud->setTokenLifetime(20s);
    SignInClient client;
    ASSERT_TRUE(client.signsIn());
    EXPECT_TRUE(eventually([&] { return client.successes > 10; }));
    EXPECT_EQ(grants().back(), "refresh_token");
    EXPECT_EQ(client.failures, 0);
}

TEST_F(AuthenticationTest, ARefusedRefreshTokenIsReplacedByAFullAuthentication) {
    const Platform::FasterClock fast(1000);
    ASSERT_TRUE(SignInClient().signsIn());
    SignInClient client;
    AuthInfo info = client.configuration.GetAuthInfo();
    info.accessTokenExpiration = 1;
    info.refreshToken = "stale";
    client.configuration.SetAuthInfo(info);
    ASSERT_TRUE(client.signsIn());
    EXPECT_NE(client.configuration.GetAuthInfo().refreshToken, "stale");
}

TEST_F(AuthenticationTest, WithoutARefreshTokenItAuthenticatesInFull) {
    SignInClient client;
    ASSERT_TRUE(client.signsIn());
    AuthInfo info = client.configuration.GetAuthInfo();
    info.refreshToken = "";
    client.configuration.SetAuthInfo(info);
    cloud->expireAccessTokens();
    client.requester.SendRequest(CLIENT_POLICY, {}, {}, {}).wait();
    EXPECT_TRUE(eventually([&] { return client.successes == 2; }));
    EXPECT_THAT(grants(), ElementsAre("client_credentials", "password", "client_credentials", "password"));
}

TEST_F(AuthenticationTest, WaitsForAStoredRetryTimeAndThenSignsIn) {
    SignInClient earlier;
    for (int start = 0; start < 5; ++start) {
        RetryPeriodPersistance(earlier.configuration).startWait(AUTH_TOKEN, 300ms);
        const WallTime allowed = wallTime() + 290ms;
        const size_t before = grants().size();
        ASSERT_TRUE(SignInClient().signsIn(true));
        EXPECT_GE(cloud->requests(kToken).at(before).time, allowed);
    }
    EXPECT_EQ(RetryPeriodPersistance(earlier.configuration).remaining(AUTH_TOKEN), 0us);
}

TEST_F(AuthenticationTest, AWaitFromAClockThatWasAheadDoesNotCount) {
    SignInClient().retries.startWait(AUTH_TOKEN, 7min);
    const std::filesystem::path file = files.userFile.parent_path() / "retries.json";
    Json::Value waits = parseObject(files.read(file));
    for (Json::Value& time : waits[std::to_string(AUTH_TOKEN)])
        time = time.asInt64() + std::chrono::microseconds(9h).count();
    files.write(file, waits.toStyledString());
    EXPECT_TRUE(SignInClient().signsIn());
}

TEST_F(AuthenticationTest, ASignInByTlsLeadsToNoPlainHttp) {
    const std::string certificate = folder / "cloud.pem";
    ASSERT_EQ(
        std::system(((repository / "tools/make-certificate").string() + " '" + certificate + "'").c_str()),
        0);
    ASSERT_EQ(mount(certificate.c_str(), "/etc/ssl/certs/ca-certificates.crt", nullptr, MS_BIND, nullptr), 0);
    const StandInCloud::Tokens tokens = cloud->issueTokens();
    StandInCloud secure({.folder = folder, .certificateFile = certificate});
    secure.setFault(
        kToken, {200, R"({"access_token": ")" + tokens.access + R"(", "expires_in": 3600, "endpoints": {
        "endUser": ")" + cloud->url() +
                          R"(", "logging": ")" + cloud->url() + R"(", "api": ")" + cloud->url() + "\"}}"});
    files.write(files.defaultFile, R"({"tenantId": "demo", "tenantToken": "demo-token", "systemId": "4711",
        "authUrl": ")" + secure.url() + "\"}");
    {
        SignInClient client;
        client.authentication.Authenticate(false);
        ASSERT_TRUE(eventually([&] { return client.failures == 1; }));
        secure.clearFaults();
        ASSERT_TRUE(client.signsIn(true));
        AuthInfo info = client.configuration.GetAuthInfo();
        info.apiEndpoint = cloud->url();
        client.configuration.SetAuthInfo(info);
    }
    ASSERT_TRUE(SignInClient().signsIn()) << "from stored tokens that are to go there";
    EXPECT_TRUE(cloud->requests().empty());
    EXPECT_EQ(secure.requests(kToken).size(), 5u);
}

TEST_F(AuthenticationTest, AFailureIsRetriedOnlyWhereThatMayHelp) {
    configure(R"("reauthRetryPeriod": 90,)");
    const auto error = &StandInCloud::errorBody;
    const std::pair<StandInCloud::Fault, std::string> cases[] = {
        {{500}, "Setting retry to 3 minutes."},
        {{400, error("UNKNOWN", "", "0")}, "Setting retry to 3 minutes."},
        {{200, R"({"access_token": "without endpoints"})"}, "Setting retry to 3 minutes."},
        {{403, error("DISABLED_TENANT", "", "soon")}, ""},
        {{401, error("BAD_CREDENTIALS", "", "")},
         "Server did not send delay. Using delay from config:90000ms"},
        {{401, error("BAD_CREDENTIALS", "", "1")}, "Server send delay of 60000ms"},
    };
    for (const auto& [fault, line] : cases) {
        const LogCapture log(LogLevelDebug);
        SignInClient client;
        cloud->setFault(kToken, fault);
        client.authentication.Authenticate(false);
        client.requester.Exit(); // returns when the answer has been dealt with
        EXPECT_EQ(client.failures, 1) << fault.body;
        EXPECT_EQ(log.count("Starting re-auth timer"), !line.empty()) << fault.body;
        if (line.empty()) continue;
        EXPECT_EQ(log.count(line), 1);
    }
    SignInClient restarted;
    restarted.authentication.Authenticate(false);
    restarted.requester.Exit();
    EXPECT_EQ(grants().size(), std::size(cases)) << "the server's wait holds across a restart";
}

TEST_F(AuthenticationTest, ItComesBackByItselfAfterAHiccup) {
    const Platform::FasterClock fast(1000);
    cloud->setFault("/clientInstances", {200, "<html>", 0ms, 1});
    EXPECT_TRUE(SignInClient().signsIn()) << "a page is no registration";
    for (const std::string& body : {std::string(), std::string("<html>")}) {
        const StandInCloud::Fault hiccup{body.empty() ? 503u : 200u, body, 0ms, 1};
        SignInClient client;
        cloud->setFault(kToken, hiccup);
        ASSERT_TRUE(client.signsIn(true)) << body;
        cloud->setFault(kToken, hiccup);
        cloud->expireAccessTokens();
        client.requester.SendRequest(CLIENT_POLICY, {}, {}, {}).wait();
        EXPECT_TRUE(eventually([&] { return client.successes == 2; })) << body;
        EXPECT_EQ(grants().back(), "refresh_token");
    }
    const std::string address = cloud->url();
    cloud.reset();
    SignInClient client;
    client.authentication.Authenticate(true);
    ASSERT_TRUE(eventually([&] { return client.failures == 1; }));
    cloud.emplace(StandInCloud::Options{
        .folder = folder,
        .port = static_cast<unsigned short>(std::stoi(address.substr(address.rfind(':') + 1)))});
    EXPECT_TRUE(eventually([&] { return client.successes == 1; }));
}

TEST_F(AuthenticationTest, AnImpatientUserDoesNotShortenTheWaitsOfTheServer) {
    const std::pair<StandInCloud::Fault, bool> cases[] = {
        {{503}, true},
        {{403, StandInCloud::errorBody("DISABLED_TENANT", "")}, true},
        {{503, StandInCloud::errorBody("BUSY", "", "1")}, false},
    };
    for (const auto& [fault, mayTry] : cases) {
        SignInClient client;
        cloud->setFault(kToken, fault);
        client.authentication.Authenticate(true);
        ASSERT_TRUE(eventually([&] { return client.failures == 1; }));
        cloud->clearFaults();
        const size_t before = grants().size();
        EXPECT_EQ(client.authentication.tryAtOnce(), mayTry) << fault.body;
        if (mayTry) {
            EXPECT_TRUE(eventually([&] { return client.successes == 1; })) << fault.body;
        } else {
            EXPECT_EQ(grants().size(), before);
        }
    }
}

TEST_F(AuthenticationTest, AFirstSignInThatStoppedHalfWayIsFinishedByTheNextStart) {
    for (const unsigned status : {403u, 503u}) {
        std::filesystem::remove(files.userFile);
        cloud->setFault("/clientInstances", {status});
        {
            SignInClient client;
            client.authentication.Authenticate(false);
            ASSERT_TRUE(eventually([&] { return client.failures == 1; }));
        }
        cloud->clearFaults();
        ASSERT_TRUE(SignInClient().signsIn());
        EXPECT_EQ(grants().back(), "password") << status;
    }
}

TEST_F(AuthenticationTest, ASignInThatMustWaitHalfWayIsNoLongerInProgress) {
    SignInClient client;
    client.retries.startWait(CLIENT_INSTANCES, 1h);
    client.authentication.Authenticate(false);
    ASSERT_TRUE(eventually([&] { return client.failures == 1; }));
    client.retries.clear(CLIENT_INSTANCES);
    client.authentication.onVDIInfoChanged({});
    EXPECT_TRUE(eventually([&] { return client.successes == 1; }));
}

TEST_F(AuthenticationTest, AServerThatRefusesEveryTokenIsGivenAPause) {
    const LogCapture log(LogLevelInfo);
    SignInClient client;
    ASSERT_TRUE(client.signsIn());
    const auto refuse = [&] {
        cloud->expireAccessTokens();
        client.requester.SendRequest(CLIENT_POLICY, {}, {}, {}).wait();
    };
    for (const int successes : {2, 3}) {
        refuse();
        ASSERT_TRUE(eventually([&] { return client.successes == successes; }));
    }
    EXPECT_EQ(log.count("Getting refreshed client token"), 2);
    refuse();
    EXPECT_EQ(log.count("Getting refreshed client token"), 2);
    EXPECT_EQ(log.count("The server keeps refusing its tokens. Setting retry to 1 minute."), 1);
}

TEST_F(AuthenticationTest, SignsInWhenTheInternetComesBack) {
    const Platform::FasterClock fast(1000);
    const LogCapture log(LogLevelInfo);
    internet.emplace(false);
    {
        SignInClient client;
        client.authentication.Authenticate(false);
        ASSERT_TRUE(eventually([&] { return log.count("Authenticating...") > 3; }));
        EXPECT_EQ(client.failures, 1);
    }
    SignInClient client;
    client.authentication.Authenticate(false);
    internet.emplace(true);
    EXPECT_TRUE(eventually([&] { return client.successes == 1; }));
}

TEST_F(AuthenticationTest, AChangeOfTheVirtualDesktopRestartsTheChain) {
    struct Desktop : FakeSessionManager {
        SMResult GetVDIInfo(VDIInfo& info) override {
            info = {.user = "anna", .domain = "office"};
            return SM_RESULT_SUCCESS;
        }
    } desktop;
    SignInClient client(&desktop);
    cloud->setFault(kToken, {200, "{}", 0ms, 1});
    client.authentication.Authenticate(false);
    client.requester.SendRequest(TENANT_CONFIG, {}, {}, {}).wait(); // follows the rejected answer

    cloud->setFault("/clientInstances", {.delay = StandInCloud::kNever});
    client.authentication.onVDIInfoChanged({});
    ASSERT_TRUE(eventually([&] { return !cloud->requests("/clientInstances").empty(); }));
    client.authentication.onVDIInfoChanged({});
    cloud->clearFaults();
    ASSERT_TRUE(eventually([&] { return client.successes == 1; }));
    EXPECT_EQ(std::ranges::count(grants(), "password"), 2);
    EXPECT_THAT(cloud->requests("/clientInstances").back().body, HasSubstr(R"("user":"anna")"));
    EXPECT_TRUE(client.configuration.GetAuthInfo().vdiAuth);
}

TEST_F(AuthenticationTest, LogsNoSecret) {
    files.write(folder / "settings.json", R"({"type": "deviceSettings", "password": "open-sesame"})");
    files.write(folder / "firmware.json",
                R"({"type": "firmware", "url": "https://user:open-sesame@host/a?signature=open-sesame"})");
    files.write(folder / "tenant.json",
                R"({"type": "tenantConfig", "settings": {"networkShare": "smb://me:open-sesame@server"}})");
    const LogCapture log;
    std::set<std::string> secrets{"open-sesame", "demo-token", StandInCloud::Options().clientSecret};
    {
        SignInClient client;
        ASSERT_TRUE(client.signsIn());
        client.requester.SendRequest(DEVICE_SETTINGS_UPDATES, {}, {}, {}).wait();
        client.requester.SendRequest(FIRMWARE_UPDATES, {}, {}, {}).wait();
        client.requester.SendRequest(TENANT_CONFIG_UPDATES, {}, {}, {}).wait();
        const std::string refused = client.configuration.GetAuthInfo().authToken;
        for (const std::string& reason :
             {"None for the token " + refused, std::string("smb://me:open-sesame@server is away")}) {
            cloud->setFault("/updates/tenantConfig", {403, StandInCloud::errorBody("NO_LICENCE", reason)});
            client.requester.SendRequest(TENANT_CONFIG_UPDATES, {}, {}, {}).wait();
        }
        cloud->setFault(kPolicy, {403, StandInCloud::errorBody("IGNORED", "Invalid token: " + refused)});
        client.requester.SendRequest(CLIENT_POLICY, {}, {}, {}).wait();
        cloud->clearFaults();
        const auto provokeRefresh = [&] {
            cloud->expireAccessTokens();
            client.requester.SendRequest(CLIENT_POLICY, {}, {}, {}).wait();
        };
        provokeRefresh();
        ASSERT_TRUE(eventually([&] { return client.successes == 2; }));
        const std::string token = client.configuration.GetAuthInfo().refreshToken;
        cloud->setFault(kToken, {400, StandInCloud::errorBody("INVALID_GRANT", "Invalid token: " + token)});
        provokeRefresh();
        ASSERT_TRUE(eventually([&] { return client.failures == 3; }));
        cloud->setFault(kToken, {202, R"({"access_token": "open-sesame", "expires_in": 60})"});
        client.authentication.Authenticate(true);
        ASSERT_TRUE(eventually([&] { return client.failures == 4; }));
    }
    for (const auto& request : cloud->requests()) {
        for (const auto& [name, value] : request.headers)
            if (name.ends_with("Authorization")) secrets.insert(value.substr(value.find(' ') + 1));
        if (request.parameters.contains("refresh_token"))
            secrets.insert(request.parameters.at("refresh_token"));
    }
    std::string text;
    for (const std::string& message : log.messages())
        text += message;
    std::erase(text, '\n'); // The trace cuts its rows anywhere.
    EXPECT_THAT(text, HasSubstr("=> Send header"));
    EXPECT_THAT(text, HasSubstr("refresh_token=***"));
    EXPECT_THAT(text, HasSubstr("NO_LICENCE")) << "A refusal tells its reason.";
    EXPECT_GE(secrets.size(), 10u);
    for (const std::string& secret : secrets)
        EXPECT_EQ(text.find(secret), text.npos) << secret;
}

} // namespace
