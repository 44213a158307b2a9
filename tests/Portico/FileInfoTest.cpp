#include "Portico/FileInfo.h"

#include "Portico/BluetoothManager.h"
#include "tests/Support/TemporaryHome.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

PORTICO_FILE_VERSION("1.20.3.4");

namespace fs = std::filesystem;
using Corvex::FileInfo;

TEST(FileInfo, ReadsTheVersionOfModulesAndBundles) {
    const TemporaryHome home;
    const fs::path bundle = home.path() / "Corvex Atrium";
    fs::create_directories(bundle / "Contents");
    EXPECT_EQ(FileInfo::getFileVersion(bundle, "0"), "0");
    std::ofstream(bundle / "Contents/Info.txt") << "CFBundleName=Corvex Atrium\nCFBundleVersion=3.25.0.0\n";
    EXPECT_EQ(FileInfo::getFileVersion(bundle, "0"), "3.25.0.0");

    EXPECT_EQ(FileInfo::getFileVersion("/proc/self/exe", ""), "1.20.3.4");
    EXPECT_EQ(FileInfo::getFileVersion("/bin/ls", "unknown"), "unknown");
    EXPECT_EQ(FileInfo::getFileVersion("/no/such/file", ""), "");
    // Cut off after its header, whose table of sections then lies outside.
    const fs::path damaged = home.path() / "damaged.so";
    fs::copy_file("/proc/self/exe", damaged);
    fs::resize_file(damaged, 100);
    EXPECT_EQ(FileInfo::getFileVersion(damaged, "0"), "0");
}

TEST(BluetoothManager, IsOnWithOneBluetoothSwitchOn) {
    const TemporaryHome home;
    const CvxMacBluetoothManager manager(home.path());
    EXPECT_FALSE(CvxMacBluetoothManager(home.path() / "missing").isBTPowerOn());
    const auto setSwitch = [&](const char* name, const char* type, const char* state) {
        fs::create_directories(home.path() / name);
        std::ofstream(home.path() / name / "type") << type << "\n";
        std::ofstream(home.path() / name / "state") << state << "\n";
    };
    setSwitch("rfkill0", "wlan", "1");
    setSwitch("rfkill1", "bluetooth", "0");
    EXPECT_FALSE(manager.isBTPowerOn());
    setSwitch("rfkill2", "bluetooth", "1");
    EXPECT_TRUE(manager.isBTPowerOn());
}
