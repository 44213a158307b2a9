// labels: threads
#include "Updates/UpdateCoordinator/UpdateNotifier.h"

#include "Portico/Clock.h"
#include "Updates/UpdateCoordinator/UpdateCoordinator.h"
#include "Utility/Files/StoredFile.h"
#include "Utility/Installation/PathUtils.h"
#include "tests/Support/TemporaryHome.h"
#include "tests/Updates/UpdateCoordinator/UpdateWitness.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <string>

namespace {

constexpr uint64_t kDay = 86400;

struct SetClock : StandardClock {
    uint64_t GetCurrentTimestamp() override { return now; }
    uint64_t now = 1000 * kDay;
};

IUpdateCoordinator::Info update(const std::string& id, uint64_t minutes = 1440) {
    return {.notificationInterval = minutes, .updateId = id};
}

class UpdateNotifierTest : public testing::Test {
protected:
    /// The ids that are due after this time has passed.
    std::string remindAfter(NotificationsSchedule& schedule, uint64_t seconds) {
        clock.now += seconds;
        std::string ids;
        const auto due = schedule.GetPastNotifications();
        for (const auto& update : due)
            ids += update.updateId;
        schedule.Reschedule(due);
        return ids;
    }
    void store(const std::string& text) {
        std::filesystem::create_directories(file.parent_path());
        std::ofstream(file) << text;
    }

    const TemporaryHome home;
    const std::filesystem::path file = Corvex::PathUtils::getNotificationsScheduleFilePath();
    SetClock clock;
};

TEST_F(UpdateNotifierTest, RemindersKeepTheirRhythmUnlessAWholeOneWasMissed) {
    NotificationsSchedule schedule(&clock);
    schedule.SetUpdates({update("a"), update("never", 0)});
    // clang-format off
    const std::pair<uint64_t, const char*> steps[] = {
        {0,            "a"},
        {kDay - 1,     ""},
        {101,          "a"},
        {kDay - 100,   "a"},
        {3 * kDay + 7, "a"},
        {kDay - 1,     ""},
        {1,            "a"},
    };
    // clang-format on
    for (const auto& [seconds, due] : steps)
        EXPECT_EQ(remindAfter(schedule, seconds), due) << seconds;

    schedule.SetNotifyInterval("a", 60);
    EXPECT_EQ(remindAfter(schedule, 3599), "");
    EXPECT_EQ(remindAfter(schedule, 1), "a");
    schedule.SetNotifyInterval("a", UINT64_MAX / 60);
    EXPECT_EQ(remindAfter(schedule, kDay), "");

    schedule.SetNotifyInterval("a", 0);
    schedule.SetUpdates({update("a")});
    EXPECT_EQ(schedule.GetUpdates().at(0).notificationInterval, 0u);
    EXPECT_EQ(remindAfter(schedule, 9 * kDay), "");
    schedule.SetUpdates({update("a", 30)});
    EXPECT_EQ(remindAfter(schedule, 0), "a");
}

TEST_F(UpdateNotifierTest, TheUsersChoiceHoldsUntilTheOfferBringsAnotherInterval) {
    store(R"({"old": {"notificationInterval": 0, "notificationTimestamp": 0}})");
    {
        NotificationsSchedule schedule(&clock);
        schedule.SetUpdates({update("a", 60), update("old", 60)});
        schedule.SetNotifyInterval("a", 0);
    }
    NotificationsSchedule schedule(&clock);
    for (int refresh = 0; refresh < 2; ++refresh)
        schedule.SetUpdates({update("a", 60), update("old", 60)});
    EXPECT_EQ(remindAfter(schedule, 9 * kDay), "");
    EXPECT_EQ(schedule.GetUpdates().at(0).notificationInterval, 0u);
    schedule.SetUpdates({update("a", 1440), update("old", 60)});
    EXPECT_EQ(remindAfter(schedule, 0), "a");
}

TEST_F(UpdateNotifierTest, AReminderThatFallsDueWhileAnotherIsShownIsNotLost) {
    NotificationsSchedule schedule(&clock);
    schedule.SetUpdates({update("a"), update("b")});
    schedule.SetNotifyInterval("b", 1);
    const auto shown = schedule.GetPastNotifications();
    clock.now += 60;
    schedule.Reschedule(shown);
    EXPECT_EQ(remindAfter(schedule, 0), "b");
}

TEST_F(UpdateNotifierTest, TheScheduleSurvivesARestartAndAnotherProgramsRun) {
    NotificationsSchedule(&clock).SetNotifyInterval("a", 1);
    {
        const NotificationsSchedule unattended(&clock); // read first, and written last
        NotificationsSchedule(&clock).SetNotifyInterval("a", 2);
    }
    EXPECT_EQ(Corvex::readStoredFile(file), "{\n\t\"a\" : \n\t{\n\t\t\"notificationInterval\" : 2,\n"
                                            "\t\t\"notificationTimestamp\" : 86400120\n\t}\n}\n");
    NotificationsSchedule schedule(&clock);
    schedule.SetUpdates({update("a")});
    EXPECT_EQ(remindAfter(schedule, 119), "");
    EXPECT_EQ(remindAfter(schedule, 1), "a");
    schedule.ClearClientData();
    EXPECT_EQ(Corvex::readStoredFile(file), "null\n");
    EXPECT_TRUE(schedule.LoadClientData());
    for (const char* nonsense : {"", "{\"a\":", "[1]", R"({"a": {"notificationInterval": -1}})"}) {
        store(nonsense);
        EXPECT_FALSE(schedule.LoadClientData()) << nonsense;
    }
    std::filesystem::remove(file);
    std::filesystem::create_directory(file);
    EXPECT_FALSE(NotificationsSchedule(&clock).LoadClientData());
}

TEST_F(UpdateNotifierTest, RemindsOfANewOfferAtOnceAndOfDueOnesTogether) {
    const std::string soon = R"({"notificationInterval": 60, "notificationTimestamp": )" +
                             std::to_string(StandardClock().GetCurrentTimestamp() + 3) + "}";
    store(R"({"b": )" + soon + R"(, "c": )" + soon + "}");
    const Platform::FasterClock fast(600);
    UpdateWitness witness;
    UpdateCoordinator coordinator(nullptr, nullptr, nullptr);
    const auto notifier = std::make_shared<UpdateNotifier>(&coordinator);
    notifier->Subscribe(&witness);
    notifier->Init();
    uint16_t pid = 0;
    for (const char* id : {"b", "c", "a"})
        coordinator.ReceiveFWUpdate(id, {{.deployMode = IUpdateHandler::dmAdvertise,
                                          .displayName = L"Headset",
                                          .notificationInterval = 60},
                                         ++pid,
                                         nullptr,
                                         true});
    EXPECT_THAT(witness.takeAfter(UpdateWitness::Reminders, "multiple"),
                testing::MatchesRegex("(Headset )+multiple"));
    EXPECT_EQ(notifier->GetUpdates().size(), 3u);
    witness.take(UpdateWitness::Lists);
    coordinator.RemoveUpdate("a");
    EXPECT_EQ(witness.take(UpdateWitness::Lists), "bc");
    notifier->Exit();
}

/// The tray listens to nothing while a device is updated.
TEST_F(UpdateNotifierTest, AReminderThatFallsDueWithoutAListenerWaitsForOne) {
    const Platform::FasterClock fast(600);
    UpdateWitness witness;
    UpdateCoordinator coordinator(nullptr, nullptr, nullptr);
    const auto notifier = std::make_shared<UpdateNotifier>(&coordinator);
    notifier->Init();
    coordinator.ReceiveFWUpdate(
        "a",
        {{.deployMode = IUpdateHandler::dmAdvertise, .displayName = L"Headset", .notificationInterval = 1440},
         1,
         nullptr,
         true});
    EXPECT_EQ(notifier->GetUpdates().size(), 1u);
    notifier->Subscribe(&witness);
    EXPECT_EQ(witness.takeAfter(UpdateWitness::Reminders, "Headset"), "Headset");
    notifier->Exit();
}

} // namespace
