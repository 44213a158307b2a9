// labels: threads
#include "Api/Devices/IATDCommand.h"
#include "Api/Devices/IConnectedDevice.h"
#include "DeviceManager/SecondGeneration/HostCommand/BaseHostCommand2.h"
#include "Portico/Clock.h"
#include "tests/DeviceManager/SecondGeneration/Events/SecondGenerationFixture.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <future>
#include <memory>
#include <stdexcept>
#include <string>
#include <utility>

using namespace VirtualWq;
using namespace std::chrono_literals;

namespace {

using Settings = std::unique_ptr<IConnectedDeviceSettings, IDisposableDeleter>;

/// Hears an extension or a child, and makes the child that connects to the expected port, as the call manager
/// does.
struct ChildRecorder : IConnectedDeviceCallback {
    void onConnected(IConnectedDeviceAddress* const& address) override {
        // Signing on announces the headset too, and each opening of the headset its phone.
        int port = dynamic_cast<IConnectedDeviceExternalAddress&>(*address).getUpStreamPort();
        if (address->fromEnumeration() || !expectedPort.compare_exchange_strong(port, kNone)) return;
        IConnectedDevice* made = nullptr;
        extension->getConnectedDevice(address, &made);
        child = made;
        log.add(made ? "connected" : "refused");
    }
    void onDisconnected(IConnectedDeviceAddress* const&) override { log.add("disconnected"); }
    void onHeadsetStateChanged(const HeadsetStateEventArgs& args) override { log.add("state ", args.state); }
    void onBaseEventReceived(const BaseEventArgs& args) override {
        log.add("locks ", args.featureLock[0], " ", args.featureLock[1]);
    }
    void onBatteryLevelChanged(const BatteryLevelEventArgs&) override {}
    void onConnectedDeviceSettingsChanged(const ConnectedDeviceSettingsChangedEventArgs& args) override {
        log.add("changed ", args.productId);
    }

    IDeviceExt* extension = nullptr;
    static constexpr int kNone = -1;
    std::atomic<int> expectedPort = kNone;
    std::atomic<IConnectedDevice*> child = nullptr;
    EventLog log;
};

struct WithRecorders {
    ChildRecorder children;
    ChildRecorder headsetEvents;
};

class ConnectedDevices2Test : protected WithRecorders, public SecondGenerationFixture {
protected:
    void start(Model model = Model::base()) {
        plug(std::move(model));
        signOn();
        children.log.take();
        children.extension = &extension();
        extension().registerCallback(&children);
    }

    IConnectedDevice& connect(Address parent = kRoot, uint8_t port = 2) {
        children.expectedPort = port;
        unit->wq().sendEvent(0x0C00, {port}, parent);
        const std::string event = children.log.take(1);
        if (event != "connected") throw std::runtime_error("The child has not connected, but: " + event);
        return *children.child;
    }

    static Settings settingsOf(IConnectedDevice& child) {
        IConnectedDeviceSettings* settings = nullptr;
        child.getDeviceSettings(&settings);
        return Settings(settings);
    }
};

TEST_F(ConnectedDevices2Test, AHeadsetTellsWhoItIsAndKeepsThatAfterItsRelease) {
    start();
    IConnectedDevice& headset = connect();
    EXPECT_TRUE(unit->waitForPacket("10 07 20 00 00 01 01 02 00"));
    EXPECT_TRUE(headset.IsConnected());
    EXPECT_TRUE(headset.IsHeadset());
    EXPECT_FALSE(headset.IsMobilePhone());
    wchar_t text[25];
    EXPECT_EQ(headset.getProductName(text, 24), DM_RESULT_BUFFER_TOO_SMALL);
    EXPECT_EQ(headset.getVersion(VERSION_TYPE_REMOTE, text, 25), DM_RESULT_SUCCESS);
    EXPECT_STREQ(text, L"214");
    EXPECT_EQ(headset.getVersion(static_cast<VersionType>(9), text, 25), DM_RESULT_SUCCESS);
    EXPECT_STREQ(text, L"1.0.d6.2");
    unsigned char serial[17] = {};
    EXPECT_EQ(headset.getSerialNumber(serial, 15), DM_RESULT_BUFFER_TOO_SMALL);
    EXPECT_EQ(headset.getSerialNumber(serial, 16), DM_RESULT_SUCCESS);
    EXPECT_STREQ(reinterpret_cast<char*>(serial), "VIRTUALHEADSET02");

    IConnectedDevice& phone = connect(kHeadsetAddress, 3);
    EXPECT_TRUE(phone.IsMobilePhone());
    EXPECT_FALSE(phone.IsHeadset());

    const Settings settings = settingsOf(headset);
    headset.Release();
    unit->forget();
    EXPECT_FALSE(headset.IsConnected());
    EXPECT_FALSE(phone.IsConnected());
    IConnectedDeviceGroup* group = nullptr;
    EXPECT_EQ(extension().getConnectedDevices(&group), DM_RESULT_NOT_FOUND);
    EXPECT_EQ(headset.getProductID(), 0x0C19);
    EXPECT_EQ(headset.getProductName(text, 25), DM_RESULT_SUCCESS);
    EXPECT_STREQ(text, L"Virtual wireless headset");
    EXPECT_TRUE(unit->packets().empty());
    device.reset();
    EXPECT_EQ(settings->setAnswerOnDon(true), DM_RESULT_FAIL);
}

TEST_F(ConnectedDevices2Test, ANameKeepsAllItsLetters) {
    start();
    for (const auto& [sent, expected] : {std::pair("Corvex Süß 🎧", L"Corvex Süß 🎧"),
                                         std::pair("Caf\xE9 B\xFCro", L"Café Büro")}) { // in Latin-1
        unit->wq().setValue(0x0A18, text(sent), kHeadsetAddress);
        wchar_t name[32] = {};
        IConnectedDevice& headset = connect();
        EXPECT_EQ(headset.getProductName(name, std::size(name)), DM_RESULT_SUCCESS);
        EXPECT_STREQ(name, expected);
        headset.Release();
    }
}

TEST_F(ConnectedDevices2Test, AHeadsetThatAnswersLateDelaysNobodyAndIsInvitedUntilItDoes) {
    start();
    unit->wq().addFault({.effect = Fault::Silent, .address = kHeadsetAddress});
    unit->forget();
    children.expectedPort = 2;
    unit->wq().sendEvent(0x0C00, {2});
    const auto invitations = [&] {
        return std::ranges::count(unit->packets(), "10 07 20 00 00 01 01 02 00");
    };
    ASSERT_TRUE(eventually([&] { return invitations() >= 2; }));

    const auto begin = std::chrono::steady_clock::now();
    auto& host = dynamic_cast<BaseHostCommand2&>(*command);
    IConnectedDevice* headset = nullptr;
    EXPECT_EQ(host.getConnectedHeadset(&headset), DM_RESULT_NOT_SUPPORTED);
    wchar_t version[16];
    EXPECT_EQ(command->getVersion(VERSION_TYPE_BASE, version, std::size(version)), DM_RESULT_SUCCESS);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 400ms) << "a headset has 500 ms for its first answer";
    EXPECT_EQ(children.log.take(), "");

    unit->wq().clearFaults();
    EXPECT_EQ(children.log.take(1), "connected");
    EXPECT_EQ(host.getConnectedHeadset(&headset), DM_RESULT_SUCCESS);
}

TEST_F(ConnectedDevices2Test, AHeadsetThatNeverAnswersIsInvitedRarelyUntilItIsReportedAnew) {
    start();
    unit->wq().addFault({.effect = Fault::Silent, .address = kHeadsetAddress});
    const Platform::FasterClock fast(40);
    const auto isInvitedOftenFor = [&](Platform::Duration time) {
        unit->forget();
        const Platform::TimePoint begin = Platform::now();
        Platform::sleepFor(time);
        const auto invitations = std::ranges::count(unit->packets(), "10 07 20 00 00 01 01 02 00");
        return invitations * 1min > 3 * (Platform::now() - begin);
    };
    unit->wq().sendEvent(0x0C00, {2});
    EXPECT_TRUE(isInvitedOftenFor(1min));
    EXPECT_EQ(dynamic_cast<BaseHostCommand2&>(*command).getConnectedDevices(), DM_RESULT_SUCCESS);
    EXPECT_FALSE(isInvitedOftenFor(2min));
    unit->wq().sendEvent(0x0C00, {2});
    EXPECT_TRUE(isInvitedOftenFor(1min));
}

TEST_F(ConnectedDevices2Test, ABaseIsAskedForItsHeadsetOnlyAfterAChange) {
    start();
    const auto lacksHeadset = [this] {
        int lacks = -1;
        dynamic_cast<BaseHostCommand2&>(*command).getOption(COMMAND_OPTION_LACKS_HEADSET, &lacks, 0, nullptr);
        return lacks;
    };
    const std::string question = "10 06 00 00 00 02 0C 00";
    const auto isAsked = [&] {
        unit->forget();
        lacksHeadset();
        return std::ranges::count(unit->packets(), question) != 0;
    };
    const auto isAskedNoMore = [&] {
        const Platform::FasterClock fast(40);
        return eventually([&] { return !isAsked(); });
    };
    EXPECT_EQ(lacksHeadset(), 0);
    EXPECT_TRUE(isAskedNoMore());
    unit->wq().sendEvent(0x0C02, {2});
    EXPECT_TRUE(eventually(isAsked));
    EXPECT_TRUE(isAsked()) << "the answer may not hold the change yet";
    unit->wq().sendEvent(0x0C00, {2});
    EXPECT_TRUE(eventually(isAsked));
    unit->hid().setInput(0x82, false);
    EXPECT_TRUE(eventually(isAsked));
    EXPECT_TRUE(isAskedNoMore());

    // It leaves while the question is being answered.
    unit->hid().setInput(0x82, true);
    ASSERT_TRUE(eventually([&] { return events->log.take().find("state 1") != std::string::npos; }));
    unit->wq().addFault({.effect = Fault::Hold, .id = 0x0C00, .times = 1});
    unit->forget();
    auto former = std::async(std::launch::async, lacksHeadset);
    ASSERT_TRUE(unit->waitForPacket(question));
    unit->type("headset off");
    unit->wq().release();
    EXPECT_EQ(former.get(), 0);
    EXPECT_EQ(lacksHeadset(), 1);
}

TEST_F(ConnectedDevices2Test, ABaseThatDoesNotListItsPortsIsNotAskedForItsHeadset) {
    Model model = Model::base();
    std::erase_if(model.nodes.at(kRoot).settings, [](const auto& setting) { return setting.id == 0x0C04; });
    start(std::move(model));
    unit->forget();
    int lacks = 0;
    dynamic_cast<BaseHostCommand2&>(*command).getOption(COMMAND_OPTION_LACKS_HEADSET, &lacks, 0, nullptr);
    EXPECT_EQ(std::ranges::count(unit->packets(), "10 06 00 00 00 02 0C 00"), 0);
}

TEST_F(ConnectedDevices2Test, InnerNodesAndStrangersMakeNoChild) {
    Model model = Model::base();
    model.nodes[0x40000000] = {.commands = {0x0E04}};
    start(model);
    children.expectedPort = 4;
    unit->sendPacket("10 07 20 00 00 0A 0C 00 01");
    unit->wq().sendEvent(0x0C00, {4});
    EXPECT_EQ(children.log.take(1), "refused");
    EXPECT_TRUE(unit->waitForPacket("10 04 40 00 00 0B"));
    for (const std::string& packet : unit->packets())
        EXPECT_FALSE(packet.starts_with("10 07 21")) << packet;
}

TEST_F(ConnectedDevices2Test, AChildHasSettingsAndEventsOfItsOwn) {
    start();
    IConnectedDevice& headset = connect();
    headset.registerCallback(&headsetEvents);
    const Settings settings = settingsOf(headset);
    EXPECT_EQ(settings->setMuteAlert(MUTE_ALERT_VOICE_AUDIBLE), DM_RESULT_SUCCESS);
    EXPECT_EQ(unit->wq().value(0x040A, kHeadsetAddress), (Bytes{2, 2}));
    EXPECT_EQ(headsetEvents.log.take(2), "state 19; changed 3097");
    MuteAlertValues alert{};
    EXPECT_EQ(settings->getMuteAlert(alert), DM_RESULT_SUCCESS);
    EXPECT_EQ(alert, MUTE_ALERT_VOICE_AUDIBLE);

    unit->wq().sendEvent(0x0E09, {1}, kHeadsetAddress);
    unit->wq().sendEvent(0x0A1C, fromHex("02 05 00 00 10 01"), kHeadsetAddress);
    EXPECT_EQ(headsetEvents.log.take(1), "state 11");
    unit->wq().sendEvent(0x0200, {1}, kHeadsetAddress);
    EXPECT_EQ(headsetEvents.log.take(1), "state 6");
    EXPECT_EQ(events->log.take(1), "state 6");

    unit->wq().setValue(0x0F14, wordArray({0x0F12, 0x0F02}), kHeadsetAddress);
    const uint16_t locks[] = {0x0F15, 0x0F12};
    EXPECT_EQ(settings->setData(CUSTOM_DATA_FEATURE_LOCK, reinterpret_cast<const uint8_t*>(locks), 4),
              DM_RESULT_SUCCESS);
    EXPECT_EQ(settings->getData(CUSTOM_DATA_FEATURE_LOCK), DM_RESULT_SUCCESS);
    EXPECT_EQ(headsetEvents.log.take(1), "locks 3858 3842");

    unit->wq().sendEvent(0x0F08, {1});
    EXPECT_EQ(children.log.take(1), "changed " + std::to_string(VirtualWqDevice::kProductId));
    const std::pair<uint16_t, Bytes> changes[] = {
        {0x0218, {1}}, {0x0409, {1}}, {0x0A24, {1}}, {0x0E1A, {4, 7}}, {0x0F2E, {1}}};
    for (const auto& [event, value] : changes) {
        unit->wq().sendEvent(event, value, kHeadsetAddress);
        EXPECT_EQ(headsetEvents.log.take(1), "changed 3097") << std::hex << event;
    }
}

TEST_F(ConnectedDevices2Test, ThePhoneRingsIsAnsweredAndEnds) {
    start();
    connect();
    connect(kHeadsetAddress, 3);
    auto& phone = dynamic_cast<IATDCommand&>(*command);
    const auto hears = [&](const std::string& line) {
        return eventually([&] { return heard->log.take().find(line) != std::string::npos; });
    };
    unit->type("phone ring 5551234");
    EXPECT_TRUE(hears("atd 1"));
    EXPECT_STREQ(phone.getCallerId(), L"5551234");
    EXPECT_EQ(phone.AnswerMobileCall(), DM_RESULT_SUCCESS);
    EXPECT_TRUE(hears("atd 3"));
    unit->type("phone end");
    EXPECT_TRUE(hears("atd 0"));
}

TEST_F(ConnectedDevices2Test, TheDeviceMayGoWhileAReleasedChildStillWaitsForItsAnswer) {
    start();
    IConnectedDevice& headset = connect();
    unit->wq().addFault({.effect = Fault::Silent, .id = 0x0A04});
    auto version = std::async(std::launch::async, [&] {
        wchar_t text[16];
        return headset.getVersion(VERSION_TYPE_REMOTE, text, std::size(text));
    });
    ASSERT_TRUE(unit->waitForPacket("10 06 20 00 00 02 0A 04"));
    headset.Release();
    unit->unplug();
    device.reset();
    EXPECT_EQ(version.get(), DM_RESULT_FAIL);
}

} // namespace
