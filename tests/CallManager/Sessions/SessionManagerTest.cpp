// labels: threads
// Sessions, calls and events at the session manager, without plug-ins.
#include "CallManager/Sessions/SessionManager.h"
#include "Api/Calls/CallID.h"

#include "Api/Calls/Contact.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "Portico/Clock.h"
#include "tests/CallManager/FakeDevices.h"
#include "tests/Support/SessionClient.h"

#include <gmock/gmock.h>

#include <cwchar>
#include <set>
#include <stdexcept>
#include <utility>

using ::testing::ElementsAre;

namespace {

class Listener : public ISessionManagerEvents, public ISessionManagerEventsExt {
public:
    bool OnCallStateChanged(const CallStateEventArgs& args) override {
        const std::lock_guard lock(m_mutex);
        m_calls.push_back(args.callState);
        return false;
    }
    bool OnDeviceStateChanged(const DeviceStateEventArgs&) override { return false; }
    void onPluginStateChanged(const PluginEventArgs& args) override {
        plugins.emplace_back(args.pluginId, args.pluginState);
    }
    void onCallControlChanged(const bool&) override {}
    void onThirdPartyAppRegisterStatusChanged(const ThirdPartyAppPluginEventArgs& args) override {
        apps.push_back(args);
    }

    std::vector<int32_t> takeCalls() {
        const std::lock_guard lock(m_mutex);
        return std::exchange(m_calls, {});
    }

    std::vector<std::pair<int32_t, int32_t>> plugins;
    std::vector<ThirdPartyAppPluginEventArgs> apps;

private:
    std::mutex m_mutex;
    std::vector<int32_t> m_calls;
};

class SessionManagerTest : public ::testing::Test {
protected:
    SessionManagerTest() {
        EXPECT_EQ(manager.registerCallback(&listener), SM_RESULT_SUCCESS);
        EXPECT_EQ(manager.regCbPluginEvents(&listener), SM_RESULT_SUCCESS);
    }

    const Platform::FasterClock fast{50};
    FakeDeviceManager devices;
    Listener listener;
    SessionManager manager{&devices, nullptr};
};

TEST_F(SessionManagerTest, ProgramsWithoutAnIdGetOne) {
    ISession* none = nullptr;
    EXPECT_EQ(manager.registerSession(nullptr, &none), SM_RESULT_INVALID_ARGUMENT);
    EXPECT_EQ(manager.registerSession(L"Dialler", nullptr), SM_RESULT_INVALID_ARGUMENT);
    {
        const SessionClient dialler(manager, L"Dialler"), other(manager, L"Other");
        EXPECT_EQ(other.id, dialler.id + 100);
        ASSERT_EQ(manager.GetThirdPartyApps().size(), 2u);
        EXPECT_STREQ(manager.GetThirdPartyApps()[1].name, L"Other");

        int32_t id = -1;
        EXPECT_EQ(manager.GetPluginId(id, L"DIALLER"), SM_RESULT_SUCCESS);
        EXPECT_EQ(id, dialler.id);
        wchar_t name[8] = {};
        EXPECT_EQ(manager.GetPluginNameExternal(dialler.id, name, 7), SM_RESULT_FAIL);
        EXPECT_EQ(manager.GetPluginNameExternal(dialler.id, name, 8), SM_RESULT_SUCCESS);
        EXPECT_STREQ(name, L"Dialler");
        EXPECT_EQ(manager.unregisterSession(dialler.session), SM_RESULT_SUCCESS);
        EXPECT_EQ(manager.unregisterSession(dialler.session), SM_RESULT_NOT_FOUND);
        EXPECT_EQ(manager.GetPluginId(id, L"Dialler"), SM_RESULT_FAIL);
    }
    std::vector<std::pair<std::wstring, int32_t>> told;
    for (const auto& app : listener.apps)
        told.emplace_back(app.name, app.state);
    using Told = std::pair<std::wstring, int32_t>;
    EXPECT_THAT(told,
                ElementsAre(Told(L"Dialler", 1), Told(L"Other", 1), Told(L"Dialler", 2), Told(L"Other", 2)));

    const SessionClient verbose(manager, std::wstring(600, L'x').c_str());
    EXPECT_EQ(std::wcslen(listener.apps.back().name), 511u);
    EXPECT_EQ(listener.apps.back().pluginId, 0);
}

TEST_F(SessionManagerTest, ANameBelongsToOneSession) {
    const SessionClient zoom(manager, PluginName::Zoom, 4300);
    Corvex::CallID call(1);
    zoom.commands->outgoingCall(&call, nullptr, ToHeadset);
    EXPECT_EQ(SessionClient(manager, L"ZOOM").registered, SM_RESULT_FAIL) << "any web page could ask for it";
    EXPECT_EQ(manager.numOfCallsActive(), 1);

    const SessionClient newer(manager, L"zoom", 4300);
    EXPECT_EQ(newer.registered, SM_RESULT_SUCCESS);
    EXPECT_EQ(manager.numOfCallsActive(), 0) << "the older session is gone with its calls";
    EXPECT_EQ(manager.unregisterSession(zoom.session), SM_RESULT_NOT_FOUND);
    EXPECT_TRUE(listener.apps.empty()) << "both are the maker's";
}

TEST_F(SessionManagerTest, DialsWithTheFirstSessionOfThePlugin) {
    Corvex::Contact contact;
    contact.setName(L"Ada");
    EXPECT_EQ(manager.MakeCall(4300, &contact), SM_RESULT_NOT_FOUND);
    const SessionClient first(manager, L"Zoom", 4300), second(manager, L"Zoom 2", 4300);
    EXPECT_EQ(manager.MakeCall(4300, &contact), SM_RESULT_SUCCESS);
    EXPECT_EQ(first.dialled, 1);
    EXPECT_EQ(first.dialledName, L"Ada");
    EXPECT_EQ(second.dialled, 0);
}

TEST_F(SessionManagerTest, ListenersHearWhatHappensButNoRequests) {
    std::vector<int32_t> relayed;
    for (int32_t state = 0; state <= 35; ++state) {
        CallStateEventArgs args;
        args.callState = static_cast<eCallState>(state);
        manager.OnCallStateChanged(args);
    }
    EXPECT_THAT(listener.takeCalls(), ElementsAre(3, 4, 5, 6, 7, 8, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20,
                                                  21, 23, 25, 26, 27, 28, 29, 30, 31, 32, 33, 34));
    EXPECT_EQ(manager.registerCallback(&listener), SM_RESULT_FAIL);
    EXPECT_EQ(manager.unregisterCallback(&listener), SM_RESULT_SUCCESS);
    EXPECT_EQ(manager.unregisterCallback(&listener), SM_RESULT_FAIL);
}

TEST_F(SessionManagerTest, AListenerThatThrowsKeepsNothingFromTheOthers) {
    struct Failing : ISessionManagerEvents, ISessionManagerIntDevEvents {
        bool OnCallStateChanged(const CallStateEventArgs&) override { return fail("call"); }
        bool OnDeviceStateChanged(const DeviceStateEventArgs&) override { return fail("state"); }
        void onDeviceAdded(const wchar_t*) override { fail("added"); }
        void onDeviceRemoved(const wchar_t*) override { fail("removed"); }
        bool fail(const std::string& event) {
            const std::lock_guard lock(mutex);
            heard.insert(event);
            throw std::runtime_error(event);
        }
        std::mutex mutex;
        std::set<std::string> heard;
    } listeners[2];
    for (Failing& failing : listeners) {
        manager.registerCallback(&failing);
        manager.regCbDevEvents(&failing);
    }
    const auto headset = std::make_shared<FakeHeadset>(L"V");
    EXPECT_NO_THROW(devices.plug(headset));
    EXPECT_EQ(headset->count("register 13"), 1) << "the call manager has it";
    EXPECT_NO_THROW(devices.unplug(headset));
    manager.Exit();
    EXPECT_THAT(listeners[1].heard, ElementsAre("added", "call", "removed", "state"));
}

TEST_F(SessionManagerTest, ASessionStandsInForItsPlugin) {
    const SessionClient zoom(manager, PluginName::Zoom, 4300);
    bool active = false;
    EXPECT_EQ(manager.getActive(4300, active), SM_RESULT_SUCCESS);
    EXPECT_TRUE(active);
    EXPECT_EQ(manager.getActive(4400, active), SM_RESULT_FAIL);
    using Event = std::pair<int32_t, int32_t>;
    EXPECT_EQ(manager.setPluginStatus(4300, PLUGIN_STATE_ACTIVE), SM_RESULT_SUCCESS);
    EXPECT_EQ(manager.setPluginStatus(4300, PLUGIN_STATE_ONLINE), SM_RESULT_SUCCESS);
    EXPECT_THAT(listener.plugins, ElementsAre(Event(4300, 1), Event(4300, 2), Event(4300, 3)));
}

TEST_F(SessionManagerTest, AnswersAfterItsEnd) {
    {
        const SessionClient zoom(manager, PluginName::Zoom, 4300);
        manager.Exit();
        EXPECT_EQ(manager.setPluginStatus(4300, PLUGIN_STATE_ACTIVE), SM_RESULT_FAIL);
    }
    ICallManagerState* state = nullptr;
    EXPECT_EQ(manager.getCallManagerState(&state), SM_RESULT_FAIL);
    EXPECT_FALSE(manager.isAnyCallActive());
    EXPECT_EQ(manager.SetCallControl(true), SM_RESULT_FAIL);
    EXPECT_EQ(manager.LoadPlugin(4300), SM_RESULT_FAIL);
    EXPECT_EQ(manager.setOption(SM_OPTION_PLUGINS, 1), SM_RESULT_FAIL);
    EXPECT_EQ(manager.setOption(SM_OPTION_PLUGINS, 2), SM_RESULT_NOT_SUPPORTED);
    manager.Exit();
}

} // namespace
