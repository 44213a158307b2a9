#include "Api/Updates/UpdateDuration.h"

#include "Base/EventLogger.h"
#include "Base/JsonDeSerializer.h"
#include "tests/Support/LogCapture.h"

#include <gtest/gtest.h>

using Components = std::vector<UpdateDuration::FWUComponent>;

TEST(UpdateDuration, AddsTheLongestOfEachTypeAndTheTuning) {
    Components components;
    EXPECT_EQ(UpdateDuration::CalculateTuningDuration(components), 0);
    EXPECT_EQ(UpdateDuration::CalculateUpdateDuration(components), 0);

    JsonDeSerializer(R"({"components":[{"type":"firmware","pid":"af0e","maxDuration":30},
                                       {"type":"firmware","maxDuration":50}, {"type":"language","maxDuration":12}]})")
        .getArray("components", components);
    EXPECT_EQ(components[0].pid, "af0e");
    EXPECT_EQ(UpdateDuration::CalculateUpdateDuration(components), 65);

    for (const auto& [headset, duration] : {std::pair(1, 10), std::pair(1, 15), std::pair(2, 20)})
        components.push_back({"tuning", "", duration, headset});
    EXPECT_EQ(UpdateDuration::CalculateTuningDuration(components), 25);
    EXPECT_EQ(UpdateDuration::CalculateUpdateDuration(components), 90);
    components.push_back({"Tuning", "", 10, 1}); // another type
    EXPECT_EQ(UpdateDuration::CalculateUpdateDuration(components), 100);
    components.push_back({"huge", "", std::numeric_limits<int32_t>::max(), 0});
    EXPECT_EQ(UpdateDuration::CalculateUpdateDuration(components), std::numeric_limits<int32_t>::max());
}

TEST(EventLogger, RecordsNothing) {
    const LogCapture log;
    Corvex::EventLogger logger(Corvex::TesselEventLogSource);
    EXPECT_EQ(logger.LogEvent(Corvex::EventLogType::FirmwareUpdateFailed, L"", L"", nullptr), 4);
    EXPECT_TRUE(logger.GetEvents().empty());
    EXPECT_FALSE(Corvex::IsProductInstalled(L"Product"));
    ASSERT_EQ(log.lines().size(), 1u);
    EXPECT_EQ(log.lines()[0].level, LogLevelWarn);
    EXPECT_EQ(log.lines()[0].message, "Corvex::IsProductInstalled NOT IMPLEMENTED FOR MAC");
    EXPECT_EQ(log.lines()[0].origin, "IsProductInstalled");
}
