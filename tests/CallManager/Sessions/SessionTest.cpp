// labels: threads
#include "tests/CallManager/CallManagerFixture.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <future>
#include <memory>
#include <mutex>
#include <regex>
#include <string>
#include <thread>

using ::testing::ElementsAre;

namespace {

/// Notes its letter when it is told of something.
class Client : public ICallEvents {
public:
    Client(char letter, std::string& told, bool answer = true)
        : m_letter(letter), m_told(told), m_answer(answer) {}

    bool OnCallStateChanged(const CallStateEventArgs&) override {
        if (leaveFrom) leaveFrom->unregisterCallback(this);
        m_told += m_letter;
        return m_answer;
    }
    bool OnCallRequest(const CallRequestEventArgs&) override { return m_answer; }

    Session* leaveFrom = nullptr; ///< unsubscribes there when it is told

private:
    const char m_letter;
    std::string& m_told;
    const bool m_answer;
};

TEST(SessionTest, TextsNeedRoomForTheirTerminator) {
    Session session(L"Zoom", 3400, nullptr);
    wchar_t text[64] = L"untouched";
    EXPECT_EQ(session.getPluginName(text, 4), SM_RESULT_FAIL);
    EXPECT_EQ(session.getSessionId(text, 36), SM_RESULT_FAIL);
    EXPECT_STREQ(text, L"untouched");
    EXPECT_EQ(session.getPluginName(text, 5), SM_RESULT_SUCCESS);
    EXPECT_STREQ(text, L"Zoom");
    EXPECT_EQ(session.getSessionId(text, 37), SM_RESULT_SUCCESS);
    EXPECT_TRUE(std::regex_match(
        text, std::wregex(L"[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}")));
    EXPECT_EQ(session.toString(), "Session : (Zoom," + session.getGuidString() + ")");
}

TEST(SessionTest, TellsItsClientsInOrderUpToARefusal) {
    Session session(L"Zoom", 3400, nullptr);
    EXPECT_TRUE(session.fireCallStateChanged({}));
    std::string told;
    Client a('a', told), b('b', told, false), c('c', told);
    for (Client* const client : {&a, &b, &c})
        EXPECT_EQ(session.registerCallback(client), SM_RESULT_SUCCESS);
    EXPECT_EQ(session.registerCallback(&a), SM_RESULT_ALREADY_REGISTERED);
    EXPECT_FALSE(session.fireCallStateChanged({}));
    EXPECT_EQ(told, "ab");
    EXPECT_EQ(session.unregisterCallback(&b), SM_RESULT_SUCCESS);
    EXPECT_EQ(session.unregisterCallback(&b), SM_RESULT_NOT_FOUND);
    EXPECT_TRUE(session.fireCallStateChanged({}));
    EXPECT_EQ(told, "abac");
}

TEST(SessionTest, ACopyKnowsTheClientsOfItsTimeUntilTheyLeave) {
    Session session(L"Zoom", 3400, nullptr);
    std::string told;
    Client early('e', told), late('l', told);
    session.registerCallback(&early);
    Session copy(session);
    session.registerCallback(&late);
    EXPECT_TRUE(copy == session);
    EXPECT_FALSE(Session(L"Zoom", 3400, nullptr) == session);
    copy.fireCallStateChanged({});
    EXPECT_EQ(told, "e");

    early.leaveFrom = &session;
    copy.fireCallStateChanged({});
    copy.fireCallStateChanged({});
    EXPECT_EQ(told, "ee");
}

TEST(SessionTest, AClientMayGoOnceItHasLeft) {
    Session session(L"Zoom", 3400, nullptr);
    std::mutex mutex;
    std::shared_ptr<Session> ofCall = std::make_shared<Session>(session);
    std::atomic<bool> isEnding = false;
    std::thread callManager([&] {
        while (!isEnding) {
            std::unique_lock lock(mutex);
            const std::shared_ptr<Session> current = ofCall;
            lock.unlock();
            current->fireCallStateChanged({});
        }
    });
    for (int i = 0; i < 2000; ++i) {
        std::string told;
        const auto client = std::make_unique<Client>('c', told);
        session.registerCallback(client.get());
        {
            const std::lock_guard lock(mutex);
            ofCall = std::make_shared<Session>(session);
        }
        std::this_thread::yield();
        session.unregisterCallback(client.get());
    }
    isEnding = true;
    callManager.join();
}

TEST(SessionTest, LeavingAgainWaitsForAClientThatHasLeftByItself) {
    struct Leaver : ICallEvents {
        bool OnCallStateChanged(const CallStateEventArgs&) override {
            session.unregisterCallback(this);
            left.set_value();
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            hasReturned = true;
            return true;
        }
        bool OnCallRequest(const CallRequestEventArgs&) override { return true; }

        Session session{L"Zoom", 3400, nullptr};
        std::promise<void> left;
        std::atomic<bool> hasReturned = false;
    } client;
    client.session.registerCallback(&client);
    const std::future<void> left = client.left.get_future();
    const std::jthread callManager([&] { client.session.fireCallStateChanged({}); });
    left.wait();
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(client.session.unregisterCallback(&client), SM_RESULT_NOT_FOUND);
    EXPECT_TRUE(client.hasReturned || std::chrono::steady_clock::now() - start >= std::chrono::seconds(2));
    EXPECT_EQ(client.session.registerCallback(&client), SM_RESULT_SUCCESS);
}

TEST(SessionTest, RequestsCarryTheContactCutToItsFields) {
    Corvex::Contact contact;
    contact.setName(std::wstring(127, L'n').c_str());
    contact.setSipUri(std::wstring(300, L's').c_str());
    contact.setPhone(L"555");
    const CallRequestEventArgs args = makeCallRequestEventArgs(&contact);
    EXPECT_EQ(args.name, std::wstring(126, L'n'));
    EXPECT_EQ(args.sipUri, std::wstring(254, L's'));
    EXPECT_STREQ(args.phone, L"555");
    EXPECT_STREQ(args.email, L"");
}

class SessionOfManager : public CallManagerTest {};

TEST_F(SessionOfManager, CommandsReachTheCallManager) {
    Session session(L"Zoom", 3400, manager);
    ICallCommand *first = nullptr, *second = nullptr;
    session.getCallCommand(&first);
    session.getCallCommand(&second);
    first->Release();
    Corvex::CallID call(1);
    EXPECT_EQ(second->outgoingCall(&call, nullptr, ToHeadset), CM_RESULT_SUCCESS);
    EXPECT_EQ(calls(), std::pair(1, 1));
    EXPECT_EQ(second->holdCall(&call), CM_RESULT_SUCCESS);
    EXPECT_EQ(second->resumeCall(&call), CM_RESULT_SUCCESS);
    EXPECT_EQ(second->terminateCall(&call), CM_RESULT_SUCCESS);
    EXPECT_THAT(listener.states(), ElementsAre(CALL_IN_PROGRESS, HOLD_CALL, RESUME_CALL, CALL_IN_PROGRESS,
                                               CALL_ENDED, CALL_IDLE));
    second->Release();
}

TEST_F(SessionOfManager, KnowsTheActiveDevice) {
    Session session(L"Zoom", 3400, manager);
    wchar_t name[64] = {};
    EXPECT_EQ(session.getActiveDeviceName(name, 64), SM_RESULT_FAIL);
    plug(L"V");
    EXPECT_EQ(session.getActiveDeviceName(name, 64), SM_RESULT_SUCCESS);
    EXPECT_STREQ(name, L"Fake headset");
    EXPECT_EQ(session.getActiveDeviceName(name, 3), SM_RESULT_FAIL);
    Session alone(L"Zoom", 3400, nullptr);
    EXPECT_EQ(alone.getActiveDeviceName(name, 64), SM_RESULT_FAIL);
    EXPECT_EQ(alone.enableAudio(true), SM_RESULT_FAIL);
}

} // namespace
