// labels: threads
// The messages and the connection, against a client's real socket.
#include "Plugins/Softphones/Larkspur/CAvayaPipeClient.h"

#include "Plugins/Softphones/Larkspur/AvayaRequests.h"
#include "Portico/Clock.h"
#include "tests/Plugins/Softphones/Larkspur/AvayaClient.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/LogCapture.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <filesystem>
#include <mutex>
#include <optional>
#include <regex>
#include <string>
#include <thread>
#include <vector>

using namespace create_requests;
using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

namespace {

class AvayaPipeClientTest : public ::testing::Test {
protected:
    void SetUp() override {
        if (!account.isThere()) GTEST_SKIP() << "needs the right to mount";
        softphone.emplace();
        client.StartPipe();
        ASSERT_THAT(eventsUntil(AVAYA_PIPE_CONNECTED), IsEmpty());
    }

    /// The events before the next one of this type.
    std::vector<std::string> eventsUntil(AvayaEventType type) {
        std::unique_lock lock(m_mutex);
        const auto found = [&] { return std::ranges::find(m_events, type, &AvayaArgs::type); };
        EXPECT_TRUE(m_changed.wait_for(lock, kWaitLimit, [&] { return found() != m_events.end(); }))
            << "no event " << type;
        std::vector<std::string> texts;
        const auto end = found();
        for (auto event = m_events.begin(); event != end; ++event)
            texts.push_back(std::to_string(event->type) + " " + event->callId + event->remotePartyName +
                            event->remotePartyNumber);
        m_events.erase(m_events.begin(), end == m_events.end() ? end : end + 1);
        return texts;
    }
    /// What comes of a message, sent in one write with one that ends the wait.
    std::vector<std::string> eventsOf(const std::string& message) {
        softphone->send(message + kRegisterResponse);
        return eventsUntil(AVAYA_REGISTERED);
    }

    const AccountHome account;
    const Platform::FasterClock fast{20};
    std::optional<AvayaClient> softphone;

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::vector<AvayaArgs> m_events;

protected:
    CAvayaPipeClient client{[this](const AvayaArgs& event) {
        const std::lock_guard lock(m_mutex);
        m_events.push_back(event);
        m_changed.notify_all();
    }};
};

TEST_F(AvayaPipeClientTest, Updates) {
    const auto party = R"(,"remotePartyName":" Bö","remotePartyNumber":" 5")";
    // clang-format off
    const struct {
        std::string message;
        std::vector<std::string> events;
    } cases[] = {
        {updateOf("established", R"(,"remote":"true")"),                {}},
        {updateOf("alerting", party),                                   {"1 7 Bö 5"}},
        {updateOf("established", R"(,"muted":true)"),                   {"5 7", "0 7"}},
        {updateOf("held"),                                              {"3 7"}},
        {updateOf("alerting"),                                          {"1 7"}}, // keeps its state
        {updateOf("established", R"(,"muted":"TRUE")"),                 {"4 7", "2 7"}},
        {updateOf("established", R"(,"muted":"true","remote":false)"),  {"5 7", "0 7"}},
        {updateOf("held", R"(,"remote":true)"),                         {}},
        {updateOf("established", R"(,"remote":true)"),                  {"14 7"}},
        {updateOf("established",R"(,"remote":true)"),                   {}},
        {updateOf("initiating", party),                                 {"7 7 Bö 5"}},
        {updateOf("remote alerting"),                                   {"7 7"}},
        {updateOf("ringing"),                                           {}},
        {updateOf("ended", R"(,"remote":"true")"),                      {}},
        {updateOf("ended") + updateOf("alerting"),                      {"6 7", "1 7"}},
        {updateOf("ended", ",\"x\":\"" + std::string(5000, '}') + '"'), {"6 7"}},
        // Nothing to understand.
        {R"({"vnd.avaya.clientresources.call.UpdatedEvent.v1":{}})",    {}},
        {R"({"vnd.avaya.clientresources.call.UpdatedEvent.v1":[7]})",   {}},
    };
    // clang-format on
    for (const auto& [message, events] : cases)
        EXPECT_EQ(eventsOf(message), events) << message;
}

TEST_F(AvayaPipeClientTest, SurvivesWhatNoClientShouldSend) {
    const LogCapture log;
    for (const char* const value : {"null", "7", "-1.5e300", "[{}]", "{}"}) {
        std::string message = updateOf("alerting", R"(,"muted":X,"remote":X,"remotePartyName":X)");
        message = std::regex_replace(message, std::regex("\"7\"|X"), value);
        EXPECT_THAT(eventsOf(message), ElementsAre("1 ")) << message;
    }
    const std::string error = R"({"vnd.avaya.clientresources.Error.v1":{"reason":"no"}})";
    EXPECT_THAT(eventsOf(error), IsEmpty());
    EXPECT_EQ(log.count("Error message recevied from Avaya Equinox: " + error), 1);
}

TEST_F(AvayaPipeClientTest, Requests) {
    CallStateEventArgs key;
    setEventArgsOption(key, 0, Corvex::Options::DTMF_KEY, "#");
    CallRequestEventArgs dial{};
    std::wstring(L"+49 5").copy(dial.phone, 63);
    const std::pair<std::string, std::string> cases[] = {
        {CreateRegisterRequest(), R"(RegisterRequest.v1":{"applicationId":"Corvex",T)"},
        {CreateUnregisterRequest(), R"(UnregisterRequest.v1":{"applicationId":"Corvex",T)"},
        {CreateAcceptRequest("7"), R"(call.AcceptRequest.v1":{"callId":"7",T)"},
        {CreateTerminateRequest("7"), R"(call.TerminateRequest.v1":{"callId":"7",T)"},
        {CreateHoldRequest(false, "7"), R"(call.HoldRequest.v1":{"callId":"7","held":"false",T)"},
        {CreateMuteRequest(true, "7"), R"(call.MuteRequest.v1":{"callId":"7","muted":"true",T)"},
        {CreateDTMFRequest(key, "7"), R"(call.DTMFRequest.v1":{"callId":"7","dtmfstring":"#",T)"},
        {CreateMakeCallRequest(dial),
         R"(call.CreateRequest.v1":{"conferenceId":0,"conferencePasscode":"","lineAppearanceId":0,)"
         R"("lineAppearanceOwner":"","remotePartyNumber":"+49 5","subject":"",T,"video":false)"},
    };
    for (const auto& [request, expected] : cases) {
        client.SendRequest(request);
        const std::string received = softphone->waitForRequest("{");
        EXPECT_EQ(std::regex_replace(received, std::regex(R"("transactionId":"\d{16}")"), "T"),
                  "{\"vnd.avaya.clientresources." + expected + "}}\n");
    }
}

TEST_F(AvayaPipeClientTest, ConnectsAgain) {
    softphone->send("{\"half of a message: ");
    softphone->hangUp();
    EXPECT_THAT(eventsUntil(AVAYA_PIPE_CONNECTED), IsEmpty());
    EXPECT_THAT(eventsOf(updateOf("alerting")), ElementsAre("1 7"));

    const LogCapture log(LogLevelInfo);
    const Platform::TimePoint left = Platform::now();
    softphone.reset(); // leaves its socket file
    EXPECT_TRUE(eventually([&] { return log.count("Error while connecting to Socket") >= 3; }));
    EXPECT_GE(Platform::now() - left, 4s) << "the attempts are spaced out";
    client.SendRequest(CreateRegisterRequest());
    EXPECT_EQ(log.count("Skipping Send, pipe is not connected."), 1);
    softphone.emplace();
    EXPECT_THAT(eventsUntil(AVAYA_PIPE_CONNECTED), IsEmpty());

    // The client goes without closing the connection.
    std::filesystem::remove(CClientPipe::getSocketPath());
    EXPECT_TRUE(eventually([&] {
        client.SendRequest(CreateRegisterRequest());
        return log.count("Skipping Send, pipe is not connected.") == 2;
    }));

    client.ClosePipe();
    client.ClosePipe();
    softphone.reset();
    softphone.emplace();
    client.StartPipe();
    EXPECT_THAT(eventsUntil(AVAYA_PIPE_CONNECTED), IsEmpty());
}

TEST_F(AvayaPipeClientTest, SendsAllOrHangsUp) {
    softphone->hangs = true;
    const std::jthread awakening([this] {
        std::this_thread::sleep_for(200ms);
        softphone->hangs = false;
    });
    const std::string large(4'000'000, 'x');
    client.SendRequest(large);
    EXPECT_EQ(softphone->waitForRequest("x").size(), large.size());

    softphone->hangs = true;
    const auto start = std::chrono::steady_clock::now();
    client.SendRequest(large);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);
    softphone->hangs = false;
    EXPECT_THAT(eventsUntil(AVAYA_PIPE_CONNECTED), IsEmpty());
}

TEST_F(AvayaPipeClientTest, TrustsNoOtherUsersSocket) {
    if (syscall(SYS_setresuid, -1, 65534, -1) != 0) GTEST_SKIP() << "needs to be another user";
    syscall(SYS_setresuid, -1, getuid(), -1);
    client.ClosePipe();
    softphone.reset();
    const LogCapture log;
    softphone.emplace(65534);
    client.StartPipe();
    EXPECT_TRUE(eventually([&] { return log.count("The Socket belongs to another user") >= 1; }));
    EXPECT_EQ(log.count("Connected to Socket"), 0);
}

} // namespace
