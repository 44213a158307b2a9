// How long an update that runs unasked waits after a failure.
#include "Updates/CvxCloudConnector/Sources/TakenUpdates.h"
#include "tests/Config/InstalledConfiguration.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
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
        store.emplace();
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
