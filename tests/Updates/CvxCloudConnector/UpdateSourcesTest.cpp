// labels: threads
// Updates of every kind, from the cloud and from a share, in the whole runtime.
#include "Api/Calls/CallID.h"
#include "Api/Devices/INotificationManager.h"
#include "Api/Sessions/SessionManagerDecorator.h"
#include "Api/Updates/ICloudValidation.h"
#include "Api/Updates/ScheduledUpdates.h"
#include "Config/ConfigurationManager.h"
#include "Updates/CvxCloudConnector/Sources/UpdateReceiver.h"
#include "Updates/CvxCloudConnector/Stores.h"
#include "Updates/UpdateCoordinator/UpdateCoordinator.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Network/ILDAPProvider.h"
#include "tests/Support/DirectoryServer.h"
#include "tests/Support/SessionClient.h"
#include "tests/Support/VirtualWqDevice.h"
#include "tests/Updates/ManagedClient.h"
#include "tools/virtual-headset/CsrHidDevice.h"

#include <gmock/gmock.h>

#include <atomic>
#include <cstdlib>
#include <fstream>
#include <set>
#include <string>

using namespace std::string_literals;
using testing::HasSubstr;

namespace {

class UpdateSourcesTest : public ManagedClient, public testing::WithParamInterface<bool> {
protected:
    UpdateSourcesTest() { source = GetParam() ? Source::Cloud : Source::Share; }

    void pollAgain() {
        connector->Exit();
        connect();
    }
    bool isIdle() const {
        IUpdateHandler* updates = nullptr;
        getUpdateCoordinator(&updates);
        return !dynamic_cast<UpdateCoordinator&>(*updates).HasPendingJobs();
    }
    /// The update that the first poll finds waits for the end of a call, and the device leaves before.
    template <typename Device>
    void connectDuringACallAndLose(Device& device) {
        ISessionManager* sessions = nullptr;
        getSessionManager(&sessions);
        SessionClient softphone(static_cast<SessionManager&>(*sessions), L"Softphone");
        Corvex::CallID call(1);
        softphone.commands->outgoingCall(&call, nullptr, ToHeadset);
        ASSERT_TRUE(eventually([&] { return SessionManagerDecorator{sessions}.HasActiveCalls(); }));
        connect();
        device.unplug();
        ASSERT_TRUE(eventually([&] { return api("devices/list")["devices"].empty(); }));
        softphone.commands->terminateCall(&call);
        ASSERT_TRUE(eventually([&] { return isIdle(); }));
    }
};

INSTANTIATE_TEST_SUITE_P(From, UpdateSourcesTest, testing::Bool(),
                         [](const auto& info) { return info.param ? "Cloud" : "Share"; });

TEST_P(UpdateSourcesTest, SilentFirmwareIsInstalled) {
    offer("a-broken", R"("type": "firmware", "productId": "AD03", "version": "next")");
    offer("a-older", R"("type": "firmware", "productId": "AD03", "version": "150", "deployMode": "silent")");
    offer("fw", kFirmware + R"(, "deployMode": "silent", "policyName": "Spring")"s, firmware());
    installed.write(offers / "cvxpem-broken.zip", "no archive");
    cloud->setFault("/updates/softwareSettings", {200, "[no object"});
    install();
    plugHeadset();
    connector->Init();
    EXPECT_TRUE(eventually([&] { return headset.image() == UpdatableDevice::Bytes{2, 0, 3, 4}; }));
    EXPECT_EQ(configuration->GetPolicyNames().type2.at(kPid), "Spring");
    if (source == Source::Cloud) reported("fw", "completed");
}

TEST_P(UpdateSourcesTest, SilentFirmwareThatFailsIsTriedOnceUntilTheUserChecks) {
    offer("fw", kFirmware + R"(, "deployMode": "silent")"s, firmware("no firmware"));
    install();
    plugHeadset();
    struct : INotificationManagerIntEvents {
        void onFirmwareUpdateStarting() override {}
        void onFirmwareUpdateEnded() override { ++count; }
        std::atomic<int> count = 0;
    } runs;
    INotificationManagerInt* notifications = nullptr;
    getNotificationManager(&notifications);
    notifications->registerForNotificationEvents(&runs);
    connector->Init();
    EXPECT_TRUE(eventually([&] { return runs.count == 1 && isIdle(); }));
    if (source == Source::Cloud) reported("fw", "failed");
    pollAgain();
    pollAgain();
    EXPECT_TRUE(isIdle());
    EXPECT_EQ(runs.count, 1);

    connector->CheckForUpdates();
    EXPECT_TRUE(eventually([&] { return runs.count == 2; }));
    ShutDownTesselRuntime();
}

TEST_P(UpdateSourcesTest, SilentFirmwareWhoseDownloadFailedWaitsUntilTheUserChecks) {
    if (source == Source::Share) GTEST_SKIP() << "a share's packages are there when they are read";
    offer("fw", kFirmware + R"(, "deployMode": "silent")"s, firmware());
    install();
    plugHeadset();
    cloud->setFault("/files/cvxpem-fw.zip", {.status = 503, .times = 1});
    connect();
    EXPECT_EQ(reported("fw", "failed")["reason"], "connectError");
    pollAgain();
    EXPECT_TRUE(isIdle());
    connector->CheckForUpdates();
    EXPECT_TRUE(eventually([&] { return headset.image() == UpdatableDevice::Bytes{2, 0, 3, 4}; }));
}

/// A package on a share also holds its description, so the archive's size says nothing about it.
TEST_P(UpdateSourcesTest, AnArchiveThatIsLargerThanItsOfferIsNotFetched) {
    offer("fw", kFirmware + R"(, "deployMode": "silent", "size": 10)"s, firmware());
    install();
    plugHeadset();
    connect();
    if (source == Source::Cloud) reported("fw", "failed");
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_EQ(headset.image() == (UpdatableDevice::Bytes{2, 0, 3, 4}), source == Source::Share);
}

TEST_P(UpdateSourcesTest, AnOfferFollowsItsNewAddress) {
    offer("fw", kFirmware, firmware());
    install();
    plugHeadset();
    connect();
    ASSERT_EQ(api("updates/list")["updates"].size(), 1u);
    std::filesystem::rename(offers / "cvxpem-fw.zip", offers / "cvxpem-moved.zip");
    installed.write(offers / "fw.json", R"({"id": "fw", "url": "cvxpem-moved.zip", )"s + kFirmware + "}");
    pollAgain();
    EXPECT_EQ(api("updates/start?id=fw")["status"], "ok");
    EXPECT_TRUE(eventually([&] { return headset.image() == UpdatableDevice::Bytes{2, 0, 3, 4}; }));
}

TEST_P(UpdateSourcesTest, ScheduledFirmwareIsKeptOnlyWhenTheDeviceNeedsIt) {
    const std::string window = R"(, "deployMode": "scheduled", "scheduleStartDate": "2999-01-01",
        "scheduleStartTime": "01:00:00", "scheduleEndTime": "02:00:00")";
    const std::string file = Corvex::PathUtils::getScheduledUpdatesJsonFilePath();
    offer("a",
          R"("type": "firmware", "version": "50", "productId": "AD03",
        "components": [{"type": "usb", "version": "50"}])" +
              window,
          firmware());
    install();
    plugHeadset();
    connect();
    offer("b", kFirmware + window, firmware());
    pollAgain();
    ASSERT_TRUE(eventually([&] { return isIdle() && ScheduledUpdates::read(file); }));
    if (source == Source::Cloud) reported("b", "checking");
    UpdateArchive damaged = firmware().withCheckFile();
    damaged.files.at("rules.json") += " ";
    offer("c", kFirmware + window, damaged);
    pollAgain();
    if (source == Source::Cloud) {
        EXPECT_EQ(reported("c", "failed")["reason"], "invalidRules");
    }
    ASSERT_TRUE(eventually([&] { return isIdle() && ScheduledUpdates::read(file); }));
    ASSERT_EQ(ScheduledUpdates::read(file)->updates.size(), 1u);
    EXPECT_EQ(ScheduledUpdates::read(file)->updates[0].updateID, "b");
    EXPECT_EQ(ScheduledUpdates::read(file)->updates[0].startDate, "2999-01-01");
}

TEST_P(UpdateSourcesTest, FirmwareWaitsWhileAReconnectIsDue) {
    offer("fw", kFirmware, firmware());
    install();
    plugHeadset();
    installed.write(Corvex::PathUtils::getReconnectRequiredFilePath(), "");
    connect();
    EXPECT_EQ(api("updates/list")["updates"].size(), 0u);
    api("updates/clearreconnect");
    pollAgain();
    EXPECT_EQ(api("updates/list")["updates"].size(), 1u);
}

TEST_P(UpdateSourcesTest, AnUnfinishedUpdateIsOfferedAgainThoughTheDeviceShowsItsVersion) {
    offer("fw", R"("type": "firmware", "productId": "117", "version": "100")");
    install();
    CsrHidDevice device(onTheVirtualBus(0x0117));
    device.plug();
    listed(0x0117);
    connect();
    ASSERT_EQ(api("updates/list")["updates"].size(), 0u);
    device.oweCopy();
    pollAgain();
    EXPECT_EQ(api("updates/list")["updates"].size(), 1u);
}

TEST_P(UpdateSourcesTest, AWithdrawnOfferMayComeBack) {
    offer("fw", kFirmware, firmware());
    install();
    plugHeadset();
    connect();
    const auto offered = [&] { return api("updates/list")["updates"].size(); };
    ASSERT_EQ(offered(), 1u);
    const auto file = offers / (source == Source::Cloud ? "fw.json" : "cvxpem-fw.zip");
    std::filesystem::rename(file, offers / "away");
    pollAgain();
    ASSERT_EQ(offered(), 0u);
    std::filesystem::rename(offers / "away", file);
    pollAgain();
    EXPECT_EQ(offered(), 1u);
    if (source == Source::Cloud) return;

    offer("newer", R"("type": "firmware", "productId": "AD03", "version": "300",
        "components": [{"type": "usb", "version": "300"}])");
    pollAgain();
    EXPECT_EQ(api("updates/list")["updates"][0]["id"], "newer");
    std::filesystem::remove(offers / "cvxpem-newer.zip");
    pollAgain();
    EXPECT_EQ(api("updates/list")["updates"][0]["id"], "fw");
}

TEST_P(UpdateSourcesTest, TheUsersOwnArchiveIsNotWithdrawn) {
    offer("fw", kFirmware, firmware());
    install();
    plugHeadset();
    connect();
    IUpdateHandler* updates = nullptr;
    getUpdateCoordinator(&updates);
    const std::string archive = firmware().write();
    IUpdateHandler::FWUpdate own{{.deployMode = IUpdateHandler::dmLocal, .url = archive.c_str()}, kPid};
    own.isUpdateValid = true;
    updates->ReceiveFWUpdate("own", own);
    std::filesystem::remove_all(offers);
    std::filesystem::create_directories(offers);
    pollAgain();
    EXPECT_EQ(api("updates/list")["updates"][0]["id"], "own");
}

TEST_P(UpdateSourcesTest, AHeadsetThatWasAwayIsOfferedItsFirmwareLater) {
    offer("hs", R"("type": "firmware", "productId": "ABD", "version": "215",
        "components": [{"type": "hs", "version": "215"}])");
    install();
    VirtualWqDevice base(VirtualWq::Model::base(), 0x0ABD);
    base.type("headset off");
    base.plug();
    listed(0x0ABD);
    connect();
    ASSERT_EQ(api("updates/list")["updates"].size(), 0u);
    base.type("headset on");
    listed(0x0C19);
    // A poll gives the base one second to tell the headset's version. That may be too short at first.
    fast.reset();
    EXPECT_TRUE(eventually([&] {
        pollAgain();
        return api("updates/list")["updates"].size() == 1;
    }));
}

TEST_P(UpdateSourcesTest, TheHeadsetBehindABaseGetsItsOwnSettings) {
    constexpr VirtualWq::Address kChildAddress = 0x20000000;
    offer("child", R"("type": "deviceSettings", "productId": "C19",
        "settings": [{"name": "autoAnswerOnDon", "value": true, "locked": true}])");
    install();
    VirtualWqDevice base(VirtualWq::Model::base(), 0x0C18);
    base.plug();
    listed(0x0C19);
    connect();
    EXPECT_TRUE(eventually([&] { return base.wq().value(0x0206, kChildAddress) == VirtualWq::Bytes{1}; }));
    if (source == Source::Share) return;
    reported("child", "completed");
    EXPECT_EQ(cloud->requests("/updates/firmware").at(1).parameters.at("productId"), "C19");
}

TEST_P(UpdateSourcesTest, ForcedSoftwareIsListed) {
    std::ofstream(installed.defaultFile.parent_path() / "../../../Info.txt", std::ios::app)
        << "CFBundleVersion=3.4.0.1\n";
    const auto offerIt = [this] {
        offer("sw", R"("type": "software", "version": "3.5.0.1", "fileType": "ZIP", "deployMode": "silent",
            "force": true)");
    };
    offerIt();
    install();
    connect();
    EXPECT_EQ(api("updates/list")["updates"][0]["mode"], "dmForced");
    EXPECT_EQ(api("updates/list")["updates"][0]["updateVersion"], "3.5.0.1");

    std::filesystem::remove_all(offers);
    std::filesystem::create_directories(offers);
    pollAgain();
    EXPECT_EQ(api("updates/list")["updates"].size(), 0u) << "withdrawn";
    offerIt();
    pollAgain();
    EXPECT_EQ(api("updates/list")["updates"].size(), 1u);
}

TEST_P(UpdateSourcesTest, OnlyThePoliciesInForceAreNamed) {
    const std::string policy = R"("policyName": "Spring", "type": )";
    offer("a", policy + R"("firmware", "productId": "AD03", "version": "50")");
    offer("b", policy + R"("deviceSettings", "productId": "AD03")");
    offer("c", policy + R"("software", "version": "1.0.0.0")");
    offer("d", policy + R"("softwareSettings")");
    install();
    plugHeadset();
    const auto names = [this] {
        const auto [software, softwareSettings, firmware, deviceSettings] = configuration->GetPolicyNames();
        std::string text = software + softwareSettings;
        for (const auto& byProduct : {firmware, deviceSettings})
            for (const auto& [productId, name] : byProduct)
                text += name + "!";
        return text;
    };
    connect();
    EXPECT_EQ(names(), "SpringSpringSpring!Spring!");
    std::filesystem::remove_all(offers);
    std::filesystem::create_directories(offers);
    pollAgain();
    EXPECT_EQ(names(), "");
}

TEST_P(UpdateSourcesTest, DeviceSettingsAreWrittenWithoutTheUnusableOnes) {
    offer("set",
          R"("type": "deviceSettings", "productId": "ABC", "settings": [{"name": "nonsense", "value": 1}, 7,
        {"name": "ringToneVoip", "value": true, "locked": true}, {"name": "ringToneVoip", "value": "sound3", "locked": true}])");
    install();
    VirtualDevice device(VirtualDevice::standard());
    device.setFeature({3, 0xE5});
    device.setFeature({4, 0xAA, 0x02});
    device.plug();
    listed(0xABC);
    connect();
    EXPECT_TRUE(device.waitForFeature({3, 0xE9}));
    if (source == Source::Share) return;
    const Json::Value details = reported("set", "partial")["details"];
    EXPECT_EQ(details["nonsense"], "unsupported");
    EXPECT_EQ(details["ringToneVoip"], "unsupported") << "one of the two values";
}

TEST_P(UpdateSourcesTest, AnEarlierPolicyMayComeBack) {
    install();
    for (const bool holds : {false, true, false}) {
        std::filesystem::remove_all(offers);
        std::filesystem::create_directories(offers);
        pollAgain(); // An answer without offers does not forget the last policy.
        offer(holds ? "on" : "off", R"("type": "softwareSettings", "preferences": [{"locked": true,
            "smartHold": )" + std::string(holds ? "true}]" : "false}]"));
        pollAgain();
        EXPECT_TRUE(eventually([&] {
            return configuration->GetUserPreferences().smartHold == SingleUserPref<bool>{holds, true};
        }));
        ASSERT_TRUE(eventually([&] { return isIdle(); }));
    }
}

TEST_P(UpdateSourcesTest, EachOfTwoHeadsetsOfAKindGetsItsSettings) {
    offer("set", R"("type": "deviceSettings", "productId": "ABC",
        "settings": [{"name": "ringToneVoip", "value": "sound3", "locked": true}])");
    install();
    VirtualDevice::Description description = VirtualDevice::standard();
    VirtualDevice first(description);
    description.serialNumber = "SECOND";
    description.locationId += 1;
    VirtualDevice second(description);
    for (VirtualDevice* const device : {&first, &second}) {
        device->setFeature({3, 0xE5});
        device->setFeature({4, 0xAA, 0x02});
        device->plug();
    }
    ASSERT_TRUE(eventually([&] { return api("devices/list")["devices"].size() == 2; }));
    connect();
    EXPECT_TRUE(first.waitForFeature({3, 0xE9}));
    EXPECT_TRUE(second.waitForFeature({3, 0xE9}));
    if (source == Source::Share) return;
    EXPECT_TRUE(eventually([&] {
        std::set<std::string> serialNumbers;
        for (const std::string& text : cloud->updateEvents())
            if (const Json::Value event = Cloud::parseObject(text); event["name"] == "completed")
                serialNumbers.insert(event["deviceId"].asString());
        return serialNumbers.size() == 2;
    }));
}

TEST_P(UpdateSourcesTest, TheFailureOfASilentUpdateIsReportedForEachOfTwoHeadsets) {
    if (source == Source::Share) GTEST_SKIP() << "a share gets no reports";
    offer("fw", kFirmware + R"(, "deployMode": "silent")"s, firmware());
    install();
    TavikDevice other{onTheVirtualBus(kPid)};
    other.setSerialNumber("OTHER");
    other.setLocation(0x01500000);
    plugHeadset();
    plugWhenPossible(other);
    ASSERT_TRUE(eventually([&] { return api("devices/list")["devices"].size() == 2; }));
    connect();
    EXPECT_TRUE(eventually([&] {
        std::multiset<std::string> serialNumbers;
        for (const std::string& text : cloud->updateEvents())
            if (const Json::Value event = Cloud::parseObject(text); event["name"] == "failed")
                serialNumbers.insert(event["deviceId"].asString());
        return serialNumbers == std::multiset<std::string>{"OTHER", "UPD0001"};
    }));
}

TEST_P(UpdateSourcesTest, ARecoveredUpdateIsReportedUnderItsOwnId) {
    if (source == Source::Share) GTEST_SKIP() << "a share gets no reports";
    offer("fw", kFirmware + R"(, "deployMode": "silent")"s, firmware());
    install();
    headset.dropOutAt(3);
    plugHeadset();
    connect();
    reported("fw", "failed");
    headset.plug();
    const auto interrupted = [&] { return api("updates/list")["interrupted"][0]["id"].asString(); };
    ASSERT_TRUE(eventually([&] { return !interrupted().empty(); }));
    api("updates/start?dfuparamRecovery=true&id=" + interrupted());
    reported("fw", "completed");
}

TEST_P(UpdateSourcesTest, FirmwareOfAHeadsetThatHasLeftIsInstalledWhenItReturns) {
    offer("fw", kFirmware + R"(, "deployMode": "silent")"s, firmware());
    install();
    plugHeadset();
    ASSERT_NO_FATAL_FAILURE(connectDuringACallAndLose(headset));

    plugHeadset();
    pollAgain();
    EXPECT_TRUE(eventually([&] { return headset.image() == UpdatableDevice::Bytes{2, 0, 3, 4}; }));
}

TEST_P(UpdateSourcesTest, SettingsOfAHeadsetThatHasLeftAreWrittenWhenItReturns) {
    offer("set", R"("type": "deviceSettings", "productId": "ABC",
        "settings": [{"name": "ringToneVoip", "value": "sound3", "locked": true}])");
    install();
    VirtualDevice device(VirtualDevice::standard());
    device.setFeature({3, 0xE5});
    device.setFeature({4, 0xAA, 0x02});
    device.plug();
    listed(0xABC);
    ASSERT_NO_FATAL_FAILURE(connectDuringACallAndLose(device));

    device.plug();
    listed(0xABC);
    pollAgain();
    EXPECT_TRUE(device.waitForFeature({3, 0xE9}));
    ASSERT_TRUE(eventually([&] { return isIdle(); }));
    device.forget();
    pollAgain();
    EXPECT_TRUE(isIdle());
    for (const VirtualDevice::Written& each : device.written())
        EXPECT_NE(each.report[0], 3) << "the ring tone is written again";
}

TEST_P(UpdateSourcesTest, SoftwareSettingsAreAppliedOnceForGood) {
    offer("prefs", R"("type": "softwareSettings", "preferences": [{"pollDelay": 5, "locked": true},
        {"kmtp": false, "locked": false}, {"smartHold": "no", "locked": true}])");
    install();
    connect();
    ASSERT_TRUE(eventually([&] { return configuration->GetServerInfo().softwareSettingsId == "prefs"; }));
    UserPreferenceConfig preferences = configuration->GetUserPreferences();
    EXPECT_EQ(preferences.pollDelay, (SingleUserPref<int64_t>{5, true}));
    EXPECT_EQ(preferences.kmtp, SingleUserPref<bool>{false});
    EXPECT_EQ(preferences.smartHold, SingleUserPref<bool>{true});

    preferences.kmtp.value = true;
    configuration->SetUserPreferences(preferences, true);
    api("updates/check");
    api.takeChange("checked");
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_TRUE(configuration->GetUserPreferences().kmtp.value);
}

TEST_P(UpdateSourcesTest, TheTenantConfigurationLeadsToTheDirectory) {
    const auto directory = startDirectoryServer(std::getenv("HOME"));
    ASSERT_TRUE(directory);
    install();
    plugHeadset();
    connect();
    offer("tenant",
          R"("type": "tenantConfig", "settings": {"anonymizeDisplayName": true, "refreshPeriod": 90},
        "ldap": {"server": "127.0.0.1", "port": "389", "version": "3", "attributes": ["DepartmentNumber"], "groups": [
            {"groupName": "Sellers", "query": "memberOf=CN=Sales,OU=x"},
            {"groupName": "Buyers", "query": "memberOf=CN=Purchase,OU=x"}]})");
    const auto forGroup = [](const std::string& name) {
        UpdateArchive package = firmware();
        package.files["groups.json"] =
            R"({"groups": [{"groupName": "g", "query": "memberOf=CN=)" + name + ",OU=x\"}]}";
        return package;
    };
    offer("for-sales", kFirmware, forGroup("Sales"));
    offer("for-them", kFirmware, forGroup("Purchase"));
    api("updates/check");
    api.takeChange("checked");
    EXPECT_EQ(configuration->GetGeneralPreferences().refreshPeriod, 90);
    EXPECT_EQ(configuration->GetLDAPInfo().port, 389);
    EXPECT_EQ(Cloud::UpdatesDataPersistance(*configuration).GetAdminConfigUpdateData().ldapGroups.size(), 2u);
    if (source == Source::Share) {
        EXPECT_EQ(api("updates/list")["updates"][0]["id"], "for-sales");
        return;
    }
    ASSERT_TRUE(eventually([&] {
        return cloud->requests("/clientProfiles/me/ldap").size() == 1 &&
               cloud->requests("/clientInstances").size() == 2;
    }));
    EXPECT_THAT(cloud->requests("/clientProfiles/me/ldap")[0].body,
                HasSubstr(R"({"attributes":{"DepartmentNumber":["12"]},"groups":["Sellers"]})"));
    EXPECT_THAT(cloud->requests("/clientInstances")[1].body, HasSubstr(R"("anonymizedDisplayName":true)"));

    connector->getCloudValidator()->validate();
    const auto groups = connector->getCloudValidator()->getResults().ldapQueryGroups;
    ASSERT_EQ(groups.size(), 2u);
    EXPECT_EQ(groups[0].result, L"Membership=Yes");
    EXPECT_EQ(groups[1].result, L"Membership=No");
}

TEST_P(UpdateSourcesTest, AGroupKeepsItsPackageWhileTheDirectoryIsAway) {
    if (source == Source::Cloud) GTEST_SKIP() << "only packages are for groups";
    auto directory = startDirectoryServer(std::getenv("HOME"));
    ASSERT_TRUE(directory);
    offer("tenant",
          R"("type": "tenantConfig", "ldap": {"server": "127.0.0.1", "port": "389", "version": "3"})");
    UpdateArchive package = firmware();
    package.files["groups.json"] = R"({"groups": [{"groupName": "g", "query": "memberOf=CN=Sales,OU=x"}]})";
    offer("for-sales", kFirmware, package);
    install();
    plugHeadset();
    connect();
    ASSERT_EQ(api("updates/list")["updates"].size(), 1u);
    directory.reset();
    api("updates/check");
    api.takeChange("checked");
    EXPECT_EQ(api("updates/list")["updates"].size(), 1u);

    ShutDownTesselRuntime();
    install();
    plugHeadset();
    connect();
    EXPECT_EQ(api("updates/list")["updates"].size(), 1u) << "after a restart";
}

/// A directory that answers only some questions. Its user is in no group.
struct FlakyDirectory final : AbstractLDAPProviderFactory {
    struct Provider final : ILDAPProvider {
        explicit Provider(bool answers) : answers(answers) {}
        LDAP_RESULT isMemberOfGroup(bool&, const std::wstring&, LDAPServersInformation* servers) override {
            servers->configuredServer.succeeded = answers;
            return LDAP_RESULT_FAIL;
        }
        LDAP_RESULT getUserInfo(UserLDAPInfo&) override { return LDAP_RESULT_FAIL; }
        LDAP_RESULT getUserGroups(std::vector<std::wstring>&) override { return LDAP_RESULT_FAIL; }
        LDAP_RESULT getUserAttributes(LDAPAttributes&, const std::vector<std::wstring>&,
                                      LDAPServersInformation* servers) override {
            servers->configuredServer.succeeded = answers;
            return LDAP_RESULT_FAIL;
        }
        const bool answers;
    };
    ILDAPProvider* createLDAPProvider(const LDAPParams&) override {
        return new Provider(answers.at(questions++));
    }
    const std::vector<bool> answers{true, true, false, true, false, true, true, true, true};
    size_t questions = 0;
};

TEST(DirectoryFactsTest, AreCompleteAndToldOnce) {
    const InstalledConfiguration files;
    ConfigurationManager configuration;
    Cloud::UpdatesDataPersistance store(configuration);
    Cloud::Notificator<Cloud::IUpdateEventListener> events;
    Cloud::TakenUpdates taken(store);
    FlakyDirectory directory;
    bool isEnding = true;
    Cloud::UpdateReceiver receiver(
        {&configuration, nullptr, nullptr, &store, &taken, &directory, events.GetNotifier()},
        [&] { return isEnding; });
    receiver.receiveTenantConfig(Cloud::parseObject(R"({"id": "1", "ldap": {"attributes": ["Department"],
        "groups": [{"groupName": "Sellers", "query": "memberOf=CN=Sales"}]}})"));

    const auto isTold = [&](bool isTaken) {
        bool told = false;
        receiver.askDirectory([&](const auto&) { return told = true, isTaken; });
        return told;
    };
    EXPECT_FALSE(isTold(true)) << "the program is ending";
    isEnding = false;
    EXPECT_FALSE(isTold(true)) << "the groups are not known";
    EXPECT_FALSE(isTold(true));
    EXPECT_EQ(directory.questions, 3u) << "it is not asked again at once";

    // clang-format off
    const std::tuple<const char*, bool, bool, size_t> hours[] = {
        {"the attributes are not known", true,  false, 5},
        {"the cloud does not take them", false, true,  7},
        {"the cloud takes them",         true,  true,  9},
        {"there is nothing to tell",     true,  false, 9},
    };
    // clang-format on
    const Platform::FasterClock fast(100'000);
    for (const auto& [state, isTaken, expected, questions] : hours) {
        Platform::sleepFor(std::chrono::minutes(61));
        EXPECT_EQ(isTold(isTaken), expected) << state;
        EXPECT_EQ(directory.questions, questions) << state;
    }
}

TEST(DeviceSettingsAnswerTest, OnlyAnUnlockNeedsNoValue) {
    const Json::Value answer = Cloud::parseObject(R"({"settings": [
        {"name": "ringToneVoip", "locked": true}, {"name": "ringToneVoip", "locked": false}]})");
    std::vector<std::string> leftOut;
    const auto settings = Cloud::readDeviceSettings(answer["settings"], leftOut);
    EXPECT_EQ(leftOut, std::vector<std::string>{"ringToneVoip"});
    ASSERT_EQ(settings.size(), 1u);
    EXPECT_EQ(settings[0].lockState, LOCK_STATE_UNLOCKED);
}

TEST(SoftwareAddressTest, PlainHttpIsOnlyForThisComputer) {
    for (const char* safe : {"https://a.example/p", "http://127.0.0.1:80/p@", "http://localhost/p",
                             "http://[::1]:8/p", "smb://server/share/p"})
        EXPECT_TRUE(Cloud::isSafeForSoftware(safe)) << safe;
    for (const char* unsafe :
         {"http://a.example/p", "HTTP://a.example", "http://127.0.0.1.a.example/p",
          "http://127.0.0.1:80@a.example/p", "http://a.example#127.0.0.1", "http://10.0.0.1/p"})
        EXPECT_FALSE(Cloud::isSafeForSoftware(unsafe)) << unsafe;
}

} // namespace
