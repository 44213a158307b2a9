#include "Utility/Files/StoredValues.h"

#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

namespace fs = std::filesystem;
using Corvex::StoredValues;

namespace {

TEST(StoredValues, HoldsOnlyTexts) {
    const TemporaryHome home;
    const fs::path file = home.path() / "values.json";
    std::ofstream(file) << R"({"number": 5, "text": "5", "none": null, "empty": ""})";
    StoredValues values(file);
    EXPECT_EQ(values.get("number"), std::nullopt);
    EXPECT_EQ(values.get("none"), std::nullopt);
    EXPECT_EQ(values.get("text"), "5");
    EXPECT_EQ(values.get("empty"), "");
    EXPECT_TRUE(values.set("number", "6"));
    EXPECT_TRUE(values.remove("text"));
    EXPECT_TRUE(values.remove("text"));
    EXPECT_EQ(StoredValues(file).get("number"), "6");
    EXPECT_EQ(values.get("text"), std::nullopt);
}

TEST(StoredValues, LosesNothingBetweenProcesses) {
    constexpr int kProcesses = 4, kKeys = 50;
    const TemporaryHome home;
    const fs::path file = home.path() / "new/values.json";
    for (int process = 0; process < kProcesses; ++process) {
        if (fork() != 0) continue;
        StoredValues values(file);
        bool stored = true;
        for (int key = 0; key < kKeys; ++key)
            stored &= values.set(std::to_string(process) + "." + std::to_string(key), "x");
        _exit(stored ? 0 : 1);
    }
    for (int process = 0; process < kProcesses; ++process) {
        int status = 1;
        wait(&status);
        EXPECT_EQ(status, 0);
    }
    const StoredValues values(file);
    for (int process = 0; process < kProcesses; ++process)
        for (int key = 0; key < kKeys; ++key)
            EXPECT_TRUE(values.get(std::to_string(process) + "." + std::to_string(key)))
                << process << "." << key;
}

TEST(StoredValues, KeepsTheOldFileWhenTheNewOneCannotBeWritten) {
    const TemporaryHome home;
    const fs::path file = home.path() / "values.json";
    StoredValues values(file);
    ASSERT_TRUE(values.set("key", "old"));
    fs::create_directory(file.string() + ".new"); // stands where the new file would be written
    EXPECT_FALSE(values.set("key", "new"));
    EXPECT_EQ(values.get("key"), "old");
}

TEST(StoredValues, RootLeavesAUserHisFile) {
    const uid_t user = geteuid() == 0 ? 65534 : geteuid(); // only root can do it wrong
    const TemporaryHome home;
    const fs::path file = home.path() / "values.json";
    std::ofstream(file) << "{}";
    ASSERT_EQ(chown(file.c_str(), user, getegid()), 0);
    ASSERT_TRUE(StoredValues(file).set("key", "value"));
    struct stat status {};
    ASSERT_EQ(stat(file.c_str(), &status), 0);
    EXPECT_EQ(status.st_uid, user);
}

} // namespace
