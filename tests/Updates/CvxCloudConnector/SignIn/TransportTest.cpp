// labels: threads
#include "Updates/CvxCloudConnector/Transport/RequestRepeater.h"
#include "tests/Support/LogCapture.h"
#include "tests/Updates/CvxCloudConnector/SignIn/SignInTest.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <stdexcept>
#include <string>
#include <tuple>
#include <vector>

using testing::HasSubstr;
using testing::Not;

namespace {

using TransportTest = SignInTest;

constexpr char kPolicy[] = "/policy/client";

TEST(ErrorHandler, SortsAnswersIntoClasses) {
    const auto error = [](const char* id) { return StandInCloud::errorBody(id, "text"); };
    // clang-format off
    const std::tuple<ResponseStatus, std::string, ServerReturnType> cases[] = {
        {RESPONSE_FAILED,      error("invalid_Grant"),              RETURN_AUTH_ERROR},
        {RESPONSE_FAILED,      error("INVALID_GRANT "),             RETURN_SERVER_ERROR},
        {RESPONSE_OK,          error("INVALID_TOKEN"),              RETURN_REJECTED},
        {RESPONSE_FAILED,      error("USER_LIMIT_EXCEEDED"),        RETURN_USER_LIMIT_EXCEEDED},
        {RESPONSE_NO_INTERNET, error("DISABLED_TENANT"),            RETURN_AUTH_ERROR},
        {RESPONSE_FAILED,      R"({"error": "BAD_CREDENTIALS"})",   RETURN_NONE},
        {RESPONSE_FAILED,      "[1]",                               RETURN_NONE},
        {RESPONSE_FAILED,      "<html>",                            RETURN_NONE},
    };
    // clang-format on
    for (const auto& [status, body, type] : cases) {
        ServerResponse response{.status = status, .body = body};
        ErrorHandler().Handle(response);
        EXPECT_EQ(response.returnType, type) << body;
    }
}

TEST_F(TransportTest, JudgesAnswersAndAddresses) {
    CurlHTTPAdapter adapter;
    for (const unsigned code : {200, 201, 202, 204, 302, 500}) {
        cloud->setFault("", {.status = code});
        const ServerResponse response = adapter.SendRequest({cloud->url() + kPolicy}, true);
        EXPECT_EQ(response.httpCode, code);
        EXPECT_EQ(response.status == RESPONSE_OK, code == 200 || code == 201 || code == 204) << code;
    }
    for (const size_t megabytes : {1, 9}) {
        cloud->setFault("", {200, std::string(megabytes << 20, 'x')});
        const ServerResponse response = adapter.SendRequest({cloud->url()}, true);
        EXPECT_EQ(response.status == RESPONSE_OK, megabytes == 1);
        EXPECT_LT(response.body.size(), 5u << 20);
    }
    for (const std::string& url : {cloud->url().substr(7), std::string("file:///etc/passwd"), std::string()})
        EXPECT_EQ(adapter.SendRequest({url}, true).curlCode, 3) << url;
    internet.emplace(false);
    EXPECT_EQ(adapter.SendRequest({cloud->url()}, true).status, RESPONSE_NO_INTERNET);
    EXPECT_EQ(cloud->requests().size(), 8u);

    internet.emplace(true);
    cloud->setFault("", {.status = 200, .delay = 1500ms});
    const ServerResponse hasty = adapter.SendRequest({cloud->url()}, false);
    EXPECT_EQ(std::pair(hasty.status, hasty.curlCode), std::pair(RESPONSE_OK, int64_t{28}));
    EXPECT_EQ(adapter.SendRequest({cloud->url()}, true).httpCode, 200) << "the limit is gone";
}

TEST_F(TransportTest, ARefusalThatQuotesATokenIsUnderstoodAndLoggedWithoutIt) {
    const ServerRequest request{.url = cloud->url() + "/token?refresh_token=a%2Fb%3D&",
                                .headers = {"Authorization: Bearer c/d="}};
    const char* const quotations[] = {"/token?refresh_token=a%2Fb%3D",
                                      "a/b=",
                                      "Authorization: Bearer c/d=",
                                      R"(\"Authorization: Bearer c/d=\")",
                                      R"(Authorization: Bearer c/d=\r\nHost: a)",
                                      R"(Authorization: Bearer c\/d\u003d)",
                                      R"(c\/d\u003d)"};
    for (const std::string quoted : quotations) {
        cloud->setFault(
            "", {400, R"({"error": {"message": "Refused: )" + quoted + R"(", "errorId": "INVALID_GRANT"}})"});
        const LogCapture log;
        ServerResponse response = CurlHTTPAdapter().SendRequest(request, true);
        ErrorHandler().Handle(response);
        EXPECT_EQ(response.returnType, RETURN_AUTH_ERROR) << response.body;
        std::string text;
        for (const std::string& message : log.messages())
            text += message;
        for (const char* present : {"Http request failed: RequestId = ", "<= Recv data, size: ", "Refused: "})
            EXPECT_THAT(text, HasSubstr(present)) << quoted;
        for (const char* secret : {"a/b", "a%2Fb", "c/d", "c\\/d"})
            EXPECT_THAT(text, Not(HasSubstr(secret))) << quoted;
    }
}

TEST_F(TransportTest, BuildsAddresses) {
    SignInClient client;
    client.requester.SetEndpoints("user", "log", "api");
    const auto& requester = client.requester;
    EXPECT_EQ(requester.CreateRequestUrl(FIRMWARE_UPDATES, {{"version", "2"}, {"productId", "AE02"}}, ""),
              "api/updates/firmware?productId=AE02&version=2&");
    EXPECT_EQ(requester.CreateRequestUrl(DEVICE_SETTINGS, {}, "/X1/settings"), "api/devices/X1/settings");
    EXPECT_EQ(requester.CreateRequestUrl(ALL_UPDATES, {}, ""), "user/updates/getAll?");
    EXPECT_FALSE(client.requester.SendRequest(NO_REQUEST, {}, {}, {}).valid());
}

TEST_F(TransportTest, ARefusedTokenDropsTheQueueAndIsRefreshedOnce) {
    SignInClient client;
    RequestRepeater repeater(client.events.GetRegistrator());
    repeater.Init();
    ASSERT_TRUE(client.signsIn());

    std::atomic<int> delivered = 0;
    const std::function<std::future<void>()> send = [&] {
        const auto onAnswer = [&](const ServerResponse& response) {
            if (response.returnType == RETURN_AUTH_ERROR) repeater.AddRequest(send);
            if (response.status == RESPONSE_OK) ++delivered;
        };
        return client.requester.SendRequest(CLIENT_POLICY, {}, onAnswer, {});
    };
    cloud->setFault(kPolicy, {.delay = StandInCloud::kNever});
    std::vector<std::future<void>> futures(20);
    std::ranges::generate(futures, send);
    ASSERT_TRUE(eventually([&] { return cloud->requests(kPolicy).size() == 9; }));
    client.events.GetNotifier().NotifyListeners(&IAuthEventListener::OnAuthenticationError, AuthError{});
    for (size_t index = 9; index < futures.size(); ++index)
        EXPECT_THROW(futures[index].get(), std::future_error);

    // The refresh waits behind this request until all nine have been refused.
    std::promise<void> refused;
    client.requester.SendRequest(TENANT_CONFIG, {}, [&](auto&) { refused.get_future().wait(); }, {});
    ASSERT_TRUE(eventually([&] { return cloud->requests("/updates/tenantConfig").size() == 2; }));
    cloud->expireAccessTokens();
    cloud->clearFaults();
    for (size_t index = 0; index < 9; ++index)
        futures[index].get();
    refused.set_value();

    EXPECT_TRUE(eventually([&] { return delivered == 9; }));
    EXPECT_THAT(grants(), testing::ElementsAre("client_credentials", "password", "refresh_token"));
    client.requester.Exit();
}

TEST_F(TransportTest, ASilentServerDoesNotHoldUpTheExit) {
    const Platform::FasterClock fast(10);
    SignInClient client;
    ASSERT_TRUE(client.signsIn());
    cloud->setFault("", {.delay = StandInCloud::kNever});
    std::atomic<int> aborted = 0;
    for (int count = 0; count < 50; ++count)
        client.requester.SendRequest(CLIENT_POLICY, {},
                                     [&](auto& answer) { aborted += answer.curlCode == 42; }, {});
    ASSERT_TRUE(eventually([&] { return cloud->requests(kPolicy).size() == 9; }));

    client.requester.SetIsTerminating(true);
    client.requester.Exit();
    EXPECT_EQ(aborted, 50);
    EXPECT_EQ(cloud->requests(kPolicy).size(), 9u);
    EXPECT_FALSE(client.requester.SendRequest(CLIENT_POLICY, {}, {}, {}).valid());

    cloud->clearFaults();
    client.requester.Init();
    client.requester.SendRequest(CLIENT_POLICY, {}, [](auto&) { throw std::runtime_error("a slip"); }, {})
        .get();
    EXPECT_EQ(cloud->requests(kPolicy).size(), 10u);
}

} // namespace
