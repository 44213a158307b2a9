// labels: threads
// The tray menu over the whole framework and virtual headsets. Texts are the default ones, which are their
// keys.
#include "Api/Calls/CallID.h"
#include "Api/Devices/IDevice.h"
#include "Api/ICorvexAtriumAPI.h"
#include "Api/Sessions/ISession.h"
#include "Api/Sessions/SoftphoneTable.h"
#include "Base/TypeConverter.h"
#include "Base/UriTools.h"
#include "Programs/TesselClientHost/Service.h"
#include "Programs/TesselClientHost/Tray/SysTrayMenu.h"
#include "Programs/TesselClientHost/Window/MenuHandler.h"
#include "tests/ClientRestAPI/LocalApiFixture.h"
#include "tests/Programs/TesselClientHost/RecordingWindow.h"
#include "tests/Support/SessionClient.h"
#include "tests/Support/VirtualWqDevice.h"
#include "tools/virtual-headset/Headset.h"
#include "tools/virtual-headset/SecondGenerationUsages.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

using namespace ClientHost;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

/// Describes the tray as "icon: item|(greyed item)|-", and a balloon as "title: text". Among the balloons,
/// "kept: title" says that all other reminders were taken back.
class RecordingTray : public ISystemTray {
public:
    void ShowTray() override {}
    void HideTray() override {}
    void HideBalloon() override { ++m_hidden; }
    void SetTrayIcon(TrayIcon icon) override { set(m_icon, icon); }
    void SetTooltip(std::wstring text) override { set(m_tooltip, text); }
    void SetPopupMenu(std::vector<MenuItem> items) override { set(m_items, items); }
    void PopupBalloon(const std::wstring& text, const std::wstring& title, std::function<void()>,
                      std::optional<BalloonIcon>, unsigned long) override {
        const std::lock_guard lock(m_mutex);
        m_balloons.push_back(Converter::ConvertToUTF8String(title + L": " + text));
    }

    void KeepReminders(const std::set<std::wstring>& titles) override {
        std::string kept = "kept:";
        for (const std::wstring& title : titles)
            kept += " " + Converter::ConvertToUTF8String(title);
        const std::lock_guard lock(m_mutex);
        m_balloons.push_back(kept);
    }

    std::vector<std::string> balloons() const { return get(m_balloons); }
    int hiddenBalloons() const { return m_hidden; }
    std::wstring tooltip() const { return get(m_tooltip); }
    std::string shown() const {
        constexpr const char* kIcons[] = {"none", "connected", "empty",    "low", "medium",
                                          "high", "full",      "charging", "mute"};
        std::string text = std::string(kIcons[static_cast<int>(get(m_icon))]) + ": ";
        for (const MenuItem& item : get(m_items)) {
            const std::string name = Converter::ConvertToUTF8String(item.text);
            text += item.option == MenuOption::Separator ? "-"
                    : item.option == MenuOption::Enabled ? name
                                                         : "(" + name + ")";
            text += "|";
        }
        text.pop_back();
        return text;
    }
    testing::AssertionResult comesTo(const std::string& part) const {
        if (eventually([&] { return shown().find(part) != std::string::npos; }))
            return testing::AssertionSuccess();
        return testing::AssertionFailure() << shown();
    }
    /// Waits until there are as many balloons, and compares them.
    testing::AssertionResult pops(const std::vector<std::string>& all) const {
        if (eventually([&] { return balloons().size() >= all.size(); }) && balloons() == all)
            return testing::AssertionSuccess();
        return testing::AssertionFailure() << testing::PrintToString(balloons());
    }
    /// Waits for the item, because the menu changes a moment after the icon. Without it the action throws.
    std::function<void()> actionOf(const std::wstring& text) const {
        std::function<void()> action;
        EXPECT_TRUE(eventually([&] {
            const std::vector<MenuItem> items = get(m_items);
            const auto item = std::ranges::find(items, text, &MenuItem::text);
            if (item != items.end()) action = item->action;
            return item != items.end();
        })) << shown();
        return action;
    }
    void choose(const std::wstring& text) const { actionOf(text)(); }

private:
    template <typename Value>
    void set(Value& member, const Value& value) {
        const std::lock_guard lock(m_mutex);
        member = value;
    }
    template <typename Value>
    Value get(const Value& member) const {
        const std::lock_guard lock(m_mutex);
        return member;
    }

    mutable std::mutex m_mutex;
    TrayIcon m_icon{};
    std::wstring m_tooltip;
    std::vector<MenuItem> m_items;
    std::vector<std::string> m_balloons;
    std::atomic<int> m_hidden = 0;
};

constexpr char kNoHeadset[] = "none: (menuNoHeadset)|-|menuOpenClient|-|menuQuitApp";
constexpr char kUpdating[] = "none: (menuNoHeadset)|-|menuOpenClient|-|(menuQuitApp)";
constexpr char kOneHeadset[] = "connected: Virtual headset|menuMute|-|menuQuitApp";
constexpr uint16_t kMuteAlert = 0x040A;
constexpr uint16_t kVoiceDetected = 0x0816;

TEST(TrayView, TellsOfChargingFromAnEmptyBattery) {
    RecordingWindow window;
    MenuHandler menus(window, [] { return false; });
    menus.releaseWaiters();
    RecordingTray tray;
    TrayView view(tray, menus, {});
    for (const BTChargingStatus charging :
         {BT_CHARGING_STATUS_CONNECTED_AND_FAST_CHARGING, BT_CHARGING_STATUS_UNKNOWN,
          BT_CHARGING_STATUS_CONNECTED_AND_FAST_CHARGING, BT_CHARGING_STATUS_NOT_CONNECTED,
          BT_CHARGING_STATUS_CONNECTED_AND_FAST_CHARGING, BT_CHARGING_STATUS_CONNECTED_AND_FAST_CHARGING})
        view.DoUpdateSysTray(
            {.devices = {{L"A", 0x0C10}},
             .battery = BatteryWatcherData{.chargingStatus = charging, .batteryLevel = BATTERY_LEVEL_EMPTY}});
    EXPECT_THAT(tray.balloons(), ElementsAre("A: Charging", "A: Charging"));
}

TEST(TrayView, ShowsTheBatteryAsEachFamilyCountsIt) {
    struct Case {
        int product, child;
        BatteryWatcherData data;
        const char* shown;
    };
    const auto low = BATTERY_LEVEL_LOW;
    // clang-format off
    const Case cases[] = {
        {0x0C10, 0,      {.batteryLevel = BATTERY_LEVEL_HIGH},                     "high: A|(menuBattery75%)|menuMute"},
        {0x0C10, 0,      {},                                                       "connected: A|(menuBattery0%)|"},
        {0x0417, 0,      {.batteryLevel = low},                                    "medium: A|(menuBatterymedium)|(menuMute)|-|"},
        {0x015C, 0,      {.batteryLevel = low, .levelIndex = 3, .levelCount = 5},  "low: A|(menuBattery70%)|"},
        {0x015C, 0,      {.batteryLevel = low, .levelIndex = 3, .levelCount = 1},  "low: A|(menuBatteryUnavailable)|"},
        {0x02EE, 0x015C, {.batteryLevel = low, .batteryPercent = 74},              "high: B|(menuBattery100%)|"},
        {0x02EE, 0x0127, {.batteryLevel = low, .batteryPercent = 73},              "medium: B|(menuBattery25%)|"},
        {0x0127, 0,      {BT_BATTERY_STATUS_FULL, {}, 135, true, false, low},      "full: A|(datalabel-battery-talktime: 2hourLabel 15minuteLabel)|"},
    };
    // clang-format on
    RecordingWindow window;
    MenuHandler menus(window, [] { return false; });
    menus.releaseWaiters();
    for (const Case& each : cases) {
        TrayState state{{{L"A", each.product}}, TrayState::Primary{{L"A", each.product}}, each.data};
        if (each.child) state.primary->child = {L"B", each.child};
        RecordingTray tray;
        TrayView(tray, menus, {}).DoUpdateSysTray(state);
        EXPECT_THAT(tray.shown(), testing::StartsWith(each.shown));
    }

    RecordingTray tray;
    TrayView view(tray, menus, {});
    TrayState state{.devices = {{L"A", 1}, {L"B", 750}}};
    view.DoUpdateSysTray(state);
    view.EnableQuitMenuItem(false);
    EXPECT_EQ(tray.shown(), "connected: (A)|(B)|-|(menuQuitApp)");
    EXPECT_EQ(tray.tooltip(), L"product-name");
    view.EnableQuitMenuItem(true);
    tray.choose(L"B");
    EXPECT_THAT(window.done, ElementsAre("front", HasSubstr("750")));

    state.primary = {.device = state.devices[0], .isMuted = true};
    state.soundscape = {.isAvailable = true, .isPlaying = true, .isBusy = true};
    state.agent = {.isAttached = true, .hasPstnCall = true};
    view.DoUpdateSysTray(state);
    EXPECT_EQ(tray.shown(), "mute: A|(soundscapePause)|voiceNotesOff|menuUnMute|-|menuQuitApp");
    state.primary->isOutOfRange = true;
    view.DoUpdateSysTray(state);
    EXPECT_EQ(tray.shown(), "connected: A|menuQuitApp");
    EXPECT_EQ(tray.tooltip(), L"A") << "its mute is not known";

    state = {.devices = state.devices, .battery = BatteryWatcherData{.batteryLevel = BATTERY_LEVEL_FULL}};
    view.DoUpdateSysTray(state);
    view.showDisconnected();
    state.battery->batteryLevel = BATTERY_LEVEL_EMPTY;
    view.DoUpdateSysTray(state);
    EXPECT_THAT(tray.shown(), HasSubstr("|(menuBattery0%)|")) << "the text of the headset that has left";

    MenuHandler busyMenus(window, [] { return true; });
    busyMenus.releaseWaiters();
    TrayView duringUpdate(tray, busyMenus, {});
    duringUpdate.DoUpdateSysTray({});
    window.done.clear();
    tray.choose(L"menuOpenClient");
    EXPECT_THAT(window.done, ElementsAre("front")) << "the page goes on showing the update";

    EXPECT_EQ(HeadsetTypeToCorvexString(HEADSET_TYPE_VANT_480, 0xAC11), L"Corvex Vessa R830-M");
    EXPECT_EQ(HeadsetTypeToCorvexString(HEADSET_TYPE_TAVRIN_480, 0xAB01), L"Corvex Vessa R540");
}

class Tray : public LocalApiFixture, public IUpdateNotifier {
protected:
    Tray() {
        start();
        menu.emplace(tray, menus, service(getNotificationManager));
    }

    void Subscribe(IUpdateNotifierListener* listener) override { updateListener = listener; }
    void CancelSubscription(IUpdateNotifierListener*) override { updateListener = nullptr; }
    void SetNotifyInterval(const char*, uint64_t) override {}
    std::vector<IUpdateCoordinator::Info> GetUpdates() override { return {}; }

    void init() {
        menu->Init({service(getDeviceManager), service(getSessionManager), sessions(),
                    service(getConfigManager), this, getCorvexAtriumAPI()->getBatteryWatcher()});
    }
    void show() {
        menus.releaseWaiters();
        init();
        ASSERT_TRUE(tray->comesTo(kNoHeadset));
    }
    static ISessionManagerInt* sessions() { return service(getSessionManagerInt); }
    static void plug(Headset& device) {
        VirtualBus::whenListening([&] { device.plug(); });
    }

    std::atomic<IUpdateNotifierListener*> updateListener = nullptr;
    Headset headset{{getenv("TESSEL_HID_SOCKET"), 0x0C10, [](const std::string&) {}}};
    RecordingWindow window;
    MenuHandler menus{window, [] { return false; }};
    const std::shared_ptr<RecordingTray> tray = std::make_shared<RecordingTray>();
    std::optional<SysTrayMenu> menu;
};

TEST_F(Tray, FollowsPluggingMuteAndUpdates) {
    show();
    init();
    plug(headset);
    ASSERT_TRUE(tray->comesTo(kOneHeadset));
    headset.mute();
    ASSERT_TRUE(tray->comesTo("mute: Virtual headset|menuUnMute|"));
    EXPECT_EQ(tray->tooltip(), L"Virtual headset\nmenuMUTEON");
    tray->choose(L"menuUnMute");
    ASSERT_TRUE(tray->comesTo(kOneHeadset));

    updateListener.load()->ReceiveNotification(L"Vessa 2.0");
    updateListener.load()->ReceiveNotification(L"multiple");
    updateListener.load()->UpdatesListed({{.description = L"Brevo"}, {.description = L"Vessa 2.0"}});
    updateListener.load()->UpdatesListed({{.description = L"Brevo"}});
    headset.unplug();
    ASSERT_TRUE(tray->comesTo(kNoHeadset));
    EXPECT_THAT(tray->balloons(),
                ElementsAre("Virtual headset: menuMUTEON", "Vessa 2.0: updateAvailable", "kept: Corvex",
                            "Corvex: updatesAvailable", "kept: Brevo Corvex Vessa 2.0", "kept: Brevo"));
}

/// The user opens the menu, mutes the headset by its key, and then chooses what the menu still shows.
TEST_F(Tray, MuteOfAnOpenMenuLeavesAMutedHeadsetMuted) {
    std::atomic<bool> isOpened = false;
    Headset muted({getenv("TESSEL_HID_SOCKET"), 0x0C10, [&](const std::string& event) {
                       if (event == "the product opens the microphone") isOpened = true;
                   }});
    show();
    plug(muted);
    ASSERT_TRUE(tray->comesTo(kOneHeadset));
    const std::function<void()> mute = tray->actionOf(L"menuMute");
    muted.mute();
    ASSERT_TRUE(tray->comesTo("|menuUnMute|"));
    mute();
    menu.reset(); // does first what was chosen
    EXPECT_FALSE(isOpened);
}

/// The headset itself reports no mute that comes from the computer.
TEST_F(Tray, FollowsTheMuteOfASoftphone) {
    show();
    plug(headset);
    ASSERT_TRUE(tray->comesTo(kOneHeadset));
    IDeviceGroup* found = nullptr;
    service(getDeviceManager)->getDevices(&found);
    const std::unique_ptr<IDeviceGroup, IDisposableDeleter> group(found);
    const OwnedDevice softphones(group->getDevice());
    IDeviceListener* listener = nullptr;
    softphones->getDeviceListener(&listener);
    for (int call = 0; call < 2; ++call) {
        listener->setMute(true);
        ASSERT_TRUE(tray->comesTo("mute: Virtual headset|menuUnMute|"));
        listener->setMute(false);
        ASSERT_TRUE(tray->comesTo(kOneHeadset));
    }
}

/// Calls of some softphones stay where they are when the user chooses another headset.
TEST_F(Tray, MutesTheHeadsetOfTheCallAndNotTheActiveOne) {
    show();
    Headset other({getenv("TESSEL_HID_SOCKET"), 0x0C20, [](const std::string&) {}});
    plug(headset);
    listed(0x0C10);
    plug(other);
    const SessionClient softphone(static_cast<SessionManager&>(*service(getSessionManager)),
                                  PluginName::MicrosoftTeams, 4400);
    Corvex::CallID call(1);
    ASSERT_EQ(softphone.commands->outgoingCall(&call, nullptr, ToHeadset), CM_RESULT_SUCCESS);
    api("devices/setactive?path=" + Corvex::UriTools::UriEncode(listed(0x0C20)["path"].asString()));
    ASSERT_TRUE(eventually([&] { return listed(0x0C20)["active"] == true; }));

    tray->choose(L"menuMute");
    EXPECT_TRUE(eventually([&] { return listed(0x0C10)["muted"] == true; }));
    EXPECT_EQ(listed(0x0C20)["muted"], false);
    ASSERT_TRUE(tray->comesTo("|menuUnMute|"));
    softphone.commands->terminateCall(&call);
    EXPECT_TRUE(tray->comesTo("|menuMute|"));
}

TEST_F(Tray, MutesAHeadsetThatTakesACallOverOnItsArrival) {
    show();
    plug(headset);
    ASSERT_TRUE(tray->comesTo(kOneHeadset));
    const SessionClient softphone(static_cast<SessionManager&>(*service(getSessionManager)),
                                  PluginName::CiscoJabber);
    Corvex::CallID call(1);
    ASSERT_EQ(softphone.commands->outgoingCall(&call, nullptr, ToHeadset), CM_RESULT_SUCCESS);
    VirtualWqDevice other(VirtualWq::Model::corded());
    other.plug();
    ASSERT_TRUE(tray->comesTo(": " + VirtualWq::Model::corded().product + "|menuMute|"));
    tray->choose(L"menuMute");
    EXPECT_TRUE(eventually([&] { return listed(VirtualWqDevice::kProductId)["muted"] == true; }));
    softphone.commands->terminateCall(&call);
    EXPECT_TRUE(tray->comesTo(kOneHeadset)) << "that is the active one";
}

TEST_F(Tray, FollowsTheBatteryAndMutes) {
    show();
    VirtualWqDevice base(VirtualWq::Model::base(), 0x0C18);
    base.plug();
    ASSERT_TRUE(tray->comesTo("full: "));
    base.type("battery 1");
    ASSERT_TRUE(tray->comesTo("|(menuBattery25%)|menuMute|-|menuQuitApp"));
    base.type("battery 0");
    ASSERT_TRUE(tray->comesTo("|(menuBattery0%)|"));
    base.type("battery 1");
    ASSERT_TRUE(tray->comesTo("|(menuBattery25%)|"));
    tray->choose(L"menuMute");
    ASSERT_TRUE(tray->comesTo("mute: "));
    tray->choose(L"menuUnMute");
    ASSERT_TRUE(tray->comesTo("low: "));
    EXPECT_THAT(tray->balloons(), testing::IsEmpty());
}

TEST_F(Tray, MutesAHeadsetThatDoesNotTellItsState) {
    show();
    VirtualWq::Model model = VirtualWq::Model::corded();
    model.featureButtons.clear();
    VirtualWqDevice corded(model);
    corded.plug();
    ASSERT_TRUE(tray->comesTo("|menuMute|"));
    tray->choose(L"menuMute");
    ASSERT_TRUE(tray->comesTo("mute: "));
    tray->choose(L"menuUnMute");
    EXPECT_TRUE(tray->comesTo("|menuMute|"));
}

TEST_F(Tray, FollowsAHeadsetBehindAnAdapter) {
    using namespace VirtualWq;
    show();
    VirtualWqDevice adapter(Model::base(), 0x02EE);
    adapter.wq().setValue(0x0A02, {0x01, 0x5C}, kHeadsetAddress); // its product id
    adapter.plug();
    ASSERT_TRUE(tray->comesTo("full: Virtual wireless headset|(menuBattery100%)|"));
    adapter.type("battery 2");
    ASSERT_TRUE(tray->comesTo("medium: Virtual wireless headset|(menuBattery50%)|"));
    adapter.type("dock");
    ASSERT_TRUE(tray->comesTo("charging: "));
    adapter.type("battery 3");
    ASSERT_TRUE(tray->comesTo("charging: Virtual wireless headset|(menuBattery70%)|"));
    adapter.type("headset off");
    ASSERT_TRUE(tray->comesTo(": Virtual base|"));
    EXPECT_THAT(tray->balloons(), ElementsAre("Virtual wireless headset: Charging"));
    adapter.type("headset on");
    ASSERT_TRUE(tray->comesTo(": Virtual wireless headset|"));

    // On its cable it is passed over while the adapter has it, and taken up afterwards.
    VirtualWqDevice cable(Model::corded(), 0x015C);
    cable.plug();
    ASSERT_TRUE(eventually([&] { return api("devices/list")["devices"].size() == 2; }));
    adapter.unplug();
    ASSERT_TRUE(tray->comesTo(": " + Model::corded().product + "|"));
}

TEST_F(Tray, ShowsTheBatteryOfAHeadsetBehindABase) {
    using namespace VirtualWq;
    show();
    VirtualWqDevice base(Model::base(), 0x0C18);
    base.wq().setValue(0x0A02, {0x01, 0x5C}, kHeadsetAddress); // its product id
    base.plug();
    ASSERT_TRUE(tray->comesTo("full: "));
    ASSERT_TRUE(eventually([&] { return api("devices/list")["devices"][0]["children"].size() != 0; }));
    for (const char* level : {"1", "2", "3"}) {
        base.type(std::string("battery ") + level);
        EXPECT_TRUE(tray->comesTo("|(menuBattery" + std::to_string(25 * (level[0] - '0')) + "%)|"));
    }
}

TEST_F(Tray, TellsOfChargingOnceForEachChange) {
    using namespace VirtualWq;
    show();
    VirtualWqDevice adapter(Model::base(), 0x02EE);
    adapter.wq().setValue(0x0A02, {0x01, 0x5C}, kHeadsetAddress); // its product id
    adapter.plug();
    ASSERT_TRUE(tray->comesTo("full: Virtual wireless headset|"));
    adapter.type("dock");
    ASSERT_TRUE(tray->comesTo("charging: "));
    const int hidden = tray->hiddenBalloons();
    VirtualBus::power('S');
    VirtualBus::power('W');
    ASSERT_TRUE(eventually([&] { return tray->hiddenBalloons() > hidden; })) << "the devices are let go";
    ASSERT_TRUE(tray->comesTo("charging: "));
    adapter.type("undock");
    ASSERT_TRUE(tray->comesTo("full: Virtual wireless headset|"));
    const std::string told = "Virtual wireless headset: Charging";
    EXPECT_THAT(tray->balloons(), ElementsAre(told));
    adapter.type("dock");
    EXPECT_TRUE(tray->pops({told, told}));
}

TEST_F(Tray, TakesUpAHeadsetOnItsCableWhenItLeavesTheAdapter) {
    using namespace VirtualWq;
    show();
    VirtualWqDevice adapter(Model::base(), 0x02EE), cable(Model::corded(), 0x015C);
    adapter.wq().setValue(0x0A02, {0x01, 0x5C}, kHeadsetAddress); // its product id
    adapter.plug();
    ASSERT_TRUE(tray->comesTo(": Virtual wireless headset|"));
    cable.plug();
    ASSERT_TRUE(eventually([&] { return api("devices/list")["devices"].size() == 2; }));
    adapter.type("headset off");
    ASSERT_TRUE(tray->comesTo(": Virtual base|"));
    api("devices/setactive?path=" + Converter::ConvertToUTF8String(cable.path()));
    EXPECT_TRUE(tray->comesTo(": " + Model::corded().product + "|"));
}

TEST_F(Tray, TellsOfAConferenceAndOfSpeakingWhileMuted) {
    using B = DescriptorBuilder;
    show();
    VirtualDevice::Description description = VirtualDevice::standard();
    description.descriptor = B(0xFFA0, 3)
                                 .buttons(B::Input, 1, {0x59, 0x81}) // speaking, and the conference
                                 .buttons(B::Output, 2, {0x8D, 0x8F})
                                 .value(B::Feature, 3, 0x58, 8) // the kind of reminder
                                 .value(B::Feature, 4, 0x81, 8) // the number of headsets
                                 .build();
    VirtualDevice base(description);
    base.setFeature({3, VOICE_MUTE_REMINDER_VISIBLE});
    base.setFeature({4, 3});
    base.plug();
    ASSERT_TRUE(tray->comesTo(": Virtual device|menuMute|"));
    base.send({1, 0x01});
    ASSERT_TRUE(tray->pops({"Virtual device: muteison"}));

    base.setFeature({3, VOICE_MUTE_REMINDER_AUDIBLE});
    for (const uint8_t buttons : {0x00, 0x01, 0x02})
        base.send({1, buttons});
    EXPECT_TRUE(tray->pops({"Virtual device: muteison", "newHeadset: subHeadset3"}));
}

TEST_F(Tray, RemindsOfMuteAsTheDeviceThatHearsTheVoiceIsSet) {
    using namespace VirtualWq;
    show();
    VirtualWqDevice adapter(Model::base(), 0x02EE);
    adapter.wq().setValue(0x0A02, {0x01, 0x5C}, kHeadsetAddress); // its product id
    for (const Address address : {kRoot, kHeadsetAddress})
        adapter.wq().setValue(kMuteAlert, {MUTE_ALERT_MODE_VOICE_ACTIVATED, 0}, address);
    adapter.plug();
    ASSERT_TRUE(tray->comesTo(": Virtual wireless headset|"));
    adapter.wq().sendEvent(kVoiceDetected, {1}, kHeadsetAddress);
    ASSERT_TRUE(tray->pops({"Virtual wireless headset: muteison"}));

    adapter.wq().sendEvent(kMuteAlert, {MUTE_ALERT_MODE_OFF, 0}, kHeadsetAddress);
    adapter.wq().sendEvent(kVoiceDetected, {1}, kHeadsetAddress);
    adapter.wq().sendEvent(kVoiceDetected, {1});
    EXPECT_TRUE(tray->pops({"Virtual wireless headset: muteison", "Virtual base: muteison"}));
}

TEST_F(Tray, OffersNothingForAHeadsetOutOfRange) {
    show();
    VirtualWqDevice base(VirtualWq::Model::base(), 0x0C18);
    base.plug();
    const auto hasBattery = [&] { return api("devices/list")["devices"][0].isMember("battery"); };
    ASSERT_TRUE(tray->comesTo("full: Virtual base|(menuBattery100%)|menuMute|"));
    ASSERT_TRUE(eventually(hasBattery));
    base.type("headset off");
    ASSERT_TRUE(tray->comesTo("connected: Virtual base|menuQuitApp"));
    EXPECT_TRUE(eventually([&] { return !hasBattery(); }));

    // Everybody attaches it anew, and nothing is reported meanwhile.
    INotificationManagerInt* const notifications = service(getNotificationManager);
    notifications->firmwareUpdateStarting();
    ASSERT_TRUE(tray->comesTo(kUpdating));
    notifications->firmwareUpdateEnded();
    EXPECT_TRUE(tray->comesTo("connected: Virtual base|menuQuitApp"));
    base.type("headset on");
    EXPECT_TRUE(tray->comesTo("full: Virtual base|(menuBattery100%)|menuMute|"));
    EXPECT_TRUE(eventually(hasBattery));
}

TEST_F(Tray, OffersNothingForAHeadsetThatIsOffWhenItsBaseComes) {
    show();
    VirtualWqDevice base(VirtualWq::Model::base(), 0x0C18);
    base.type("headset off");
    base.plug();
    ASSERT_TRUE(tray->comesTo("connected: Virtual base|menuQuitApp"));
    base.type("headset on");
    EXPECT_TRUE(tray->comesTo("full: Virtual base|(menuBattery100%)|menuMute|"));
}

TEST_F(Tray, OffersTheSoundscapeWhileItRunsAndIsWanted) {
    show();
    plug(headset);
    ISessionManager* const manager = service(getSessionManager);
    IConfigurationManager* const configuration = service(getConfigManager);
    UserPreferenceConfig preferences = configuration->GetUserPreferences();
    preferences.enableSoundscaping.value = true;
    ASSERT_TRUE(configuration->SetUserPreferences(preferences, true));
    configuration->Apply();
    ISession* session = nullptr;
    ASSERT_EQ(sessions()->registerSession(PluginName::SoundScape, PluginId::SoundScape, &session),
              SM_RESULT_SUCCESS);
    manager->setPluginStatus(PluginId::SoundScape, PLUGIN_STATE_ACTIVE);
    ASSERT_TRUE(tray->comesTo("|soundscapePlay|menuMute|"));
    tray->choose(L"soundscapePlay");
    ASSERT_TRUE(tray->comesTo("|soundscapePause|"));
    manager->setOption(SM_OPTION_SOUNDSCAPE_MENU_STATE, -1);
    ASSERT_TRUE(tray->comesTo("|(soundscapePause)|"));
    preferences.enableSoundscaping.value = false;
    ASSERT_TRUE(configuration->SetUserPreferences(preferences, true));
    EXPECT_TRUE(tray->comesTo(kOneHeadset));
    manager->unregisterSession(session);
    session->Release();
}

TEST_F(Tray, LetsGoOfTheDevicesForAnUpdateAndOnlyListsThemWithoutCallControl) {
    plug(headset);
    listed(0x0C10);
    INotificationManagerInt* const notifications = service(getNotificationManager);
    auto waitingForTexts = std::async(std::launch::async, [this] { init(); });
    notifications->firmwareUpdateStarting();
    menus.releaseWaiters();
    waitingForTexts.get();
    notifications->firmwareUpdateEnded();
    ASSERT_TRUE(tray->comesTo(kOneHeadset));

    notifications->firmwareUpdateStarting();
    EXPECT_EQ(updateListener, nullptr);
    ASSERT_TRUE(tray->comesTo(kUpdating));
    notifications->firmwareUpdateEnded();
    ASSERT_TRUE(tray->comesTo(kOneHeadset));

    sessions()->SetCallControl(false);
    ASSERT_TRUE(tray->comesTo("connected: Virtual headset|menuQuitApp"));
    sessions()->SetCallControl(true);
    ASSERT_TRUE(tray->comesTo(kOneHeadset));
}

TEST_F(Tray, OutlastsAStormOfPluggingChoosingAndSleeping) {
    show();
    Headset other({getenv("TESSEL_HID_SOCKET"), 0x0C20, [](const std::string&) {}});
    plug(headset);
    plug(other);
    for (int round = 0; round < 200; ++round) {
        Headset& leaving = round % 2 ? headset : other;
        leaving.mute();
        leaving.unplug();
        VirtualBus::power('S');
        sessions()->SetActiveDevice(round % 2 ? 0x0C20 : 0x0C10);
        VirtualBus::power('W');
        plug(leaving);
        sessions()->SetActiveDevice(round % 2 ? 0x0C10 : 0x0C20);
    }
    other.unplug();
    headset.unplug();
    ASSERT_TRUE(tray->comesTo(kNoHeadset));
    plug(headset);
    ASSERT_TRUE(tray->comesTo(kOneHeadset));
}

/// An agent audio processor in a muted call of the desk phone, with voice notes on.
class VoiceNotes : public Tray {
protected:
    static constexpr uint8_t kSoftMute = 0x38, kMixToDeskPhone = 0x51, kDeskPhoneKey = 0x60;
    static constexpr uint16_t kOn = 1, kOff = 2;

    static VirtualWq::Model model() {
        VirtualWq::Model model = VirtualWq::Model::base();
        model.inputButtons.push_back(kDeskPhoneKey);
        for (const uint8_t usage : {kSoftMute, kMixToDeskPhone}) {
            model.outputValues.push_back(usage);
            model.featureButtons[usage] = false;
        }
        return model;
    }

    void SetUp() override {
        show();
        processor.plug();
        ASSERT_TRUE(tray->comesTo("|(voiceNotesOff)|menuMute|"));
        processor.hid().press(kDeskPhoneKey);
        ASSERT_TRUE(processor.says("the desk phone's line is open"));
        processor.type("mute");
        ASSERT_TRUE(tray->comesTo("|voiceNotesOff|menuUnMute|"));
        tray->choose(L"voiceNotesOff");
        ASSERT_TRUE(tray->comesTo("|voiceNotesOn|menuUnMute|"));
        ASSERT_TRUE(processor.waitForOutput(kSoftMute, kOn));
        ASSERT_TRUE(processor.waitForOutput(kMixToDeskPhone, kOff));
        processor.forget();
    }

    VirtualWqDevice processor{model(), 0x4302};
};

TEST_F(VoiceNotes, EndWithTheMute) {
    processor.type("mute");
    EXPECT_TRUE(processor.waitForOutput(kSoftMute, kOff));
    EXPECT_TRUE(tray->comesTo("|(voiceNotesOff)|menuMute|"));
}

TEST_F(VoiceNotes, EndWithTheCall) {
    processor.hid().setFeature(VirtualWq::Usage::kPstnLine, 0);
    processor.hid().toggleInput(VirtualWq::Usage::kPstnLine);
    EXPECT_TRUE(processor.waitForOutput(kSoftMute, kOff));
    EXPECT_TRUE(tray->comesTo("|(voiceNotesOff)|"));
}

TEST_F(VoiceNotes, EndWithThePlug) {
    processor.unplug();
    ASSERT_TRUE(tray->comesTo(kNoHeadset));
    processor.plug();
    EXPECT_TRUE(tray->comesTo("|(voiceNotesOff)|menuMute|"));
}

} // namespace
