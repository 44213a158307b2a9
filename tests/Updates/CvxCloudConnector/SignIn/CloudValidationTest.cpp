// labels: threads
#include "Updates/CvxCloudConnector/CloudValidation.h"
#include "Base/TypeConverter.h"
#include "Updates/CvxCloudConnector/ConnectionInfoManager.h"
#include "Utility/Network/ILDAPProvider.h"
#include "tests/Support/AttachedDevice.h"
#include "tests/Updates/CvxCloudConnector/SignIn/SignInTest.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <functional>
#include <memory>
#include <thread>
#include <tuple>

namespace {

using testing::ElementsAre;
using testing::EndsWith;

std::vector<std::string> texts(const std::vector<TestEnvironmentEntry>& rows) {
    std::vector<std::string> lines;
    for (const TestEnvironmentEntry& row : rows)
        lines.push_back(utf8(row.elementTested + L": " + row.result) + " " + row.statusText +
                        (row.failed ? "!" : ""));
    return lines;
}

/// A directory whose configured server is down.
struct Directory : ILDAPProvider {
    LDAP_RESULT isMemberOfGroup(bool& isMember, const std::wstring& query, LDAPServersInformation*) override {
        isMember = true;
        return query == L"sound" ? LDAP_RESULT_SUCCESS : LDAP_RESULT_FAIL;
    }
    LDAP_RESULT getUserInfo(UserLDAPInfo&) override { return LDAP_RESULT_FAIL; }
    LDAP_RESULT getUserGroups(std::vector<std::wstring>&) override { return LDAP_RESULT_FAIL; }
    LDAP_RESULT getUserAttributes(LDAPAttributes& values, const std::vector<std::wstring>&,
                                  LDAPServersInformation* servers) override {
        values[L"Title"] = {L"a", L"b"};
        *servers = {{false, L"first", 636}, {true, L"second", 389, L"dc", true}};
        return LDAP_RESULT_SUCCESS;
    }
};

struct SelfTest final : ICloudValidationCallbacks, AbstractLDAPProviderFactory, FakeSessionManager {
    SelfTest() {
        connection.Init();
        validation->registerObserver(this);
        validation->Init();
    }
    ~SelfTest() override { client.requester.Exit(); }

    TestEnvironmentResults run() {
        validation->validate();
        return validation->getResults();
    }
    void onCloudValidationStateChanged(const CloudValidationStateEnum&) override {}
    void onCloudValidationFinished() override { ++finished; }
    ILDAPProvider* createLDAPProvider(const LDAPParams&) override { return new Directory; }
    SMResult getActiveDevice(IDevice** out) override {
        polls.GetNotifier().NotifyListeners(&IUpdateEventListener::OnUpdatePoll, poll); // in mid run
        *out = openDevice ? openDevice() : nullptr;
        return *out ? SM_RESULT_SUCCESS : SM_RESULT_NOT_SUPPORTED;
    }

    std::function<IDevice*()> openDevice;
    UpdatePollArgs poll{1'700'000'000'000, 5, 1, true};
    std::atomic<int> finished = 0;
    SignInClient client;
    Notificator<IUpdateEventListener> polls;
    UpdatesDataPersistance store{client.configuration};
    ConnectionInfoManager connection{client.events.GetRegistrator(), polls.GetRegistrator(),
                                     &client.configuration};
    std::unique_ptr<CloudValidation> validation = std::make_unique<CloudValidation>(
        &client.requester, &client.configuration, this, this, &store, &client.authentication,
        client.events.GetRegistrator(), &connection);
};

using CloudValidationTest = SignInTest;

TEST_F(CloudValidationTest, AllIsWell) {
    configure(R"("tenantType": "enterprise",)");
    files.write(folder / "offer.json", R"({"type": "firmware", "productId": "ABC", "url": "new.zip"})");
    files.write(folder / "new.zip", "bytes");
    AttachedDevice<> headset(VirtualDevice::standard());
    SelfTest test;
    test.store.SetAdminConfigUpdateData({"1", {{"A", "sound"}, {"B", "bad"}}, {"Title", "Room"}});
    test.openDevice = [&] { return headset.openAgain().release(); };
    test.client.configuration.SetPolicyName(UPDATE_POLICY_TYPE_2, "P", 0xAE02);

    const TestEnvironmentResults results = test.run();
    EXPECT_THAT(texts(results.connectivity),
                ElementsAre(EndsWith("&): OK Success"),
                            "Web API (" + cloud->url() + "/policy/client): \"OK\" Success",
                            "File Download (" + cloud->url() + "/files/new.zip): OK Success"));
    EXPECT_THAT(texts(results.ldapServers),
                ElementsAre(R"(LDAP Server: "first, port 636" Fail)",
                            R"(LDAP Server: "Autodiscovered, second, port 389" Success)",
                            R"(Domain Controller: "dc" Success)"));
    EXPECT_THAT(texts(results.ldapUserAttributes),
                ElementsAre(R"(Attribute1: Title: "a  |  b" Success)",
                            "Attribute2: Room: <attribute not found on LDAP server> Success"));
    EXPECT_THAT(texts(results.ldapQueryGroups),
                ElementsAre(R"("LDAPQuery: A - sound": Membership=Yes Success)", EndsWith("status Fail!")));
    EXPECT_THAT(texts(results.policies),
                ElementsAre(R"x("P (PID=ae02, Device Firmware Update)":  Success)x"));
    EXPECT_THAT(texts(results.general), testing::Each(EndsWith("Success")));
    EXPECT_THAT(texts({results.pollingCycle, results.lastPoll, results.nextPoll}),
                testing::Each(testing::MatchesRegex("[PLN].* Success")));
    EXPECT_EQ(test.finished, 1);

    std::filesystem::remove(folder / "new.zip");
    cloud->setFault("/policy/client", {403, StandInCloud::errorBody("IGNORED", "Not you")});
    EXPECT_THAT(texts(test.run().connectivity),
                ElementsAre(testing::_,
                            EndsWith(R"x("FAILED (curl code:  0, HTTP code: 403; Not you)" Fail!)x"),
                            EndsWith("file is not found) Fail!")));
}

TEST_F(CloudValidationTest, WithoutNetworkOrAuthentication) {
    SelfTest test;
    internet.emplace(false);
    const TestEnvironmentResults offline = test.run();
    EXPECT_THAT(texts(offline.connectivity), ElementsAre("No internet connection:  Fail!"));
    EXPECT_EQ(offline.general.size(), 5u);

    internet.emplace(true);
    cloud->setFault(kToken, {401, StandInCloud::errorBody("BAD_CREDENTIALS", "Who?", "10")});
    EXPECT_THAT(texts(test.run().connectivity),
                ElementsAre(EndsWith(R"x("FAILED (curl code: 0, HTTP code: 401; Who?)" Fail!)x"),
                            "Web API: Not Authenticated Fail!", "File Download: Not Authenticated Fail!"));

    ASSERT_TRUE(eventually([&] { return test.client.retries.remaining(AUTH_TOKEN) > 0us; }));
    const Platform::FasterClock fast(1000);
    EXPECT_THAT(texts(test.run().connectivity).at(0), EndsWith("No answer in time.)\" Fail!"));
    EXPECT_EQ(test.finished, 3);
}

TEST_F(CloudValidationTest, ExitEndsARun) {
    SelfTest test;
    cloud->setFault(kToken, {.delay = StandInCloud::kNever});
    std::jthread run([validation = test.validation.get()] { validation->validate(); });
    ASSERT_TRUE(eventually([&] { return !grants().empty(); }));
    test.validation->validate();
    test.validation->Exit();
    test.validation.reset();
    EXPECT_EQ(test.finished, 0);
    EXPECT_EQ(grants().size(), 1u) << "the second run has not begun";
    cloud->clearFaults();
}

TEST_F(CloudValidationTest, TheConnectionInformationFollowsPollsAndPreferences) {
    SelfTest test;
    test.connection.OnUpdatePoll({1000, 5, 2, true});
    test.connection.OnUpdatePoll({2000, 10, 0, false});
    const UpdatesConnectionStatus status = test.connection.getConnectionInfo().updatesStatus;
    EXPECT_EQ(
        std::tie(status.lastSuccessTime, status.nextPollTime, status.updatesFound, status.lastPollSucceeded),
        std::tuple(1000, 302'000, 2, false));

    UserPreferenceConfig preferences;
    preferences.pollDelay.value = 1;
    test.connection.OnUserPreferencesChanged(preferences);
    ASSERT_TRUE(test.client.signsIn());
    EXPECT_EQ(test.connection.getConnectionInfo().updatesStatus.nextPollTime, 62'000);
    EXPECT_TRUE(eventually([&] { return test.connection.getConnectionInfo().authStatus.authenticated; }));
}

} // namespace
