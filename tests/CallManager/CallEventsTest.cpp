#include "tests/CallManager/CallManagerFixture.h"

#include "CallManager/Handlers/CallHandler.h"

#include <gmock/gmock.h>

#include <memory>
#include <string>
#include <vector>

using namespace Corvex;
using ::testing::ElementsAre;

namespace {

class CallEvents : public CallManagerTest {
protected:
    /// A call in progress; what it fired so far is forgotten.
    ptCall connect(Softphone& softphone, Contact* contact = nullptr) {
        CallID id(42);
        EXPECT_EQ(CM_RESULT_SUCCESS, manager->outgoingCall(&softphone.session, &id, contact, ToHeadset));
        softphone.forget();
        listener.forget();
        return manager->TestAndGetActiveCall();
    }
};

TEST_F(CallEvents, tellSessionFirstAndListenersWithOptions) {
    Softphone phone(L"Zoom", 4300, manager);
    Contact contact;
    contact.setName(std::wstring(100, L'n').c_str());
    contact.setFriendlyName(L"Ada");
    contact.setPhone(L"  555 1234 ");
    const ptCall call = connect(phone, &contact);
    EXPECT_TRUE(manager->FireCallStateChangedEvent(call, FLASH));

    const CallStateEventArgs own = phone.last(FLASH), all = listener.last(FLASH);
    EXPECT_EQ(42, own.callId);
    EXPECT_EQ(0, own.optionCount);
    EXPECT_EQ(call->m_callId->getID(), all.callId);
    std::vector<std::string> options;
    for (int index = 0; index < all.optionCount; ++index)
        options.push_back(std::string(all.options[index].key) + "=" + all.options[index].value);
    EXPECT_THAT(options,
                ElementsAre("LineType=LINE_TYPE_VOIP", "Direction=Outbound", "AnsweredInSoftphone=NO",
                            "PluginId=4300", "SessionGUID=" + phone.session.getGuidString(),
                            "ContactFriendlyName=Ada", "ContactName=" + std::string(63, 'n'),
                            "ContactPhone=555 1234", "Duration=0"));
    EXPECT_STREQ(L"Zoom", all.pluginName);
    EXPECT_EQ(std::wstring(100, L'n'), all.contactName);

    EXPECT_TRUE(manager->FireCallStateChangedEvent(call, FLASH, true));
    EXPECT_EQ(1, phone.count(FLASH));
    EXPECT_EQ(2, listener.count(FLASH));
}

TEST_F(CallEvents, pluginNamesAreCutAndTheDeskPhoneHasNone) {
    // clang-format off
    const std::pair<std::wstring, std::wstring> cases[] = {
        {std::wstring(200, L'p'), std::wstring(127, L'p')},
        {L"Marivo",               L""},
        {L"Marivo 2",             L"Marivo 2"},
    };
    // clang-format on
    for (const auto& [name, told] : cases) {
        Softphone phone(name, 9300, manager);
        manager->FireCallStateChangedEvent(connect(phone), FLASH);
        EXPECT_EQ(told, listener.last(FLASH).pluginName);
        phone.report(&ICallManager::terminateCall, 42);
    }
    Softphone nameless(std::wstring(512, L'p'), 9300, manager);
    EXPECT_FALSE(manager->FireCallStateChangedEvent(connect(nameless), FLASH));
    EXPECT_EQ(0, listener.count(FLASH));
    nameless.report(&ICallManager::terminateCall, 42);
}

TEST_F(CallEvents, dialledKeys) {
    Softphone phone(L"Zoom", 4300, manager);
    phone.refused = {DTMF_KEY}; // does not matter
    const ptCall call = connect(phone);
    for (const auto& [key, text] :
         {std::pair(10, "#"), std::pair(11, "*"), std::pair(7, "7"), std::pair(0, "0")}) {
        manager->FireCallStateChangedEventDTMF(call, DTMF_KEY, key);
        EXPECT_EQ(text, option(phone.last(DTMF_KEY), Options::DTMF_KEY));
        EXPECT_EQ(text, option(listener.last(DTMF_KEY), Options::DTMF_KEY));
    }
    EXPECT_EQ(ACTION_SOURCE_SOFTPHONE, listener.last(DTMF_KEY).actionSource);
    phone.report(&ICallManager::terminateCall, 42);
}

/// Events that belong to a device and no call; without any device they say so.
TEST_F(CallEvents, deviceEventsTellTheirSource) {
    // clang-format off
    const std::pair<eCallState, int32_t> sources[] = {
        {TALK_PRESS,    ACTION_SOURCE_TALK_BUTTON},
        {IDLE_AUDIO_ON, ACTION_SOURCE_IDLE_TALK_BUTTON},
        {DOCKED,        ACTION_SOURCE_DOCKED},
        {UNDOCKED,      ACTION_SOURCE_UNDOCKED},
        {BASE_EVENT,    ACTION_SOURCE_BASE_BUTTON},
        {DON,           ACTION_SOURCE_SOFTPHONE},
    };
    // clang-format on
    manager->FireSMCallStateChangedEvent(DOCKED, L"V");
    EXPECT_EQ(ACTION_SOURCE_NO_DEVICE, listener.last(DOCKED).actionSource);
    manager->FireMobileSMCallStateChangedEventWithCallerId(MOBILE_CALL_ENDED, "123", L"V");
    const CallStateEventArgs mobile = listener.last(MOBILE_CALL_ENDED);
    EXPECT_EQ(ACTION_SOURCE_SOFTPHONE, mobile.actionSource);
    EXPECT_EQ("123", option(mobile, Options::CONTACT_PHONE));
    EXPECT_EQ("LINE_TYPE_MOBILE", option(mobile, Options::LINETYPE));

    plug(L"V");
    for (const auto& [state, source] : sources) {
        manager->FireSMCallStateChangedEvent(state, L"V");
        const CallStateEventArgs event = listener.last(state);
        EXPECT_EQ(source, event.actionSource) << state;
        EXPECT_EQ(-1, event.callId);
        EXPECT_STREQ(L"V", event.devicePath);
    }
    manager->FirePSTNSMCallStateChangedEvent(CALL_IN_PROGRESS, L"V");
    const CallStateEventArgs deskPhone = listener.last(CALL_IN_PROGRESS);
    EXPECT_EQ(-1, deskPhone.callId);
    EXPECT_STREQ("LineType", deskPhone.options[0].key) << "readers take the first option as the line";
    EXPECT_EQ("Unknown", option(deskPhone, Options::DIRECTION));
}

TEST_F(CallEvents, handlerConsumesWhatIsItsOwn) {
    class Consumer : public DefaultCallHandler {
    public:
        using DefaultCallHandler::DefaultCallHandler;
        bool FireCallStateChanged(ptCall, eCallState state) override { return state == FLASH; }
    };
    plug(L"V");
    DeviceInfo* const device = manager->GetDeviceFromPath(L"V");
    device->m_callHandler = std::make_shared<Consumer>(manager, device);
    Softphone phone(L"Zoom", 4300, manager);
    const ptCall call = connect(phone);
    EXPECT_TRUE(manager->FireCallStateChangedEvent(call, FLASH));
    EXPECT_TRUE(manager->FireCallStateChangedEvent(call, MUTEON));
    EXPECT_THAT(phone.states(), ElementsAre(MUTEON));
    EXPECT_THAT(listener.states(), ElementsAre(MUTEON));
    phone.report(&ICallManager::terminateCall, 42);
}

} // namespace
