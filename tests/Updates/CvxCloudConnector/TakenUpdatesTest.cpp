// Which updates are taken again, and how long one that runs unasked waits after a failure.
#include "Updates/CvxCloudConnector/Sources/TakenUpdates.h"
#include "Config/ConfigurationManager.h"
#include "tests/Config/InstalledConfiguration.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <functional>
#include <optional>
#include <vector>

namespace {

using namespace std::chrono_literals;
using Cloud::TakenUpdates;
using Cloud::WaitingUpdate;
using Cloud::wallTime;
using Status = IUpdateStatus::UpdateStatusInfo;
using enum TakenUpdates::News;

class TakenUpdatesTest : public testing::Test {
protected:
    TakenUpdatesTest() { restart(); }

    void restart() {
        taken.reset();
        configuration.LoadConfiguration();
        store.emplace(configuration);
        taken.emplace(*store);
    }
    /// Moves the only wait, as if the clock had gone on or back, and starts the program again.
    void restartWith(std::chrono::minutes begin, std::chrono::minutes end) {
        std::vector<WaitingUpdate> waiting = store->GetWaitingUpdates();
        ASSERT_EQ(waiting.size(), 1u);
        const Cloud::WallTime now = wallTime();
        waiting[0].wait = {now + begin, now + end};
        store->SetWaitingUpdates(waiting);
        restart();
    }
    void fail(const std::function<void(Status&)>& change = [](Status&) {}) {
        Status status{.updateId = "fw",
                      .updateType = utFirmware,
                      .objId = 0xAD03,
                      .deployMode = IUpdateHandler::dmSilent,
                      .serialNumber = L"A"};
        change(status);
        taken->noteFailure(status);
    }

    const InstalledConfiguration files;
    ConfigurationManager configuration;
    std::optional<Cloud::UpdatesDataPersistance> store;
    std::optional<TakenUpdates> taken;
    const TakenUpdates::Update update{utFirmware, "fw", 0xAD03, L"A"};
};

TEST_F(TakenUpdatesTest, AFailureWaitsTwiceAsLongEachTimeAlsoAfterARestart) {
    ASSERT_EQ(taken->take(update), New);
    for (const auto length :
         {5min, 10min, 20min, 40min, 80min, 160min, 320min, 640min, 1280min, 1440min, 1440min}) {
        fail();
        EXPECT_EQ(taken->take(update), None);
        restart();
        EXPECT_EQ(taken->take(update), None);
        ASSERT_EQ(store->GetWaitingUpdates().at(0).wait.length(), length);
        restartWith(-length, 0min);
        ASSERT_EQ(taken->take(update), New) << "the wait is over";
    }
    taken->noteSuccess({.updateId = "fw", .updateType = utFirmware, .objId = 0xAD03, .serialNumber = L"A"});
    EXPECT_THAT(store->GetWaitingUpdates(), testing::IsEmpty());
}

TEST_F(TakenUpdatesTest, OnlyWhatRanUnaskedAndFailedByItselfWaits) {
    // clang-format off
    const std::pair<std::function<void(Status&)>, TakenUpdates::News> cases[] = {
        {[](Status&) {},                                                              None},
        {[](Status& status) { status.updateType = utScheduled; status.objId = 1; },   None},
        {[](Status& status) { status.hasWritten = true; },                            None},
        {[](Status& status) { status.wasPrevented = true; },                          New},
        {[](Status& status) { status.deployMode = IUpdateHandler::dmAdvertise; },     New},
        {[](Status& status) { status.deployMode = IUpdateHandler::dmAdvertise;
                              status.errorId = IUpdateStatus::ErrorID::Unsupported; },        None},
    };
    // clang-format on
    for (const auto& [change, news] : cases) {
        ASSERT_EQ(taken->take(update), New);
        fail(change);
        EXPECT_EQ(taken->take(update), news) << &change - &cases[0].first;
        fail();
        taken->forget([](const auto&) { return true; });
    }
    const TakenUpdates::Update settings{utDeviceSettings, "set", 0xAD03, L"A"};
    ASSERT_EQ(taken->take(settings), New);
    fail([](Status& status) {
        status.updateId = "set";
        status.updateType = utDeviceSettings;
    });
    EXPECT_EQ(taken->take(settings), New);
}

TEST_F(TakenUpdatesTest, SettingsAreTakenAgainOnceOnlyOthersAreOffered) {
    for (const UpdateType type : {utSoftwareSettings, utDeviceSettings}) {
        const auto take = [&](const char* id) { return taken->take({type, id}); };
        ASSERT_EQ(take("A"), New);
        ASSERT_EQ(take("B"), New);
        store->SetSoftwareSettingsUpdateId("A");
        taken->keepOnlySettings(type, 0, {"A", "B"});
        taken->keepOnlySettings(type, 0xAD03, {"C"});
        EXPECT_EQ(take("A"), None) << "they are offered side by side";
        EXPECT_EQ(take("B"), None);
        taken->keepOnlySettings(type, 0, {"B"});
        EXPECT_EQ(take("A"), New);
        EXPECT_EQ(take("B"), None);
    }
}

TEST_F(TakenUpdatesTest, SoftwareSettingsCountAsTakenForAsLongAsTheConfigurationHasThem) {
    const auto take = [this] { return taken->take({utSoftwareSettings, "A"}); };
    const auto file = files.userFile.parent_path() / "updateData.json";
    files.write(file, R"({"softwareSettingsUpdateId": "A"})");
    restart();
    EXPECT_EQ(take(), None) << "an earlier version has kept the id";
    restart();
    EXPECT_EQ(take(), None);
    std::filesystem::remove(files.userFile);
    restart();
    EXPECT_EQ(take(), New);
}

TEST_F(TakenUpdatesTest, WhatCameFromAnotherServerOrTenantDoesNotCount) {
    for (const char* other : {R"({"authUrl": "https://new", "tenantId": "ours"})",
                              R"({"authUrl": "https://old", "tenantId": "theirs"})"}) {
        files.write(files.defaultFile, R"({"authUrl": "https://old", "tenantId": "ours"})");
        restart();
        taken->forget([](const auto&) { return true; });
        ASSERT_EQ(taken->take(update), New);
        fail();
        store->SetSoftwareSettingsUpdateId("A");
        Cloud::RetryPeriodPersistance(configuration).startWait(Cloud::AUTH_TOKEN, 24h);
        restart();
        EXPECT_EQ(taken->take(update), None);
        EXPECT_EQ(taken->take({utSoftwareSettings, "A"}), None);
        EXPECT_GT(Cloud::RetryPeriodPersistance(configuration).remaining(Cloud::AUTH_TOKEN), 23h);

        files.write(files.defaultFile, other);
        restart();
        EXPECT_EQ(taken->take(update), New);
        EXPECT_EQ(taken->take({utSoftwareSettings, "A"}), New);
        EXPECT_EQ(Cloud::RetryPeriodPersistance(configuration).remaining(Cloud::AUTH_TOKEN), 0h);
    }
}

TEST_F(TakenUpdatesTest, TheUsersCheckQueuesNoSecondRunBesideTheFirst) {
    const auto check = [this] { taken->forget([](const auto&) { return true; }); };
    ASSERT_EQ(taken->take(update), New);
    check();
    EXPECT_EQ(taken->take(update), None);
    fail();
    check();
    EXPECT_EQ(taken->take(update), New);
}

TEST_F(TakenUpdatesTest, WhatEndsAWait) {
    const auto begin = [this](bool lacksHeadset) {
        fail(); // what still runs is not forgotten
        taken->forget([](const auto&) { return true; });
        ASSERT_EQ(taken->take(update, {}, lacksHeadset), New);
        fail();
        ASSERT_EQ(taken->take(update, {}, true), None);
    };
    begin(false);
    EXPECT_EQ(taken->take(update, {}, false), None) << "only the failed try has made the headset vanish";
    EXPECT_EQ(taken->take(update, "an offer"), New) << "the user decides when that runs";
    begin(true);
    restart();
    EXPECT_EQ(taken->take(update, {}, true), None);
    EXPECT_EQ(taken->take(update, {}, false), New) << "the headset is back";
    begin(false);
    restartWith(9h, 10h);
    EXPECT_EQ(taken->take(update), New) << "the clock was ahead";
}

} // namespace
