// labels: threads
// What devices with a screen are shown.
#include "CallManager/Handlers/DisplayDeviceCallHandler.h"
#include "tests/CallManager/CallDevicesFixture.h"
#include "tests/Support/Eventually.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

using ::testing::Contains;
using ::testing::ElementsAre;

namespace {

class DisplayCalls : public CallManagerTest {
protected:
    /// The lists of calls that the screen was sent, as the states in their order.
    static std::vector<std::string> shown(const FakeHeadset& device) {
        std::vector<std::string> lists = device.commands();
        std::erase_if(lists, [](const std::string& command) { return !command.starts_with("calls"); });
        return lists;
    }
    bool ring(Softphone& phone, int32_t id) {
        phone.incoming(id);
        if (!eventually([&] { return bool(manager->incomingCall()); })) return false;
        manager->IsIdle();
        return manager->incomingCall();
    }
};

TEST_F(DisplayCalls, LearnsSoftphonesAndPresence) {
    const auto display = plug(L"D", 0xAE01, {FEATURE_TYPE_DISPLAY_DEVICE});
    const auto commands = display->commands();
    EXPECT_THAT(std::vector(commands.begin(), commands.begin() + 6),
                ElementsAre("register 13", "presence 0 6", "default softphone 0", "presence 0 6",
                            "date and time", "name 5"));
    EXPECT_EQ(std::ranges::count_if(commands, [](const auto& one) { return one.starts_with("name "); }), 23);
    EXPECT_EQ(commands.back(), "register 13") << "signed off and on again";
    EXPECT_EQ(display->count("register 2"), 1);

    display->forget();
    Softphone teams(PluginName::MicrosoftTeams, 4400, manager);
    sessions.add(4400, teams.session);
    manager->getUserPreference()->setDefaultSoftphone(4400);
    EXPECT_THAT(display->commands(), ElementsAre("default softphone 23", "presence 23 0"));
    display->forget();
    manager->pluginActive(4400, false);
    manager->pluginActive(3600, false);
    EXPECT_THAT(display->commands(), ElementsAre("presence 23 6", "default softphone 0"));
}

TEST_F(DisplayCalls, ShowsCallsInOrder) {
    const auto display = plug(L"D", 0x0C10, {FEATURE_TYPE_DISPLAY_DEVICE});
    Softphone phone(PluginName::Larkspur, 3600, manager);
    phone.outgoing(1);
    EXPECT_THAT(shown(*display), Contains("calls 3"));
    EXPECT_EQ(shown(*display).back(), "calls 4");
    phone.report(&ICallManager::holdCall, 1);
    ASSERT_TRUE(ring(phone, 2));
    EXPECT_EQ(shown(*display).back(), "calls 5 2");
    phone.report(&ICallManager::answeredCall, 2);
    ASSERT_TRUE(ring(phone, 3));
    EXPECT_EQ(shown(*display).back(), "calls 4 2 5");
    phone.report(&ICallManager::terminateCall, 3);
    EXPECT_EQ(shown(*display).back(), "calls 4 5 1");
    manager->sessionRemoved(&phone.session);
    EXPECT_EQ(shown(*display).back(), "calls 1 1") << "their softphone is gone";
}

TEST_F(DisplayCalls, ForgetsADeskPhonesCallThatNobodyAnswered) {
    const auto display = plug(L"D", 0x0C10, {FEATURE_TYPE_DISPLAY_DEVICE});
    const auto base = plug(L"B", 0xAC20);
    base->change(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_ON);
    ASSERT_TRUE(eventually([&] { return bool(manager->incomingCall()); }));
    EXPECT_EQ(shown(*display).back(), "calls 2");
    base->change(ATD_STATE_CHANGE_PSTN_INCOMING_CALL_RING_OFF);
    EXPECT_TRUE(eventually([&] { return shown(*display).back() == "calls 1"; }));
}

TEST_F(DisplayCalls, ShowsWhatTheCradleDoes) {
    const auto display = plug(L"D", 0x0C10, {FEATURE_TYPE_DISPLAY_DEVICE});
    Softphone phone(PluginName::Larkspur, 3600, manager);
    for (const bool isHeld : {false, true}) {
        ASSERT_TRUE(ring(phone, 1));
        display->change(HS_STATE_CHANGE_UNDOCKED);
        EXPECT_TRUE(eventually([&] { return shown(*display).back() == "calls 4"; }));
        if (isHeld) phone.report(&ICallManager::holdCall, 1);
        display->change(HS_STATE_CHANGE_DOCKED);
        EXPECT_TRUE(eventually([&] { return shown(*display).back() == "calls 1"; })) << isHeld;
    }
}

TEST_F(DisplayCalls, CallAnsweredElsewhereEndsOnTheOtherScreens) {
    const auto one = plug(L"D", 0x0C10, {FEATURE_TYPE_DISPLAY_DEVICE});
    const auto other = plug(L"E", 0x0C10, {FEATURE_TYPE_DISPLAY_DEVICE});
    Softphone jabber(PluginName::CiscoJabber, 3100, manager);
    ASSERT_TRUE(ring(jabber, 1));
    one->press(HEADSET_BUTTON_TALK);
    ASSERT_TRUE(jabber.waitFor(CALL_IN_PROGRESS));
    manager->IsIdle();
    EXPECT_EQ(shown(*one).back(), "calls 4");
    EXPECT_EQ(shown(*other).back(), "calls 1");
}

TEST_F(DisplayCalls, DialsTypedDigitsAndTheCallLog) {
    const auto display = plug(L"D", 0x0C10, {FEATURE_TYPE_DISPLAY_DEVICE});
    Softphone jabber(PluginName::CiscoJabber, 3100, manager);
    sessions.add(3100, jabber.session);
    manager->getUserPreference()->setDefaultSoftphone(3100);
    display->press(BASE_BUTTON_DIAL_PAD, 4);
    display->press(BASE_BUTTON_DIAL_PAD, 2);
    display->press(HEADSET_BUTTON_TALK);
    display->change(ATD_STATE_CHANGE_MOBILE_INCOMING);
    ASSERT_TRUE(listener.waitFor(MOBILE_CALL_RINGING));
    EXPECT_EQ(jabber.dialled, L"42");
    EXPECT_EQ(jabber.dialledPhone, L"42");

    // clang-format off
    const std::pair<std::wstring, bool> entries[] = {
        {L"5551234",        true},
        {L"+1 (555) 12-34", true},
        {L"Room 101",       false},
        {L"---",            false},
    };
    // clang-format on
    for (const auto& [entry, isNumber] : entries) {
        listener.forget();
        display->callLogEntry = entry;
        display->press(BASE_BUTTON_MAKE_CALL_FROM_CALL_LOG);
        display->change(ATD_STATE_CHANGE_MOBILE_INCOMING);
        ASSERT_TRUE(listener.waitFor(MOBILE_CALL_RINGING));
        EXPECT_EQ(jabber.dialled, entry);
        EXPECT_EQ(jabber.dialledPhone, isNumber ? entry : L"");
    }
}

TEST_F(DisplayCalls, EntryTellsWhoCalls) {
    struct Case {
        const wchar_t *name, *phone, *callerId;
    };
    constexpr Case cases[] = {
        {L"Ann", L"1", L"Ann"},
        {L"", L"1", L"1"},
    };
    Softphone phone(L"Without a display id", 4200, manager);
    for (const Case& test : cases) {
        Corvex::Contact contact;
        contact.setName(test.name);
        contact.setPhone(test.phone);
        contact.setFriendlyName(L"Annie");
        Corvex::CallID id(8);
        const auto call = std::make_shared<Corvex::Call>(&phone.session, &id, &contact, true);
        const std::unique_ptr<DisplayDeviceCall, IDisposableDeleter> entry(
            DisplayDeviceCallHandler::getDisplayCallFromCall(call));
        EXPECT_STREQ(entry->getCallerId(), test.callerId);
        EXPECT_STREQ(entry->getFriendlyName(), L"Annie");
        EXPECT_EQ(entry->getCallId(), 8);
        EXPECT_EQ(entry->getSoftphoneID(), 0);
        EXPECT_EQ(entry->getSessionId().bytes[15], phone.session.getGuid().data[15]);
    }
}

} // namespace
