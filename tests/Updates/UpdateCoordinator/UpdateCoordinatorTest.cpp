// labels: threads
#include "Updates/UpdateCoordinator/UpdateCoordinator.h"

#include "Api/Calls/CallID.h"
#include "Api/ICorvexAtriumAPI.h"
#include "Api/TesselRuntime.h"
#include "Base/ManualResetEvent.h"
#include "Portico/Clock.h"
#include "Updates/UpdateCoordinator/JobPrereqs.h"
#include "Utility/Installation/PathUtils.h"
#include "Utility/Installation/TesselFrameworkUtil.h"
#include "tests/Support/DownloadServer.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/Namespaces.h"
#include "tests/Support/SessionClient.h"
#include "tests/Support/TemporaryHome.h"
#include "tests/Support/VirtualDevice.h"
#include "tests/Updates/UpdateCoordinator/UpdateWitness.h"

#include <gmock/gmock.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <numeric>
#include <set>
#include <stdexcept>

namespace {

namespace fs = std::filesystem;
using enum IUpdateHandler::DeployMode;
using enum UpdateWitness::Role;

class TestJob final : public UpdateJob {
public:
    TestJob(const std::string& id, IUpdateHandler::DeployMode mode, const std::string& address, int pid)
        : UpdateJob(id.c_str(), pid, address.c_str(), nullptr, utFirmware, 60, false, nullptr), m_mode(mode) {
    }

    std::wstring describe() const override { return L"Headset"; }
    IUpdateHandler::DeployMode getDeployMode() const override { return m_mode; }
    WaitResult wait() const override {
        ++waits;
        return m_prerequisite.wait();
    }
    void cancel_wait() const override { m_prerequisite.cancel_wait(); }
    int execute(const std::string& packagePath, Progress progress) override {
        package = packagePath;
        ++runs;
        return work(progress);
    }

    std::function<int(const Progress&)> work = [this](const Progress& progress) {
        report(progress, {UpdateState::Done});
        return 0;
    };
    fs::path package;
    mutable std::atomic<int> waits = 0, runs = 0;

private:
    const IUpdateHandler::DeployMode m_mode;
    const CallManagerPrereq m_prerequisite;
};

class CoordinatorTest : public testing::Test {
protected:
    void observe(UpdateCoordinator& observed) {
        coordinator = &observed;
        coordinator->RegisterUpdateListener(witness);
        coordinator->SetUpdateStatusReported(witness.get());
    }
    std::shared_ptr<TestJob> receive(const std::string& id, IUpdateHandler::DeployMode mode = dmAdvertise,
                                     const std::string& url = "", int pid = 0) {
        const auto job = std::make_shared<TestJob>(id, mode, url, pid ? pid : ++m_lastPid);
        coordinator->PreprocessUpdate(mode, job);
        return job;
    }
    void finishJobs() {
        ASSERT_TRUE(eventually([&] { return !coordinator->HasPendingJobs(); }));
    }

    /// The desktop role listens on a FIFO in /tmp.
    const bool isApart = enterOwnNamespace(CLONE_NEWNS) && mountOwnTmp();
    const TemporaryHome home;
    const Corvex::InstalledProgram program{home.path() / "Corvex Atrium"};
    const std::shared_ptr<UpdateWitness> witness = std::make_shared<UpdateWitness>();
    UpdateCoordinator* coordinator = nullptr;

private:
    int m_lastPid = 100;
};

class UpdateCoordinatorTest : public CoordinatorTest {
protected:
    UpdateCoordinatorTest() { observe(own); }

    std::string listed() {
        std::set<std::string> ids;
        for (const IUpdateCoordinator::Info& update : own.GetUpdates())
            ids.insert(update.updateId);
        return std::accumulate(ids.begin(), ids.end(), std::string());
    }
    /// Starts a job that executes until the gate opens.
    std::shared_ptr<TestJob> occupy() {
        const auto job = receive("busy");
        job->work = [this](const UpdateJob::Progress& progress) {
            progress({UpdateState::Executing});
            gate.WaitOne();
            progress({UpdateState::Done});
            return 0;
        };
        own.StartUpdate("busy");
        witness->takeAfter(States, "4");
        return job;
    }

    DownloadServer server;
    Corvex::ManualResetEvent gate{false};
    UpdateCoordinator own{nullptr, witness.get(), nullptr};
};

TEST_F(UpdateCoordinatorTest, OffersAreReplacedRefreshedAndWithdrawn) {
    receive("a", dmAdvertise, "", 1);
    receive("b", dmForced, "", 2);
    receive("c", dmLocal, "", 1);
    EXPECT_EQ(listed(), "bc") << "one offer for each product";
    const auto first = receive("d", dmAdvertise, "", 3);
    receive("d", dmAdvertise, "", 3);
    EXPECT_EQ(first.use_count(), 1) << "the repeated offer has replaced it";
    EXPECT_EQ(receive("d", dmSilent, "", 3).use_count(), 1) << "a listed id is not queued";
    EXPECT_EQ(witness->take(Offers), "a b c d");

    witness->take(Reports);
    IUpdateHandler::FWUpdate notNeeded{{.deployMode = dmSilent, .version = "7"}, 4};
    own.ReceiveFWUpdate("e", notNeeded);
    own.ReceiveFWUDownload("unknown", "f", {});
    EXPECT_EQ(own.GetInfo("e").updateVersion, "7");
    EXPECT_EQ(listed() + witness->take(Offers) + witness->take(Reports), "bcd");
    EXPECT_EQ(own.GetInfo(3).updateId, "d");
    EXPECT_EQ(own.GetInfo(2), IUpdateCoordinator::Info()) << "it is forced";
    const LogCapture log(LogLevelInfo);
    EXPECT_EQ((own.GetInfo("new"), listed(), own.GetInfo("new"), listed()), "bcd");
    EXPECT_THAT(log.messages(), testing::ElementsAre("GetInfo update id: new"))
        << "the page asks again and again";

    own.RemoveFWUpdate(2);
    own.RemoveFWUpdate(2);
    UpdateID kept[] = {"b", nullptr, "d"};
    own.RefreshUpdateList(kept, 3);
    EXPECT_EQ(listed(), "d");
    own.RefreshUpdateList(nullptr, -1);
    EXPECT_EQ(listed() + witness->take(Offers), "- - -");
    EXPECT_EQ(own.StartUpdate("d"), -1);
}

TEST_F(UpdateCoordinatorTest, AnOfferThatIsRepeatedOrStartedTwiceRunsOnce) {
    const auto running = occupy();
    const auto queued = receive("queued");
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(own.StartUpdate("queued"), 0);
        if (round == 1) own.RefreshUpdateList(nullptr, 0); // withdrawn, and then offered again
        receive("queued");
        receive("busy");
        EXPECT_EQ(own.StartUpdate("busy"), -1);
    }
    gate.Set();
    finishJobs();
    EXPECT_EQ(running->runs + queued->runs, 2);
    EXPECT_EQ(own.StartUpdate("queued"), -1);
    EXPECT_EQ(own.GetUpdateStatus("queued").value().state, UpdateState::Done);
    EXPECT_FALSE(own.GetUpdateStatus("queued"));
}

TEST_F(UpdateCoordinatorTest, TheUserCanCancelWhatIsNoLongerOffered) {
    occupy();
    const auto queued = receive("queued");
    own.StartUpdate("queued");
    own.RemoveUpdate("queued");
    own.CancelUpdate("queued");
    gate.Set();
    finishJobs();
    EXPECT_EQ(queued->runs, 0);
}

TEST_F(UpdateCoordinatorTest, EveryFailureEndsAsFailedAndCanBeTriedAgain) {
    using Progress = const UpdateJob::Progress&;
    const std::string whole = server.serve("/whole", "package");
    // clang-format off
    const struct {
        std::string url;
        int (*work)(Progress);
        std::string states, error, pauses;
    } cases[] = {
        {server.url("/absent"),                  nullptr,                             "2 5/9", "connectError", ""},
        {"/absent",                              nullptr,                             "2 5/13", "connectError", ""},
        {server.serveRaw("/cut", kHalfAnAnswer), nullptr,                             "2 5/9", "connectError", ""},
        {whole, [](Progress) { return -1; },                                          "2 5/0", "unknown", "starting ended"},
        {"",    [](Progress) -> int { throw std::runtime_error("no"); },              "5/0",   "unknown", "starting ended"},
        {"",    [](Progress tell) { tell(UpdateExecutionInfo::failure(UpdFailReason::LowBattery)); return -1; },
                                                                                      "5/5",   "lowBattery", "starting ended"},
    };
    // clang-format on
    for (const auto& test : cases) {
        own.RefreshUpdateList(nullptr, 0);
        receive("a", dmAdvertise, test.url)->work = test.work;
        witness->take(Reports);
        for (int round = 0; round < 2; ++round) {
            ASSERT_EQ(own.StartUpdate("a"), 0);
            finishJobs();
            EXPECT_EQ(witness->take(States), test.states);
            EXPECT_EQ(witness->take(Reports), "a:started a:failed/" + test.error);
            EXPECT_EQ(witness->take(Pauses), test.pauses);
        }
    }
}

TEST_F(UpdateCoordinatorTest, AnIdNamesNoOtherFolderAndNoFolderIsAFailure) {
    const fs::path temporary = Corvex::getAppTemporaryFolderUrl();
    const auto job = std::make_shared<TestJob>("../../x", dmSilent, server.serve("/whole", "package"), 1);
    job->work = [&](const UpdateJob::Progress&) {
        EXPECT_TRUE(fs::equivalent(fs::canonical(job->package).parent_path().parent_path(), temporary));
        EXPECT_EQ(fs::file_size(job->package), 7u);
        return 0;
    };
    own.PreprocessUpdate(dmSilent, job); // it begins at once
    finishJobs();
    EXPECT_EQ(witness->take(States), "") << "it is silent";
    EXPECT_TRUE(fs::is_empty(temporary)) << "the package goes with its job";

    fs::remove_all(temporary);
    std::ofstream(temporary) << "in the way";
    receive("a");
    own.StartUpdate("a");
    finishJobs();
    EXPECT_EQ(witness->take(States), "5/4");
}

TEST_F(UpdateCoordinatorTest, FinishingRunsTheQueueAndReportsAPartialResult) {
    occupy();
    const auto job = receive("a", dmSilent);
    job->work = [&](const UpdateJob::Progress& progress) {
        job->report(progress, {.state = UpdateState::Partial, .details = {{"g616", "unsupported"}}});
        return 0;
    };
    receive("b", dmScheduled);
    witness->take(Reports);
    gate.Set();
    own.FinishAllJobsAndExit();
    EXPECT_EQ(witness->take(Reports), "busy:completed a:started a:partial/unsupported b:started b:completed");
}

TEST_F(UpdateCoordinatorTest, StopEndsADownloadAndDropsTheQueue) {
    const auto slow = receive("slow", dmSilent, server.serveRaw("/slow", kHalfAnAnswer, true));
    const auto next = receive("next", dmSilent);
    ASSERT_TRUE(eventually([&] { return !server.requests().empty(); }));
    auto stop = std::async(std::launch::async, [&] { own.Stop(); });
    witness->takeAfter(Reports, "slow:failed/connectError"); // long before the limit for a stalled transfer
    stop.get();
    EXPECT_EQ(slow->runs + next->runs, 0);
}

class UpdatesInTheRuntimeTest : public CoordinatorTest {
protected:
    void SetUp() override {
        if (!isApart) GTEST_SKIP() << "no namespace";
        SetAtriumRunningMode();
        ASSERT_EQ(InitTesselRuntime(), 0);
        InitTesselSupportModules();
        // The start clears the temporary folder on a thread of its own.
        ASSERT_TRUE(eventually([&] { return !fs::exists(m_temporaryFolder); }));
        IUpdateHandler* handler = nullptr;
        ASSERT_EQ(getUpdateCoordinator(&handler), 0);
        observe(dynamic_cast<UpdateCoordinator&>(*handler));
        getSessionManager(&sessions);
    }
    ~UpdatesInTheRuntimeTest() override { ShutDownTesselRuntime(); }

    std::unique_ptr<SessionClient> softphoneInACall(const wchar_t* name) {
        auto softphone = std::make_unique<SessionClient>(dynamic_cast<SessionManager&>(*sessions), name);
        softphone->commands->outgoingCall(&call, nullptr, ToHeadset);
        return softphone;
    }

    const Platform::FasterClock fast{20};
    const VirtualBus bus;
    ISessionManager* sessions = nullptr;
    Corvex::CallID call{1};

private:
    const fs::path m_temporaryFolder = Corvex::getAppTemporaryFolderUrl();
};

TEST_F(UpdatesInTheRuntimeTest, AJobWaitsForTheLastCallEvenWhenThatGoesWithItsSession) {
    const auto first = softphoneInACall(L"first");
    auto second = softphoneInACall(L"second");
    const auto job = receive("a", dmSilent);
    ASSERT_TRUE(eventually([&] { return job->waits == 1; }));
    first->commands->terminateCall(&call);
    Platform::sleepFor(std::chrono::seconds(3));
    EXPECT_EQ(job->runs, 0);
    second.reset();
    EXPECT_EQ(witness->takeAfter(Reports, "completed"), "a:notStarted a:started a:completed");
}

TEST_F(UpdatesInTheRuntimeTest, StopAbandonsAJobThatWaitsForACall) {
    const auto softphone = softphoneInACall(L"first");
    const auto job = receive("a", dmSilent);
    ASSERT_TRUE(eventually([&] { return job->waits == 1; }));
    coordinator->Stop();
    EXPECT_EQ(witness->take(Reports), "a:notStarted a:started a:failed/unknown");
    EXPECT_EQ(job->runs, 0);
}

TEST_F(UpdatesInTheRuntimeTest, TheDesktopIsRemindedAndTheShutDownLetsAJobFinishWithItsServices) {
    getCorvexAtriumAPI()->getUpdateNotifier()->Subscribe(witness.get());
    receive("a")->work = [](const UpdateJob::Progress& progress) {
        progress({UpdateState::Executing});
        Platform::sleepFor(std::chrono::seconds(4)); // so that the shut-down begins meanwhile
        ISessionManager* manager = nullptr;
        if (getSessionManager(&manager) == SM_RESULT_SUCCESS) progress({UpdateState::Done});
        return 0;
    };
    EXPECT_EQ(witness->take(Reminders), "Headset");
    coordinator->StartUpdate("a");
    witness->takeAfter(States, "4");
    ShutDownTesselRuntime();
    EXPECT_EQ(witness->take(Reports), "a:notStarted a:started a:completed");
}

} // namespace
