// labels: threads
// Starting and stopping the connector.
#include "Updates/CvxCloudConnector/CloudConnector.h"
#include "Api/Devices/IDeviceManager.h"
#include "Api/Updates/ICloudValidation.h"
#include "Api/Updates/IConnectionInfoManager.h"
#include "Api/Updates/IUpdateStatus.h"
#include "DeviceManager/Manager/NotificationManager.h"
#include "Platform/PollLoop.h"
#include "Updates/Common/UpdatesStatus.h"
#include "Utility/Installation/PathUtils.h"
#include "tests/Support/LogCapture.h"
#include "tests/Updates/ManagedClient.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <net/if.h>
#include <netinet/in.h>
#include <ranges>
#include <set>
#include <sstream>
#include <string>
#include <sys/ioctl.h>
#include <thread>
#include <vector>

using namespace std::chrono_literals;

namespace {

class CloudConnectorTest : public ManagedClient {
protected:
    void report(const std::string& id) {
        connector->GetUpdateStatusHandler()->SetError(
            {.updateId = id, .phase = IUpdateStatus::Phase::Failed, .errorId = IUpdateStatus::ErrorID::Busy});
    }

    static void runAsInstallerEvent() {
        SetMetricsRunningMode();
        ASSERT_EQ(InitTesselRuntime(), 0);
        InitTesselSupportModules();
        EnterpriseConnector* connector = nullptr;
        ASSERT_EQ(getEnterpriseConnector(&connector), 0);
        connector->Init();
        connector->Exit();
        ShutDownTesselRuntime();
    }

    /// Gives the loopback interface another address.
    static void changeNetwork(int number) {
        ifreq alias{};
        std::snprintf(alias.ifr_name, sizeof alias.ifr_name, "lo:%d", number);
        const sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK + number)}, {}};
        std::memcpy(&alias.ifr_addr, &address, sizeof address);
        ASSERT_EQ(ioctl(Platform::File(socket(AF_INET, SOCK_DGRAM, 0)).get(), SIOCSIFADDR, &alias), 0);
    }

    /// How many packets this network has tried to send, connections and name look-ups alike.
    static int64_t sentPackets() {
        std::ifstream counters("/proc/thread-self/net/snmp");
        std::string names, values;
        std::getline(std::getline(counters, names), values);
        std::istringstream nameList(names), valueList(values);
        int64_t sum = 0;
        for (std::string name, value; nameList >> name && valueList >> value;)
            if (name == "OutRequests" || name == "OutNoRoutes") sum += std::stoll(value);
        return sum;
    }
};

TEST_F(CloudConnectorTest, AReportOutlastsAStopAndAnExpiredToken) {
    install();
    report("before the start");
    connect();
    EXPECT_EQ(reported("before the start", "failed")["reason"], "busy");
    cloud->expireAccessTokens();
    report("refused");
    EXPECT_EQ(reported("refused", "failed")["isOffline"], false);
    connector->SetUpdateNotificationStatus({"offer", true});
    EXPECT_EQ(reported("offer", "enabled")["type"], "notification");
    connector->Exit();
    EXPECT_EQ(cloud->updateEvents().size(), 3u);
}

TEST_F(CloudConnectorTest, AReportOutlastsAHiccupButNotARefusal) {
    install();
    connect();
    cloud->setFault("/events/update", {.status = 503});
    report("unlucky");
    ASSERT_TRUE(eventually([&] { return cloud->requests("/events/update").size() == 1; }));
    cloud->setFault("/events/update", {.status = 400});
    report("refused");
    ASSERT_TRUE(eventually([&] { return cloud->requests("/events/update").size() == 2; }));
    cloud->clearFaults();
    ASSERT_TRUE(UpdatesStatusFile::append({}));
    connector->CheckForUpdates();
    reported("unlucky", "failed");
    EXPECT_TRUE(eventually([] { return UpdatesStatusFile::read().empty(); }));
    EXPECT_EQ(cloud->updateEvents().size(), 2u);
}

TEST_F(CloudConnectorTest, ACloudInTroubleGetsOneStoredReportAfterEachPoll) {
    install();
    for (const char* id : {"A", "B", "C"})
        report(id);
    const auto haveArrived = [this](size_t count) {
        return eventually([&] { return cloud->requests("/events/update").size() == count; });
    };
    cloud->setFault("/events/update", {.status = 503});
    connector->Init();
    ASSERT_TRUE(haveArrived(4)) << "all after the authentication, and one after its poll";
    for (const size_t count : {5, 6}) {
        connector->CheckForUpdates();
        ASSERT_TRUE(haveArrived(count));
    }
    std::set<std::string> repeated;
    for (const auto& request : cloud->requests("/events/update") | std::views::drop(3))
        repeated.insert(request.body);
    EXPECT_EQ(repeated.size(), 3u) << "one that fails again holds up another";

    cloud->setFault("/events/update", {.status = 400});
    connector->CheckForUpdates();
    ASSERT_TRUE(haveArrived(7));
    cloud->clearFaults();
    connector->CheckForUpdates();
    EXPECT_TRUE(eventually([&] { return cloud->updateEvents().size() == 2; })) << "one was refused for good";
    EXPECT_TRUE(haveArrived(9));
}

TEST_F(CloudConnectorTest, RefusedStatusesWaitForANewOneOrAnAuthentication) {
    install();
    cloud->setFault("/events/update", {.status = 400});
    ASSERT_TRUE(UpdatesStatusFile::append({}));
    connect();
    ASSERT_TRUE(UpdatesStatusFile::append({}));
    connector->CheckForUpdates();
    ASSERT_TRUE(eventually([&] { return cloud->requests("/events/update").size() == 2; }));
    const Json::Value before = lastPollTime();
    connector->CheckForUpdates();
    ASSERT_TRUE(eventually([&] { return lastPollTime() != before; }));
    connector->Exit();
    cloud->clearFaults();
    connect();
    EXPECT_TRUE(eventually([] { return UpdatesStatusFile::read().empty(); }));
    EXPECT_EQ(cloud->requests("/events/update").size(), 3u);
}

TEST_F(CloudConnectorTest, ReportsOutlastAuthenticationsThatFail) {
    install();
    cloud->setFault("/oauth/token", {.status = 500});
    connector->Init();
    for (int count = 0; count < 30; ++count)
        report(std::to_string(count));
    connector->getCloudValidator()->validate(); // Its failure drops the reports that still wait.
    connector->Exit();
    cloud->clearFaults();
    connect();
    EXPECT_TRUE(eventually([&] { return cloud->updateEvents().size() == 30; }));
}

TEST_F(CloudConnectorTest, AnUpgradeIsReportedAfterTheFirstAuthentication) {
    install();
    installed.write(Corvex::PathUtils::getCurrentVersionFilepath(), "1.0.0.1 upgrade");
    std::ofstream(installed.defaultFile.parent_path() / "../../../Info.txt", std::ios::app)
        << "CFBundleVersion=3.4.0.1\n";
    connect();
    reported("upgrade", "completed");
}

TEST_F(CloudConnectorTest, SoftwareThatWasNotNewerIsInstalledOnceItsVersionIsRaised) {
    const auto offerVersion = [this](const std::string& version) {
        std::filesystem::remove(offers / "cvxpem-sw.zip");
        offer("sw", R"("type": "software", "deployMode": "silent", "version": ")" + version + '"');
    };
    std::ofstream(installed.defaultFile.parent_path() / "../../../Info.txt", std::ios::app)
        << "CFBundleVersion=3.4.0.1\n";
    offerVersion("3.3.0.1");
    install();
    connect();
    offerVersion("3.5.0.1");
    connector->CheckForUpdates();
    reported("sw", "started");
}

TEST_F(CloudConnectorTest, AnInstallerEventDeliversTheStoredStatusesOnce) {
    install();
    connect();
    ShutDownTesselRuntime();
    const size_t polls = cloud->requests("/updates/software").size();
    const std::string file = Corvex::PathUtils::getUpdatesStatusJsonFilePath();
    ScheduledUpdateStatusPayload record;
    for (size_t run = 1; run <= 10; ++run) {
        ASSERT_TRUE(UpdatesStatusFile::append(record) && UpdatesStatusFile::append(record));
        runAsInstallerEvent();
        ASSERT_EQ(cloud->updateEvents().size(), 2 * run);
        ASSERT_FALSE(std::filesystem::exists(file));
    }
    EXPECT_EQ(cloud->requests("/updates/software").size(), polls);

    cloud.reset();
    UpdatesStatusFile::append(record);
    runAsInstallerEvent();
    EXPECT_EQ(UpdatesStatusFile::read().size(), 1u);
}

struct Starts final : ICloudValidationCallbacks, IConnectionInfoListener {
    void onCloudValidationStateChanged(const CloudValidationStateEnum& state) override {
        count += state == CLOUD_VALIDATION_INITIALIZED;
    }
    void onCloudValidationFinished() override {}
    void OnAuthenticationStatusChanged(const AuthConnectionStatus& status) override {
        authentications += status.authenticated;
    }
    void OnUpdateConnectionStatusChanged(const UpdatesConnectionStatus&) override {}
    void OnLdapGroupsChanged(const std::vector<std::wstring>&) override {}

    std::atomic<int> count = 0, authentications = 0;
};

TEST_F(CloudConnectorTest, FirmwareUpdatesAndSleepMayComeAtAnyMoment) {
    install();
    connect();
    const size_t grants = cloud->requests("/oauth/token").size();
    NotificationManager notifications;
    IDeviceManager* devices = nullptr;
    getDeviceManager(&devices);
    IUpdateHandler* updates = nullptr;
    getUpdateCoordinator(&updates);
    connector->Exit();
    const auto alone = Cloud::makeConnector(
        {devices, nullptr, nullptr, configuration, updates, &notifications}, Cloud::CloudConnectorMode::Full);
    Starts starts;
    alone->getCloudValidator()->registerObserver(&starts);
    alone->GetConnectionInfoManager()->subscribeListener(&starts);
    constexpr int kPairsOfEachThread = 100;
    std::jthread firmwareUpdates([&] {
        for (int count = 0; count < kPairsOfEachThread; ++count) {
            notifications.firmwareUpdateStarting();
            notifications.firmwareUpdateEnded();
        }
    });
    for (int count = 0; count < kPairsOfEachThread; ++count) {
        alone->Exit();
        alone->Init();
    }
    firmwareUpdates.join();
    connector = alone.get();
    report("afterwards");
    reported("afterwards", "failed");
    alone->Exit();
    EXPECT_GE(starts.count, kPairsOfEachThread);
    EXPECT_EQ(starts.authentications, starts.count.load());
    EXPECT_EQ(cloud->requests("/oauth/token").size(), grants) << "the stored tokens serve every start";
}

TEST_F(CloudConnectorTest, ItPollsWhenTheComputerWakes) {
    install();
    plugHeadset();
    connect();
    const Json::Value before = lastPollTime();
    VirtualBus::power('S');
    VirtualBus::power('W');
    EXPECT_TRUE(eventually([&] { return lastPollTime() != before; }));
}

TEST_F(CloudConnectorTest, ItPollsWhenTheNetworkChanges) {
    install();
    connect();
    const size_t polls = cloud->requests("/updates/software").size();
    changeNetwork(1);
    EXPECT_TRUE(eventually([&] { return cloud->requests("/updates/software").size() > polls; }));
}

TEST_F(CloudConnectorTest, AHiccupIsOverAsSoonAsSomebodyAsks) {
    const std::pair<const char*, std::function<void()>> occasions[] = {
        {"a check", [this] { connector->CheckForUpdates(); }},
        {"a changed network", [] { changeNetwork(2); }},
        {"waking",
         [] {
             VirtualBus::power('S');
             VirtualBus::power('W');
         }},
    };
    install();
    for (const auto& [name, happens] : occasions) {
        connector->Exit();
        std::filesystem::remove(installed.userFile);
        configuration->LoadConfiguration();
        cloud->setFault("/oauth/token", {.status = 503});
        const size_t polls = cloud->requests("/updates/software").size();
        connector->CheckForUpdates();
        connect();
        cloud->clearFaults();
        happens();
        EXPECT_TRUE(eventually([&] { return cloud->requests("/updates/software").size() > polls; })) << name;
    }
}

TEST_F(CloudConnectorTest, ASignInThatIsLostLaterIsNoFailedCheck) {
    install();
    const LogCapture log(LogLevelInfo);
    cloud->setFault("/oauth/token", {.status = 503});
    connector->Init();
    ASSERT_TRUE(eventually([&] { return log.count("Setting retry to 3 minutes.") == 1; }));
    cloud->clearFaults();
    connector->CheckForUpdates(); // signs in first
    const auto connection = [this] { return api("tessel/connection"); };
    ASSERT_TRUE(eventually([&] { return connection()["lastPollSucceeded"] == true; }));

    const Json::Value before = lastPollTime();
    cloud->setFault("/oauth/token", {.status = 503});
    cloud->expireAccessTokens();
    report("A");
    ASSERT_TRUE(eventually([&] { return connection()["authenticated"] == false; }));
    std::this_thread::sleep_for(300ms);
    EXPECT_EQ(lastPollTime(), before);
    EXPECT_EQ(connection()["lastPollSucceeded"], true);
}

TEST_F(CloudConnectorTest, ASilentServerDoesNotHoldUpTheStop) {
    install();
    connect();
    cloud->setFault("", {.delay = StandInCloud::kNever});
    connector->CheckForUpdates();
    for (int count = 0; count < 50; ++count)
        report("queued");
    ASSERT_TRUE(eventually([&] { return !cloud->requests("/events/update").empty(); }));
    const auto begin = std::chrono::steady_clock::now();
    connector->Exit();
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 15s) << "each request may wait for a minute";
}

TEST_F(CloudConnectorTest, ItPollsByItselfButNotForFirmwareWhileAReconnectIsDue) {
    install();
    plugHeadset();
    installed.write(Corvex::PathUtils::getReconnectRequiredFilePath(), "");
    api("configuration/setpreference?name=pollDelay&value=1");
    connect();
    EXPECT_TRUE(eventually([&] { return cloud->requests("/updates/deviceSettings").size() >= 2; }));
    EXPECT_TRUE(cloud->requests("/updates/firmware").empty());
}

TEST_F(CloudConnectorTest, AFreshInstallationContactsNobody) {
    const std::string shipped =
        installed.read(std::filesystem::path(__FILE__).parent_path() / "../../../Resources/Tessel.config");
    const int64_t before = sentPackets();
    for (const bool hasFile : {true, false}) {
        start(shipped);
        if (!hasFile) {
            ShutDownTesselRuntime();
            std::filesystem::remove(installed.defaultFile);
            InitTesselRuntime();
            InitTesselSupportModules();
        }
        ASSERT_EQ(getEnterpriseConnector(&connector), 0);
        EXPECT_EQ(connector->getCloudValidator() == nullptr, hasFile);
        connector->Init();
        for (int poll = 0; poll < 3; ++poll) {
            connector->CheckForUpdates();
            Platform::sleepFor(1s);
        }
        ShutDownTesselRuntime();
    }
    EXPECT_EQ(sentPackets(), before);
    install();
    connect();
    EXPECT_GT(sentPackets(), before);
}

} // namespace
