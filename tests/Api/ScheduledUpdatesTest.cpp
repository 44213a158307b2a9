// labels: threads
#include "Api/Updates/ScheduledUpdates.h"

#include "Utility/Files/ArchiveUtils.h"
#include "tests/Support/TemporaryHome.h"

#include <gmock/gmock.h>

#include <thread>

namespace {

using namespace std::chrono;
using enum ScheduledUpdates::Change;

TEST(ScheduledUpdates, AWindowIsOpenBetweenItsEdges) {
    // clang-format off
    const struct {
        const char *date, *start, *end;
        seconds time; ///< on 1 January 2030
        bool isOpen;
    } cases[] = {
        {"2030-01-01", "22:00:00", "06:00:00",    24h - 1s, true},
        {"2030-01-01", "22:00:00", "06:00:00",    6h - 1s,  true},
        {"2030-01-01", "22:00:00", "06:00:00",    6h,       false},
        {"2030-01-01", "22:00:00", "06:00:00",    22h,      false},
        {"2030-01-01", "22:00:00", "06:00:00",    12h,      false},
        {"2019/05/17", "08.00.00", "17.00.00",    12h,      true},
        {"2019-05-17", "08:00:00", "17:00:00",    18h,      false},
        {"2030-01-02", "08:00:00", "17:00:00",    12h,      false},
        {"2030-01-01", "08:00:00", "08:00:00",    7h,       true},
        {"2030-01-01", "08:00:00", "08:00:00",    8h,       false},
        {"",           "08:00:00", "17:00:00",    12h,      false},
        {"2030-01-01", "morning",  "17:00:00",    12h,      false},
        {"2030-01-01", "08:00:00", "99999999999", 12h,      false},
    };
    // clang-format on
    for (const auto& [date, start, end, time, isOpen] : cases) {
        EXPECT_EQ(ShouldPerformUpdate({"", "", "", date, start, end, ""}, sys_days(2030y / 1 / 1) + time),
                  isOpen)
            << date << " " << start << " to " << end << " at " << time.count();
    }
}

TEST(ScheduledUpdates, WritersLoseNothingOfEachOther) {
    const TemporaryHome home;
    const std::string path = home.path() / "ScheduledUpdates.json";
    const auto add = [](ScheduledUpdates& schedule) { schedule.updates.emplace_back(); };
    EXPECT_FALSE(ScheduledUpdates::change(path, Existing, add));
    EXPECT_FALSE(ScheduledUpdates::read(path));
    {
        const auto addSome = [&] {
            for (int count = 0; count < 10; ++count)
                EXPECT_TRUE(ScheduledUpdates::change(path, Create, add));
        };
        const std::jthread first(addSome), second(addSome);
    }
    EXPECT_EQ(ScheduledUpdates::read(path)->updates.size(), 20u);
    EXPECT_THAT(Corvex::ArchiveUtils::getFileContents(path),
                testing::StartsWith("{\n\t\"serviceExited\" : false,"));
}

} // namespace
