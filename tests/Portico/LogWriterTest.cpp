// labels: threads
#include "Portico/LogWriter.h"

#include "tests/Support/TemporaryHome.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <thread>
#include <vector>

namespace fs = std::filesystem;

namespace {

constexpr size_t kLargestFile = 10 * 1024 * 1024;
constexpr size_t kLongMessage = 8000;

/// Logs while the statics of the process are made and destroyed.
struct EarlyAndLate {
    EarlyAndLate() { log(); }
    ~EarlyAndLate() { log(); }
    static void log() {
        LogWriter_fatal("too early or too late", "", "");
        Portico_write(LogLevelFatal, "too early or too late", "", "");
    }
} const earlyAndLate;

std::vector<std::string> linesOf(const fs::path& path) {
    std::vector<std::string> lines;
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);)
        lines.push_back(line);
    return lines;
}

class LogWriterTest : public testing::Test {
protected:
    ~LogWriterTest() override {
        LogWriter_stop();
        LogWriter_setLogLevel(LogLevelInfo);
    }
    void start(bool append = true, const char* configuration = nullptr, const char* extraText = nullptr) {
        LogWriter_init(configuration, directory.c_str(), "Tessel", extraText, append);
    }

    const TemporaryHome home;
    const fs::path directory = home.path() / "Gr\xC3\xBC\xC3\x9F"
                                             "e/Logs"; // also where the locale knows no such letters
    const fs::path file = directory / "Tessel.log";
};

} // namespace

TEST_F(LogWriterTest, WritesTheLevelsThatAreOn) {
    EXPECT_FALSE(LogWriter_running());
    LogWriter_error("before the start", "", "");
    start(true, nullptr, "the first line");
    EXPECT_TRUE(LogWriter_running());
    EXPECT_EQ(LogWriter_getLogLevel(), LogLevelInfo);
    LogWriter_debug("hidden", "", "");
    LogWriter_info("50% \xC3\xBC", "void f()", "<>");
    LogWriter_setLogLevel(LogLevelAll);
    LogWriter_trace(nullptr, nullptr, nullptr);
    LogWriter_setLogLevel(LogLevelOff);
    LogWriter_fatal("hidden", "", "");
    EXPECT_THROW(LogWriter_setLogLevel(9), std::invalid_argument);
    EXPECT_THROW(LogWriter_setLogLevel(-1), std::invalid_argument);
    LogWriter_stop();
    LogWriter_setLogLevel(LogLevelAll);
    LogWriter_fatal("after the end", "", "");

    const std::vector<std::string> lines = linesOf(file);
    ASSERT_EQ(lines.size(), 3u);
    EXPECT_TRUE(lines[0].ends_with(" - the first line"));
    EXPECT_THAT(lines[1],
                testing::MatchesRegex("[0-9-]+ [0-9:]+\\.[0-9]+ INFO  \\[.*\\] <> void f\\(\\) - 50% .."));
    EXPECT_TRUE(lines[2].find("TRACE") != std::string::npos);
}

TEST_F(LogWriterTest, ContinuesOrSetsAsideTheNewestFile) {
    for (const bool append : {true, true, false}) {
        start(append);
        LogWriter_info("line", "", "");
        LogWriter_stop();
    }
    EXPECT_EQ(linesOf(file).size(), 1u);
    EXPECT_EQ(linesOf(file.string() + ".1").size(), 2u);
}

TEST_F(LogWriterTest, KeepsAFewOlderPartsOfLimitedSize) {
    start();
    const std::string message(kLongMessage, 'x');
    for (size_t size = 0; size < 7 * kLargestFile; size += kLongMessage)
        LogWriter_info(message.c_str(), "", "");
    LogWriter_stop();
    int files = 0;
    for (const auto& entry : fs::directory_iterator(directory)) {
        EXPECT_TRUE(entry.path().filename().string().starts_with("Tessel.log"));
        EXPECT_LE(entry.file_size(), kLargestFile + kLongMessage + 100)
            << "one line beyond the limit at most";
        ++files;
    }
    EXPECT_EQ(files, 6);
}

TEST_F(LogWriterTest, AMessageForgesNoLineAndFloodsNoFile) {
    start();
    LogWriter_info("name\n2026-01-01 forged\r\x1B[2J\x7F\tend", "", "");
    std::string flood = "x";
    while (flood.size() < 100000)
        flood += "ü";
    LogWriter_info(flood.c_str(), "", "");
    LogWriter_info(std::string(100000, '\x01').c_str(), "", "");
    LogWriter_stop();
    const std::vector<std::string> lines = linesOf(file);
    ASSERT_EQ(lines.size(), 4u);
    EXPECT_EQ(lines[1], "    2026-01-01 forged\\x0D\\x1B[2J\\x7F\tend");
    EXPECT_TRUE(lines[2].ends_with("ü [cut]")) << "between two letters";
    for (const std::string& line : {lines[2], lines[3]})
        EXPECT_NEAR(static_cast<double>(line.size()), 16 * 1024, 100);
}

TEST_F(LogWriterTest, GoesOnWhenItsFolderIsBack) {
    start();
    fs::remove_all(directory);
    std::ofstream(directory) << "in the way";
    const std::string message(kLongMessage, 'x');
    for (size_t size = 0; size < kLargestFile + kLongMessage; size += kLongMessage) // a new part fails
        LogWriter_error(message.c_str(), "", "");
    fs::remove(directory);
    LogWriter_error("back", "", "");
    LogWriter_stop();
    EXPECT_EQ(linesOf(file).size(), 1u);
}

TEST_F(LogWriterTest, AConfigurationFileAddsToTheLog) {
    const fs::path added = home.path() / "added.log", configuration = home.path() / "Tessel.log4cxx";
    std::ofstream(configuration) << "log4j.rootLogger=ERROR, added\n"
                                    "log4j.appender.added=org.apache.log4j.FileAppender\n"
                                    "log4j.appender.added.File="
                                 << added.string()
                                 << "\n"
                                    "log4j.appender.added.layout=org.apache.log4j.PatternLayout\n"
                                    "log4j.appender.added.layout.ConversionPattern=%m%n\n";
    start(true, configuration.c_str());
    LogWriter_info("line", "origin", "<>");
    LogWriter_stop();
    EXPECT_EQ(linesOf(added), std::vector<std::string>{"<> origin - line"});
    EXPECT_EQ(linesOf(file).size(), 1u);
}

TEST_F(LogWriterTest, TheProxyMapsLevelsAndNeverCallsItself) {
    start();
    LogWriter_setLogLevel(LogLevelAll);
    LogWriterStub_Init(LogWriter_Proxy);
    LogWriter_warn("through the proxy", "", "");
    LogWriterStub_Init(nullptr);
    for (int level = -1; level < 10; ++level)
        LogWriter_Proxy(static_cast<LogLevel>(level), "x", "", "");
    LogWriter_stop();
    std::string levels;
    for (const std::string& line : linesOf(file))
        levels += line.substr(24, 1);
    EXPECT_EQ(levels, "WFEWIDTT");
}

TEST_F(LogWriterTest, StartsAndStopsWhileThreadsLog) {
    std::atomic<bool> done = false;
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; ++i)
        threads.emplace_back([&] {
            while (!done)
                LogWriter_info("line", "void f()", "<>");
        });
    for (int i = 0; i < 50; ++i) {
        start();
        LogWriter_info("started", "", "");
        LogWriter_stop();
    }
    done = true;
    for (std::thread& thread : threads)
        thread.join();
    int started = 0;
    for (const std::string& line : linesOf(file)) {
        EXPECT_TRUE(line.ends_with(" - line") || line.ends_with(" - started")) << line;
        started += line.ends_with("started");
    }
    EXPECT_EQ(started, 50);
}

TEST_F(LogWriterTest, TheUpdateLogIsOfItsOwn) {
    CustomLogWriter_info("before", "", "", "", "", "");
    for (int run = 0; run < 2; ++run) {
        InitCustomLogger(nullptr, directory.c_str(), "host", nullptr);
        CustomLogWriter_info("DEVICE FIRMWARE UPDATE FINISHED!", "af0e", "1.2", "completed", "N/A", "0");
        StopCustomLogger();
    }
    const std::vector<std::string> lines = linesOf(directory / "host.log");
    ASSERT_EQ(lines.size(), 2u);
    EXPECT_TRUE(lines[1].ends_with("\tDEVICE FIRMWARE UPDATE FINISHED!\taf0e\t1.2\tcompleted\tN/A\t0"));
    EXPECT_FALSE(fs::exists(file));
}

TEST_F(LogWriterTest, TheUpdateLogTakesNoLinkAndNoForgedField) {
    const fs::path log = directory / "host.log", victim = home.path() / "victim";
    fs::create_directories(directory);
    std::ofstream{victim};
    const auto write = [&] {
        InitCustomLogger(nullptr, directory.c_str(), "host", nullptr);
        CustomLogWriter_info("DEVICE FIRMWARE UPDATE FINISHED!", "af0e", "1.2\n2026-01-01\tforged",
                             "completed", "N/A", "0");
        StopCustomLogger();
    };
    fs::create_symlink(victim, log);
    write();
    EXPECT_EQ(linesOf(victim), std::vector<std::string>());

    fs::remove(log);
    write();
    const std::vector<std::string> lines = linesOf(log);
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_TRUE(lines[0].ends_with("\taf0e\t1.2\\x0A2026-01-01\\x09forged\tcompleted\tN/A\t0")) << lines[0];
}

TEST_F(LogWriterTest, RunsWithoutAPlaceToWriteAndSaysWhy) {
    testing::internal::CaptureStderr();
    LogWriter_init("/no/such/file", "", "Tessel", nullptr, true);
    LogWriter_info("nowhere", "", "");
    LogWriter_stop();
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "") << "nobody asked for a file";

    fs::create_directories(file);
    testing::internal::CaptureStderr();
    start();
    LogWriter_info("nowhere", "", "");
    EXPECT_TRUE(LogWriter_running());
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "No log file: cannot write " + file.string() + ": Is a directory\n");
}
