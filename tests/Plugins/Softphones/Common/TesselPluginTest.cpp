// labels: threads
// What every softphone plug-in does, whatever its softphone.
#include "Plugins/Softphones/Common/TesselPlugin.h"

#include "Api/Calls/IUserPreference.h"
#include "CallManager/Sessions/SessionManager.h"
#include "Portico/Clock.h"
#include "tests/CallManager/FakeDevices.h"
#include "tests/Support/Eventually.h"
#include "tests/Support/FakeSessionManager.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <stdexcept>
#include <utility>

using namespace std::chrono_literals;
using ::testing::ElementsAre;

namespace {

/// What happened, in order.
class Diary {
public:
    void add(const std::string& event) {
        const std::lock_guard lock(m_mutex);
        m_events.push_back(event);
        m_changed.notify_all();
    }
    std::vector<std::string> take() {
        const std::lock_guard lock(m_mutex);
        return std::exchange(m_events, {});
    }
    bool waitFor(const std::string& event) {
        std::unique_lock lock(m_mutex);
        return m_changed.wait_for(lock, kWaitLimit, [&] { return std::ranges::count(m_events, event) > 0; });
    }

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::vector<std::string> m_events;
};
Diary diary;

/// The session manager as the plug-in sees it.
class Host : public FakeSessionManager {
public:
    SMResult setPluginStatus(int32_t id, PluginState state) override {
        return record("state " + std::to_string(state) + (id == 9100 ? "" : " of another"));
    }
    SMResult registerCallback(ISessionManagerEvents*) override { return record("listens"); }
    SMResult unregisterCallback(ISessionManagerEvents*) override { return record("listens no more"); }
    SMResult registerSession(const wchar_t* name, int32_t id, ISession** out) override {
        record("session");
        if (refusesSessions) return SM_RESULT_FAIL;
        *out = session = new Session(name, id, nullptr);
        return SM_RESULT_SUCCESS;
    }
    SMResult unregisterSession(ISession*) override { return record("no session"); }
    int32_t AddProcWatch(const wchar_t*, ProcWatch_Callback) override { return record("watches"); }
    int32_t RemoveProcWatch(const wchar_t*, ProcWatch_Callback) override { return record("watches no more"); }

    std::atomic<bool> refusesSessions = false;
    std::atomic<Session*> session = nullptr; ///< the plug-in's

private:
    static SMResult record(const std::string& event) {
        diary.add(event);
        return SM_RESULT_SUCCESS;
    }
};

class TestPlugin : public TesselPlugin {
public:
    TestPlugin()
        : TesselPlugin(
              {.pluginId = 9100, .name = L"Phone", .executables = {L"a", L"b"}, .attachToDevice = true},
              &ProcWatcher_Callback<TestPlugin>) {}

    static void started() { ProcWatcher_Callback<TestPlugin>({ProcWatch_Started, L"a", 1, L""}); }
    static void stopped() { ProcWatcher_Callback<TestPlugin>({ProcWatch_Stopped, L"a", 1, L""}); }
    /// Until everything queued so far is done.
    void sync() {
        std::promise<void> done;
        PostPluginMessage([&] { done.set_value(); });
        done.get_future().wait();
    }
    void onHeadsetButtonPressed(const DeviceListenerEventArgs&) override { diary.add("button"); }

    using TesselPlugin::callCommand;
    using TesselPlugin::isDefaultSP;
    using TesselPlugin::PostPluginMessage;

    std::atomic<int> failures = 0; ///< so many attempts to link up fail
    std::atomic<int32_t> retryInterval = 5000;

private:
    bool OnSoftphoneAttach(int32_t& interval) override {
        diary.add("link");
        interval = retryInterval;
        return failures-- <= 0;
    }
    void OnSoftphoneDetach() override { diary.add("no link"); }
    void OnTesselCallStateChanged(const CallStateEventArgs& args) override { add("call", args.callId); }
    void OnSessionCallStateChanged(const CallStateEventArgs& args) override { add("command", args.callId); }
    void OnSessionCallRequested(const CallRequestEventArgs& args) override { add("dial", args.id); }
    void OnActiveDeviceChanged(const DeviceStateEventArgs& args) override { add("device", args.state); }
    static void add(const std::string& event, int32_t number) {
        diary.add(event + " " + std::to_string(number));
    }
};

class TesselPluginTest : public ::testing::Test {
protected:
    TesselPluginTest() {
        diary.take();
        plugin.init(&host, &host);
    }
    ~TesselPluginTest() override {
        plugin.exit();
        Singleton<TestPlugin>::ReleaseInstance();
    }
    std::vector<std::string> eventsAfter(void (*notice)()) {
        notice();
        plugin.sync();
        return diary.take();
    }

    const Platform::FasterClock fast{50};
    Host host;
    TestPlugin& plugin = *Singleton<TestPlugin>::GetInstance();
};

const auto kAttached = ElementsAre("state 1", "listens", "session", "link", "state 2");
const auto kDetached = ElementsAre("no link", "no session", "state 5", "listens no more");

TEST_F(TesselPluginTest, IsAttachedWhileAProgramRuns) {
    plugin.init(&host, &host);
    EXPECT_THAT(diary.take(), ElementsAre("watches", "watches"));
    EXPECT_THAT(eventsAfter(TestPlugin::started), kAttached);
    EXPECT_THAT(eventsAfter(TestPlugin::started), ElementsAre());
    EXPECT_THAT(eventsAfter(TestPlugin::stopped), ElementsAre());
    EXPECT_THAT(eventsAfter(TestPlugin::stopped), kDetached);

    // A stop whose start nobody saw: the next programs must not open two sessions.
    EXPECT_THAT(eventsAfter(TestPlugin::stopped), ElementsAre("no link", "state 5", "listens no more"));
    EXPECT_THAT(eventsAfter(TestPlugin::started), kAttached);
    EXPECT_THAT(eventsAfter(TestPlugin::started), ElementsAre());

    plugin.exit();
    plugin.exit();
    EXPECT_THAT(diary.take(), ElementsAre("watches no more", "watches no more", "no link", "no session",
                                          "state 5", "listens no more"));
    plugin.init(&host, &host);
    diary.take();
    EXPECT_THAT(eventsAfter(TestPlugin::started), kAttached) << "it counts from the beginning";
    EXPECT_THAT(eventsAfter(TestPlugin::stopped), kDetached);

    host.refusesSessions = true;
    EXPECT_THAT(eventsAfter(TestPlugin::started), ElementsAre("state 1", "listens", "session"));
}

TEST_F(TesselPluginTest, TriesAgainAsLongAsThePluginWants) {
    plugin.failures = 3;
    TestPlugin::started();
    ASSERT_TRUE(diary.waitFor("state 2"));
    EXPECT_EQ(std::ranges::count(diary.take(), "link"), 4);
    eventsAfter(TestPlugin::stopped);

    plugin.failures = 1;
    plugin.retryInterval = 0;
    eventsAfter(TestPlugin::started);
    Platform::sleepFor(10s);
    EXPECT_THAT(diary.take(), ElementsAre());
    eventsAfter(TestPlugin::stopped);

    // The time for the next attempt comes while the softphone's end waits in the queue.
    plugin.failures = 1;
    plugin.retryInterval = 5000;
    TestPlugin::started();
    plugin.PostPluginMessage([] {
        TestPlugin::stopped();
        Platform::sleepFor(10s);
    });
    plugin.sync();
    Platform::sleepFor(10s);
    plugin.sync();
    const std::vector<std::string> events = diary.take();
    EXPECT_EQ(events.back(), "listens no more");
    EXPECT_EQ(std::ranges::count(events, "link"), 1);
}

TEST_F(TesselPluginTest, HandlesEventsInOrderAndLetsNobodyWait) {
    eventsAfter(TestPlugin::started);
    std::promise<void> blocked;
    plugin.PostPluginMessage([&] { blocked.get_future().wait(); });
    CallStateEventArgs call;
    call.callId = 1;
    EXPECT_TRUE(host.session.load()->fireCallStateChanged(call));
    EXPECT_TRUE(host.session.load()->fireCallRequest({{.id = 2}}));
    call.callId = 3;
    EXPECT_TRUE(plugin.OnCallStateChanged(call));
    EXPECT_TRUE(plugin.OnDeviceStateChanged({.state = DEVICE_STATE_ACTIVE}));
    plugin.PostPluginMessage([] { throw std::runtime_error("of the softphone"); });
    plugin.PostPluginMessage([] { diary.add("task"); });
    EXPECT_THAT(diary.take(), ElementsAre());
    blocked.set_value();
    plugin.sync();
    EXPECT_THAT(diary.take(), ElementsAre("command 1", "dial 2", "call 3", "device 1", "task"));
}

TEST_F(TesselPluginTest, DetachesAfterTheLastReport) {
    EXPECT_EQ(plugin.callCommand(), nullptr);
    eventsAfter(TestPlugin::started);
    std::shared_ptr<ICallCommand> report = plugin.callCommand();
    ASSERT_NE(report, nullptr);
    TestPlugin::stopped();
    ASSERT_TRUE(diary.waitFor("no link"));
    std::this_thread::sleep_for(50ms);
    EXPECT_THAT(diary.take(), ElementsAre("no link"));
    EXPECT_EQ(plugin.callCommand(), nullptr);
    report.reset();
    plugin.sync();
    EXPECT_THAT(diary.take(), ElementsAre("no session", "state 5", "listens no more"));
}

TEST_F(TesselPluginTest, ItsNameFitsOrIsNotWritten) {
    wchar_t name[6] = L"?";
    EXPECT_EQ(plugin.getPluginName(name, 5), 0);
    EXPECT_STREQ(name, L"?");
    EXPECT_EQ(plugin.getPluginName(name, 6), 0);
    EXPECT_STREQ(name, L"Phone");
}

/// With the real session manager: the active device changes, and goes.
TEST_F(TesselPluginTest, HearsTheActiveDevice) {
    plugin.exit();
    FakeDeviceManager devices;
    SessionManager manager(&devices, nullptr);
    const auto first = std::make_shared<FakeHeadset>(L"first", 1),
               second = std::make_shared<FakeHeadset>(L"second", 2);
    devices.plug(first);
    devices.plug(second);
    plugin.init(&manager, &manager);
    // The press itself: call control tells of it too, some time later.
    const auto hears = [](FakeHeadset& headset) {
        diary.take();
        headset.press(HEADSET_BUTTON_TALK);
        return std::ranges::count(diary.take(), "button") > 0;
    };
    const auto heard = [&] {
        plugin.sync();
        const bool isFirst = hears(*first);
        return std::pair(isFirst, hears(*second));
    };
    EXPECT_EQ(heard(), std::pair(false, false));
    TestPlugin::started();
    EXPECT_EQ(heard(), std::pair(true, false));
    manager.SetActiveDevice(L"second");
    EXPECT_EQ(heard(), std::pair(false, true));
    devices.unplug(second);
    EXPECT_EQ(heard(), std::pair(true, false));
    TestPlugin::stopped();
    EXPECT_EQ(heard(), std::pair(false, false));

    IUserPreference* preference = nullptr;
    manager.getUserPreference(&preference);
    EXPECT_FALSE(plugin.isDefaultSP());
    preference->setDefaultSoftphone(9100);
    EXPECT_TRUE(plugin.isDefaultSP());
    plugin.exit();
}

} // namespace
