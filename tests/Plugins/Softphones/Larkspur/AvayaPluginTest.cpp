// labels: threads
// The plug-in between call control and the Avaya client's real socket.
#include "Plugins/Softphones/Larkspur/CAvayaComm3.h"

#include "Api/Calls/ICall.h"
#include "Api/Calls/IContact.h"
#include "Portico/Clock.h"
#include "tests/Plugins/Softphones/Larkspur/AvayaClient.h"
#include "tests/Support/CallHeadset.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FakeSessionManager.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

namespace {

/// What the plug-in reports of its calls.
class Reports : public ICallCommand {
public:
    std::vector<std::string> take() {
        const std::lock_guard lock(m_mutex);
        return std::exchange(m_reports, {});
    }
    int32_t lastId() const { return m_lastId; }

    // clang-format off
    void Release() override {}
    CMResult incomingCall(ICall* call, IContact* contact, RingTone, eAudioRoute) override { return add("incoming" + textOf(contact), call); }
    CMResult outgoingCall(ICall* call, IContact* contact, eAudioRoute) override { return add("outgoing" + textOf(contact), call); }
    CMResult terminateCall(ICall* call) override { return add("ended", call); }
    CMResult answeredCall(ICall* call) override { return add("answered", call); }
    CMResult holdCall(ICall* call) override { return add("held", call); }
    CMResult resumeCall(ICall* call) override { return add("resumed", call); }
    CMResult muteCall(bool mute) override { return add(mute ? "muted" : "unmuted"); }
    CMResult insertCall(ICall* call, IContact* contact) override {
        return add("inserted" + textOf(contact), call);
    }
    // No Avaya client tells these.
    CMResult setAudioRoute(ICall*, eAudioRoute) override { return add("?"); }
    CMResult makeCall(IContact*) override { return add("?"); }
    CMResult setConferenceId(ICall*) override { return add("?"); }
    // clang-format on

private:
    CMResult add(const std::string& report, ICall* call = nullptr) {
        const std::lock_guard lock(m_mutex);
        m_reports.push_back(report);
        if (call) m_lastId = call->getID();
        return CM_RESULT_SUCCESS;
    }
    static std::string textOf(IContact* contact) {
        const std::wstring name = contact->getName(), phone = contact->getPhone();
        return name.empty() ? "" : " " + std::to_string(name.size()) + " " + std::to_string(phone.size());
    }

    std::mutex m_mutex;
    std::vector<std::string> m_reports;
    std::atomic<int32_t> m_lastId = 0;
};

class Host : public FakeSessionManager {
public:
    SMResult registerSession(const wchar_t* name, int32_t id, ISession** out) override {
        *out = session = new ReportingSession(name, id, reports);
        return SM_RESULT_SUCCESS;
    }
    SMResult setPluginStatus(int32_t, PluginState newState) override {
        state = newState;
        return SM_RESULT_SUCCESS;
    }
    int32_t AddProcWatch(const wchar_t* name, ProcWatch_Callback callback) override {
        executable = name;
        m_callback = callback;
        return 0;
    }
    void tell(ProcWatch_Ntf notice) { m_callback({notice, executable.c_str(), 1, L""}); }
    void command(eCallState callState) {
        CallStateEventArgs args;
        args.callState = callState;
        args.callId = reports.lastId();
        setEventArgsOption(args, 0, Corvex::Options::DTMF_KEY, "5");
        session.load()->fireCallStateChanged(args);
    }

    Reports reports;
    std::atomic<Session*> session = nullptr;
    std::atomic<int32_t> state = 0;
    std::wstring executable;

private:
    struct ReportingSession : Session {
        ReportingSession(const std::wstring& name, int32_t id, Reports& target)
            : Session(name, id, nullptr), reports(target) {}
        SMResult getCallCommand(ICallCommand** command) override {
            *command = &reports;
            return SM_RESULT_SUCCESS;
        }
        Reports& reports;
    };
    ProcWatch_Callback m_callback = nullptr;
};

class AvayaPluginTest : public ::testing::Test {
protected:
    void SetUp() override {
        if (!account.isThere()) GTEST_SKIP() << "needs the right to mount";
        softphone.emplace();
        plugin.init(&host, &host);
    }
    ~AvayaPluginTest() override {
        plugin.exit();
        Singleton<CLarkspurPlugin>::ReleaseInstance();
    }

    void attach() {
        host.tell(ProcWatch_Started);
        ASSERT_NE(softphone->waitForRequest("RegisterRequest"), "");
        softphone->send(kRegisterResponse);
        ASSERT_TRUE(eventually([&] { return host.state == PLUGIN_STATE_ACTIVE; }));
    }
    /// What comes of these messages; a report too many shows with the next ones.
    std::vector<std::string> reportsOf(const std::string& messages, size_t count) {
        softphone->send(messages);
        std::vector<std::string> reports;
        EXPECT_TRUE(eventually([&] {
            for (const std::string& report : host.reports.take())
                reports.push_back(report);
            return reports.size() >= count;
        }));
        return reports;
    }

    /// Dials, which needs no registration, and answers the first request of a call since: a command before it
    /// that is obeyed, or this one.
    std::string firstRequestWithDialling() {
        CallRequestEventArgs dial{};
        dial.phone[0] = L'5';
        host.session.load()->fireCallRequest(dial);
        return softphone->waitForRequest("call.");
    }

    const AccountHome account;
    const Platform::FasterClock fast{20};
    Host host;
    std::optional<AvayaClient> softphone;
    CLarkspurPlugin& plugin = *Singleton<CLarkspurPlugin>::GetInstance();
};

TEST_F(AvayaPluginTest, ReportsCalls) {
    attach();
    const std::string party =
        ",\"remotePartyName\":\"" + std::string(300, 'n') + R"(","remotePartyNumber":"5551234")";
    const std::string other = R"(,"callId":"8")";
    // clang-format off
    const struct {
        std::string messages;
        std::vector<std::string> reports;
    } cases[] = {
        {updateOf("ringing") + updateOf("alerting", party), {"incoming 255 7"}},
        {updateOf("alerting", party),                       {}},
        {updateOf("established", R"(,"muted":true)"),       {"answered", "muted"}},
        {updateOf("held"),                                  {"held"}},
        {updateOf("established"),                           {"resumed", "unmuted"}},
        {updateOf("ended") + updateOf("initiating", party), {"ended", "outgoing 255 7"}},
        {updateOf("established", R"(,"remote":true)"),      {"ended"}},
        {updateOf("established"),                           {"inserted", "unmuted"}}, // taken back
        {updateOf("ended") + updateOf("established"),       {"ended", "answered", "unmuted"}}, // told late
        // It began before the connection.
        {updateOf("held", other + party),                   {"inserted 255 7", "held"}},
        {updateOf("established", other),                    {"resumed", "unmuted"}},
    };
    // clang-format on
    for (const auto& [messages, reports] : cases)
        EXPECT_EQ(reportsOf(messages, reports.size()), reports) << messages;

    // Its programs are gone and back, and use the same call ids.
    host.tell(ProcWatch_Stopped);
    EXPECT_NE(softphone->waitForRequest("UnregisterRequest"), "");
    attach();
    EXPECT_THAT(reportsOf(updateOf("alerting") + updateOf("established", other), 3),
                ElementsAre("incoming", "inserted", "unmuted"));
}

TEST_F(AvayaPluginTest, PassesCommandsOnOnceItIsRegistered) {
    host.tell(ProcWatch_Started);
    ASSERT_NE(softphone->waitForRequest("RegisterRequest"), "");
    EXPECT_EQ(host.state, PLUGIN_STATE_ATTACHED);
    EXPECT_THAT(reportsOf(updateOf("alerting"), 1), ElementsAre("incoming"));
    host.command(ACCEPT_CALL);
    EXPECT_THAT(firstRequestWithDialling(), HasSubstr(R"("remotePartyNumber":"5")"));
    softphone->send(kRegisterResponse);
    ASSERT_TRUE(eventually([&] { return host.state == PLUGIN_STATE_ACTIVE; }));

    // clang-format off
    const std::pair<eCallState, std::string> commands[] = {
        {ACCEPT_CALL,    R"(AcceptRequest.v1":{"callId":"7",)"},
        {MUTEON,         R"(MuteRequest.v1":{"callId":"7","muted":"true",)"},
        {MUTEOFF,        R"(MuteRequest.v1":{"callId":"7","muted":"false",)"},
        {HOLD_CALL,      R"(HoldRequest.v1":{"callId":"7","held":"true",)"},
        {MUTEON,         ""},
        {MUTEOFF,        ""},
        {REJECT_CALL,    ""},
        {RESUME_CALL,    R"(HoldRequest.v1":{"callId":"7","held":"false",)"},
        {DTMF_KEY,       R"(DTMFRequest.v1":{"callId":"7","dtmfstring":"5",)"},
        {TERMINATE_CALL, R"(TerminateRequest.v1":{"callId":"7",)"},
    };
    // clang-format on
    for (const auto& [command, request] : commands) {
        host.command(command);
        if (request.empty()) continue;
        EXPECT_THAT(softphone->waitForRequest("call."), HasSubstr(request));
    }

    // The client has forgotten us, and is not ready yet when we ask for the first time.
    softphone->hangUp();
    EXPECT_NE(softphone->waitForRequest("RegisterRequest"), "");
    EXPECT_NE(softphone->waitForRequest("RegisterRequest"), "");
    host.command(ACCEPT_CALL);
    EXPECT_THAT(firstRequestWithDialling(), HasSubstr(R"("remotePartyNumber":"5")"));
    softphone->send(kRegisterResponse);
    EXPECT_TRUE(eventually([&] {
        host.command(TERMINATE_CALL);
        return softphone->count("TerminateRequest") > 0;
    }));
}

} // namespace
