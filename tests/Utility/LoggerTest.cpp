#include "Utility/Log/Logger.h"

#include "Utility/Installation/PathUtils.h"
#include "tests/Support/TemporaryHome.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <string>

namespace fs = std::filesystem;

namespace {

std::string textOf(const fs::path& path) {
    std::ifstream file(path);
    return std::string(std::istreambuf_iterator<char>(file), {});
}

} // namespace

TEST(Logger, TheLastStopEndsTheWriterWhoeverStartedIt) {
    const TemporaryHome home;
    const fs::path logs = home.path() / "logs";
    StopLogger(); // without a start: nothing
    LogWriter_init(nullptr, logs.c_str(), "Own", nullptr, true);
    InitLogger(nullptr, nullptr, nullptr, nullptr, true);
    InitLogger(nullptr, nullptr, nullptr, nullptr, true);
    StopLogger();
    EXPECT_TRUE(LogWriter_running());
    StopLogger();
    EXPECT_FALSE(LogWriter_running());
    EXPECT_THAT(textOf(logs / "Own.log"),
                testing::EndsWith("StopLogger called but Logger is still running (refcount is not zero).\n"));
}

TEST(Logger, TakesTheProductsPlacesForWhatIsNotGiven) {
    const TemporaryHome home;
    InitLogger("", nullptr, "", nullptr, true);
    getLogWriterProxy()(LogLevelError, "from a module", "", "<>");
    StopLogger();
    std::string userData;
    ASSERT_EQ(Corvex::PathUtils::getUserAppDataDirectory(userData), 0);
    EXPECT_THAT(textOf(userData + "/Corvex/Logs/Tessel.log"), testing::EndsWith("from a module\n"));

    const fs::path given = home.path() / "given";
    InitLogger(nullptr, given.c_str(), "Other", nullptr, false);
    StopLogger();
    EXPECT_TRUE(fs::exists(given / "Other.log"));
}

TEST(Logger, TranslatesTheConfiguredLevels) {
    // clang-format off
    const std::pair<int, int> levels[] = {
        {1,  0},
        {2,  3},
        {3,  4},
        {4,  5},
        {5,  6},
        {9,  8},
        {-1, 8},
    };
    // clang-format on
    for (const auto& [configured, written] : levels) {
        EXPECT_EQ(SetLogLevel(static_cast<TesselLogLevel>(configured)), 0);
        EXPECT_EQ(LogWriter_getLogLevel(), written);
    }
    EXPECT_EQ(SetLogLevel(TesselLogLevelUnknown), -1);
    EXPECT_EQ(LogWriter_getLogLevel(), LogLevelAll);
}
